import { totalmem } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { serveConnection } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import { openDesktopShell } from '#shell/index';
import { version } from '../../package.json';
import { appHandlers } from './app-handlers';
import { serveAssets } from './asset-scheme';
import { cloudLinkHandlers } from './cloud-link/handlers';
import { warmUpDecodeChild } from './editor/decode-preview-process-host';
import { editorHandlers } from './editor/handlers';
import { applyPhotoSwitchMainCachePolicy } from './editor/photo-switch-machine-policy';
import { libraryHandlers } from './library/handlers';
import { PhotoThumbRegistry } from './library/photo-thumb-registry';
import { serveThumbnails } from './library/thumb-protocol';
import { machineHandlers } from './machine-handlers';
import {
  resolveApplicationResources,
  resolvePackagedPreload,
  resolvePackagedRenderer,
} from './packaged-out-path';

const moduleFolder = dirname(fileURLToPath(import.meta.url));
const resources = resolveApplicationResources(moduleFolder);

const shell = await openDesktopShell({ name: 'orvane-tavio', title: 'Orvane Tavio' });

applyPhotoSwitchMainCachePolicy(totalmem());

const thumbRegistry = new PhotoThumbRegistry();
const thumbFolder = join(shell.folders.cache, 'thumbnails');

const bridge = createBridgeRegistry();
bridge.serve(appHandlers({ shell, version }));
bridge.serve(machineHandlers({ shell }));
bridge.serve(libraryHandlers(shell, thumbRegistry));
bridge.serve(editorHandlers(shell.folders, thumbFolder));
bridge.serve(cloudLinkHandlers({ folders: shell.folders }));

shell.serveScheme('pellux-asset', serveAssets(resources));
shell.serveScheme('pellux-thumb', serveThumbnails(thumbRegistry, thumbFolder));

const window = await shell.openWindow({
  page: resolvePackagedRenderer(moduleFolder),
  preload: resolvePackagedPreload(moduleFolder),
  width: 1440,
  height: 900,
  storage: {
    file: join(shell.folders.data, 'page-storage.json'),
    secretKeys: ['orvane.auth.v1'],
    encrypt: (value) => value,
    decrypt: (stored) => stored,
  },
  settings: { served: bridge.served() },
});
serveConnection(bridge, window.connection);
warmUpDecodeChild();
