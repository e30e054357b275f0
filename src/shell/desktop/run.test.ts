/*
 * Checks how dialogs replace one another, with Node itself as the dialog's program.
 */
import { expect, test } from 'vitest';
import { runDialog } from './run';

const dialog = (answer: string, afterMs: number) =>
  runDialog(process.execPath, ['-e', `setTimeout(() => console.log('${answer}'), ${afterMs})`]);

test('a dialog that is asked for twice shows once, and the first request ends as if cancelled', async () => {
  const first = dialog('first', 60_000);
  const second = dialog('second', 0);
  // The second request has killed the first program, so this doesn't wait out its minute.
  expect(await first).toEqual({ status: 0, output: '', complaint: '' });
  expect((await second).output.trim()).toBe('second');
  // A dialog that has already ended must not disturb the next.
  expect((await dialog('later', 0)).output.trim()).toBe('later');
});
