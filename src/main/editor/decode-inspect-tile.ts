// Only callers from outside the application use this module.

import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import { inspectSourceAllowsRegionDecode } from '#shared/inspect-overlay';
import type { RgbFrame } from '#shared/pixel-frames';
import type { RgbImage } from '#shared/preview-inspect-render';
import {
  copyRect,
  DEFAULT_INSPECT_TILE_HALO,
  DEFAULT_INSPECT_TILE_SIZE,
  dropHalo,
  frameOfSource,
  sourceRectForDisplayedWarp,
  visibleInspectTiles,
  warpDisplayedRectFromSourcePatch,
  type PixelRect,
} from '#shared/preview-inspect-tiles';
import { decodeImageRegion, sourceSizeOfFile } from './decode-preview';
import { quantizeUnitIntervalToU8 } from './unit-bytes';

/** A float that came from a byte gives that byte again. */
export const decodedRgbToUint8 = ({ width, height, rgb }: RgbFrame): RgbImage => ({
  width,
  height,
  rgb: quantizeUnitIntervalToU8(rgb),
});

export type InspectViewportDecode =
  | {
      ok: true;
      /** As large as the displayed frame; beside the viewport its pixels mean nothing. */
      image: RgbImage;
      /** Of the largest part that was decoded at once. */
      maxTileBytes: number;
    }
  | { ok: false; reason: 'raw-full-frame' };

/** Shows that a photo read in parts, turned and cut is the same as one read whole. */
export async function decodeInspectViewportFromFile({
  sourcePath,
  viewport,
  geometry = defaultGeometry(),
  tileSize = DEFAULT_INSPECT_TILE_SIZE,
  halo = DEFAULT_INSPECT_TILE_HALO,
}: {
  sourcePath: string;
  viewport: PixelRect;
  geometry?: EditGeometry;
  tileSize?: number;
  halo?: number;
}): Promise<InspectViewportDecode> {
  if (!inspectSourceAllowsRegionDecode(sourcePath)) return { ok: false, reason: 'raw-full-frame' };
  const source = await sourceSizeOfFile(sourcePath, { width: 0, height: 0 });
  const { width, height } = frameOfSource(source, geometry);
  const image: RgbImage = { width, height, rgb: new Uint8Array(3 * width * height) };
  const grid = { imageWidth: width, imageHeight: height, viewport, tileSize, halo };
  let maxTileBytes = 0;
  for (const { padded, core } of visibleInspectTiles(grid)) {
    const part = sourceRectForDisplayedWarp(padded, geometry, source.width, source.height);
    maxTileBytes = Math.max(maxTileBytes, 3 * part.width * part.height);
    const patch = await decodeImageRegion(sourcePath, part);
    const warped = warpDisplayedRectFromSourcePatch({
      patch: patch.rgb,
      patchWidth: part.width,
      patchHeight: part.height,
      patchOrigin: part,
      sourceWidth: source.width,
      sourceHeight: source.height,
      displayed: padded,
      geometry,
    });
    const { pixels } = dropHalo(warped, padded, core);
    const { rgb } = decodedRgbToUint8({ ...core, rgb: pixels });
    copyRect({ rgb, width: core.width }, { ...core, x: 0, y: 0 }, image, core);
  }
  return { ok: true, image, maxTileBytes };
}
