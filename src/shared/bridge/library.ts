import type { LibraryPhoto, PhotoIdRemap, ScanResult } from '../library-types';
import type { PhotoListChange } from '../photo-list-change';
import { local, request } from './entry';

export const library = {
  /** Null after a cancelled dialog. */
  openFolder: request<string | null>()(() => []),
  scanFolder: request<ScanResult>()((folderPath: string) => [folderPath]),
  openPhotos: request<LibraryPhoto[] | null>()(() => []),
  resolvePaths: request<LibraryPhoto[]>()((paths: string[]) => [paths]),
  /** Of the photos there, those that can't be opened by their names. */
  countUnopenable: request<number>()((paths: string[]) => [paths]),
  projectRootFromDrop: request<string | null>()((paths: string[]) => [paths]),
  /** Of projects that are not opened, thumbnails are served for these photos alone. */
  registerCovers: request<void>()((photos: LibraryPhoto[]) => [photos]),
  /** Null for a project without an index. */
  readPhotoIndex: request<LibraryPhoto[] | null>()((projectId: string) => [projectId]),
  /** What can still be read of a damaged index, which is kept aside. Null when there is none. */
  rescuePhotoIndex: request<LibraryPhoto[] | null>()((projectId: string) => [projectId]),
  writePhotoIndex: request<void>()((projectId: string, photos: LibraryPhoto[]) => [projectId, photos]),
  /** For a long list, of which little has changed. False when the main process holds another one than the page. */
  changePhotoIndex: request<boolean>()(
    (projectId: string, fingerprintBefore: string, change: PhotoListChange) => [
      projectId,
      fingerprintBefore,
      change,
    ],
  ),
  /**
   * The photos of the project in whose place now lies another one, which goes by the new id: nothing that is stored
   * under the old one belongs to it. The main process has the project's list.
   */
  findReplacedPhotos: request<PhotoIdRemap[]>()((projectId: string) => [projectId]),
  getPathForFile: local<(file: object) => string>(),
};
