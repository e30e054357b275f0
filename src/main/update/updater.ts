import { mkdir, rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { VersionCheck } from '#shared/album-service-wire';
import type { RequestHandlers } from '#shared/bridge/channels';
import { APP_BUILD_NUMBER } from '#shared/build-info';
import { resolveUpdatePlatform } from '#shared/update-platform';
import type { AppActionResult, UpdateDownloadChannel, UpdateOffer, UpdateStatus } from '#shared/update-types';
import { isHttpsAddress } from '../net/external-url';
import type { AlbumService } from '../net/album-service';
import { downloadFile } from './download-file';

export interface UpdaterOptions {
  service: AlbumService;
  channel: UpdateDownloadChannel;
  /** Holds the downloaded installer and nothing else. */
  folder: string;
  onStatus(status: UpdateStatus): void;
  openExternal(address: string): Promise<void>;
  /** Ends the application first. */
  install(installer: string): void;
  fetch?: typeof globalThis.fetch;
}

export function createUpdater(options: UpdaterOptions) {
  const { service, channel, folder, fetch } = options;
  let status: UpdateStatus = { state: 'idle' };
  let offer: UpdateOffer | undefined;
  let sha256 = '';
  let installer = '';
  let running: Promise<void> | undefined;
  let isEnding = false;

  function show(next: UpdateStatus) {
    status = next;
    options.onStatus(next);
  }

  const hasDownload = () => status.state === 'downloading' || status.state === 'downloaded';

  async function askForRelease() {
    show({ state: 'checking' });
    const { ok, data, message } = await service.ask('checkVersion', {
      args: {
        platform: resolveUpdatePlatform(process.platform),
        buildNumber: APP_BUILD_NUMBER,
        channel: 'stable',
      },
    });
    // The user may have taken the known offer meanwhile.
    if (hasDownload()) return;
    if (!ok || !data) return show({ state: 'error', message: message || '检查更新失败，请稍后重试', offer });
    offer = data.hasUpdate && data.version ? describe({ ...data, version: data.version }) : undefined;
    sha256 = data.sha256 ?? '';
    show(offer ? { state: 'available', ...offer } : { state: 'not-available' });
  }

  function describe(release: VersionCheck & { version: string }): UpdateOffer {
    const { version, downloadUrl, forceUpdate, notes } = release;
    // What the application installs by itself must be what the service has named.
    const canDownload = isHttpsAddress(downloadUrl) && (channel === 'browser' || Boolean(release.sha256));
    return {
      version,
      channel,
      ...(canDownload && { downloadUrl }),
      ...(forceUpdate && { forceUpdate }),
      ...(notes && { notes }),
    };
  }

  /** Leaves a download alone, and what it has brought. */
  function check(): Promise<void> {
    if (hasDownload()) return Promise.resolve();
    running ??= askForRelease().finally(() => (running = undefined));
    return running;
  }

  async function download(wanted: UpdateOffer, address: string) {
    let percent = 0;
    show({ state: 'downloading', percent, ...wanted });
    try {
      await rm(folder, { recursive: true, force: true });
      await mkdir(folder, { recursive: true });
      installer = join(folder, `installer${extname(new URL(address).pathname)}`);
      const onProgress = (share: number) => {
        if (Math.floor(share * 100) <= percent) return;
        percent = Math.floor(share * 100);
        show({ state: 'downloading', percent, ...wanted });
      };
      await downloadFile({ address, sha256, target: installer, onProgress, fetch });
      show({ state: 'downloaded', ...wanted });
    } catch (error) {
      console.error('[updater] the download failed:', (error as Error).message);
      show({ state: 'error', message: '更新下载失败，请检查网络和磁盘空间后重试', offer: wanted });
    }
  }

  async function openDownload(): Promise<AppActionResult> {
    if (!offer?.downloadUrl) return { ok: false, message: '暂无下载地址' };
    if (channel === 'in-app') {
      if (!hasDownload()) void download(offer, offer.downloadUrl);
      return { ok: true };
    }
    try {
      await options.openExternal(offer.downloadUrl);
      return { ok: true };
    } catch (error) {
      console.error('[updater] the link could not be opened:', (error as Error).message);
      return { ok: false };
    }
  }

  return {
    check,
    handlers: {
      'app:checkForUpdates': check,
      'app:getUpdateStatus': () => status,
      'app:openUpdateDownload': openDownload,
      'app:quitAndInstall': () => {
        if (status.state !== 'downloaded') return { ok: false, message: '更新尚未下载完成' };
        // The last edits may take their time, and the button still works.
        if (!isEnding) options.install(installer);
        isEnding = true;
        return { ok: true };
      },
    } satisfies Partial<RequestHandlers>,
  };
}
