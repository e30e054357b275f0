/*
 * Divides the displayed frame into a grid of square tiles and links each part of it to the source
 * pixels it comes from. Callers first ask whether tiles would show more than the full-frame
 * preview, then take the tiles under a viewport, cut out their padded rectangles, and drop the
 * halo after grading so that the cores join. For a turned, straightened or cropped picture, a
 * displayed rectangle is mapped back to a source rectangle, and the patch decoded from there is
 * warped into place. Rectangles are in whole pixels and samples come three to a pixel. Nothing is
 * kept between calls.
 */
import { compose, invert, mapPoint, mapRect, translation } from './affine-map';
import { clamp } from './clamp';
import { displayedFrame, touchedPixels } from './displayed-frame';
import { defaultGeometry, type EditGeometry } from './editor-types';
import { getPreviewFeatureFlags, type PreviewFeatureFlags } from './preview-quality';
import type { Point, Rect, Size } from './rect';

export { croppedPixelRect } from './displayed-frame';

/** Whole pixels, x and y being the top-left corner. */
export type PixelRect = Rect;

/** One cell of the grid over the displayed frame: the source after rotation, straightening and crop. */
export interface InspectTile {
  /**
   * Names size and place only. Neither the halo nor the edits are in it, so a cache that outlives
   * a change of either needs more in its key.
   */
  id: string;
  tx: number;
  ty: number;
  /** The pixels this tile answers for. */
  core: PixelRect;
  /** With the surroundings that the grade reads. */
  padded: PixelRect;
  tileSize: number;
  halo: number;
}

export const DEFAULT_INSPECT_TILE_SIZE = 512;
const LARGE_INSPECT_TILE_SIZE = 1024;
/**
 * Not applied by itself: visibleInspectTiles takes a halo of 0 when none is given.
 */
export const DEFAULT_INSPECT_TILE_HALO = 32;

// --- Whether tiles are worth it

export type InspectSpatialEffect = 'crop' | 'rotate' | 'straighten' | 'lens' | 'reshape' | 'localMask';

/** Effects that no tile can show. */
export const BLOCK_TILE_EFFECTS: ReadonlySet<InspectSpatialEffect> = new Set();

/**
 * False for any list while the set is empty; an effect added to the set makes
 * shouldRequestInspectTiles refuse.
 */
export const inspectTilesNeedFullFrame = (effects: readonly InspectSpatialEffect[]): boolean =>
  effects.some((effect) => BLOCK_TILE_EFFECTS.has(effect));

/** 0 as long as the source's size is not known. */
export function inspectDisplayedLongEdge({
  sourceWidth,
  sourceHeight,
  geometry,
}: {
  sourceWidth: number;
  sourceHeight: number;
  geometry?: Partial<EditGeometry>;
}): number {
  // Written as a negation so that NaN is caught along with zero and negative sizes.
  if (!(sourceWidth > 0 && sourceHeight > 0)) return 0;
  const { width, height } = frameOfSource({ width: sourceWidth, height: sourceHeight }, geometry);
  return Math.max(width, height);
}

export const inspectDisplayedBeatsPreview = (displayedLongEdge: number, previewLongEdge: number): boolean =>
  displayedLongEdge > previewLongEdge;

/** All in pixels; `displayNeed` is what the view could show along its long side. */
export function shouldRequestInspectTiles(input: {
  flags?: Readonly<PreviewFeatureFlags>;
  displayNeed: number;
  fullFrameLongEdge: number;
  sourceLongEdge: number;
  spatialEffects?: readonly InspectSpatialEffect[];
}): boolean {
  // Both comparisons are strict. With a full frame of 2048 and a source of 6000, a need of 2048
  // asks for no tiles and 2049 does, provided the flag is on.
  const { flags = getPreviewFeatureFlags(), displayNeed, fullFrameLongEdge, sourceLongEdge } = input;
  return (
    flags.previewInspectTiles &&
    !inspectTilesNeedFullFrame(input.spatialEffects ?? []) &&
    inspectDisplayedBeatsPreview(sourceLongEdge, fullFrameLongEdge) &&
    displayNeed > fullFrameLongEdge
  );
}

// --- The grid

export const resolveInspectTileSize = (viewportLongEdge: number): number =>
  viewportLongEdge < LARGE_INSPECT_TILE_SIZE ? DEFAULT_INSPECT_TILE_SIZE : LARGE_INSPECT_TILE_SIZE;

/**
 * The size is part of the id because the same indices mean another place in another grid: t512:1,0
 * starts at x = 512, t1024:1,0 at x = 1024.
 */
export const inspectTileId = (tx: number, ty: number, tileSize: number): string => `t${tileSize}:${tx},${ty}`;

type Grid = Size & Pick<InspectTile, 'tileSize' | 'halo'>;

