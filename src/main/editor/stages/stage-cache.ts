import {
  colorStageCacheKey,
  portraitStageCacheKey,
  type PreviewStageName,
  type StageCacheKeyInput,
} from '#shared/preview-stage';
import type { Carry } from './carry';

/** The stages whose output later renders start from, and all that it depends on. */
export const CACHED_STAGES = {
  color: colorStageCacheKey,
  /** The last of the portrait stages that change no shape. */
  faceFix: portraitStageCacheKey,
} as const satisfies Partial<Record<PreviewStageName, (input: StageCacheKeyInput) => string>>;
export type CachedStage = keyof typeof CACHED_STAGES;

export const isCachedStage = (stage: string): stage is CachedStage => stage in CACHED_STAGES;

export interface CachedOutput {
  rgb: Float32Array;
  /** What the stages up to this one had to tell the user. */
  warnings: string[];
  /** What they did to the shapes in the picture. */
  carry: Carry;
}

/**
 * The newest output of each cached stage and frame size of one session. Replaced frames become the memory of
 * later ones, but not before every render that may still read them has ended.
 */
export function createStageCache() {
  const entries = new Map<string, CachedOutput & { key: string }>();
  /** Frames that no one else holds. The others are the session's own picture, passed through unchanged. */
  const own = new WeakSet<Float32Array>();
  const spares = new Map<number, Float32Array>();
  let replaced: Float32Array[] = [];
  let renders = 0;

  const slot = (stage: CachedStage, { width, height }: StageCacheKeyInput) => `${stage}:${width}x${height}`;
  const isHeld = (rgb: Float32Array) => [...entries.values()].some((entry) => entry.rgb === rgb);

  return {
    renderStarts: () => void renders++,
    renderEnds() {
      renders--;
      if (renders > 0) return;
      for (const rgb of replaced) spares.set(rgb.length, rgb);
      replaced = [];
    },
    find(stage: CachedStage, input: StageCacheKeyInput): CachedOutput | null {
      const entry = entries.get(slot(stage, input));
      return entry?.key === CACHED_STAGES[stage](input) ? entry : null;
    },
    /** With `owned`, the cache alone holds the pixels from now on. */
    keep(stage: CachedStage, input: StageCacheKeyInput, output: CachedOutput, owned: boolean) {
      const place = slot(stage, input);
      const old = entries.get(place);
      if (owned) own.add(output.rgb);
      entries.set(place, { ...output, key: CACHED_STAGES[stage](input) });
      if (old && own.has(old.rgb) && !isHeld(old.rgb)) replaced.push(old.rgb);
    },
    /** Memory of a frame that nobody needs any more. */
    takeSpare({ length }: Float32Array): Float32Array | undefined {
      const spare = spares.get(length);
      spares.delete(length);
      return spare;
    },
    /** What a render has made for itself, once it is done with it. */
    giveBack: (rgb: Float32Array) => void spares.set(rgb.length, rgb),
    frames: () => [...[...entries.values()].map(({ rgb }) => rgb), ...spares.values(), ...replaced],
    clear() {
      entries.clear();
      spares.clear();
      replaced = [];
    },
  };
}
export type StageCache = ReturnType<typeof createStageCache>;
