import type { Rotation } from '#shared/editor-types';
import { turnToUpright } from '#shared/face-box';
import type { Findings } from '#shared/findings';
import type { PersonParts } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { runModelTask } from '../../ai/model-process';
import { clothingMattingOnnxPath } from '../clothing-matting-engine';
import { hairMattingOnnxPath } from '../hair-matting';
import { INFER_MAX_EDGE } from '../hair-matting-engine';
import { YUNET_CANVAS } from '../yunet-face-detector';
import type { Finder } from './finders';
import { fitFrame, turnFrame, turnPlaneBack } from './frames';

/** Far beyond what a run takes on a busy machine. */
const TIMEOUT_MS = 60_000;

export const faceBoxes: Finder<'faceBoxes'> = {
  async find(photo, _known, signal) {
    const { rgb, width, height } = await fitFrame(photo, YUNET_CANVAS);
    return runModelTask('detectYunetFaceBoxes', [rgb, width, height], { signal, timeoutMs: TIMEOUT_MS });
  },
};

export const person: Finder<'person'> = {
  from: ['faceBoxes'],
  async find(photo, known, signal) {
    const { turn, frame } = await showUpright(photo, known);
    const args = [hairMattingOnnxPath(), frame.rgb, frame.width, frame.height] as const;
    const matte = await runModelTask('computeHairMatte', [...args], { signal, timeoutMs: TIMEOUT_MS });
    return turnPlaneBack(matte, turn);
  },
};

export const parts: Finder<'parts'> = {
  from: ['faceBoxes'],
  async find(photo, known, signal) {
    const { turn, frame } = await showUpright(photo, known);
    const args = [clothingMattingOnnxPath(), frame.rgb, frame.width, frame.height] as const;
    const found = await runModelTask('computePersonParts', [...args], { signal, timeoutMs: TIMEOUT_MS });
    const planes = Object.entries(found).map(([name, plane]) => [name, turnPlaneBack(plane, turn)]);
    return Object.fromEntries(planes) as PersonParts;
  },
};

/** The models have learnt from people who stand; in a photo on its side they see few. */
async function showUpright(
  photo: RgbFrame,
  { faceBoxes }: Findings,
): Promise<{ turn: Rotation; frame: RgbFrame }> {
  const turn = turnToUpright(faceBoxes ?? [], photo.width / photo.height);
  return { turn, frame: await turnFrame(await fitFrame(photo, INFER_MAX_EDGE), turn) };
}
