import type { LocalAdjustmentLayer, SamPoint } from '#shared/local-adjustment';
import type { ClickableThings, MattePlane } from '#shared/matte-types';
import { isPickedThing, maskShare } from '#shared/picked-thing';
import { runModelTask } from '../../ai/model-process';
import { mobileSamDecoderOnnxPath, mobileSamEncoderOnnxPath } from '../mobile-sam';
import { SAM_CANVAS } from '../mobile-sam-engine';
import type { Finder } from './finder';
import { fitFrame } from './frames';

const TIMEOUT_MS = 60_000;

/** Always of the whole photo in the same size: a saved selection means the same thing on the screen and in the file. */
export const things: Finder<'things'> = {
  async find(photo, _known, signal, _turn, ask) {
    const { rgb, width, height } = await fitFrame(photo, SAM_CANVAS);
    const [seen, faces] = await Promise.all([
      runModelTask('encodeMobileSam', [mobileSamEncoderOnnxPath(), rgb, width, height], {
        signal,
        timeoutMs: TIMEOUT_MS,
      }),
      ask('faceBoxes').catch(() => null),
    ]);
    return { ...seen, faces: faces ?? [] };
  },
};

interface Selection {
  /** As text: the layer may have been given others. */
  points: string;
  found: Promise<MattePlane>;
  plane?: MattePlane;
}

/** By the layers' `maskArtifactId`. They go with the photo. */
const selections = new WeakMap<ClickableThings, Map<string, Selection>>();

export async function selectThing(
  { embeddings, letterbox, faces }: ClickableThings,
  points: readonly SamPoint[],
): Promise<MattePlane> {
  const answer = await runModelTask(
    'decodeMobileSam',
    [mobileSamDecoderOnnxPath(), embeddings, letterbox, points, faces],
    { timeoutMs: TIMEOUT_MS },
  );
  return { data: answer.mask, width: answer.width, height: answer.height };
}

/** Nothing, where the points lie on something else than was picked. */
async function selectPicked(found: ClickableThings, { samPoints, samShare }: LocalAdjustmentLayer) {
  const plane = await selectThing(found, samPoints!);
  return isPickedThing(maskShare(plane.data, 1), samShare)
    ? plane
    : { ...plane, data: new Float32Array(plane.data.length) };
}

/** What the layers' points select, each found once. One that fails is missing, and is looked for again the next time. */
export async function selectedThings(
  found: ClickableThings,
  layers: readonly LocalAdjustmentLayer[],
): Promise<Record<string, MattePlane>> {
  let known = selections.get(found);
  if (!known) selections.set(found, (known = new Map()));
  const planes = layers.map(async (layer) => {
    const { samPoints, maskArtifactId } = layer;
    if (!samPoints || !maskArtifactId) return [];
    const points = JSON.stringify(samPoints);
    let selection = known.get(maskArtifactId);
    if (selection?.points !== points) {
      const mine: Selection = { points, found: selectPicked(found, layer) };
      known.set(maskArtifactId, (selection = mine));
      mine.found.then(
        (plane) => (mine.plane = plane),
        () => known.delete(maskArtifactId),
      );
    }
    const plane = await selection.found.catch((error: unknown) => report(error));
    return plane ? [[maskArtifactId, plane] as const] : [];
  });
  return Object.fromEntries((await Promise.all(planes)).flat());
}

function report(error: unknown) {
  console.error('[findings] no selection:', error);
}

/** Those that are there already. */
export function knownSelections(found: ClickableThings | null | undefined): Record<string, MattePlane> {
  const known = [...((found && selections.get(found)) ?? [])];
  return Object.fromEntries(known.flatMap(([id, { plane }]) => (plane ? [[id, plane]] : [])));
}
