/*
 * Checks the way from a raw error to what may be shown: it becomes a code with fixed text, paths
 * lose the user's name, and the diagnostic text is put together from ids and fixed words.
 */
import { describe, expect, test } from 'vitest';
import { classifyAiError, formatAiDiagnosticText, redactUserPaths } from './ai-runtime';
import { errorOf } from './error-message';

const dllFailure =
  'A dynamic link library (DLL) initialization routine failed. C:\\Users\\王小明\\app\\onnxruntime_binding.node';

describe('a failed AI operation is told by a code and its fixed text', () => {
  // A known code on the error wins over its words, as in the Protobuf row. Otherwise the words of
  // the error and its causes are searched, so a wrapped loading failure is still found. A missing
  // file points to the model only if its name ends in .onnx; whatever matches nothing becomes
  // `AI_INIT_FAILED`.
  test.each([
    [new Error(dllFailure), 'AI_RUNTIME_MISSING', true],
    [
      new Error('AI 一键调色暂时不可用：推理库未能加载。', {
        cause: new Error('ERR_DLOPEN_FAILED: /app/onnxruntime_binding.node'),
      }),
      'AI_RUNTIME_MISSING',
      true,
    ],
    [
      Object.assign(new Error('libonnxruntime.so.1: no such file'), { code: 'ERR_DLOPEN_FAILED' }),
      'AI_RUNTIME_MISSING',
      true,
    ],
    [new Error('The specified module could not be found. 126'), 'AI_DLL_MISSING', true],
    [new Error('not a valid Win32 application (193)'), 'AI_ARCH_MISMATCH', false],
    [new Error('ENOENT: no such file auto_color_lut_predictor.onnx'), 'AI_MODEL_MISSING', false],
    [new Error('ENOENT: no such file photo.jpg'), 'AI_INIT_FAILED', false],
    [errorOf({ message: 'Protobuf parsing failed', code: 'AI_MODEL_MISSING' }), 'AI_MODEL_MISSING', false],
    [new Error('Failed to initialize DirectML GPU execution provider'), 'AI_GPU_FAILED', false],
    [undefined, 'AI_INIT_FAILED', false],
  ])('%s', (error, code, canRepair) => {
    const failure = classifyAiError(error);
    expect(failure).toMatchObject({ ok: false, code, canRepair });
    expect(failure.message).toMatch(/普通调色、美颜和导出(仍可正常使用|不受影响)/);
    // The day and the random part change between runs, so only the form can be compared.
    expect(failure.diagnosticId).toMatch(/^AI-\d{8}-[0-9A-F]+$/);
  });
});

// A name with a blank is taken whole only when a slash follows it; "/home/wang and" therefore
// loses just "wang". Folders called Users or home deeper in a path or in a web address stay.
test.each([
  ['at C:\\Users\\王小明\\AppData\\log.txt:3', 'at C:\\Users\\<redacted>\\AppData\\log.txt:3'],
  ['"d:\\\\Users\\\\li hua\\\\a"', '"d:\\\\Users\\\\<redacted>\\\\a"'],
  ["open '/home/wang/照片/a.jpg'", "open '/home/<redacted>/照片/a.jpg'"],
  ['file:///Users/wang/a', 'file:///Users/<redacted>/a'],
  ['at f (file:///home/wang/a.js:3:1)', 'at f (file:///home/<redacted>/a.js:3:1)'],
  ["open '/home/li hua/照片 1/a.jpg'", "open '/home/<redacted>/照片 1/a.jpg'"],
  ['/home/wang and /var/home/li are gone', '/home/<redacted> and /var/home/<redacted> are gone'],
  ['from /media/li hua/SD/a.jpg', 'from /media/<redacted>/SD/a.jpg'],
  ['/run/media/wang/SD', '/run/media/<redacted>/SD'],
  [
    '/data/Users/shared and https://x.example/home/page',
    '/data/Users/shared and https://x.example/home/page',
  ],
])('%s loses its user name', (text, redacted) => {
  expect(redactUserPaths(text)).toBe(redacted);
});

test('the diagnostic text names the build, and nothing of the system', () => {
  // `as const` keeps the code a literal type; as a plain string it wouldn't fit the parameter.
  const id = { diagnosticId: 'AI-20260819-8F31', code: 'AI_RUNTIME_MISSING' } as const;
  const lines = formatAiDiagnosticText({ ...id, appVersion: '0.1.19', appBuild: 32 }).split('\n');
  expect(lines).toHaveLength(4);
  expect(lines[2]).toBe('应用版本: 0.1.19 (build 32)');
  // A build without a version still gets its line, with a fixed name in the version's place;
  // without both, the line is left out.
  expect(formatAiDiagnosticText({ ...id, appBuild: 35 })).toContain('应用版本: Orvane Tavio (build 35)');
  expect(formatAiDiagnosticText(id).split('\n')).toHaveLength(3);
});
