import { describe, expect, test } from 'vitest';
import { enters } from './contents';
import { packTargetPlatform, packTargets } from './target';

test.each([
  ['--win nsis:x64', ['win32-x64']],
  ['--win', ['win32-x64', 'win32-arm64']],
  ['nsis:arm64', ['win32-arm64']],
  ['--win --mac --x64 --arm64', ['win32-x64']],
  ['--mac', ['darwin-x64', 'darwin-arm64']],
  ['--mac --arm64 --dir', ['darwin-arm64']],
  ['dmg:arm64', ['darwin-arm64']],
  // Neither a flag nor an architecture.
  ['--mac --x64bit dmg:x64bit', ['darwin-x64', 'darwin-arm64']],
  ['--linux --arm64', ['linux-arm64']],
])('"%s" packs for %j', (line, targets) => {
  expect(packTargets(line).map(({ platform, arch }) => `${platform}-${arch}`)).toEqual(targets);
});

test('without a flag, packages are for the system that makes them', () => {
  expect(packTargetPlatform('', 'darwin')).toBe('darwin');
});

describe('what enters a package', () => {
  const runtime = 'node_modules/onnxruntime-node/bin/napi-v6';
  test.each([
    [`${runtime}/linux/x64/libonnxruntime.so.1`, true],
    [`${runtime}/linux/arm64/libonnxruntime.so.1`, false],
    [`${runtime}/win32/x64/onnxruntime.dll`, false],
    ['out/main/index.js', true],
    ['out/main/index.js.map', false],
    ['resources/sky-matting/sky_matting_safe.onnx', true],
    ['resources/sky-matting/sky_matting.onnx', false],
    ['resources/node/bin/node', false],
    ['resources/.cache/old', false],
    ['resources/.models-made-from', false],
  ])('%s: %s', (path, expected) => {
    expect(enters(path, { platform: 'linux', arch: 'x64' })).toBe(expected);
  });
});
