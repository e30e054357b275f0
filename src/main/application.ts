/*
 * Wires the main process together in one pass. Log, caches, service, updater, session and cloud
 * link are built first, then the handlers made from them are served on one bridge, and then the
 * window is opened and connected to that bridge. The bridge's `push` and the one held session are
 * what link the parts to the page and to each other. Work for the exit is registered along the
 * way, and tidying, the update check and the warm-up start once the page has loaded.
 */
import { existsSync } from 'node:fs';
import { totalmem } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { AUTH_STORAGE_KEY } from '#shared/auth-types';
import type { RequestHandlers } from '#shared/bridge/channels';
import { serveConnection } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import {
  hasPackagedUpdateFeed,
  packagedUpdateFeedPath,
  resolveUpdateDownloadChannel,
} from '#shared/update-feed';
import { removeAbandonedBelow } from '#shell/left-behind';
import type { DesktopShell } from '#shell/port';
import { version } from '../../package.json';
import { aiRuntimeHandlers } from './ai/handlers';
import { modelFolders } from './ai/model-files';
import { appHandlers } from './app-handlers';
import { serveAssets } from './asset-scheme';
import { authHandlers } from './auth/handlers';
import { createHeldSession } from './auth/held-session';
import { cloudLinkHandlers } from './cloud-link/handlers';
import { serveAlbumMedia } from './cloud-link/media-scheme';
import { createLinkService } from './cloud-link/service';
import { setCullingCacheDir } from './culling/analysis-cache';
import { cullingHandlers } from './culling/handlers';
import { warmUpDecodeChild } from './editor/decode-preview-process-host';
import { exportHandlers } from './editor/export/handlers';
import { editorHandlers } from './editor/handlers';
import { partFromReplacedPhoto } from './editor/photo-edit-handlers';
import { applyPhotoSwitchMainCachePolicy } from './editor/photo-switch-machine-policy';
import { styleLutHandlers } from './editor/style-lut-handlers';
import { turnsDone } from './file-turns';
import { libraryHandlers } from './library/handlers';
import { warmUpLibraryProcesses } from './library/library-processes';
import { PhotoThumbRegistry } from './library/photo-thumb-registry';
import { serveThumbnails } from './library/thumb-protocol';
import { keepLog } from './log-file';
import { machineHandlers } from './machine-handlers';
import { openAlbumService } from './net/open-album-service';
import { sayOffline } from './net/say-offline';
import { isPackaged, resolveInstallationResources, resolvePackagedPreload } from './packaged-out-path';
import { secretText } from './secret-text';
import { createInstallation, removeBrokenOffCopies, runningApplication } from './update/install';
import { createUpdater } from './update/updater';

/**
 * ES modules have no `__dirname`. The lookups of the resources, the preload and the service all
 * start from this folder.
 */
const moduleFolder = dirname(fileURLToPath(import.meta.url));

/** Puts the application together, and shows its page in the shell's window. */
export async function openApplication(shell: DesktopShell) {
  const logFolder = join(shell.folders.data, 'logs');
  keepLog(logFolder);
  applyPhotoSwitchMainCachePolicy(totalmem());
  setCullingCacheDir(join(shell.folders.cache, 'culling'));

  // The library, the export and the thumbnail scheme get this same instance; separate ones would
  // not see each other's entries.
  const thumbRegistry = new PhotoThumbRegistry();
  const thumbFolder = join(shell.folders.cache, 'thumbnails');

  // Made long before its handlers are served, because the updater, the session and the link need
  // its `push` when they are built.
  const bridge = createBridgeRegistry();
  const { service, hosts, deviceId } = openAlbumService(shell, moduleFolder);

  const installationResources = resolveInstallationResources(moduleFolder);
  // May be null. The update channel below and the removal of broken-off copies at the end both
  // depend on it.
  const application = runningApplication();
  const hasFeed = hasPackagedUpdateFeed({
    isPackaged: isPackaged(moduleFolder),
    resourcesPath: installationResources,
    exists: existsSync,
  });
  const installation = createInstallation(shell, application);
  const updater = createUpdater({
    service,
    // An AppImage that was unpacked has the feed, and no file that could be replaced.
    channel: resolveUpdateDownloadChannel(hasFeed && (application !== null || process.platform === 'win32')),
    feedFile: packagedUpdateFeedPath(installationResources),
    folder: join(shell.folders.cache, 'update'),
    onStatus: (status) => bridge.push('app:updateStatus', status),
    openExternal: shell.openExternal,
    install: installation.install,
  });
  // Comes after all other work at the end, since a slow disk may take all the time that there is.
  shell.onExit((signal, restarts) => installation.finish(updater.downloaded(), signal, restarts));

  // The album scheme, the link and the account handlers share this one session, so a token rotated
  // during a request of one is what the others send next. Session and link take the plain service;
  // the auth and cloud link handlers get it wrapped in `sayOffline`.
  const session = createHeldSession(service, bridge.push);
  const link = createLinkService({
    service,
    session,
    push: bridge.push,
    file: join(shell.folders.data, 'cloud-link.json'),
    pictures: shell.folders.pictures,
  });
  shell.onExit(link.close);

  // If two groups defined the same channel, the later one would silently win. `satisfies` makes
  // the compiler report a required channel that no group provides.
  bridge.serve({
    ...appHandlers({ shell, version, installationResources }),
    ...updater.handlers,
    ...machineHandlers({ shell }),
    ...libraryHandlers(shell, thumbRegistry, partFromReplacedPhoto(shell.folders, thumbFolder)),
    ...editorHandlers(shell.folders, thumbFolder),
    ...exportHandlers({ shell, push: bridge.push, photos: thumbRegistry }),
    ...styleLutHandlers(shell),
    ...aiRuntimeHandlers({ shell, logFolder, installation: dirname(installationResources) }),
    ...cullingHandlers(bridge),
    ...authHandlers({ service: sayOffline(service), session, hosts, shell }),
    ...cloudLinkHandlers({ service: sayOffline(service), session, link, push: bridge.push, shell, deviceId }),
  } satisfies RequestHandlers);
  shell.onExit(turnsDone);

  // The schemes are served before the window opens, since its page may ask for their files as soon
  // as it starts to load.
  shell.serveScheme('pellux-asset', serveAssets(modelFolders()));
  shell.serveScheme('pellux-album', serveAlbumMedia(service, session));
  shell.serveScheme('pellux-thumb', serveThumbnails(thumbRegistry, thumbFolder));

  // `bridge.served()` is read while these arguments are put together, so all handlers must have
  // been served by now. The secret key is awaited at the same point, before the window exists.
  const window = await shell.openWindow({
    preload: resolvePackagedPreload(moduleFolder),
    storage: {
      file: join(shell.folders.data, 'page-storage.journal'),
      formerFile: join(shell.folders.data, 'page-storage.json'),
      secretKeys: [AUTH_STORAGE_KEY],
      ...secretText(await shell.secretKey()),
    },
    settings: { served: bridge.served() },
    // A paste onto thousands of photos takes a slow disk that long.
    closeTimeoutMs: 15_000,
  });
  // The page may send requests while it loads, so the bridge is connected before the load is
  // awaited.
  serveConnection(bridge, window.connection);
  // The work below waits for the page, so that it does not compete with the start. The calls
  // marked `void` run on unawaited and do not delay the end of this function.
  await window.loaded;
  if (application) removeBrokenOffCopies(application);
  void removeAbandonedBelow(shell.folders.data);
  void updater.check();
  warmUpDecodeChild();
  warmUpLibraryProcesses();
}
