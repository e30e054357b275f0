import type { ProcessParams } from '#shared/process-params';
import { DRAG_PROXY_LONG_EDGE } from '#shared/preview-stage';
import { ownParams, type StageName } from '#shared/stages';
import { identityOf } from '../session/identity';
import { STAGES } from '.';
import type { Carry } from './carry';
import { readBeside, type RenderContext } from './stage';

const cachedUpTo = 1 + STAGES.findLastIndex(({ cached }) => cached);

/**
 * For the output of each cached stage, all that it depends on: the key before it, the stage's own parameters, which
 * findings it works with and what else it reads. A stage without work passes on what it gets, and its key as well.
 */
export async function stageCacheKeys(
  picture: Float32Array,
  params: Partial<ProcessParams>,
  context: RenderContext,
): Promise<Map<StageName, string>> {
  const keys = new Map<StageName, string>();
  let key = identityOf(picture);
  for (const stage of STAGES.slice(0, cachedUpTo)) {
    if (stage.hasWork(params)) {
      key += `\n${JSON.stringify([ownParams(stage.name, params), ...(await readBeside(stage, params, context))])}`;
    }
    if (stage.cached) keys.set(stage.name, key);
  }
  return keys;
}

/** Another one when the same parameters would give another picture. */
export async function editRevision(params: Partial<ProcessParams>, context: RenderContext): Promise<string> {
  const working = STAGES.filter((stage) => stage.hasWork(params));
  return JSON.stringify(await Promise.all(working.map((stage) => readBeside(stage, params, context))));
}

export interface CachedOutput {
  rgb: Float32Array;
  /** What the stages up to this one had to tell the user. */
  warnings: readonly string[];
  lacked: readonly string[];
  /** What they did to the shapes in the picture. */
  carry: Carry;
}

/**
 * A small frame follows the hand: without memory at hand for what its cached stages and its others make, each would
 * need fresh one, and the garbage collector would hold up every tenth. Of large frames one is enough to keep.
 */
const SMALL_FRAME = 3 * DRAG_PROXY_LONG_EDGE ** 2;
/** A stage that bends the picture reads one of its own and writes another. */
const OTHERS = 2;
const sparesOf = (length: number) =>
  length <= SMALL_FRAME ? STAGES.filter(({ cached }) => cached).length + OTHERS : 1;

/**
 * The newest output of each cached stage and frame size of one session. Replaced frames become the memory of
 * later ones, but not before every render that may still read them has ended.
 */
export function createStageCache() {
  const entries = new Map<string, CachedOutput & { key: string }>();
  /** Frames that no one else holds. The others are the session's own picture, passed through unchanged. */
  const own = new WeakSet<Float32Array>();
  let spares: Float32Array[] = [];
  let replaced: Float32Array[] = [];
  let renders = 0;

  const slot = (stage: StageName, { length }: Float32Array) => `${stage}:${length}`;
  const keepSpare = (rgb: Float32Array) => {
    const alike = spares.filter(({ length }) => length === rgb.length);
    if (alike.length < sparesOf(rgb.length) && !alike.includes(rgb)) spares.push(rgb);
  };
  const isHeld = (rgb: Float32Array) => [...entries.values()].some((entry) => entry.rgb === rgb);

  return {
    renderStarts: () => void renders++,
    renderEnds() {
      renders--;
      if (renders > 0) return;
      replaced.forEach(keepSpare);
      replaced = [];
    },
    /** Of a frame as large as the picture that the render begins with. */
    find(stage: StageName, picture: Float32Array, key: string): CachedOutput | null {
      const entry = entries.get(slot(stage, picture));
      return entry?.key === key ? entry : null;
    },
    /** The last one that was made, whatever edit it belongs to. */
    newest: (stage: StageName, picture: Float32Array): CachedOutput | null =>
      entries.get(slot(stage, picture)) ?? null,
    /** With `owned`, the cache alone holds the pixels from now on. */
    keep(stage: StageName, key: string, output: CachedOutput, owned: boolean) {
      const place = slot(stage, output.rgb);
      const old = entries.get(place);
      if (owned) own.add(output.rgb);
      entries.set(place, { ...output, key });
      if (old && own.has(old.rgb) && !isHeld(old.rgb)) replaced.push(old.rgb);
    },
    /** Memory of a frame that nobody needs any more. */
    takeSpare({ length }: Float32Array): Float32Array | undefined {
      const spare = spares.find((other) => other.length === length);
      spares = spares.filter((other) => other !== spare);
      return spare;
    },
    /** What a render has made for itself, once it is done with it. */
    giveBack: keepSpare,
    frames: () => [...[...entries.values()].map(({ rgb }) => rgb), ...spares, ...replaced],
    clear() {
      entries.clear();
      spares = [];
      replaced = [];
    },
  };
}
export type StageCache = ReturnType<typeof createStageCache>;
