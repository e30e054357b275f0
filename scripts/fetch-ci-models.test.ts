/*
 * Tests the fetching and packing tools as separate processes, in a throwaway project with a small
 * manifest and a local server in place of the real addresses. Each test lays out files on the
 * server or in the project, runs a tool, and then judges its exit code, its output, the files on
 * disk and the requests that came in. The server is shared by all tests; its files, its log and
 * the project are new for each.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { cp, mkdir, mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';

let project: string;
/** What lies at an address of the server, and what was asked of it. */
const files = new Map<string, Buffer>();
/**
 * In the order of arrival, so that a test can tell which part was asked for first and which
 * request carried the token.
 */
const asked: { path: string; token?: string }[] = [];

/**
 * Answers 404 for a path that no test has put into the map.
 */
const server = createServer((request, response) => {
  const path = request.url!;
  const { authorization: token } = request.headers;
  asked.push({ path, ...(token && { token }) });
  const file = files.get(path);
  response.writeHead(file ? 200 : 404).end(file);
}).listen(0, '127.0.0.1');
// Port 0 lets the system choose a free one, which is known only once the server listens.
await once(server, 'listening');
const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
afterAll(() => server.close());

/**
 * The key serves as the model's id, as its path below resources and as its name in the archive.
 */
const contents: Record<string, string> = { open: 'open model', 'a/one': 'first', 'b/two': 'second' };
/**
 * The checksum comes from the contents above, so a file put down with other content is wrong by
 * the manifest. Without a source, the model is one that nobody fetches.
 */
const entry = (name: string, source?: object) => ({
  id: name,
  path: `resources/${name}`,
  sha256: createHash('sha256').update(contents[name]).digest('hex'),
  required: true,
  source,
});
const archived = (name: string) => entry(name, { kind: 'archive', archivePath: name });

/**
 * Writes a model straight into the project, as if it had been there before the tool ran.
 */
async function put(name: string, content = contents[name]) {
  const file = join(project, 'resources', name);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, content);
}

/** The tools work in the project that they lie in. */
beforeEach(async () => {
  project = await mkdtemp(join(tmpdir(), 'model-tools-'));
  for (const name of ['fetch-ci-models.mjs', 'pack-ci-models.mjs', 'models/manifest.mjs'])
    await cp(join(import.meta.dirname, name), join(project, 'scripts', name));
  await useManifest(
    entry('open', { kind: 'url', url: `${site}/open` }),
    archived('a/one'),
    archived('b/two'),
  );
  files.clear();
  files.set('/open', Buffer.from(contents.open));
  // Empties the same array that the server's handler writes to.
  asked.length = 0;
  // Vitest runs a function returned from beforeEach as the clean-up after the test.
  return () => rm(project, { recursive: true });
});

/**
 * Replaces the manifest as a whole; a test that calls it again drops the three models set up
 * before.
 */
async function useManifest(...models: object[]) {
  await mkdir(join(project, 'resources'), { recursive: true });
  await writeFile(join(project, 'resources/ci-models.manifest.json'), JSON.stringify({ models }));
}

/**
 * Resolves for a failing tool too, with its code and both outputs joined, so tests can expect
 * failures. The child gets nothing of the surrounding environment but PATH, which it needs to find
 * tar; settings of the machine would otherwise change the results.
 */
const run = (tool: 'fetch' | 'pack', env: Record<string, string> = {}) =>
  new Promise<{ code: number; text: string }>((resolve) => {
    const script = join(project, `scripts/${tool}-ci-models.mjs`);
    const child = execFile(
      process.execPath,
      [script],
      { env: { PATH: process.env.PATH, ...env } },
      (_, out, errors) => resolve({ code: child.exitCode!, text: out + errors }),
    );
  });

/**
 * Packs the two private files and then deletes them from the project, so that a later fetch has to
 * bring them back from the archive.
 */
async function packed(): Promise<Buffer> {
  for (const name of ['a/one', 'b/two']) await put(name);
  expect(await run('pack')).toMatchObject({ code: 0, text: expect.stringContaining('Packed 2 files → ') });
  for (const name of ['a', 'b']) await rm(join(project, 'resources', name), { recursive: true });
  return readFile(join(project, 'dist-models/pellux-desktop-models.tgz'));
}

