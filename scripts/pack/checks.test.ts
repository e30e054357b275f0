import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { assertPackagedSkyRuntime, assertReady, assertSelfContained } from './checks';
import type { Target } from './target';

const folder = mkdtempSync(join(tmpdir(), 'pellux-checks-'));
afterAll(() => rmSync(folder, { recursive: true }));

function write(name: string, content: Buffer | string) {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

/** The beginning of a program, as far as it tells what it runs on. */
function program(magic: string, fields: [at: number, value: number][]) {
  const head = Buffer.alloc(256);
  head.write(magic, 'hex');
  for (const [at, value] of fields) head.writeUInt16LE(value, at);
  return head;
}
const programs = {
  'linux-x64': program('7f454c46', [[18, 0x3e]]),
  'linux-arm64': program('7f454c46', [[18, 0xb7]]),
  'darwin-arm64': program('cffaedfe0c000001', []),
  'win32-x64': program('4d5a', [
    [60, 128],
    [128, 0x4550],
    [132, 0x8664],
  ]),
};

test('a pack stops when something in it was built for another system', async () => {
  const files = Object.entries(programs).map(([name, head]) => write(`${name}.node`, head));
  files.push(write('index.js', 'MZ is how this text begins, which is no program'.padEnd(100)));
  for (const name of Object.keys(programs)) {
    const [platform, arch] = name.split('-');
    const told = await assertReady(files, { platform, arch } as Target, []).catch(String);
    for (const other of Object.keys(programs))
      expect(String(told).includes(`(${other})`)).toBe(other !== name);
  }
});

test('a pack stops when a model is missing or another one, and does without those that others stand in for', async () => {
  const model = (id: string, required = true, sha256 = '') => {
    return { id, path: id, file: join(folder, id), sha256, required };
  };
  const content = 'model';
  write('here', content);
  const here = model('here', true, createHash('sha256').update(content).digest('hex'));
  const ready = (...models: ReturnType<typeof model>[]) =>
    assertReady([], { platform: 'linux', arch: 'x64' }, [here, ...models]);
  await ready(model('sky', false));
  await expect(ready(model('gone'))).rejects.toThrow('gone (missing)');
  for (const required of [true, false]) {
    const changed = { ...here, id: 'changed', sha256: 'other', required };
    await expect(ready(changed)).rejects.toThrow('changed: sha256 mismatch');
  }
});

test('all that a pack lacks is told together', async () => {
  const file = write('foreign.node', programs['darwin-arm64']);
  const gone = { id: 'gone', path: 'gone', file: join(folder, 'gone'), sha256: '', required: true };
  const told = assertReady([file], { platform: 'linux', arch: 'x64' }, [gone], ['libfuse3-dev']);
  await expect(told).rejects.toThrow(/foreign\.node[^]*gone \(missing\)[^]*libfuse3-dev/);
});

test('a package without its compiled modules is none, such as one without the AI runtime', () => {
  const appRoot = join(folder, 'staged');
  for (const name of ['pellux_native', 'sqlite.glibc', 'sharp-darwin-arm64', 'keyring.darwin'])
    write(`staged/${name}.node`, programs['darwin-arm64']);
  const check = () => assertSelfContained(appRoot, { platform: 'darwin', arch: 'arm64' });
  expect(check).toThrow(/lacks compiled modules:\n {2}- AI runtime$/);
  write('staged/onnxruntime_binding.node', programs['darwin-arm64']);
  check();
});

test('all that the sky runtime lacks is told together', () => {
  const application = 'resources/application.pack.unpacked';
  const missing = (options = {}) => {
    try {
      assertPackagedSkyRuntime(join(folder, 'app'), 'linux', options);
      return [];
    } catch (error) {
      const [title, ...lines] = (error as Error).message.split('\n');
      expect(title).toBe('packaged sky-matting runtime incomplete:');
      return lines.map((line) => line.replace(`  missing ${folder}/app/resources/`, ''));
    }
  };
  expect(missing()).toEqual([
    'node/bin/node',
    'application.pack.unpacked/out/main/sky-matting-worker.js',
    'application.pack.unpacked/resources/sky-matting/sky_matting_safe.onnx',
  ]);
  write(`app/${application}/out/main/sky-matting-worker.js`, '');
  expect(missing({ requireNode: false, requireModel: false })).toEqual([]);
});
