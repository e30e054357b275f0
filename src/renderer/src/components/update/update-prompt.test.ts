/*
 * Sends the prompt sequences of update statuses and reads back its visibility, button label,
 * disabled state and error text. The bridge, the session storage and the question asked before
 * work is lost are stubs, so the prompt's own decisions are what is tested. The storage is new for
 * each test, while the bridge stubs are created once for all of them. Answers that differ from the
 * defaults are queued for one call at a time.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { UpdateOffer, UpdateStatus } from '#shared/update-types';
import { mayEnd } from '../ask-before-loss';
import { createUpdatePrompt } from './update-prompt';

// The answer is yes unless a test queues another, so an install normally goes on to
// `quitAndInstall`.
vi.mock('../ask-before-loss', () => ({ mayEnd: vi.fn(async () => true) }));

const browser: UpdateOffer = {
  version: '1.5.0',
  channel: 'browser',
  downloadUrl: 'https://example.com/a.dmg',
};
/** Its file comes from the feed. */
const inApp: UpdateOffer = { version: '1.5.0', channel: 'in-app' };
const available = (offer: UpdateOffer): UpdateStatus => ({ state: 'available', ...offer });
const downloading = (percent: number): UpdateStatus => ({ state: 'downloading', percent, ...inApp });

/**
 * `quitAndInstall` refuses without a message, which makes the prompt fall back to its own text.
 */
const app = {
  openUpdateDownload: vi.fn(async (): Promise<{ ok: boolean; message?: string }> => ({ ok: true })),
  quitAndInstall: vi.fn(async () => ({ ok: false })),
};
vi.stubGlobal('api', { app });

beforeEach(() => {
  // A version put off in one test would otherwise keep the same 1.5.0 offer hidden in the next.
  const stored = new Map<string, string>();
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  });
});

/** A failed check says so beside the offer it could not renew. */
const failed: UpdateStatus = { state: 'error', message: '检查更新失败', offer: browser };

test('an offer shows by itself once, and after "later" only when the user asks', () => {
  const prompt = createUpdatePrompt();
  // This error carries no offer and none is known yet, so there is nothing to show.
  prompt.showOffer({ state: 'error', message: '检查更新失败' }, false);
  expect(prompt.visible.value).toBe(false);
  prompt.showOffer(available(browser), false);
  expect(prompt.visible.value).toBe(true);
  prompt.dismiss();
  // The first two are held back by the launch flag and by the stored version. 1.6.0 differs from
  // the stored 1.5.0, so there the flag alone holds it back.
  for (const status of [available(browser), failed, available({ ...browser, version: '1.6.0' })]) {
    prompt.showOffer(status, false);
    expect(prompt.visible.value, JSON.stringify(status)).toBe(false);
  }
  prompt.showOffer(available(browser), true);
  expect(prompt.visible.value).toBe(true);
  prompt.dismiss();

  // The page was loaded again in the same window.
  const reloaded = createUpdatePrompt();
  // A new prompt starts with its flag unset; only the version in the session storage keeps it
  // hidden.
  reloaded.showOffer(available(browser), false);
  expect(reloaded.visible.value).toBe(false);
});

test('a forced offer stays until it is done, unless it leads nowhere', async () => {
  const prompt = createUpdatePrompt();
  // `dismiss` returns early for a forced offer. The browser offer also calls it after opening its
  // link, and must stay visible all the same.
  for (const offer of [inApp, browser]) {
    prompt.showOffer(available({ ...offer, forceUpdate: true }), false);
    prompt.dismiss();
    await prompt.handleDownload();
    expect(prompt.visible.value, offer.channel).toBe(true);
  }

  // Without an address a browser offer doesn't count as forced, so it can be put off.
  prompt.showOffer(available({ version: '1.5.0', channel: 'browser', forceUpdate: true }), false);
  expect(prompt.primaryDisabled.value).toBe(true);
  expect(prompt.primaryLabel.value).toBe('暂无下载地址');
  prompt.dismiss();
  expect(prompt.visible.value).toBe(false);
});

test('a download that fails can be started again; one put out of sight comes back at its end', async () => {
  const prompt = createUpdatePrompt();
  prompt.showOffer(available(inApp), false);
  expect(prompt.primaryLabel.value).toBe('立即更新');
  await prompt.handleDownload();
  prompt.showOffer(downloading(42.6), false);
  expect(prompt.primaryLabel.value).toBe('下载中 43%');
  prompt.dismiss();
  prompt.showOffer(downloading(50), false);
  expect(prompt.visible.value).toBe(false);

  // The phase was still "downloading" while hidden, which makes this failure due at once.
  prompt.showOffer({ state: 'error', message: '更新下载失败', offer: inApp }, false);
  expect(prompt.visible.value).toBe(true);
  expect(prompt.openError.value).toBe('更新下载失败');
  expect(prompt.primaryDisabled.value).toBe(false);
  expect(prompt.primaryLabel.value).toBe('立即更新');

  prompt.showOffer({ state: 'downloaded', ...inApp }, false);
  expect(prompt.openError.value).toBe('');
  // One refusal is queued: the first click ends before the install, the second gets the default
  // yes.
  vi.mocked(mayEnd).mockResolvedValueOnce(false);
  await prompt.handleDownload();
  expect(app.quitAndInstall).not.toHaveBeenCalled();
  await prompt.handleDownload();
  expect(app.quitAndInstall).toHaveBeenCalled();
  expect(prompt.openError.value).toBe('无法重启安装，请稍后重试');
});

test('what the system refuses is told, and the button works again', async () => {
  const prompt = createUpdatePrompt();
  prompt.showOffer(available(browser), false);
  app.openUpdateDownload.mockResolvedValueOnce({ ok: false });
  await prompt.handleDownload();
  expect(prompt.openError.value).toBe('无法打开下载链接，请稍后重试');
  app.openUpdateDownload.mockRejectedValueOnce(new Error('xdg-open is missing'));
  await prompt.handleDownload();
  expect(prompt.openError.value).toBe('xdg-open is missing');
  // With the default success the link opens, and a browser offer then dismisses itself.
  await prompt.handleDownload();
  expect(prompt.visible.value).toBe(false);
});
