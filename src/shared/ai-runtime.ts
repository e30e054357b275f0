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
