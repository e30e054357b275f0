// Only callers from outside the application use this module.

import { MIB } from './byte-units';
import type { PixelRect } from './preview-inspect-tiles';

export { percentileMs } from './preview-perf-metrics';

export const INSPECT_FIRST_TILE_P95_MS = 500;
export const INSPECT_WARM_PAN_P95_MS = 200;
export const INSPECT_PAN_STABILITY_STEPS = 60;
/** What grading the whole of a large photo would take. */
export const INSPECT_FULL_FRAME_40MP_FLOAT_BYTES = 40_000_000 * 3 * 4;

const MAX_REQUEST_BYTES = 128 * MIB;

interface InspectAnswer {
  destFloats: number;
  viewportWidth: number;
  viewportHeight: number;
}

export const inspectDestIsViewportSized = ({ destFloats, viewportWidth, viewportHeight }: InspectAnswer) =>
  destFloats === 3 * viewportWidth * viewportHeight;

export const evaluateInspectTilePerf = ({
  firstMs,
  warmMs,
  requestBytes,
  ...answer
}: InspectAnswer & { firstMs: number; warmMs: number; requestBytes: number }) => ({
  destViewportSized: inspectDestIsViewportSized(answer),
  workingSetOk: requestBytes <= MAX_REQUEST_BYTES,
  firstOk: firstMs <= INSPECT_FIRST_TILE_P95_MS,
  warmOk: warmMs <= INSPECT_WARM_PAN_P95_MS,
  warmFaster: warmMs < firstMs,
});

/** From the top left corner of the picture to the bottom right one. */
export const inspectPanViewports = (input: {
  imageWidth: number;
  imageHeight: number;
  viewportWidth: number;
  viewportHeight: number;
}): PixelRect[] =>
  Array.from({ length: INSPECT_PAN_STABILITY_STEPS }, (_, step) => {
    const share = step / (INSPECT_PAN_STABILITY_STEPS - 1);
    return {
      x: Math.round(share * (input.imageWidth - input.viewportWidth)),
      y: Math.round(share * (input.imageHeight - input.viewportHeight)),
      width: input.viewportWidth,
      height: input.viewportHeight,
    };
  });

/** Of what a cache holds after each step. */
export function evaluateInspectPanStability(input: {
  usedBytesSamples: readonly number[];
  maxBytes: number;
  oneTileBytes: number;
}) {
  const { usedBytesSamples: samples, maxBytes, oneTileBytes } = input;
  const half = Math.ceil(samples.length / 2);
  const growth = Math.max(0, ...samples.slice(half)) - Math.max(0, ...samples.slice(0, half));
  return { withinBudget: samples.every((bytes) => bytes <= maxBytes), plateaued: growth <= oneTileBytes };
}
