import { framePicture } from '#pellux-native';
import { compose, translation } from '#shared/affine-map';
import type { RgbFrame } from '#shared/pixel-frames';
import type { GradeToRgbaMetrics } from '#shared/preview-stage';
import type { ProcessParams } from '#shared/process-params';
import { grown, type Rect } from '#shared/rect';
import type { StageEntry, StageName } from '#shared/stages';
import { applyAutoColor } from '../auto-color';
import type { Samples } from '../decode/photo-codec';
import { STAGES } from '.';
import { needsSurroundings } from './bending';
import { carryFurther } from './carry';
import { stageCacheKeys, type CachedOutput, type StageCache } from './stage-cache';
import { wholePhoto, type RenderContext, type Rgba, type StageFrame } from './stage';

type WholePhoto = ReturnType<typeof wholePhoto>;

/** Unless it says otherwise, the buffer shows a whole photo. */
export interface EditContext extends Omit<RenderContext, keyof WholePhoto>, Partial<WholePhoto> {
  /** Of the open photo's session; files and tiles have none. */
  cache?: StageCache;
  /** The part of the buffer that is wanted. What lies around it is there for stages that bend the picture. */
  wanted?: Rect;
  /** The open photo's session keeps a picture that has its automatic colour already. */
  hasAutoColor?: boolean;
}

export interface EditedFrame extends StageFrame {
  /** The context's `rgba`, if the last stage at work has finished the picture itself; the frame is then of no use. */
  pixels?: Rgba;
  /** One text for each part of the edit that failed. */
  warnings: readonly string[];
  /** The same for those that lacked what they work with. On the screen that is often on its way, in a file it is final. */
  lacked: readonly string[];
  /** In ms, without what a stage has counted itself. */
  times: ReadonlyMap<StageName, number>;
  metrics: Partial<GradeToRgbaMetrics>;
  /** Those whose output was at hand. */
  skipped: ReadonlySet<StageName>;
}

/** The whole edit of one frame, in floats. The pixels given are only read; nothing stays behind but in the cache. */
export async function applyEdit(
  picture: RgbFrame | Samples,
  params: Partial<ProcessParams>,
  { cache, wanted, hasAutoColor, rgba, ...given }: EditContext = {},
): Promise<EditedFrame> {
  const { width, height } = picture;
  // The colours come first and make floats of whatever was decoded: no other stage sees anything else.
  const rgb = ('rgb' in picture ? picture.rgb : picture.samples) as Float32Array;
  const context: RenderContext = {
    ...wholePhoto({ width, height }),
    ...given,
    ...(cache && { takeSpare: cache.takeSpare, giveBack: cache.giveBack }),
  };
  const keys = cache && (await stageCacheKeys(rgb, params, context));
  const frame: StageFrame = { rgb, width, height, owned: false };
  const { autoColor, signal, background } = context;
  if (autoColor && !hasAutoColor) {
    const into = context.takeSpare?.(rgb);
    frame.rgb = await applyAutoColor(autoColor, frame, { into, signal, background });
    frame.owned = true;
  }
  const times = new Map<StageName, number>();
  const metrics: Partial<GradeToRgbaMetrics> = {};
  let told: Pick<CachedOutput, 'warnings' | 'lacked'> = { warnings: [], lacked: [] };

  const tellLacked = (texts: readonly string[]) =>
    void (told = { ...told, lacked: [...new Set([...told.lacked, ...texts])] });

  let next = 0;
  for (const [stage, key] of [...(keys ?? [])].reverse()) {
    const output = cache!.find(stage, rgb, key);
    if (!output) continue;
    frame.rgb = output.rgb;
    context.carry = output.carry;
    told = { warnings: output.warnings, lacked: output.lacked };
    next = 1 + STAGES.findIndex(({ name }) => name === stage);
    break;
  }

  const lastToLook = STAGES.findLast((stage) => needsSurroundings(stage, params)) ?? STAGES[0];
  for (const stage of STAGES.slice(next)) if (stage.hasWork(params)) stage.prepare?.(params, context);
  const last = STAGES.findLast((stage) => isAtWork(stage, params, context));
  let pixels: Rgba | undefined;
  for (const stage of STAGES.slice(next)) {
    context.signal?.throwIfAborted();
    if (isAtWork(stage, params, context)) {
      context.rgba = stage === last && !wanted && !cache ? rgba : undefined;
      const { rgb: before, owned } = frame;
      const start = performance.now();
      const {
        rgb: after,
        warp,
        warning,
        lacked,
        metrics: own = {},
        pixels: finished,
      } = await stage.run(frame, params, context);
      pixels = finished;
      times.set(stage.name, performance.now() - start - timeIn(own));
      Object.assign(metrics, own);
      if (warp) context.carry = carryFurther(context.carry, warp);
      if (after && after !== before) {
        Object.assign(frame, { rgb: after, owned: true });
        if (owned) context.giveBack?.(before);
      }
      if (warning) told = { ...told, warnings: [...told.warnings, warning] };
      if (lacked) tellLacked(lacked);
    } else if (stage.withoutSubject && stage.hasWork(params)) tellLacked([stage.withoutSubject]);
    if (wanted && stage === lastToLook) await cutOut(frame, wanted, context);
    const key = keys?.get(stage.name);
    if (key) {
      cache!.keep(stage.name, key, { ...told, rgb: frame.rgb, carry: context.carry }, frame.owned);
      frame.owned = false;
    }
  }
  // Not kept with the outputs: a stage without work has none of its own.
  const inVain = STAGES.flatMap((stage) => stage.inVain?.(params, context.findings) ?? []);
  const warnings = [...told.warnings, ...inVain];
  const skipped = new Set(STAGES.slice(0, next).map(({ name }) => name));
  return { ...frame, ...told, warnings, pixels, times, metrics, skipped };
}

/** How many pixels of the frame the edit looks beyond the part that it writes. Each stage writes what later ones look at. */
export const reachOfEdit = (params: Partial<ProcessParams>, context: RenderContext, part: Rect): number =>
  STAGES.filter((stage) => isAtWork(stage, params, context)).reduceRight(
    (sum, stage) => sum + stage.reach(params, context, grown(part, sum)),
    0,
  );

const isAtWork = (stage: StageEntry, params: Partial<ProcessParams>, context: RenderContext) =>
  stage.hasWork(params) && !isWithoutSubject(stage, params, context);

async function cutOut(frame: StageFrame, { x, y, width, height }: Rect, context: RenderContext) {
  const { placement, takeSpare } = context;
  const cut = { frameWidth: width, frameHeight: height, toFrame: translation(-x, -y) };
  const into = takeSpare?.(frame.rgb)?.subarray(0, 3 * width * height);
  const rgb = await framePicture(frame.rgb, frame.width, frame.height, cut, { into });
  Object.assign(frame, { rgb, width, height, owned: true });
  context.photoToBuffer = compose(context.photoToBuffer, cut.toFrame);
  if (placement) context.placement = { ...placement, toFrame: compose(translation(x, y), placement.toFrame) };
}

/** Nothing that the stage works on is in the picture. */
function isWithoutSubject(stage: StageEntry, params: Partial<ProcessParams>, { findings }: RenderContext) {
  const needs = stage.needs(params);
  return (
    !stage.goesWithout && !stage.inParts && needs.length > 0 && needs.every((name) => findings[name] === null)
  );
}

const timeIn = (metrics: Partial<GradeToRgbaMetrics>): number =>
  Object.entries(metrics).reduce(
    (sum, [name, value]) => (name.endsWith('Ms') ? sum + Number(value) : sum),
    0,
  );
