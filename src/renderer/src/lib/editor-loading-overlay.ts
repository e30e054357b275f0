/**
 * Gives a blank or missing photo name a fixed second line.
 */
export function editorLoadingOverlayCopy(photoName: string | null | undefined): {
  title: string;
  sub: string;
} {
  return { title: '正在加载…', sub: photoName?.trim() || '正在解码预览' };
}
