import type { AutoColorConditions } from '#shared/auto-color-types';
import type { RawSourceMeta } from '#shared/decode-types';
import type { FaceBox } from '#shared/face-box';
import type { RgbFrame } from '#shared/pixel-frames';
import { ramp } from '#shared/ramps';
import { autoColorConditions } from './auto-color-raw';
import type { Samples } from './decode/photo-codec';
import type { PhotoFindings } from './findings/photo-findings';

/**
 * How surely a photo is one of people, 0..1: by its clearest face that is no passer-by's. That somebody is there is all
 * that counts. How light or how coloured a face is tells of its skin as much as of the light.
 */
export const shareOfPeople = (faces: readonly FaceBox[]): number =>
  Math.max(
    0,
    ...faces.map(
      ({ score, left, top, right, bottom }) =>
        ramp(0.65, 0.8, score) * ramp(0.015, 0.04, Math.max(right - left, bottom - top)),
    ),
  );

/** Looks for faces, unless they are known. */
export async function conditionsOf(
  whole: Samples | RgbFrame,
  raw: RawSourceMeta | null,
  findings: PhotoFindings,
): Promise<AutoColorConditions> {
  await findings.ensure(['faceBoxes'], whole);
  return { ...autoColorConditions(raw), people: shareOfPeople(findings.known.faceBoxes ?? []) };
}
