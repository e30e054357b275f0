/*
 * Turns the untyped answer of an auto color call into parameters or a thrown `AutoColorIpcError`,
 * and any caught error into a failure with a text for the user. `failureFromUnknown` hands back
 * the failure that `unwrapAutoColorIpc` threw.
 */
import { AI_USER_COPY, type AiFailure, type AiFailureCode } from '#shared/ai-runtime';
import type { AutoColorParams } from '#shared/auto-color-types';
import { isRemoteFailureText } from '#shared/bridge/remote-failure';
import { errorMessage } from '#shared/error-message';
import { isRecord } from '#shared/is-record';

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

/**
 * Of `params` only its being a record is checked, not its fields.
 */
export const isAutoColorIpcOk = (answer: unknown): answer is { ok: true; params: AutoColorParams } =>
  isRecord(answer) && answer.ok === true && isRecord(answer.params);

/**
 * Checks `ok` and `message` alone; `code` and `diagnosticId` are taken on trust from the sender.
 */
export const isAutoColorIpcFailure = (answer: unknown): answer is AiFailure =>
  isRecord(answer) && answer.ok === false && typeof answer.message === 'string';

/** Bare parameters count as a success. */
export function unwrapAutoColorIpc(answer: unknown): AutoColorParams {
  if (isAutoColorIpcOk(answer)) return answer.params;
  if (isAutoColorIpcFailure(answer)) throw new AutoColorIpcError(answer);
  // Comes after the wrapped forms; the key `exposure` is the one mark by which bare parameters are
  // known.
  if (isRecord(answer) && 'exposure' in answer) return answer as unknown as AutoColorParams;
  throw new AutoColorIpcError(ownFailure('AI_INIT_FAILED', false, 'AI-UNKNOWN'));
}

/** The user never reads a raw error text. */
export function failureFromUnknown(error: unknown): AiFailure {
  // Keeps the original code and diagnostic id, which the general failures below would replace.
  if (error instanceof AutoColorIpcError) return error.failure;
  const text = errorMessage(error);
  return isRemoteFailureText(text)
    ? ownFailure('AI_RUNTIME_MISSING', true, 'AI-IPC')
    : ownFailure('AI_INIT_FAILED', false, 'AI-UNKNOWN');
}
