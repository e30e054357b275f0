import { processColorGradeBundle, type FrameWorkOptions, type GradeLook } from '#pellux-native';
import type { ColorGradeOptions, ColorGradeResult } from '#shared/color-grade-types';
import { fileNameOf } from '#shared/photo-files';
import type { ProcessParams } from '#shared/process-params';
import { isLikelyMissingFileError } from '#shared/style-lut-ref';
import {
  personStyleLutNativeIntensity,
  styleLutGreyness,
  styleLutNativeIntensity,
} from '#shared/style-lut-intensity';
import type { Samples } from './decode/photo-codec';
import { formCells } from './large-forms';
import { withHslBandSpeckleGuards } from './hsl-speckle-guards';
import {
  compositeStyleLutPersonProtect,
  shouldApplyStyleLutPersonProtect,
  styleLutNeedsPersonProtect,
} from './style-lut-person-protect';
import { getCachedStyleLut } from './style-lut-presets';

/**
 * The colour stage of every preview frame, tile and exported file. The input is never written to. Given bytes to write
 * to, it makes the finished picture.
 */
export async function applyColorGrade<Into extends Float32Array | Uint8ClampedArray = Float32Array>(
  rgb: Samples['samples'],
  width: number,
  height: number,
  params: Partial<ProcessParams>,
  options: ColorGradeOptions & Omit<FrameWorkOptions, 'into'> & { into?: Into } = {},
): Promise<ColorGradeResult<Into | Float32Array>> {
  const { safetyProfile, aiAesthetic, personMask, placement, photoToBuffer, into, signal, background } =
    options;
  const start = performance.now();
  const { look, warning } = await lookOf(params);
  const guarded = withHslBandSpeckleGuards(params, safetyProfile);
  // People would stand in colour before a grey background.
  const protect = look && !look.greyness && shouldApplyStyleLutPersonProtect(params, personMask);
  const personStrength = personStyleLutNativeIntensity(params.styleLutIntensity ?? 0);
  const forms = params.clarity ? options.forms : undefined;

  const grade = <Frame extends Into | Float32Array>(gradeLook = look, frame?: Frame) =>
    processColorGradeBundle<Frame>(rgb, width, height, guarded, {
      placement,
      photoToBuffer,
      look: gradeLook,
      forms,
      formCells: params.clarity ? formCells({ width, height }, photoToBuffer) : undefined,
      into: frame,
      signal,
      background,
      avoidBright: safetyProfile === 'auto-dominant',
      aiBands: aiAesthetic,
    });

  let graded: Into | Float32Array;
  let jsFloatByteRoundtrips = 0;
  let styleLutPersonMs = 0;
  if (options.nativeColorPair ?? true) {
    graded = await grade(protect ? { ...look, personStrength, personMask } : look, into);
  } else {
    // One pass after the other, with the frame in bytes between them.
    const throughBytes = (frame: Float32Array) => {
      jsFloatByteRoundtrips += 2;
      return frame.map((value) => Math.round(value * 255) / 255);
    };
    graded = throughBytes(await grade<Float32Array>());
    if (protect) {
      const personStart = performance.now();
      const person = throughBytes(await grade<Float32Array>({ ...look, strength: personStrength }));
      graded = compositeStyleLutPersonProtect(graded, person, width, height, personMask, photoToBuffer);
      styleLutPersonMs = performance.now() - personStart;
    }
    graded = throughBytes(graded);
  }

  return {
    rgb: graded,
    warning,
    processSrgbMs: performance.now() - start - styleLutPersonMs,
    // The engine does these within its one pass.
    cleanPassMs: 0,
    postCapsMs: 0,
    brightAvoidMs: 0,
    styleLutPersonMs,
    jsFloatByteRoundtrips,
    // The frame that the engine reads and the one that it writes.
    nativeBufferCopies: 2,
  };
}

/** A look that can't be had must neither stop the picture nor pass for one that was applied. */
async function lookOf(params: Partial<ProcessParams>): Promise<{ look?: GradeLook; warning: string | null }> {
  const { styleLutPath, styleLutIntensity = 0 } = params;
  if (!styleLutPath || !styleLutNeedsPersonProtect(params)) return { warning: null };
  try {
    const { encodedRgb, size, hasOnlyGreys } = await getCachedStyleLut(styleLutPath);
    const strength = styleLutNativeIntensity(styleLutIntensity);
    const greyness = hasOnlyGreys ? styleLutGreyness(styleLutIntensity) : 0;
    return { look: { styleLutData: encodedRgb, styleLutSize: size, strength, greyness }, warning: null };
  } catch (error) {
    const name = fileNameOf(styleLutPath);
    const reason = isLikelyMissingFileError(error) ? '找不到文件' : '文件无法读取';
    return { warning: `风格「${name}」未应用：${reason}` };
  }
}
