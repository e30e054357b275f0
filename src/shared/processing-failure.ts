export const PROCESSING_FAILURE_LABELS = {
  MODEL_MISSING: '模型文件缺失',
  MODEL_LOAD_FAILED: '模型加载失败',
  NO_FACE_FOUND: '未检测到人脸',
  NO_BODY_POSE: '未检测到人体姿态',
  GEOMETRY_FAILED: '几何检测失败',
  STALE_SOURCE: '源文件已变更或失效',
  DEADLINE_EXCEEDED: '超过截止时间',
  CANCELLED: '已取消',
  MISSING_FACE_GEOM: '缺少人脸关键点缓存',
  MISSING_BODY_POSE: '缺少人体姿态缓存',
} as const;

export type ProcessingFailureReason = keyof typeof PROCESSING_FAILURE_LABELS;

/** The code itself when it is not in the table. */
export const processingFailureMessage = (code: string): string =>
  Object.hasOwn(PROCESSING_FAILURE_LABELS, code)
    ? PROCESSING_FAILURE_LABELS[code as ProcessingFailureReason]
    : code;

/** Errors of single photos may begin with a code and a colon. */
export function processingFailureReason(error: string): ProcessingFailureReason | null {
  const code = error.split(':', 1)[0];
  return Object.hasOwn(PROCESSING_FAILURE_LABELS, code) ? (code as ProcessingFailureReason) : null;
}

/** What the user reads of such an error. */
export function photoErrorText(error: string): string {
  const code = processingFailureReason(error);
  return code ? error.slice(code.length + 1).trim() || processingFailureMessage(code) : error;
}
