import { measureDetail } from '#pellux-native';
import type { RgbFrame } from '#shared/pixel-frames';
import { isCameraFile, openJpeg, openPhoto, readSamples, type Samples } from '../editor/decode/photo-codec';
import { rawPreviewJpeg } from '../editor/decode/raw-embedded-preview';
import { fitFrame } from '../editor/findings/frames';
import { YUNET_CANVAS } from '../editor/yunet-face-detector';
import { steadinessOf } from './steadiness';

/** A face that is slightly out of focus loses its detail here; in a thumbnail it looks sharp. */
const LONG_EDGE = 2000;

/** A photo as all measurements see it, decoded once. */
export interface AnalysisPhoto extends Samples {
  /** See `measureDetail`. */
  tiles: Float32Array;
  /** As large as the detector of faces takes it. */
  small: RgbFrame;
  /** See `steadinessOf`. */
  steadiness: number;
}

/** From its path, unless it is open already. */
export async function openAnalysisPhoto(photo: string | AnalysisPhoto): Promise<AnalysisPhoto> {
  if (typeof photo !== 'string') return photo;
  const source = (await isCameraFile(photo))
    ? openJpeg(await rawPreviewJpeg(photo, LONG_EDGE))
    : await openPhoto(photo);
  const { samples, width, height } = await readSamples(source, { longEdge: LONG_EDGE });
  const [tiles, small] = await Promise.all([
    measureDetail(samples, width, height),
    fitFrame({ samples, width, height }, YUNET_CANVAS),
  ]);
  if (tiles.length === 0) throw new Error('the picture is too small');
  const steadiness = steadinessOf({ samples, width, height, tiles });
  return { samples, width, height, tiles, small, steadiness };
}
