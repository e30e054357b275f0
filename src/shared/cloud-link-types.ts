/** The link between this machine and one cloud album. Date-times are texts as the service gives them. */

export interface CloudLinkBinding {
  albumId: number;
  albumName: string;
  /** Also the folder of the album's project. */
  downloadDir: string;
}

export interface CloudTransferItem {
  id: string;
  kind: 'download' | 'upload';
  fileName: string;
  localPath?: string;
  /** 'skipped': the file was there already, or `error` tells why it doesn't come. */
  status: 'queued' | 'running' | 'success' | 'failed' | 'skipped';
  /** 0..1 */
  progress: number;
  error?: string;
  /** It was refused after it had waited: nobody asks any more how it ended. */
  isLate?: boolean;
}

/** The main process's whole link state. The page replaces it and never edits it in place. */
export interface CloudLinkSnapshot {
  binding: CloudLinkBinding | null;
  /** The automatic download runs. */
  enabled: boolean;
  /** Newest first. */
  transferItems: CloudTransferItem[];
  uploadedFileNames: string[];
  originalsDir?: string;
  /** Photos are exported into it before they are uploaded. */
  retouchedDir?: string;
  /** Null: not known. */
  boundMachineCount: number | null;
  /** When the oldest original that still waits was made, in seconds since the epoch. */
  oldestPendingCtime: number | null;
  /** Why the download stands still, for the user. It was switched off for that when `enabled` is false. */
  problem?: string;
}

export interface BindAlbumRequest {
  token: string;
  albumId: number;
  albumName: string;
  /** Left out: the album's default folder. */
  downloadDir?: string;
}

/** 'manual': only albums whose photos are retouched by hand. */
export type AlbumListScope = 'manual' | 'all';

export interface CloudAlbumSummary {
  albumId: number;
  albumName: string;
  /** May be empty. */
  coverImage: string;
  /** Originals that wait to be downloaded and retouched. */
  pendingCount: number;
  photoCount?: number;
  /** Absent counts as true. */
  enableManualRetouch?: boolean;
  enableAiRetouch?: boolean;
  invitationCode: string;
  activityEndTime: string;
  isOwner?: boolean;
  ownerUserId?: number;
}

/** An album in the cloud's trash. */
export interface DeletedCloudAlbum {
  albumId: number;
  albumName: string;
  coverImage: string;
  deletedAt: string;
  /** Present while the album can be restored. */
  expiresAt?: string;
  retainDays: number;
}

/** Where a photo of a cloud project stands, in the order of the work. */
export const WORKFLOW_STATUSES = ['cloudPending', 'localPending', 'retouchedPending', 'uploaded'] as const;
export type CloudPhotoState = (typeof WORKFLOW_STATUSES)[number];

/** The service's marks on one photo. */
export interface PhotoMetaItem {
  fileName: string;
  /** A `CloudPhotoState` when the service knows one; other texts are ignored. */
  status?: string;
  rejected: boolean;
  hidden: boolean;
  /** Its finished picture came from another machine. */
  isFromOther?: boolean;
}

export interface PhotoMetaQuery {
  /** From 1. */
  page: number;
  pageSize: number;
  includeHidden: boolean;
  /** Only photos with later changes than this one. */
  changedAfter?: number;
}

export interface PhotoMetaPage {
  list: PhotoMetaItem[];
  /** Of all pages. */
  total: number;
  /** The newest change of the album's photos. */
  lastChange?: number;
}

/** Marks left out stay as they are. */
export interface PhotoMetaUpdate {
  albumId: number;
  fileNames: string[];
  rejected?: boolean;
  hidden?: boolean;
}

export interface CategoryMove {
  albumId: number;
  categoryId: number;
  fileNames: string[];
}

export interface CategoryMoveAnswer {
  moved: number;
  skipped: number;
}

/** One machine's hold on a photo while it is retouched there. */
export interface PhotoClaim {
  fileName: string;
  /** May be empty. */
  deviceName: string;
}

export interface ClaimAnswer {
  /** Names that this machine holds now. */
  claimed: string[];
  /** What other machines hold. */
  conflicts: PhotoClaim[];
}

export interface ClaimList {
  mine: PhotoClaim[];
  foreign: PhotoClaim[];
}

/** The service packs an album's retouched photos into the owner's cloud drive. */
export interface AlbumPackTask {
  /** 'partial': some photos failed. */
  status: 'pending' | 'running' | 'success' | 'partial' | 'failed';
  total: number;
  done: number;
  failed: number;
  createdAt: string;
  /** Photos that its client doesn't see as they are now: sent back, shown again or given other stickers since. */
  outdated?: number;
  /** This and the texts below are empty when there is nothing to tell. */
  shareLink: string;
  sharePwd: string;
  errorMsg: string;
}

export interface CloudUploadJob {
  /** The exported JPEG. */
  localPath: string;
  /** Of the photo's original, whole: its number names the photo in the album. */
  originalFileName: string;
  /** The album's last change that was seen before a long export: what other machines have sent since stays. */
  seenChange?: number;
}

export interface CloudUploadAnswer {
  succeeded: number;
  failed: number;
}

/** The open cloud project's figures, in photos. */
export interface AlbumProgress {
  /** An estimate; 0 for albums that nobody retouches by hand. */
  cloudPending: number;
  localPending: number;
  retouchedPending: number;
  uploaded: number;
  /** Of these, what a pack takes: viewers see neither hidden nor rejected ones. */
  packable: number;
  /** In the library's order. */
  retouchedPendingIds: string[];
  /** In seconds since the epoch. */
  oldestPendingCtime: number | null;
  backlogSeconds: number | null;
  /** The open project is a cloud project that is retouched by hand. */
  isManual: boolean;
  /** This machine is bound to the open project's album. */
  boundHere: boolean;
}
