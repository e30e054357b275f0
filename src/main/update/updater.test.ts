import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, truncate, writeFile } from 'node:fs/promises';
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
  feedReleaseName,
  normalizeUpdateFeedUrl,
  packagedUpdateFeedPath,
} from '#shared/update-feed';
import type { UpdateStatus } from '#shared/update-types';
import { startTestService } from '../../../tests/support/album-service';
import { PRODUCT_SETTINGS } from '#shared/product-settings';
import { createUpdater } from './updater';

const file = Buffer.alloc(3_000_000, 'orvane');
const sha256 = createHash('sha256').update(file).digest('hex');
const release: VersionCheck = {
  hasUpdate: true,
  version: '1.5.0',
  buildNumber: 99,
  downloadUrl: 'https://download.example/tavio-1.5.0.dmg',
  sha256: ['ab'.repeat(32), sha256],
};

/** Ends the connection in the middle of the file. */
let isCut = false;
/** What the feed says of the file. */
let told = sha256;
let toldSize = file.length;
const store = createServer(({ url }, answer) => {
  if (url === `/updates/${feedReleaseName('latest', process.platform, process.arch)}`) {
    const name = 'Orvane Tavio-1.5.0.AppImage';
    return answer.end(JSON.stringify({ version: '1.5.0', file: name, size: toldSize, sha256: told }));
  }
  if (url !== '/updates/Orvane%20Tavio-1.5.0.AppImage') return answer.writeHead(404).end();
  if (isCut) answer.write(file.subarray(0, 1_000_000), () => answer.destroy());
  else answer.end(file);
});
const service = await startTestService();
const root = await mkdtemp(join(tmpdir(), 'pellux-update-'));
const folder = join(root, 'update');

beforeAll(async () => {
  await new Promise<void>((resolve) => store.listen(0, '127.0.0.1', resolve));
  const url = `http://127.0.0.1:${(store.address() as AddressInfo).port}/updates/`;
  await writeFile(
    packagedUpdateFeedPath(root),
    JSON.stringify({ provider: 'generic', url, channel: 'latest' }),
  );
});
beforeEach(async () => {
  await rm(folder, { recursive: true, force: true });
  isCut = false;
  told = sha256;
  service.switches.instead = undefined;
  service.switches.release = release;
});
afterAll(async () => {
  store.close();
  await service.close();
  await rm(root, { recursive: true });
});

function start(isPackaged = true, platform = process.platform) {
  const statuses: UpdateStatus[] = [];
  const opened: string[] = [];
  const installed: string[] = [];
  const updater = createUpdater({
    service: service.device('studio'),
    channel: resolveUpdateDownloadChannel(
      hasPackagedUpdateFeed({ isPackaged, resourcesPath: root, exists: existsSync }),
    ),
    feedFile: packagedUpdateFeedPath(root),
    folder,
    platform,
    onStatus: (status) => statuses.push(status),
    openExternal: async (target) => void opened.push(target),
    install: async (path) => ({ ok: installed.push(path) > 1 }),
  });
  return { ...updater.handlers, statuses, opened, installed };
}

test('an installed application downloads the update, proves it and hands it to the installer', async () => {
  const app = start();
  expect(app['app:getUpdateStatus']()).toEqual({ state: 'idle' });
  await app['app:checkForUpdates']();
  const offer = { version: '1.5.0', channel: 'in-app' };
  expect(app.statuses).toEqual([{ state: 'checking' }, { state: 'available', ...offer }]);
  expect(await app['app:quitAndInstall']()).toMatchObject({ ok: false });

  expect(await app['app:openUpdateDownload']()).toEqual({ ok: true });
  await app['app:checkForUpdates']();
  await vi.waitFor(() => expect(app.statuses.at(-1)).toEqual({ state: 'downloaded', ...offer }));
  const steps = app.statuses.flatMap((status) => (status.state === 'downloading' ? [status.percent] : []));
  expect(steps.length).toBeGreaterThan(3);
  expect(steps).toEqual([...new Set(steps)].sort((a, b) => a - b));

  // The first attempt fails, and both presses of the second are one.
  for (const ok of [false, true, true]) expect(await app['app:quitAndInstall']()).toEqual({ ok });
  expect(app.installed).toHaveLength(2);
  expect(file.equals(await readFile(app.installed[0]))).toBe(true);
  expect(app.opened).toEqual([]);
});

