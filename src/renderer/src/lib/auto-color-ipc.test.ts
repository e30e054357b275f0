/*
 * Checks that answers of any shape and thrown errors end either in parameters or in a failure with
 * a known code.
 */
import { expect, test } from 'vitest';
import { aiFailure } from '#shared/ai-runtime';
import { AutoColorIpcError, failureFromUnknown, unwrapAutoColorIpc } from './auto-color-ipc';

const failure = aiFailure('AI_MODEL_MISSING');

test.each([
  [{ ok: true, params: { exposure: 1 } }, { exposure: 1 }],
  [{ exposure: 0.2 }, { exposure: 0.2 }],
  [failure, failure],
  [undefined, { code: 'AI_INIT_FAILED', diagnosticId: 'AI-UNKNOWN', canRepair: false }],
  [{ ok: true }, { code: 'AI_INIT_FAILED', diagnosticId: 'AI-UNKNOWN' }],
])('the answer %o gives parameters or a failure that can be shown', (answer, expected) => {
  // Brings both ways out, returned and thrown, to one value, so that one table can cover them.
  const read = () => {
    try {
      return unwrapAutoColorIpc(answer);
    } catch (error) {
      expect(error).toBeInstanceOf(AutoColorIpcError);
      return failureFromUnknown(error);
    }
  };
  // Compares just the fields listed, so the rows need not repeat the user's text.
  expect(read()).toMatchObject(expected);
});

test.each([
  ["Error invoking remote method 'editor:runAutoColor': Error: C:\\x.dll", 'AI_RUNTIME_MISSING', 'AI-IPC'],
  ['x is undefined', 'AI_INIT_FAILED', 'AI-UNKNOWN'],
])('no raw text of "%s" is shown', (text, code, diagnosticId) => {
  const shown = failureFromUnknown(new Error(text));
  expect(shown).toMatchObject({ code, diagnosticId });
  // The first five characters, such as "Error", are enough to notice raw text that got through.
  expect(shown.message).not.toContain(text.slice(0, 5));
});
