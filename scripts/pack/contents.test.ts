import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { packageFiles } from './contents';

test.each([
  [['libonnxruntime.1.31.1.dylib', 'libonnxruntime.1.dylib'], 'libonnxruntime.1.dylib'],
  // The runtime for Intel Macs knows its library by this name alone.
  [['libonnxruntime.1.23.2.dylib'], 'libonnxruntime.1.23.2.dylib'],
])('of %j a package for macOS holds %s', async (libraries, held) => {
  const root = mkdtempSync(join(tmpdir(), 'pellux-contents-'));
  const write = (name: string, content = '') => {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), content);
  };
  const runtime = 'node_modules/onnxruntime-node';
  const binding = 'bin/napi-v6/darwin/arm64/onnxruntime_binding.node';
  write('package.json', '{}');
  for (const name of ['out/main/index.js', 'out/album-service/index.js']) write(name);
  for (const name of ['out/renderer', 'out/preload', 'resources']) mkdirSync(join(root, name));
  write(`${runtime}/index.js`, `require('./${binding}');`);
  for (const name of [binding, ...libraries.map((name) => join(dirname(binding), name))])
    write(`${runtime}/${name}`);
  const files = await packageFiles({ platform: 'darwin', arch: 'arm64' }, root);
  expect(files.map((path) => basename(path)).filter((name) => name.endsWith('.dylib'))).toEqual([held]);
  rmSync(root, { recursive: true });
});
