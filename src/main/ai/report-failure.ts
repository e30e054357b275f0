import { classifyAiError, type AiFailure } from '#shared/ai-runtime';

/** What the page may know of a failed AI operation; the log keeps the error itself under the same id. */
export function reportAiFailure(error: unknown, facts?: Parameters<typeof classifyAiError>[1]): AiFailure {
  const failure = classifyAiError(error, facts);
  console.error(`[ai] ${failure.diagnosticId} ${failure.code}:`, error);
  return failure;
}
