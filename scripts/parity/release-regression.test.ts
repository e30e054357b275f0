/*
 * Checks that an unknown option is refused by name, together with the usage text.
 */
import { expect, test } from 'vitest';
import { run } from './release-regression';

test('a mistaken argument starts nothing', async () => {
  // Errors from the steps begin with a line break and a cross, so the anchored pattern also shows
  // that none had begun.
  await expect(run('--skip-golden', '--compare', 'there')).rejects.toThrow(/^Unknown arg: --compare\nUsage:/);
});
