import { AI_USER_COPY, type AiFailure, type AiFailureCode } from '#shared/ai-runtime';
import type { AutoColorAnswer, AutoColorParams } from '#shared/auto-color-types';

/** A failed AI operation, with what the user is told about it. */
export class AutoColorIpcError extends Error {
  override name = 'AutoColorIpcError';
  constructor(readonly failure: AiFailure) {
    super(failure.message);
  }
}

const ownFailure = (code: AiFailureCode, canRepair: boolean, diagnosticId: string): AiFailure => ({
  ok: false,
  code,
  message: AI_USER_COPY[code].body,
  canRepair,
  diagnosticId,
});

export function unwrapAutoColorIpc(answer: AutoColorAnswer): AutoColorParams {
  if (answer.ok) return answer.params;
  throw new AutoColorIpcError(answer);
}

/** The user never reads a raw error text. */
export function failureFromUnknown(error: unknown): AiFailure {
  if (error instanceof AutoColorIpcError) return error.failure;
  const text = error instanceof Error ? error.message : String(error);
  return /error invoking remote method/i.test(text)
    ? ownFailure('AI_RUNTIME_MISSING', true, 'AI-IPC')
    : ownFailure('AI_INIT_FAILED', false, 'AI-UNKNOWN');
}
