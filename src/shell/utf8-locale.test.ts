import { execFileSync } from 'node:child_process';
import { afterEach, expect, test, vi } from 'vitest';
import { ensureUtf8Locale } from './utf8-locale';

afterEach(() => void vi.unstubAllEnvs());

test
  .skipIf(process.platform !== 'linux')
  .each([
    { LANG: 'C.UTF-8' },
    { LANG: undefined },
    { LANG: 'C.UTF-8', LC_ALL: 'C' },
    { LANG: 'xx_XX.UTF-8' },
  ])('with the locale %j, programs know Chinese letters', async (locale) => {
  const before = { LC_ALL: undefined, LC_CTYPE: undefined, LANGUAGE: undefined, ...locale };
  for (const [name, value] of Object.entries(before)) vi.stubEnv(name, value);
  await ensureUtf8Locale();
  expect(execFileSync('locale', ['charmap'], { encoding: 'utf8' })).toBe('UTF-8\n');
});