test('what was packed arrives again, in parts and with its token, and the next time nothing is fetched', async () => {
  const archive = await packed();
  // Cut after 100 bytes: neither piece is a whole archive, so unpacking works only if both are
  // joined in the right order.
  files.set('/x.parta', archive.subarray(0, 100));
  files.set('/x.partb', archive.subarray(100));
  // The space and the last comma are on purpose: they must not count as a third address.
  const env = {
    PELLUX_MODELS_ARCHIVE_URL: `${site}/x.parta, ${site}/x.partb,`,
    PELLUX_MODELS_TOKEN: 'secret',
  };
  const first = await run('fetch', env);
  expect(first).toMatchObject({ code: 0, text: expect.stringContaining('All required CI models ready.') });
  expect(first.text).toContain('[ok] reassembled 2 parts → pellux-desktop-models.tgz');
  expect(first.text).not.toContain('x.part');
  const token = 'Bearer secret';
  // The public model is asked for without the token, which belongs to the archive's place alone.
  expect(asked).toEqual([{ path: '/open' }, { path: '/x.parta', token }, { path: '/x.partb', token }]);
  for (const [name, content] of Object.entries(contents))
    expect(await readFile(join(project, 'resources', name), 'utf8')).toBe(content);

  // No archive address is given this time, and none is needed, since all files are there. The
  // count of requests stays at 3.
  const { text } = await run('fetch');
  expect(text.split('\n').slice(0, 3)).toEqual([
    '[ok] open (cached)',
    '[ok] a/one (local)',
    '[ok] b/two (local)',
  ]);
  expect(asked).toHaveLength(3);
  expect(await readdir(project)).not.toContain('.tmp-ci-models');
});

test('a wrong download never gets its name, and a good file of before is kept until then', async () => {
  files.set('/open', Buffer.from('something else'));
  await put('open', 'the former model');
  const { code, text } = await run('fetch');
  expect(code).toBe(1);
  expect(text).toMatch(/open: sha256 mismatch\n {2}expected \w{64}\n {2}got {6}\w{64}\n$/);
  // Neither the rejected download nor a partial file may remain beside the model.
  expect(await readdir(join(project, 'resources'))).toEqual(['ci-models.manifest.json', 'open']);
  expect(await readFile(join(project, 'resources/open'), 'utf8')).toBe('the former model');
});

// Each row has a name, the environment and the expected reason. The last one serves the open
// model's text, which arrives with status 200 but is no archive, so it fails only at tar.
test.each([
  ['no address', {}, /^PELLUX_MODELS_ARCHIVE_URL is required for private models \(a\/one, b\/two\)\./m],
  ['an archive that is not there', { PELLUX_MODELS_ARCHIVE_URL: `${site}/none` }, /^download failed 404$/m],
  [
    'an address that is none',
    { PELLUX_MODELS_ARCHIVE_URL: 'secret-place' },
    /^download failed \(ERR_INVALID_URL\)$/m,
  ],
  [
    'another file',
    { PELLUX_MODELS_ARCHIVE_URL: `${site}/open` },
    /^failed to extract PELLUX_MODELS_ARCHIVE_URL/m,
  ],
])('private models without an archive, %s: the fetch ends with its reason', async (_, env, reason) => {
  const { code, text } = await run('fetch', env);
  expect(code).toBe(1);
  expect(text).toMatch(reason);
  expect(text).not.toContain('secret-place');
});

test('without the private files, the others are checked, also those that nobody fetches', async () => {
  const env = { CI_MODELS_SKIP_ARCHIVE: '1' };
  expect(await run('fetch', env)).toMatchObject({ code: 0 });
  // Both files are missing now. The first has no source and is reported; the second belongs to the
  // archive and is skipped.
  await useManifest(entry('a/one'), archived('b/two'));
  expect(await run('fetch', env)).toMatchObject({
    code: 1,
    text: expect.stringContaining('Required models missing or invalid:\n  - resources/a/one\n'),
  });
});

test('only complete and right files are packed', async () => {
  await put('a/one');
  expect(await run('pack')).toEqual({
    code: 1,
    text: 'Missing local model files (cannot pack):\n  - resources/b/two\n',
  });
  // Present but with another checksum, which is a different refusal from a missing file.
  await put('b/two', 'other');
  const { code, text } = await run('pack');
  expect([code, text.split('\n')[0]]).toEqual([1, 'SHA mismatch for resources/b/two']);
  expect(await readdir(project)).not.toContain('dist-models');
  // Leaves a model without an archive source, so there is nothing to pack.
  await useManifest(entry('open'));
  expect(await run('pack')).toEqual({ code: 1, text: 'No archive models in manifest\n' });
});
