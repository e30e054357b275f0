import { expect, test, vi } from 'vitest';
import { assertAllFetched } from './setup.mjs';

test('what npm has left out is told, and nothing that only other systems need', () => {
  assertAllFetched(process);

  vi.spyOn(process, 'exit').mockImplementation(() => {
    throw new Error('ended');
  });
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  for (const [platform, arch, others] of [
    ['linux', 'x64', /darwin|win32|arm64/],
    ['darwin', 'arm64', /linux|win32|x64/],
    ['win32', 'x64', /linux|darwin|arm64/],
  ] as const) {
    expect(() => assertAllFetched({ platform, arch }, 'nowhere')).toThrow('ended');
    const text = told.mock.lastCall![0] as string;
    expect(text).toContain(`node_modules/@img/sharp-${platform}-${arch}`);
    expect(text).not.toMatch(others);
  }
  vi.restoreAllMocks();
});
