import type { Rotation } from '#shared/editor-types';
import type { FindingKinds, FindingName, Findings } from '#shared/findings';
import type { RgbFrame } from '#shared/pixel-frames';
import type { ModelOptions } from '../../ai/run-model';

/** Looks for one thing in a photo. */
export interface Finder<Name extends FindingName> {
  /** What it builds on: it is found first, and once it has changed, this finder looks again. */
  from?: readonly FindingName[];
  /** Of a model whose answers are kept on disk. Another one looks again. */
  modelFile?: () => string;
  /** What its answers go by beside that file: after a change of it, none of the old ones is used. */
  version?: () => string;
  /** With which the process for models loads it. */
  modelOptions?: ModelOptions;
  /** It goes by what is up in the photo as the edit turns it: after a turn it looks again. */
  mindsTurn?: true;
  /** It finds more in a larger decode: once there is one, it looks again. What it found so far serves meanwhile. */
  detailed?: true;
  /** In the whole photo, unedited. Null when there is no such thing in it; the signal says that nobody waits. */
  find(
    photo: RgbFrame,
    known: Findings,
    signal: AbortSignal,
    turn: Rotation,
    ask: AskForFinding,
  ): Promise<FindingKinds[Name] | null>;
}

/**
 * For what a finder needs on some ways only: unlike `from`, it costs nothing before that, nor where the answer is known.
 * Fails if it can't be found.
 */
export type AskForFinding = <Other extends FindingName>(name: Other) => Promise<FindingKinds[Other] | null>;