test('the next run goes on with a download that was not installed, unless it is damaged', async () => {
  const first = start();
  await first['app:checkForUpdates']();
  await first['app:openUpdateDownload']();
  await vi.waitFor(() => expect(first.statuses.at(-1)).toMatchObject({ state: 'downloaded' }));

  const second = start();
  await second['app:checkForUpdates']();
  expect(second.statuses.map(({ state }) => state)).toEqual(['checking', 'downloaded']);
  await second['app:quitAndInstall']();
  expect(file.equals(await readFile(second.installed[0]))).toBe(true);

  await truncate(second.installed[0], 1_000_000);
  const third = start();
  await third['app:checkForUpdates']();
  expect(third.statuses.at(-1)).toMatchObject({ state: 'available' });
});

test('a check that ends during the download leaves it alone', async () => {
  const app = start();
  await app['app:checkForUpdates']();
  service.switches.delayMs = 300;
  const check = app['app:checkForUpdates']();
  await app['app:openUpdateDownload']();
  await check;
  service.switches.delayMs = undefined;
  await vi.waitFor(() => expect(app.statuses.at(-1)).toMatchObject({ state: 'downloaded' }));
  const states = app.statuses.map(({ state }) => state);
  expect(states.slice(states.indexOf('downloading'))).not.toContain('available');
});

test('a broken or a wrong file is never kept, and can be asked for again', async () => {
  const app = start();
  const faults = [
    () => (isCut = true),
    () => (told = 'ab'.repeat(32)),
    // It could go on until the disk is full.
    () => (toldSize = file.length - 1),
    // Only the service vouches for a file.
    () => (service.switches.release = { ...release, sha256: ['cd'.repeat(32)] }),
    () => (service.switches.release = { ...release, sha256: undefined }),
  ];
  for (const fault of faults) {
    [isCut, told, toldSize] = [false, sha256, file.length];
    fault();
    await app['app:checkForUpdates']();
    await app['app:openUpdateDownload']();
    await vi.waitFor(
      () => expect(app.statuses.at(-1)).toMatchObject({ state: 'error', offer: { version: '1.5.0' } }),
      10_000,
    );
    expect(await readdir(folder)).toEqual([]);
  }
  expect(await app['app:quitAndInstall']()).toMatchObject({ ok: false });
  service.switches.release = release;
  await app['app:checkForUpdates']();
  await app['app:openUpdateDownload']();
  await vi.waitFor(() => expect(app.statuses.at(-1)).toMatchObject({ state: 'downloaded' }));
});

test.each<[string, NodeJS.Platform, string, string | undefined]>([
  ['the service names the one installer', 'darwin', release.downloadUrl!, release.downloadUrl],
  ['the service names the package also on Linux', 'linux', release.downloadUrl!, release.downloadUrl],
  ['the website has what the service names none of', 'linux', '', PRODUCT_SETTINGS.websiteUrl],
  ['a plain address is not opened', 'win32', 'http://download.example/a.exe', undefined],
])('for the browser, %s', async (_name, platform, downloadUrl, expected) => {
  const app = start(false, platform);
  service.switches.release = { ...release, downloadUrl };
  await app['app:checkForUpdates']();
  expect(app.statuses.at(-1)).toMatchObject({ channel: 'browser' });
  expect(await app['app:openUpdateDownload']()).toMatchObject({ ok: Boolean(expected) });
  expect(app.opened).toEqual(expected ? [expected] : []);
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
