import { viewportFullyInsideRect } from '#shared/inspect-mask-support';
import type { PixelRect } from '#shared/preview-inspect-tiles';
import { decodeRegionIsolated } from '../decode-preview-process-host';
import type { StoredRegion } from '../decode/photo-codec';
import { inspectTileCache } from '../inspect-tile-cache';

const SAMPLES = 'samples';

interface LastRegion {
  /** With its tag, so that one that has changed is another. */
  file: string;
  rect: PixelRect;
  region: Promise<Omit<StoredRegion, 'samples'>>;
}

/** The region read last, or being read. Its samples lie with the graded tiles: one bound holds for both. */
let last: LastRegion | null = null;

/**
 * A region that holds the rectangle. Only where the last one ends is the file decoded again, and then all that is
 * `around`: each time, a JPEG is read from its beginning.
 */
export async function readSourceRegion(
  file: string,
  sourcePath: string,
  rect: PixelRect,
  around: PixelRect,
): Promise<StoredRegion> {
  const before = last;
  if (before?.file === file && viewportFullyInsideRect(rect, before.rect)) {
    const region = await before.region.catch(() => null);
    const samples = before === last && inspectTileCache().get(SAMPLES);
    if (region && samples) return { ...region, samples };
  }
  const decode = decodeRegionIsolated(sourcePath, around);
  const mine: LastRegion = {
    file,
    rect: around,
    region: decode.then(({ samples, ...region }) => {
      if (last === mine) inspectTileCache().set(SAMPLES, samples);
      return region;
    }),
  };
  last = mine;
  await mine.region;
  return decode;
}