/** Null beyond the frame. */
function tileAt(tx: number, ty: number, { width, height, tileSize, halo }: Grid): InspectTile | null {
  const [x, y] = [tx * tileSize, ty * tileSize];
  if (x < 0 || y < 0 || x >= width || y >= height) return null;
  // The last column and row are cut to the frame: at width 2000, tile 3 starts at 1536 and is 464
  // wide.
  const core = { x, y, width: Math.min(tileSize, width - x), height: Math.min(tileSize, height - y) };
  const padded = expandRectWithHalo(core, halo, { width, height });
  return { id: inspectTileId(tx, ty, tileSize), tx, ty, core, padded, tileSize, halo };
}

/** Row by row. */
export function visibleInspectTiles(input: {
  imageWidth: number;
  imageHeight: number;
  viewport: PixelRect;
  tileSize: number;
  halo?: number;
}): InspectTile[] {
  const { imageWidth: width, imageHeight: height, viewport, tileSize, halo = 0 } = input;
  const tiles: InspectTile[] = [];
  // Index of the tile that holds the last pixel. Without the -1, a view of 0 to 511 would also
  // claim the tile that starts at 512.
  const last = (start: number, length: number) => Math.floor((start + length - 1) / tileSize);
  for (let ty = Math.floor(viewport.y / tileSize); ty <= last(viewport.y, viewport.height); ty++) {
    for (let tx = Math.floor(viewport.x / tileSize); tx <= last(viewport.x, viewport.width); tx++) {
      // A viewport may reach past the frame; the places out there give null and are skipped.
      const tile = tileAt(tx, ty, { width, height, tileSize, halo });
      if (tile) tiles.push(tile);
    }
  }
  return tiles;
}

export function prefetchNeighborTiles(
  { tx, ty, tileSize, halo }: InspectTile,
  imageWidth: number,
  imageHeight: number,
): InspectTile[] {
  // Keeps the tile's own size and halo, so a neighbour fetched early has the same id and padding
  // as when it comes into view.
  const grid = { width: imageWidth, height: imageHeight, tileSize, halo };
  // Left, right and above, with the one below added next. Diagonal neighbours are not included.
  const around = [tileAt(tx - 1, ty, grid), tileAt(tx + 1, ty, grid), tileAt(tx, ty - 1, grid)];
  return [...around, tileAt(tx, ty + 1, grid)].filter((tile) => tile !== null);
}

export function expandRectWithHalo({ x, y, width, height }: PixelRect, halo: number, frame: Size): PixelRect {
  // Clipped before the width is taken from it, so a halo lost at the frame's edge is not made up
  // on the other side: x = 0, width 512 and halo 32 give a width of 544, not 576.
  const left = Math.max(0, x - halo);
  const top = Math.max(0, y - halo);
  return {
    x: left,
    y: top,
    width: Math.min(frame.width, x + width + halo) - left,
    height: Math.min(frame.height, y + height + halo) - top,
  };
}

type Samples = Uint8Array | Float32Array;

/**
 * The processed pixels must still have the padded size. The offset comes from the two rectangles
 * and not from the halo, since it is 32 inside the frame but 0 at its left or top edge.
 */
export const dropHalo = <Pixels extends Samples>(pixels: Pixels, padded: PixelRect, core: PixelRect) => ({
  pixels: extractRect(pixels, padded.width, { ...core, x: core.x - padded.x, y: core.y - padded.y }),
  rect: core,
});

export const extractRgbRect = (rgb: Uint8Array, width: number, _height: number, rect: PixelRect) =>
  extractRect(rgb, width, rect);

export const extractFloatRect = (rgb: Float32Array, width: number, _height: number, rect: PixelRect) =>
  extractRect(rgb, width, rect);

/**
 * The rectangle must lie within the picture: samples are found by offset alone, so one that runs
 * past the right edge would take them from the next row.
 */
function extractRect<Pixels extends Samples>(rgb: Pixels, frameWidth: number, rect: PixelRect): Pixels {
  // Made by the input's own constructor, so bytes stay bytes and floats stay floats. The result is
  // a new array, independent of the source.
  const cut = new (rgb.constructor as new (length: number) => Pixels)(3 * rect.width * rect.height);
  copyRect({ rgb, width: frameWidth }, rect, { rgb: cut, width: rect.width }, { x: 0, y: 0 });
  return cut;
}

/** Copies a rectangle of one picture to a place in another. */
export function copyRect<Pixels extends Samples>(
  from: { rgb: Pixels; width: number },
  rect: PixelRect,
  to: { rgb: Pixels; width: number },
  place: Point,
) {
  for (let row = 0; row < rect.height; row++) {
    // Each picture has its own row length, hence a copy row by row. At width 560, a rectangle at
    // (500, 2) starts at 3 * (2 * 560 + 500) = 4860.
    const start = 3 * ((rect.y + row) * from.width + rect.x);
    to.rgb.set(from.rgb.subarray(start, start + 3 * rect.width), 3 * ((place.y + row) * to.width + place.x));
  }
}

