export const ORT_UNAVAILABLE_TEXT = 'AI 一键调色暂时不可用：推理库未能加载。';

/** The text of a failed native load, wherever it was wrapped on its way. */
export function isOrtNativeLoadText(text: string): boolean {
  return (
    /A dynamic link library \(DLL\) initialization routine failed/.test(text) && /onnxruntime/.test(text)
  );
}

/** What the user may see of a raw error of a feature that needs the inference runtime. */
export function formatOrtFeatureError(raw: string): string {
  if (
    isOrtNativeLoadText(raw) ||
    /ERR_DLOPEN_FAILED.*onnxruntime/s.test(raw) ||
    raw.includes(ORT_UNAVAILABLE_TEXT)
  ) {
    return 'AI 一键调色暂时不可用，普通调色和导出仍可正常使用。';
  }
  return 'AI 一键调色未能完成，请稍后再试。';
}
