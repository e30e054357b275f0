/** One photo of a project. A list never holds a path or an id twice. */
export interface LibraryPhoto {
  /** A random UUID, never derived from the path. */
  id: string;
  /** Absolute. */
  path: string;
  name: string;
  /** Lower-case, without the dot. */
  ext: string;
  size: number;
  mtimeMs: number;
  /** Only on photos whose file was found gone. */
  missing?: true;
}

export interface ScanResult {
  folderPath: string;
  /** In name order. */
  photos: LibraryPhoto[];
  /** Folders read, the scanned one included. */
  scannedDirs: number;
  elapsedMs: number;
}

export type PhotoFlag = 'pick' | 'none' | 'reject';
export type PhotoColorLabel = 'red' | 'yellow' | 'green' | 'blue' | 'purple' | 'none';

export interface PhotoMarks {
  /** 0..5 */
  rating: number;
  flag: PhotoFlag;
  colorLabel: PhotoColorLabel;
}

/** What a photo without stored marks has. */
export const DEFAULT_PHOTO_MARKS: Readonly<PhotoMarks> = { rating: 0, flag: 'none', colorLabel: 'none' };

/** A change of a photo's id, which everything stored under the old one follows. */
export interface PhotoIdRemap {
  from: string;
  to: string;
  path: string;
}

/** A folder project rescans its folder; a selection project looks again at exactly its source paths. */
export type ProjectSourceMode = 'folder' | 'selection';

/** Times are milliseconds since the epoch. */
export interface ProjectRecord {
  id: string;
  name: string;
  /** The folder; of a selection the deepest common one, of a cloud album its download folder. */
  path: string;
  photoCount: number;
  /** Only the first photos of the list: the project's index in the main process holds all. */
  photos?: LibraryPhoto[];
  coverPhotoIds?: string[];
  editedCount?: number;
  createdAt: number;
  updatedAt: number;
  /** Set while the project is in the trash. */
  deletedAt?: number | null;
  sourceMode?: ProjectSourceMode;
  sources?: string[];
  /** Photos the user took out, which a scan of the folder must not bring back. */
  removedPaths?: string[];
  /** Files that were exported into the project's own folder, which are none of its photos. */
  exportedPaths?: string[];

  /** Absent for a local project. The fields below belong to cloud albums. */
  kind?: 'cloud' | 'local';
  cloudAlbumId?: number;
  /** Copies that the user has added while the photos themselves had lost their files: each stands for its photo. */
  standInPaths?: string[];
  /** The account that owns this card on this machine. */
  cloudOwnerUserId?: number;
  /** False once the owner's album list no longer held the album. */
  cloudSyncVisible?: boolean;
  coverImageUrl?: string;
  /** Photos still to be downloaded. */
  pendingCount?: number;
  enableManualRetouch?: boolean;
  enableAiRetouch?: boolean;
  invitationCode?: string;
  /** A date and time, as the album service gives it. */
  activityEndTime?: string;
  /** False for an album that the account has joined. */
  cloudIsOwner?: boolean;
}
