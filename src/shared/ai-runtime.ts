import { errorCode } from './error-message';
import { isOneOf } from './is-one-of';

/** What the user reads about a failed AI operation; no raw error text is ever shown. */
export const AI_USER_COPY = {
  AI_RUNTIME_MISSING: {
    title: 'AI 调色组件未完成安装',
    body: '系统运行组件缺失，AI 一键调色暂时不可用。普通调色、美颜和导出仍可正常使用。',
  },
  AI_DLL_MISSING: {
    title: 'AI 调色组件未完成安装',
    body: 'AI 组件文件缺失，AI 一键调色暂时不可用。普通调色、美颜和导出仍可正常使用。',
  },
  AI_ARCH_MISMATCH: {
    title: 'AI 调色组件不兼容',
    body: 'AI 组件版本不兼容，一键调色暂时不可用。普通调色、美颜和导出仍可正常使用。',
  },
  AI_MODEL_MISSING: {
    title: 'AI 模型文件缺失',
    body: 'AI 模型文件缺失或更新不完整。普通调色、美颜和导出仍可正常使用。',
  },
  AI_GPU_FAILED: {
    title: '已切换到 CPU 调色',
    body: '独立显卡推理不可用，已自动改用 CPU。普通调色、美颜和导出不受影响。',
  },
  AI_INIT_FAILED: {
    title: 'AI 调色暂时不可用',
    body: 'AI 组件初始化失败。普通调色、美颜和导出仍可正常使用。',
  },
} as const;

export type AiFailureCode = keyof typeof AI_USER_COPY;

/** AI operations answer this instead of raising across the bridge. */
export interface AiFailure {
  ok: false;
  code: AiFailureCode;
  /** For the user. */
  message: string;
  /** Installing the system's runtime components can help. */
  canRepair: boolean;
  /** Names this occurrence in the logs. */
  diagnosticId: string;
}

export interface AiHealth {
  available: boolean;
  canRepair: boolean;
  /** This and the id only when not available. */
  errorCode?: AiFailureCode;
  diagnosticId?: string;
}

/** For errors without such a code: the first whose words stand in one or in its causes. */
const FAILURE_SIGNS: readonly [AiFailureCode, RegExp][] = [
  ['AI_GPU_FAILED', /DirectML GPU execution provider/i],
  ['AI_MODEL_MISSING', /ENOENT: no such file.*\.onnx/is],
  ['AI_ARCH_MISMATCH', /not a valid Win32 application|\b(error|code) 193\b/i],
  ['AI_DLL_MISSING', /The specified module could not be found|\b(error|code) 126\b/i],
  [
    'AI_RUNTIME_MISSING',
    /dynamic link library \(DLL\) initialization routine failed|ERR_DLOPEN_FAILED|onnxruntime_binding/i,
  ],
];

/** Their libraries come with the system's runtime components. */
const REPAIRABLE: readonly AiFailureCode[] = ['AI_RUNTIME_MISSING', 'AI_DLL_MISSING'];

export function classifyAiError(error: unknown): AiFailure {
  const code = errorCode(error);
  if (isOneOf(Object.keys(AI_USER_COPY) as AiFailureCode[], code)) return aiFailure(code);
  const texts = textsOfError(error);
  const sign = FAILURE_SIGNS.find(([, words]) => texts.some((text) => words.test(text)));
  return aiFailure(sign?.[0] ?? 'AI_INIT_FAILED');
}

export function aiFailure(code: AiFailureCode): AiFailure {
  return {
    ok: false,
    code,
    message: AI_USER_COPY[code].body,
    canRepair: REPAIRABLE.includes(code),
    diagnosticId: newDiagnosticId(),
  };
}

function textsOfError(error: unknown): string[] {
  const texts: string[] = [];
  for (let at = error; at != null && texts.length < 8; at = (at as Error).cause) {
    const { code, message } = at as { code?: unknown; message?: unknown };
    texts.push(typeof message === 'string' ? `${String(code ?? '')} ${message}` : String(at));
  }
  return texts;
}

/** Such as AI-20260819-8F31. */
function newDiagnosticId(): string {
  const day = new Date().toISOString().slice(0, 10).replaceAll('-', '');
  return `AI-${day}-${crypto.randomUUID().slice(0, 4).toUpperCase()}`;
}

/** For every text that goes into a log or a diagnostic: the name of a profile folder is its user's. */
export function redactUserPaths(text: string): string {
  return text
    .replace(/([a-z]:[\\/]+Users[\\/]+)[^\\/:*?"<>|\r\n]+/gi, '$1<redacted>')
    .replace(POSIX_USER, '<redacted>');
}

/** A name may hold blanks; without a "/" after it, nobody can tell them from the blank behind it. */
const POSIX_USER =
  /(?<=(?:^|file:\/\/|[^\w.:\\/-])\/(?:(?:var\/)?home|Users|(?:run\/)?media)\/)(?:[^/:"'<>|\r\n]*[^/\s:"'<>|](?=\/)|[^/\s:"'<>|]+)/g;

interface AiDiagnostic {
  diagnosticId: string;
  code: AiFailureCode;
  appVersion?: string;
  appBuild?: number;
}

/** What the user can hand to the support: ids and fixed texts only. */
export function formatAiDiagnosticText({ diagnosticId, code, appVersion, appBuild }: AiDiagnostic): string {
  const build = appBuild === undefined ? '' : ` (build ${appBuild})`;
  return [
    `诊断编号: ${diagnosticId}`,
    `错误类型: ${code}`,
    ...(appVersion || build ? [`应用版本: ${appVersion || 'Orvane Tavio'}${build}`] : []),
    `说明: ${AI_USER_COPY[code].body}`,
  ].join('\n');
}
