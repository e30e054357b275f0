import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { takeFinishedEngine } from './finished-engine.mjs';

test("an application's engine serves with all its libraries, and none is changed where there is no other", () => {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-engine-'));
  const [application, target] = [join(folder, '王/Tavio.app'), join(folder, 'Release')];
  const built = join(application, 'Contents/Resources/native/build/Release');
  mkdirSync(join(built, 'lensfun'), { recursive: true });
  mkdirSync(target);
  writeFileSync(join(target, 'pellux_native.node'), 'old');
  vi.stubEnv('PELLUX_ENGINE_FROM', application);
  expect(takeFinishedEngine(target)).toBe(null);
  expect(readFileSync(join(target, 'pellux_native.node'), 'utf8')).toBe('old');

  for (const name of ['pellux_native.node', 'libheif.dylib', 'lensfun/mil-nikon.xml'])
    writeFileSync(join(built, name), 'new');
  expect(takeFinishedEngine(target)).toBe(application);
  expect(readFileSync(join(target, 'pellux_native.node'), 'utf8')).toBe('new');
  expect(existsSync(join(target, 'lensfun/mil-nikon.xml'))).toBe(true);
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});
