import { aiFailure, classifyAiError, type AiFailure } from '#shared/ai-runtime';

interface FailureFacts {
  /** The work was done after all, without the graphics card. */
  wentOnOnCpu?: boolean;
}

/** What the page may know of a failed AI operation; the log keeps the error itself under the same id. */
export function reportAiFailure(error: unknown, { wentOnOnCpu = false }: FailureFacts = {}): AiFailure {
  const found = classifyAiError(error);
  // Its words tell the user that the CPU has taken over.
  const failure = found.code === 'AI_GPU_FAILED' && !wentOnOnCpu ? aiFailure('AI_INIT_FAILED') : found;
  console.error(`[ai] ${failure.diagnosticId} ${failure.code}:`, error);
  return failure;
}
