import { clamp } from '#shared/clamp';
import type { FaceAnalysis, QualityMetrics } from '#shared/culling-types';

/** What counts as a photo in focus. */
export const SHARP = 60;

/** What a photo that is good enough has of each merit. */
export const GOOD = 0.86;

/** 0..1: most of it for what is good enough, and always a little more for what is better. */
const meritOf = (value: number, goodEnough: number) => 1 - Math.exp((-2 * value) / goodEnough);

export const sharpnessMerit = ({ blur }: QualityMetrics) => meritOf(blur, SHARP);
export const tonesMerit = ({ dynamicRange }: QualityMetrics) => meritOf(dynamicRange ** 1.5, 0.3);
/** The one that ends at 1: nothing is better exposed than right. */
export const exposureMerit = ({ underexposure, overexposure }: QualityMetrics) =>
  1 - clamp((underexposure + overexposure) / 0.5, 0, 1);

export const faceSharpnessMerit = ({ faceSharpness }: FaceAnalysis) => meritOf(faceSharpness, 45);
/** By the worst pair of eyes where the page has not looked at all of them. */
export const gazeMerit = ({ gaze, minEyeOpenness }: FaceAnalysis) => gaze ?? meritOf(minEyeOpenness, 0.8);

export function weightedMean(parts: readonly (readonly [value: number, weight: number])[]): number {
  const sum = parts.reduce((total, [value, weight]) => total + value * weight, 0);
  return sum / parts.reduce((total, [, weight]) => total + weight, 0);
}
