import type { RequestHandlers } from '#shared/bridge/channels';
import type { CloudLinkSnapshot } from '#shared/cloud-link-types';
import type { ShellFolders } from '#shell/port';
import { defaultAlbumFolder } from './album-folder';

export function cloudLinkHandlers({ folders }: { folders: ShellFolders }) {
  const snapshot: CloudLinkSnapshot = {
    binding: null,
    enabled: false,
    transferItems: [],
    uploadedFileNames: [],
    boundMachineCount: null,
    oldestPendingCtime: null,
  };

  return {
    'cloudLink:getSnapshot': () => snapshot,
    'cloudLink:defaultDownloadDir': (albumName, albumId) =>
      defaultAlbumFolder(folders.pictures, albumName, albumId),
  } satisfies Partial<RequestHandlers>;
}
