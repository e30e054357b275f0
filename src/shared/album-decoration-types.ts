/** Stickers laid over an album's photos; the photos themselves stay as they are. */

/** The photo's orientation that a free placement is for. */
export type DecorationVariantKey = 'landscape' | 'portrait' | 'square';

/** A free placement, in fractions of the photo's width and height. */
export interface DecorationPlacement {
  /** The sticker's centre. */
  posX: number;
  posY: number;
  widthRatio: number;
  /** 0: the height follows the sticker's own proportions. */
  heightRatio: number;
}

export const DECORATION_GEOMETRY_VERSION = 2;
export const DECORATION_GEOMETRY_MODE = 'anchored';
export const DECORATION_ANCHORS = ['top-left', 'top-right', 'center', 'bottom-left', 'bottom-right'] as const;
export type DecorationAnchor = (typeof DECORATION_ANCHORS)[number];

/**
 * One rule for every orientation, in fractions of the photo's long edge. All clients of the service
 * accept exactly these five keys.
 */
export interface DecorationGeometryV2 {
  version: typeof DECORATION_GEOMETRY_VERSION;
  mode: typeof DECORATION_GEOMETRY_MODE;
  anchor: DecorationAnchor;
  /** Above 0, at most 1. */
  widthLongEdgeRatio: number;
  /** From 0 to below 0.5. */
  insetLongEdgeRatio: number;
}

/** The root placement is the one for landscape photos, and that of the others while they have no variant. */
export interface AlbumDecorationItem extends DecorationPlacement {
  id: number;
  albumId: number;
  libraryId: number;
  imageUrl: string;
  imageKey: string;
  /** Degrees clockwise about the sticker's centre; only without a geometry. */
  rotation: number;
  opacity: number;
  /** Lower ones are painted first. */
  zIndex: number;
  variants?: Partial<Record<Exclude<DecorationVariantKey, 'landscape'>, DecorationPlacement>>;
  geometry?: DecorationGeometryV2 | null;
}

/** A sticker of the user's library. */
export interface DecorationLibraryItem {
  id: number;
  name: string;
  imageUrl: string;
  /** In pixels; a sticker without both sizes can't be anchored. */
  origWidth?: number;
  origHeight?: number;
}

export interface DecorationAddPayload extends DecorationPlacement {
  albumId: number;
  libraryId: number;
  geometry: DecorationGeometryV2 | null;
  rotation: number;
  opacity: number;
  zIndex: number;
}

export interface DecorationUpdatePayload extends DecorationPlacement {
  decorationId: number;
  rotation: number;
  opacity: number;
  zIndex: number;
  /** What the four placement fields are for. */
  variantKey: DecorationVariantKey;
  /** Removes the placement of `variantKey` instead. */
  clearVariant: boolean;
  /** Null turns the decoration into a free one. */
  geometry: DecorationGeometryV2 | null;
}
