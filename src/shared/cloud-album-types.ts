import type { ALBUM_FORM, OPENING_MEDIA, AlbumDetails, NEW_ALBUM } from './album-details';

/**
 * The configuration of a cloud album, as the album service keeps it. Missing texts arrive empty and
 * missing flags false, so that no reader needs to check.
 */

/**
 * The service's change stamp of an album, never read here. A writer hands back the one that it read last
 * as `expectedUpdatedAt`; the service refuses the write when somebody else changed the album in between.
 */
export type AlbumChangeStamp = string | number;

/** What an accepted write answers: the stamp for the next one. */
export interface AlbumWriteAnswer {
  updatedAt?: AlbumChangeStamp;
}

export interface CloudAlbumDetail extends AlbumDetails {
  albumId: number;
  /** Not above 0: the owner is unknown. */
  ownerUserId: number;
  updatedAt?: AlbumChangeStamp;
}

type Needed =
  'albumName' | 'activityStartTime' | 'activityEndTime' | 'enableManualRetouch' | 'enableAiRetouch';
export type NewCloudAlbum = Pick<typeof NEW_ALBUM, Needed> & Partial<typeof NEW_ALBUM>;

export type AlbumDetailUpdate = typeof ALBUM_FORM & {
  albumId: number;
  expectedUpdatedAt?: AlbumChangeStamp;
};

/** Who retouches the album's photos. Each mode sets both flags of the album. */
export type AlbumRetouchMode = 'manual' | 'ai' | 'none';

/** How viewers see the album's view count. */
export interface AlbumViewSettings {
  /** 0: the album has no settings record yet. */
  id: number;
  albumId: number;
  displayEnabled: boolean;
  /** This and the numbers below are whole and not negative. */
  manualViewCount: number;
  autoIncreaseEnabled: boolean;
  increaseHours: number;
  hourlyIncreaseRate: number;
  /** `increaseHours` times `hourlyIncreaseRate`. */
  estimatedIncrease: number;
}

export interface AlbumCategory {
  id: number;
  categoryName: string;
  description: string;
  isDefault: boolean;
}

export interface NewAlbumCategory {
  albumId: number;
  categoryName: string;
}

export interface AlbumCategoryRename {
  categoryId: number;
  categoryName: string;
}

/** The category's own values, with its album. */
export interface DefaultAlbumCategory {
  id: number;
  albumId: number;
  categoryName: string;
  description: string;
}

/** One look of the viewers' pages, from a catalogue that all albums share. */
export interface AlbumTheme {
  id: number;
  themeName: string;
  /** 'classic' and codes beginning 'classic_' mark the classic themes. */
  themeCode: string;
  themePreviewImage: string;
}

/** An AI retouch preset that can be bound to an album. */
export interface BeautifyPreset {
  id: number;
  styleName: string;
  type?: string;
  description?: string;
}

export interface AlbumBeautifyRecord {
  /** Missing, 0 or not a number: no preset is bound. */
  presetId?: number | string;
}

/** An album's opening media as the screens hold them. */
export interface AlbumMediaSlots extends Omit<typeof OPENING_MEDIA, 'prefaceVideo'> {
  /** The album's `prefaceVideo`. */
  prefaceVideoKey: string;
  /** The album's stamp when these were read, or written last. */
  updatedAt?: AlbumChangeStamp;
}

/** Fields left out stay as the album holds them. */
export interface AlbumMediaUpdate extends Partial<typeof OPENING_MEDIA> {
  albumId: number;
  albumName: string;
  expectedUpdatedAt?: AlbumChangeStamp;
}

export interface StoredImage {
  /** The address to write into the album. */
  url?: string;
}

export interface StoredVideo {
  key?: string;
}

export interface PrefaceVideoProgress {
  /** Made by the page for each upload. */
  uploadId: string;
  bytesDone: number;
  bytesTotal: number;
}

export type AlbumWatermarkPosition = 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right' | 'center';

/** A logo on an album's photos, or an entry of the user's library of logos. */
export interface AlbumWatermarkImage {
  id: number;
  albumId: number;
  name: string;
  /** An http address, a data address or a bare storage key; may be empty. */
  url: string;
  ossKey?: string;
  /** An `AlbumWatermarkPosition`; anything else reads as 'center'. */
  position: string;
  /** 0..1; nothing above 0 reads as 1. */
  opacity: number;
  /** The logo's width as a share of the photo's; nothing above 0 reads as 0.1. */
  scale: number;
}

export interface AlbumWatermarkUpdate {
  id: number;
  position: AlbumWatermarkPosition;
  opacity: number;
  scale: number;
}

export interface AlbumMember {
  userId: number;
  nickName: string;
  phone: string;
  isOwner: boolean;
}

/** The file that the user chose in a native dialog; not ok, often without a message, when cancelled. */
export interface FilePickAnswer {
  ok: boolean;
  data?: { path: string; name: string };
  message?: string;
}
