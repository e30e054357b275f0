import type { GradeToRgbaMetrics, PreviewStageReport } from '#shared/preview-stage';
import type { ProcessParams } from '#shared/process-params';
import type { StageName } from '#shared/stages';
import type { Samples } from './decode/photo-codec';
import { lastRgbaQuantizeRanOffMain, quantizeSrgbToRgba8OffMain } from './quantize-rgba-worker-host';
import { STAGES } from './stages';
import type { Rgba } from './stages/stage';
import { applyEdit, type EditContext, type EditedFrame } from './stages/apply-edit';

export { applyColorGrade } from './apply-color-grade';

export interface GradedFrame extends Pick<EditedFrame, 'width' | 'height' | 'warnings' | 'lacked'> {
  /** R, G, B, A; nobody else holds them. */
  pixels: Rgba;
  report: PreviewStageReport;
}

const NOTHING_DONE: Omit<GradeToRgbaMetrics, 'width' | 'height' | 'skippedColor' | 'skippedBeauty'> = {
  processSrgbMs: 0,
  cleanPassMs: 0,
  postCapsMs: 0,
  brightAvoidMs: 0,
  styleLutPersonMs: 0,
  jsFloatByteRoundtrips: 0,
  nativeBufferCopies: 0,
  retouchMs: 0,
  faceFixMs: 0,
  neckMs: 0,
  whitenMs: 0,
  reshapeMs: 0,
  bodyMs: 0,
  clothingMs: 0,
  imageMs: 0,
  localMs: 0,
  rgbaLoopMs: 0,
  totalMs: 0,
  rgbaOffMain: false,
};

type Times = Record<string, number>;

/** A stage that the record doesn't know counts with the one before it. */
function addTimes(metrics: GradeToRgbaMetrics, times: ReadonlyMap<StageName, number>) {
  let field = 'processSrgbMs';
  for (const { name } of STAGES) {
    if (`${name}Ms` in metrics) field = `${name}Ms`;
    (metrics as unknown as Times)[field] += times.get(name) ?? 0;
  }
}

let lastMetrics: GradeToRgbaMetrics | null = null;

/** Of the last render that completed, for the screen or for a file. */
export const lastGradeToRgbaMetrics = () => lastMetrics;

/**
 * The whole edit of one frame, in bytes: in the context's `rgba`, if there is any, else apart from the frame's memory.
 * The pixels given are only read.
 */
export async function gradeToRgba(
  samples: Samples['samples'],
  width: number,
  height: number,
  params: Partial<ProcessParams>,
  context: EditContext = {},
): Promise<GradedFrame> {
  const start = performance.now();
  const { warnings, lacked, times, metrics, skipped, ...frame } = await applyEdit(
    { samples, width, height },
    params,
    context,
  );
  context.signal?.throwIfAborted();
  const editedAt = performance.now();
  const pixels =
    frame.pixels ??
    (await quantizeSrgbToRgba8OffMain(frame.rgb, frame.width, frame.height, {
      transferInput: frame.owned,
      into: context.rgba,
    }));
  if (frame.owned) context.cache?.giveBack(frame.rgb);

  const [skippedColor, skippedBeauty] = [skipped.has('color'), skipped.has('faceFix')];
  const end = performance.now();
  const size = { width: frame.width, height: frame.height };
  const record: GradeToRgbaMetrics = {
    ...NOTHING_DONE,
    ...metrics,
    ...size,
    skippedColor,
    skippedBeauty,
    rgbaLoopMs: end - editedAt,
    rgbaOffMain: frame.pixels !== undefined || lastRgbaQuantizeRanOffMain(),
    totalMs: end - start,
  };
  addTimes(record, times);
  lastMetrics = record;
  const report = {
    skippedColor,
    skippedBeauty,
    colorCacheHit: skippedColor,
    portraitCacheHit: skippedBeauty,
  };
  return { ...size, pixels, warnings, lacked, report };
}
