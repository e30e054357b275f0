import { createHash } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { VersionCheck } from '#shared/album-service-wire';
import {
  hasPackagedUpdateFeed,
  resolveUpdateDownloadChannel,
  DEFAULT_UPDATE_FEED_URL,
  normalizeUpdateFeedUrl,
} from '#shared/update-feed';
import type { UpdateStatus } from '#shared/update-types';
import { startTestService } from '../../../tests/support/album-service';
import { createUpdater } from './updater';

const file = Buffer.alloc(3_000_000, 'orvane');
const sha256 = createHash('sha256').update(file).digest('hex');
const address = 'https://download.example/tavio-1.5.0.dmg';
const release: VersionCheck = {
  hasUpdate: true,
  version: '1.5.0',
  buildNumber: 99,
  downloadUrl: address,
  sha256,
};

/** Ends the connection in the middle of the file. */
let isCut = false;
const store = createServer((_request, answer) => {
  answer.writeHead(200, { 'content-length': file.length });
  if (isCut) answer.write(file.subarray(0, 1_000_000), () => answer.destroy());
  else answer.end(file);
});
const service = await startTestService();
const folder = join(await mkdtemp(join(tmpdir(), 'pellux-update-')), 'update');

beforeAll(() => new Promise<void>((resolve) => store.listen(0, '127.0.0.1', resolve)));
beforeEach(() => {
  isCut = false;
  service.switches.instead = undefined;
  service.switches.release = release;
});
afterAll(async () => {
  store.close();
  await service.close();
  await rm(join(folder, '..'), { recursive: true });
});

function start(isPackaged = true) {
  const statuses: UpdateStatus[] = [];
  const opened: string[] = [];
  const installed: string[] = [];
  const feed = {
    isPackaged,
    resourcesPath: '/app/resources',
    exists: (path: string) => path.endsWith('.yml'),
  };
  const updater = createUpdater({
    service: service.device('studio'),
    channel: resolveUpdateDownloadChannel(hasPackagedUpdateFeed(feed)),
    folder,
    onStatus: (status) => statuses.push(status),
    openExternal: async (target) => void opened.push(target),
    install: (path) => installed.push(path),
    fetch: () => fetch(`http://127.0.0.1:${(store.address() as AddressInfo).port}/`),
  });
  return { ...updater.handlers, statuses, opened, installed };
}

test('an installed application downloads the update, proves it and hands it to the installer', async () => {
  const app = start();
  expect(app['app:getUpdateStatus']()).toEqual({ state: 'idle' });
  await app['app:checkForUpdates']();
  const offer = { version: '1.5.0', channel: 'in-app', downloadUrl: address };
  expect(app.statuses).toEqual([{ state: 'checking' }, { state: 'available', ...offer }]);
  expect(app['app:quitAndInstall']()).toMatchObject({ ok: false });

  expect(await app['app:openUpdateDownload']()).toEqual({ ok: true });
  await app['app:checkForUpdates']();
  await vi.waitFor(() => expect(app.statuses.at(-1)).toEqual({ state: 'downloaded', ...offer }), 10_000);
  const steps = app.statuses.flatMap((status) => (status.state === 'downloading' ? [status.percent] : []));
  expect(steps.length).toBeGreaterThan(3);
  expect(steps).toEqual([...new Set(steps)].sort((a, b) => a - b));

  for (let presses = 0; presses < 2; presses++) expect(app['app:quitAndInstall']()).toEqual({ ok: true });
  expect(app.installed).toHaveLength(1);
  expect(file.equals(await readFile(app.installed[0]))).toBe(true);
  expect(app.opened).toEqual([]);
});

test('a check that ends during the download leaves it alone', async () => {
  const app = start();
  await app['app:checkForUpdates']();
  service.switches.delayMs = 300;
  const check = app['app:checkForUpdates']();
  await app['app:openUpdateDownload']();
  await check;
  service.switches.delayMs = undefined;
  await vi.waitFor(() => expect(app.statuses.at(-1)).toMatchObject({ state: 'downloaded' }), 10_000);
  const states = app.statuses.map(({ state }) => state);
  expect(states.slice(states.indexOf('downloading'))).not.toContain('available');
});

test('a broken or a wrong file is never kept, and can be asked for again', async () => {
  const app = start();
  for (const [cut, expected] of [
    [true, sha256],
    [false, 'ab'.repeat(32)],
  ] as const) {
    isCut = cut;
    service.switches.release = { ...release, sha256: expected };
    await app['app:checkForUpdates']();
    await app['app:openUpdateDownload']();
    await vi.waitFor(
      () => expect(app.statuses.at(-1)).toMatchObject({ state: 'error', offer: { version: '1.5.0' } }),
      10_000,
    );
    expect(await readdir(folder)).toEqual([]);
  }
  expect(app['app:quitAndInstall']()).toMatchObject({ ok: false });
  service.switches.release = release;
  await app['app:checkForUpdates']();
  await app['app:openUpdateDownload']();
  await vi.waitFor(() => expect(app.statuses.at(-1)).toMatchObject({ state: 'downloaded' }), 10_000);
});

test.each<[string, Partial<VersionCheck>, boolean, { message?: string; opened?: string[] }]>([
  ['a plain address', { downloadUrl: 'http://download.example/a.dmg' }, true, { message: '暂无下载地址' }],
  ['no checksum', { sha256: undefined }, true, { message: '暂无下载地址' }],
  [
    'a plain address for the browser',
    { downloadUrl: 'http://download.example/a' },
    false,
    { message: '暂无下载地址' },
  ],
  ['a link for the browser', { sha256: undefined }, false, { opened: [address] }],
])('%s', async (_name, change, isPackaged, { message, opened = [] }) => {
  const app = start(isPackaged);
  service.switches.release = { ...release, ...change };
  await app['app:checkForUpdates']();
  expect(app.statuses.at(-1)).toMatchObject({ channel: isPackaged ? 'in-app' : 'browser' });
  expect(await app['app:openUpdateDownload']()).toEqual(message ? { ok: false, message } : { ok: true });
  expect(app.opened).toEqual(opened);
  expect(app.statuses).toHaveLength(2);
});

test('a check tells when there is nothing new, and when nobody answers', async () => {
  const app = start();
  service.switches.release = { ...release, buildNumber: 1 };
  await app['app:checkForUpdates']();
  expect(app.statuses.at(-1)).toEqual({ state: 'not-available' });
  service.switches.instead = { status: 200, type: 'text/html', body: '<html>' };
  await app['app:checkForUpdates']();
  expect(app.statuses.at(-1)).toMatchObject({ state: 'error', message: '检查更新失败，请稍后重试' });
});

test('the feed folder has one slash at its end', () => {
  expect(normalizeUpdateFeedUrl(DEFAULT_UPDATE_FEED_URL.slice(0, -1))).toBe(DEFAULT_UPDATE_FEED_URL);
  expect(normalizeUpdateFeedUrl(DEFAULT_UPDATE_FEED_URL)).toBe(DEFAULT_UPDATE_FEED_URL);
});
