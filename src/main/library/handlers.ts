import { dirname, isAbsolute, join } from 'node:path';
import type { RequestHandlers } from '#shared/bridge/channels';
import { fromJson } from '#shared/bridge/codec';
import { openFolderDialogOptions } from '#shared/folder-picker-copy';
import type { LibraryPhoto } from '#shared/library-types';
import { isPhotoFile, PHOTO_EXTENSIONS } from '#shared/photo-files';
import { applyListChange, fingerprintOfList } from '#shared/photo-list-change';
import { createQueues } from '#shared/queues';
import type { DesktopShell } from '#shell/port';
import { inTurn } from '../file-turns';
import {
  assertSafeProjectId,
  parsePhotoIndex,
  photoIndexPath,
  readPhotoIndexText,
  rescuePhotoIndex,
  writePhotoIndex,
} from './photo-index-cache';
import type { PhotoThumbRegistry } from './photo-thumb-registry';
import { runScan } from './library-processes';
import type { ReplacedPhoto } from './replaced-photos';

export function libraryHandlers(
  { dialogs, folders }: Pick<DesktopShell, 'dialogs' | 'folders'>,
  registry: PhotoThumbRegistry,
  /** Hears of a photo that has taken another one's place, before the page does. */
  onReplaced: (photo: ReplacedPhoto) => Promise<void>,
) {
  const indexFolder = join(folders.data, 'photo-index');
  const shotsFolder = join(folders.data, 'photo-shots');
  /** The records whose files have been compared with what lay at their paths before. */
  const compared = new WeakSet<LibraryPhoto>();
  /** By project, since one drive may not answer for long. */
  const comparing = createQueues<string>();
  /** Where dialogs begin: not every system remembers it. */
  let lastPlace = folders.pictures;
  /** Read or written last. */
  let lastList: { projectId: string; photos: readonly LibraryPhoto[] } | undefined;

  async function keepList(projectId: string, photos: readonly LibraryPhoto[]) {
    assertSafeProjectId(projectId);
    // Also when the disk is full: the photos are to be seen all the same.
    await writePhotoIndex(indexFolder, projectId, register(projectId, photos));
  }

  function register(projectId: string, photos: readonly LibraryPhoto[]) {
    const valid = photos.filter(isPhotoRecord);
    lastList = { projectId, photos: valid };
    registry.replaceProject(projectId, valid);
    return valid;
  }

  async function findReplaced(projectId: string): Promise<ReplacedPhoto[]> {
    const photos = lastList?.projectId === projectId ? lastList.photos : [];
    if (photos.every((photo) => compared.has(photo))) return [];
    // By their files: to hand a long list over would hold up the event loop.
    const [notesFile, indexFile] = [shotsFolder, indexFolder].map((at) => photoIndexPath(at, projectId));
    // The list may still be on its way to the disk.
    await inTurn(indexFile, async () => {});
    const replaced = await runScan('findReplacedPhotos', [notesFile, indexFile]);
    for (const photo of replaced) await onReplaced(photo);
    // Those are answered again until the page's list has followed: it may have been left meanwhile.
    const parted = new Set(replaced.map(({ from }) => from));
    for (const photo of photos) if (!parted.has(photo.id)) compared.add(photo);
    return replaced;
  }

  return {
    async 'library:openFolder'() {
      const folder = await dialogs.openFolder({ ...openFolderDialogOptions(), startIn: lastPlace });
      if (folder) lastPlace = dirname(folder);
      return folder;
    },
    async 'library:openPhotos'() {
      const paths = await dialogs.openFiles({
        title: '选择照片',
        filters: [{ name: '照片', extensions: PHOTO_EXTENSIONS }],
        multiple: true,
        startIn: lastPlace,
      });
      if (paths.length > 0) lastPlace = dirname(paths[0]);
      return paths.length > 0 ? runScan('resolvePaths', [paths]) : null;
    },
    'library:scanFolder': (folder) => runScan('scanFolder', [folder]),
    'library:resolvePaths': (paths) => runScan('resolvePaths', [paths]),
    'library:countUnopenable': (paths) => runScan('countUnopenable', [paths]),
    'library:projectRootFromDrop': (paths) => runScan('projectRootFromDrop', [paths]),
    'library:registerCovers': async (photos) => registry.replaceCovers(photos.filter(isPhotoRecord)),

    async 'library:readPhotoIndex'(projectId) {
      const text = await readPhotoIndexText(indexFolder, projectId);
      if (!text) return null;
      // The page reads the list meanwhile, and can't ask for thumbnails before this has run.
      setImmediate(() => {
        const photos = parsePhotoIndex(text);
        if (photos) register(projectId, photos);
      });
      return fromJson<LibraryPhoto[]>(text);
    },
    async 'library:rescuePhotoIndex'(projectId) {
      const photos = await rescuePhotoIndex(indexFolder, projectId);
      return photos && register(projectId, photos);
    },
    'library:writePhotoIndex': keepList,
    async 'library:changePhotoIndex'(projectId, fingerprintBefore, change) {
      if (lastList?.projectId !== projectId || fingerprintOfList(lastList.photos) !== fingerprintBefore) {
        return false;
      }
      await keepList(projectId, applyListChange(lastList.photos, change));
      return true;
    },
    'library:findReplacedPhotos': (projectId) => comparing.inTurn(projectId, () => findReplaced(projectId)),
  } satisfies Partial<RequestHandlers>;
}

/** The page names the files whose thumbnails it will ask for: nothing but photos may be among them. */
function isPhotoRecord(photo: LibraryPhoto | null): photo is LibraryPhoto {
  return typeof photo?.path === 'string' && isAbsolute(photo.path) && isPhotoFile(photo.path);
}
