import {
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { getOrt, resolveOrtNativeDir, useBindingOf } from './onnx-runtime-loader';
import { ownCopyOf } from './runtime-copy';

let root: string;
beforeEach(() => void (root = mkdtempSync(join(tmpdir(), 'pellux-copy-'))));
afterEach(() => rmSync(root, { recursive: true }));

describe("the AI runtime's copy", () => {
  const copyOf = (folder: string) =>
    ownCopyOf(folder, { shared: join(root, 'shared'), record: join(root, 'user/copy.json') });
  let folder: string;
  beforeEach(() => {
    folder = join(root, '王');
    mkdirSync(folder);
    mkdirSync(join(root, 'shared'));
    writeFileSync(join(folder, 'runtime.dll'), 'runtime');
  });

  test('is made once, and anew for another runtime', () => {
    const copy = copyOf(folder);
    expect(readFileSync(join(copy, 'runtime.dll'), 'utf8')).toBe('runtime');
    expect(copyOf(folder)).toBe(copy);
    writeFileSync(join(folder, 'runtime.dll'), 'RUNTIME');
    expect(readFileSync(join(copyOf(folder), 'runtime.dll'), 'utf8')).toBe('RUNTIME');
    expect(existsSync(copy)).toBe(false);
  });

  test.each<[string, (copy: string) => void]>([
    ['a file was changed', (copy) => writeFileSync(join(copy, 'runtime.dll'), 'planted')],
    ['a file was added', (copy) => writeFileSync(join(copy, 'other.dll'), 'planted')],
    [
      'its folder was put there by somebody else',
      (copy) => {
        renameSync(copy, `${copy}-away`);
        mkdirSync(copy);
        copyFileSync(join(folder, 'runtime.dll'), join(copy, 'runtime.dll'));
      },
    ],
  ])('is not used when %s', (_, spoil) => {
    const copy = copyOf(folder);
    spoil(copy);
    const next = copyOf(folder);
    expect(next).not.toBe(copy);
    expect(readdirSync(next)).toEqual(['runtime.dll']);
    expect(readFileSync(join(next, 'runtime.dll'), 'utf8')).toBe('runtime');
  });
});

test.runIf(process.platform === 'linux')(
  'the runtime runs from its copy, and nothing is loaded from the package',
  async () => {
    const folder = resolveOrtNativeDir()!;
    const copy = join(root, 'runtime');
    cpSync(folder, copy, { recursive: true });
    useBindingOf(copy, folder);
    await getOrt().InferenceSession.create('resources/face-detect/face_boxes.onnx');
    const loaded = readFileSync('/proc/self/maps', 'utf8');
    expect(loaded).toContain(join(copy, 'libonnxruntime'));
    expect(loaded).not.toContain(folder);
  },
);
