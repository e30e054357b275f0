import { mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { VersionCheck } from '#shared/album-service-wire';
import type { RequestHandlers } from '#shared/bridge/channels';
import { APP_BUILD_NUMBER } from '#shared/build-info';
import { PRODUCT_SETTINGS } from '#shared/product-settings';
import { resolveUpdatePlatform } from '#shared/update-platform';
import type { AppActionResult, UpdateDownloadChannel, UpdateOffer, UpdateStatus } from '#shared/update-types';
import { isHttpsAddress } from '../net/external-url';
import type { AlbumService } from '../net/album-service';
import { downloadFile, findDownloaded } from './download-file';
import { newestFile } from './newest-file';

export interface UpdaterOptions {
  service: AlbumService;
  channel: UpdateDownloadChannel;
  /** Where the package has it. */
  feedFile: string;
  /** Holds the downloaded installer and nothing else. */
  folder: string;
  platform?: NodeJS.Platform;
  onStatus(status: UpdateStatus): void;
  openExternal(address: string): Promise<void>;
  /** Ends the application, unless it answers a failure. */
  install(installer: string): Promise<AppActionResult>;
}

export function createUpdater(options: UpdaterOptions) {
  const { service, channel, feedFile, folder } = options;
  const platform = resolveUpdatePlatform(options.platform ?? process.platform);
  let status: UpdateStatus = { state: 'idle' };
  let offer: UpdateOffer | undefined;
  let known: string[] = [];
  let installer = '';
  let running: Promise<void> | undefined;
  let installing: Promise<AppActionResult> | undefined;

  function show(next: UpdateStatus) {
    status = next;
    options.onStatus(next);
  }

  const hasDownload = () => status.state === 'downloading' || status.state === 'downloaded';

  async function askForRelease() {
    show({ state: 'checking' });
    const { ok, data, message } = await service.ask('checkVersion', {
      args: { platform, buildNumber: APP_BUILD_NUMBER, channel: 'stable' },
    });
    // The last run may have ended before a slow disk had it installed.
    const kept =
      channel === 'in-app' && data?.hasUpdate ? await findDownloaded(folder, data.sha256 ?? []) : null;
    // The user may have taken the known offer meanwhile.
    if (hasDownload()) return;
    if (!ok || !data) return show({ state: 'error', message: message || '检查更新失败，请稍后重试', offer });
    offer = data.hasUpdate && data.version ? describe({ ...data, version: data.version }) : undefined;
    known = data.sha256 ?? [];
    if (!offer) return show({ state: 'not-available' });
    if (kept) installer = kept;
    show({ state: kept ? 'downloaded' : 'available', ...offer });
  }

  function describe(release: VersionCheck & { version: string }): UpdateOffer {
    const { version, forceUpdate, notes } = release;
    // Linux has several kinds of package: the service may name none of them.
    const places = [release.downloadUrl, platform === 'linux' && PRODUCT_SETTINGS.websiteUrl];
    const downloadUrl = places.find(isHttpsAddress);
    return {
      version,
      channel,
      ...(channel === 'browser' && downloadUrl && { downloadUrl }),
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

  async function download(wanted: UpdateOffer) {
    let percent = 0;
    show({ state: 'downloading', percent, ...wanted });
    try {
      await rm(folder, { recursive: true, force: true });
      await mkdir(folder, { recursive: true });
      const { file, ...found } = await newestFile(feedFile);
      // The feed tells which file is for this machine, the service whether it belongs to the release.
      if (!known.includes(found.sha256)) throw new Error(`the service does not know ${file}`);
      installer = join(folder, basename(file));
      const onProgress = (share: number) => {
        if (Math.floor(share * 100) <= percent) return;
        percent = Math.floor(share * 100);
        show({ state: 'downloading', percent, ...wanted });
      };
      await downloadFile({ ...found, target: installer, onProgress });
      show({ state: 'downloaded', ...wanted });
    } catch (error) {
      console.error('[updater] the download failed:', (error as Error).message);
      show({ state: 'error', message: '更新下载失败，请检查网络和磁盘空间后重试', offer: wanted });
    }
  }

  async function openDownload(): Promise<AppActionResult> {
    if (offer && channel === 'in-app') {
      if (!hasDownload()) void download(offer);
      return { ok: true };
    }
    if (!offer?.downloadUrl) return { ok: false, message: '暂无下载地址' };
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
    /** What waits for the application's end. */
    downloaded: () => (status.state === 'downloaded' && !installing ? installer : null),
    handlers: {
      'app:checkForUpdates': check,
      'app:getUpdateStatus': () => status,
      'app:openUpdateDownload': openDownload,
      async 'app:quitAndInstall'() {
        if (status.state !== 'downloaded') return { ok: false, message: '更新尚未下载完成' };
        // The last edits may take their time, and the button still works.
        const result = await (installing ??= options.install(installer));
        if (!result.ok) installing = undefined;
        return result;
      },
    } satisfies Partial<RequestHandlers>,
  };
}
