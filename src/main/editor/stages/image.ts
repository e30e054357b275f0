import { changeBackground, type BackgroundEdit } from '#pellux-native';
import { compose } from '#shared/affine-map';
import type { FindingName } from '#shared/findings';
import type { MatteBorder } from '#shared/matte-types';
import {
  extractImageBeautifyParams,
  replacesSky,
  wantsUnknownSky,
  type ProcessParams,
} from '#shared/process-params';
import { stageEntry } from '#shared/stages';
import { fillOf, grainReach, skyOf, type Downwards } from '../image-beautify';
import { KEPT_SKY } from '../kept-sky';
import { gradedAlong } from './graded-along';
import type { RenderContext, Stage } from './stage';

const LACKED: Partial<Record<FindingName, string>> = {
  person: '背景处理未生效：遮罩不可用',
  backdrop: '背景处理未生效：遮罩不可用',
  // Whoever knows why it wasn't found tells that in its place.
  sky: KEPT_SKY.noMatte,
};

export const imageStage: Stage = {
  reach: ({ bgCleanupStrength = 0 }) => (bgCleanupStrength > 0 ? grainReach : 0),
  reads: (params, context) => replacesSky(params) && downOf(context),
  inVain(params, { sky }) {
    if (wantsUnknownSky(params)) return KEPT_SKY.unknown;
    return replacesSky(params) && sky === null ? KEPT_SKY.notThere : null;
  },
  prepare(params, context) {
    const { personBorder, skyBorder } = context.findings;
    const borders = [params.bgReplaceColor && personBorder, replacesSky(params) && skyBorder];
    for (const border of borders) if (border) borderAlong(border, params, context).catch(() => {});
  },
  async run({ rgb, width, height, owned }, params, context) {
    const { findings, photoToBuffer, signal, background, takeSpare } = context;
    const edit = await editOf(params, context);
    const missing = stageEntry('image')
      .needs(params)
      .filter((name) => findings[name] === undefined)
      .flatMap((name) => LACKED[name] ?? []);
    if (!edit.cleanup && !edit.evenLight && !edit.fill && !edit.sky) return { lacked: missing };
    // The clean-up alone looks at more than the pixel itself.
    const into = owned && !edit.cleanup ? rgb : takeSpare?.(rgb);
    const options = { photoToBuffer, signal, background, into };
    return { rgb: await changeBackground(rgb, width, height, edit, options), lacked: missing };
  },
};

async function editOf(params: Partial<ProcessParams>, context: RenderContext): Promise<BackgroundEdit> {
  const { findings, carry } = context;
  const beauty = extractImageBeautifyParams(params);
  const edit: BackgroundEdit = {};
  const person = findings.person && carry.plane(findings.person);
  const backdrop = findings.backdrop;
  if (person && (backdrop || beauty.bgReplaceColor)) {
    edit.person = person;
    edit.cutOut = findings.cutOut ? carry.plane(findings.cutOut) : undefined;
  }
  if (person && backdrop) {
    const { bgCleanupStrength, bgEvenLightStrength } = beauty;
    if (bgCleanupStrength > 0)
      edit.cleanup = {
        strength: bgCleanupStrength,
        plain: await gradedAlong(backdrop.plain, params, context),
      };
    if (bgEvenLightStrength > 0) edit.evenLight = { strength: bgEvenLightStrength, lift: backdrop.lift };
  }
  if (person && beauty.bgReplaceColor) {
    const { bgReplaceColor, bgReplaceOpacity, bgReplaceBlend, bgReplaceFeather } = beauty;
    // Softened as it was found, and carried after that: a face slider moves without another softening.
    const fill = fillOf(findings.person, bgReplaceColor, bgReplaceOpacity, bgReplaceBlend, bgReplaceFeather);
    if (fill) {
      const softPerson = fill.softPerson && carry.plane(fill.softPerson);
      const border = await borderAlong(findings.personBorder, params, context);
      edit.fill = { ...fill, softPerson, border };
    }
  }
  if (findings.sky && replacesSky(params)) {
    const { skyReplacePreset, skyReplaceStrength } = beauty;
    const sky = skyOf(carry.plane(findings.sky), skyReplacePreset!, skyReplaceStrength, downOf(context));
    edit.sky = { ...sky, border: await borderAlong(findings.skyBorder, params, context) };
  }
  return edit;
}

async function borderAlong(
  border: MatteBorder | null | undefined,
  params: Partial<ProcessParams>,
  context: RenderContext,
): Promise<MatteBorder | undefined> {
  if (!border) return undefined;
  const [replaced, kept] = await Promise.all(
    [border.replaced, border.kept].map((side) => gradedAlong(side, params, context)),
  );
  return { ...border, replaced, kept };
}

/** Down the whole photo as the edit turns it, whatever the crop shows of it. */
function downOf({ photoToBuffer, placement }: RenderContext): Downwards {
  const { b: x, d: y } = placement ? compose(photoToBuffer, placement.toFrame) : photoToBuffer;
  const height = Math.abs(x) + Math.abs(y);
  return { x: x / height, y: y / height, start: -(Math.min(0, x) + Math.min(0, y)) / height };
}