// --- The way back to the source

export const frameOfSource = (source: Size, geometry: Partial<EditGeometry> = {}) =>
  displayedFrame(source, { ...defaultGeometry(), ...geometry });

/** Whatever turns and cuts the picture, a part of the source is enough for a part of the frame. */
export const inspectRegionDecodeNeedsFullFrame = (_geometry?: Partial<EditGeometry>): boolean => false;

export function mapDisplayedRectToSource(
  rect: PixelRect,
  geometry: Partial<EditGeometry>,
  sourceWidth: number,
  sourceHeight: number,
): PixelRect {
  const source = { width: sourceWidth, height: sourceHeight };
  // The frame's map leads from source to display, so its inverse is needed here. A straightened
  // rectangle lies tilted in the source, and the answer is an upright one in whole pixels.
  return touchedPixels(mapRect(invert(frameOfSource(source, geometry).fromPicture), rect), source);
}

/** With what a pixel between others is mixed from. */
export function sourceRectForDisplayedWarp(
  rect: PixelRect,
  geometry: Partial<EditGeometry>,
  sourceWidth: number,
  sourceHeight: number,
): PixelRect {
  const touched = mapDisplayedRectToSource(rect, geometry, sourceWidth, sourceHeight);
  // Straightening puts sampling points between pixels, and the warp mixes in the next pixel.
  // Without the margin it would repeat the patch's edge there, and adjoining parts would not
  // match.
  const margin = geometry.straightenDeg ? 1 : 0;
  return expandRectWithHalo(touched, margin, { width: sourceWidth, height: sourceHeight });
}

/** Where a patch of the source lies in a rectangle of the displayed frame. */
export const patchToDisplayedRect = (
  patch: Point,
  rect: Point,
  source: Size,
  geometry?: Partial<EditGeometry>,
) =>
  compose(
    translation(patch.x, patch.y),
    frameOfSource(source, geometry).fromPicture,
    translation(-rect.x, -rect.y),
  );

/** The same pixels that the whole picture has there once it is turned, straightened and cropped. */
export function warpDisplayedRectFromSourcePatch(input: {
  patch: Float32Array;
  patchWidth: number;
  patchHeight: number;
  /**
   * Top-left corner of the patch in the source. The patch should cover what
   * sourceRectForDisplayedWarp returns, because points outside the patch stay black even where the
   * source has pixels.
   */
  patchOrigin: Point;
  sourceWidth: number;
  sourceHeight: number;
  displayed: PixelRect;
  geometry: Partial<EditGeometry>;
}): Float32Array {
  const { patch, patchWidth, patchHeight, patchOrigin, displayed, geometry } = input;
  const source = { width: input.sourceWidth, height: input.sourceHeight };
  // Inverted so that each displayed pixel looks up its origin. Going the other way, from patch to
  // display, could leave holes.
  const toPatch = invert(patchToDisplayedRect(patchOrigin, displayed, source, geometry));
  const warped = new Float32Array(3 * displayed.width * displayed.height);
  // Holds the corners inside the patch: at x = 0.3 the left column would be -1, so both columns
  // become 0 and the edge pixel is used unmixed.
  const startOf = (column: number, row: number) =>
    3 * (clamp(row, 0, patchHeight - 1) * patchWidth + clamp(column, 0, patchWidth - 1));
  for (let row = 0, at = 0; row < displayed.height; row++) {
    for (let column = 0; column < displayed.width; column++, at += 3) {
      // Pixel centres lie at half coordinates, on the displayed side as in the patch.
      const { x, y } = mapPoint(toPatch, { x: column + 0.5, y: row + 0.5 });
      // Beyond the picture it is black.
      if (!(x >= 0 && y >= 0 && x <= patchWidth && y <= patchHeight)) continue;
      // Taking off 0.5 turns a position into a pixel index: x = 10.75 gives left = 10 and a weight
      // of 0.25 for column 11. At x = 10.5 column 10 counts alone.
      const [left, top] = [Math.floor(x - 0.5), Math.floor(y - 0.5)];
      const [right, below] = [x - 0.5 - left, y - 0.5 - top];
      const corners = [
        startOf(left, top),
        startOf(left + 1, top),
        startOf(left, top + 1),
        startOf(left + 1, top + 1),
      ];
      for (let channel = 0; channel < 3; channel++) {
        const [a, b, c, d] = corners.map((start) => patch[start + channel]);
        // Mixes along the upper and the lower row first, then between the two.
        warped[at + channel] =
          (a * (1 - right) + b * right) * (1 - below) + (c * (1 - right) + d * right) * below;
      }
    }
  }
  return warped;
}
