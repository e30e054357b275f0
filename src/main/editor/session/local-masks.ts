/*
 * Answers mask previews and pixel samples for the open photo, measured on the picture that the
 * local layers work on. A stored layer is first sorted into picked thing, manual mask or provider
 * mask, and each kind hands a maker to the same wrapper. That wrapper fixes the session and the
 * output size, makes sure the picture is there, then turns the mask into bytes or the failure into
 * a status. Findings are awaited before they are read from the session.
 */
import {
  extractLocalAdjustments,
  type LocalAdjustmentLayer,
  type LocalMaskProviderId,
  type SamPoint,
} from '#shared/local-adjustment';
import { findingsForMasks } from '#shared/local-mask-needs';
import type { MaskPreviewResult, SessionPixelSample } from '#shared/local-mask-types';
import { errorMessage } from '#shared/error-message';
import { isPickedThing, maskShare } from '#shared/picked-thing';
import { isPreviewSessionMatch } from '#shared/portrait-geometry-protocol';
import { getPreviewFeatureFlags } from '#shared/preview-quality';
import { SESSION_MISMATCH } from '#shared/preview-session-types';
import { computeDragProxySize } from '../drag-proxy';
import { selectThing } from '../findings/things';
import { resampleMask, resolveProviderMask } from '../local-mask';
import { buildManualMask, sampleImageAtNorm } from '../manual-masks';
import { localMaskSources } from '../mask-context-builder';
import { mobileSamDecoderOnnxPath, mobileSamEncoderOnnxPath } from '../mobile-sam';
import { mobileSamModelsPresent } from '../mobile-sam-engine';
import { AS_FOUND } from '../stages/carry';
import { quantizeUnitIntervalToU8 } from '../unit-bytes';
import { ensureFindings } from './mattes';
import { getPreviewSessionId, sessionFor, type Session } from './state';

// What the page asks about the masks of local layers, all on the picture that the layers work on.

/** The whole frame as it was when the layers last got it; before the first render, the photo itself. */
function pictureOf({ preview, stages }: Session) {
  // Pixels and carry must come from the same entry: the carry tells how findings have to be moved
  // to fit those pixels. Without an entry both fall back together, to the decode and to findings
  // left as they are.
  const kept = stages.newest('image', preview.rgb);
  return { frame: { ...preview, rgb: kept?.rgb ?? preview.rgb }, carry: kept?.carry ?? AS_FOUND };
}

/** Memory pressure may have taken it. Where nothing is kept, another render would not bring it back. */
async function ensurePicture({ preview, stages, gradeAgain }: Session) {
  // With the stage cache off, a render would leave nothing to find here, so the decode serves
  // instead.
  if (!getPreviewFeatureFlags().previewStageCache || stages.newest('image', preview.rgb)) return;
  await gradeAgain?.();
}

export const resolveLocalMaskPreview = (
  providerId: LocalMaskProviderId,
  maxEdge: number,
): Promise<MaskPreviewResult> =>
  answerMask(maxEdge, async (session, width, height) => {
    // The session is filled first and `known` read afterwards, since the wait may add to it.
    const needed = findingsForMasks([{ providerId }]);
    await ensureFindings(session, ...needed);
    const { known } = session.findings;
    const sources = localMaskSources(known, pictureOf(session).carry);
    const mask = resolveProviderMask(providerId, sources, width, height);
    // An error only if every needed finding is null. With two needed, one null and one present, a
    // missing mask answers 'unavailable' instead; a provider that needs none gets the error, as
    // `every` is true of an empty list.
    if (!mask && needed.every((name) => known[name] === null)) throw new Error('未检测到目标区域');
    return mask;
  });

export async function resolveLocalLayerMaskPreview(
  stored: LocalAdjustmentLayer,
  maxEdge: number,
): Promise<MaskPreviewResult> {
  // A layer that the extraction drops leaves `layer` undefined, hence the check that follows.
  const [layer] = extractLocalAdjustments({ localAdjustments: [stored] });
  if (!layer) return { status: 'unavailable' };
  const { providerId, manualMask, samPoints, samShare } = layer;
  // Points win over a manual mask, and that over the provider.
  if (samPoints) return previewOfThing(samPoints, maxEdge, samShare);
  if (!manualMask) return resolveLocalMaskPreview(providerId, maxEdge);
  return answerMask(maxEdge, async (session, width, height) =>
    buildManualMask(manualMask, pictureOf(session).frame, width, height),
  );
}

async function answerMask(
  maxEdge: number,
  make: (session: Session, width: number, height: number) => Promise<Float32Array | null>,
): Promise<MaskPreviewResult> {
  try {
    const session = sessionFor(null);
    const { width, height } = computeDragProxySize(session.preview.width, session.preview.height, maxEdge);
    // Has to precede `make`, which reads the kept picture without asking for a render.
    await ensurePicture(session);
    const mask = await make(session, width, height);
    if (!mask) return { status: 'unavailable' };
    return { status: 'ready', width, height, pixels: quantizeUnitIntervalToU8(mask) };
  } catch (error) {
    return { status: 'error', error: errorMessage(error) };
  }
}

export const samModelsAvailable = () =>
  mobileSamModelsPresent(mobileSamEncoderOnnxPath(), mobileSamDecoderOnnxPath());

/** What the points of a pick in progress select. */
export async function samDecodePreview(
  points: readonly SamPoint[],
  maxEdge: number,
  previewSessionId: string,
): Promise<MaskPreviewResult> {
  // Checked here because the wrapper takes whichever session is open and knows nothing of the
  // page's id.
  if (!isPreviewSessionMatch(previewSessionId, getPreviewSessionId()))
    return { status: 'error', error: SESSION_MISMATCH };
  return previewOfThing(points, maxEdge);
}

async function previewOfThing(
  points: readonly SamPoint[],
  maxEdge: number,
  picked?: number,
): Promise<MaskPreviewResult> {
  if (!samModelsAvailable()) return { status: 'unavailable' };
  return answerMask(maxEdge, async (session, width, height) => {
    await ensureFindings(session, 'things');
    const { things } = session.findings.known;
    // Nothing found is thrown, so that the wrapper reports the reason as an error and not as
    // 'unavailable'.
    if (!things) throw session.findings.failureOf('things') ?? new Error(SESSION_MISMATCH);
    const thing = await selectThing(things, points);
    // A pick in progress passes no share to compare with; a stored layer passes the one it was
    // saved with.
    if (!isPickedThing(maskShare(thing.data, 1), picked)) return null;
    // The selection is made on the thing as found, then carried to the layers' picture, and only
    // then resized.
    const plane = pictureOf(session).carry.plane(thing);
    return resampleMask(plane.data, plane.width, plane.height, width, height);
  });
}

/**
 * Unlike the masks, this has no status to answer with: a failure rejects the promise.
 */
export async function sampleSessionPixelAt(x: number, y: number): Promise<SessionPixelSample> {
  const session = sessionFor(null);
  await ensurePicture(session);
  const { rgb, width, height } = pictureOf(session).frame;
  return sampleImageAtNorm(rgb, width, height, x, y);
}
