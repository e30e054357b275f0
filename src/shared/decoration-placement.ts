/*
 * Turns a decoration's stored placement into a rectangle on a photo and into the payload that
 * updates it. The item's root fields hold the landscape placement, and the other variants fall
 * back to it until they have one of their own. With rotation 0 and a geometry that parses, the
 * rectangle comes from that geometry and the variant plays no part; otherwise it is worked out
 * from the placement's fractions of the photo.
 */
import type {
  AlbumDecorationItem,
  DecorationPlacement,
  DecorationUpdatePayload,
  DecorationVariantKey,
} from './album-decoration-types';
import {
  parseDecorationGeometryV2,
  resolveAnchoredDecorationRect,
  type AnchoredDecorationRect,
  type DecorationSizes,
} from './decoration-geometry-v2';

export type DecorationEditorMode = 'anchored' | 'free';

export type DecorationEditorRect =
  | (AnchoredDecorationRect & { mode: 'anchored' })
  | (Omit<AnchoredDecorationRect, 'inset'> & { mode: 'free' });

/**
 * Picks out just these four fields, so that a whole decoration can be passed in without its id or
 * variants coming along when the result is spread.
 */
export const rootPlacementOf = ({
  posX,
  posY,
  widthRatio,
  heightRatio,
}: DecorationPlacement): DecorationPlacement => ({ posX, posY, widthRatio, heightRatio });

const overrideOf = ({ variants }: AlbumDecorationItem, variantKey: DecorationVariantKey) =>
  variantKey === 'landscape' ? undefined : variants?.[variantKey];

export const hasDecorationVariantOverride = (
  decoration: AlbumDecorationItem,
  variantKey: DecorationVariantKey,
): boolean => overrideOf(decoration, variantKey) != null;

export const resolveDecorationPlacement = (
  decoration: AlbumDecorationItem,
  variantKey: DecorationVariantKey = 'landscape',
): DecorationPlacement => rootPlacementOf(overrideOf(decoration, variantKey) ?? decoration);

/** Gives the variant a placement of its own, which begins as the one for landscape photos. */
export const copyLandscapePlacement = (
  decoration: AlbumDecorationItem,
  variantKey: DecorationVariantKey,
): AlbumDecorationItem =>
  variantKey === 'landscape'
    ? decoration
    : { ...decoration, variants: { ...decoration.variants, [variantKey]: rootPlacementOf(decoration) } };

/** Width to height of the stage that shows the variant. */
export function stageAspectForVariant(variantKey: DecorationVariantKey): string {
  if (variantKey === 'portrait') return '9 / 16';
  return variantKey === 'square' ? '1 / 1' : '16 / 9';
}

/**
 * A rotated sticker counts as free even if its geometry parses; null is what selects the free
 * path.
 */
const anchoredGeometryOf = ({ geometry, rotation }: AlbumDecorationItem) =>
  rotation === 0 ? parseDecorationGeometryV2(geometry) : null;

export const decorationEditorMode = (decoration: AlbumDecorationItem): DecorationEditorMode =>
  anchoredGeometryOf(decoration) ? 'anchored' : 'free';

/** Where the sticker lies on the photo, before its rotation about its own centre. */
export function resolveDecorationEditorRect(
  decoration: AlbumDecorationItem,
  { variantKey, ...sizes }: DecorationSizes & { variantKey?: DecorationVariantKey },
): DecorationEditorRect {
  const geometry = anchoredGeometryOf(decoration);
  if (geometry) return { ...resolveAnchoredDecorationRect({ geometry, ...sizes }), mode: 'anchored' };

  const { photoWidth, photoHeight, stickerWidth, stickerHeight } = sizes;
  const { posX, posY, widthRatio, heightRatio } = resolveDecorationPlacement(decoration, variantKey);
  const width = widthRatio * photoWidth;
  // A height ratio of 0 keeps the sticker's own proportions: 0.2 of a photo 1000 wide gives 200,
  // so a 400 by 300 sticker becomes 150 high.
  const height = heightRatio > 0 ? heightRatio * photoHeight : (width * stickerHeight) / stickerWidth;
  return {
    x: posX * photoWidth - width / 2,
    y: posY * photoHeight - height / 2,
    width,
    height,
    mode: 'free',
    wasFitted: false,
  };
}

/**
 * With `clearVariant` the landscape placement goes out, while `variantKey` still names the variant
 * to clear.
 */
export function buildDecorationUpdatePayload(
  decoration: AlbumDecorationItem,
  variantKey: DecorationVariantKey,
  { clearVariant = false }: { clearVariant?: boolean } = {},
): DecorationUpdatePayload {
  const geometry = parseDecorationGeometryV2(decoration.geometry);
  return {
    decorationId: decoration.id,
    ...resolveDecorationPlacement(decoration, clearVariant ? 'landscape' : variantKey),
    rotation: geometry ? 0 : decoration.rotation,
    opacity: decoration.opacity,
    zIndex: decoration.zIndex,
    variantKey,
    clearVariant,
    geometry,
  };
}
