import type { Rotation } from '#shared/editor-types';
import { largestFaceIndex, type FaceGeom } from '#shared/face-geom';
import type { FindingName } from '#shared/findings';
import { originalPreviewMissIsFailure } from '#shared/original-preview-policy';
import { isOvertaken } from '#shared/preview-session-types';
import { neededFindings } from '#shared/stages';
import { handRests } from '../../lib/busy-hand';
import { computeFaceGeoms } from '../../lib/face-landmarks';
import { failureText } from '../../lib/failure-text';
import { isDoubtful, keepFaceNumbers, turnToFaces, type NumberedFaces } from '../../lib/known-faces';
import { computeBodyPoseGeom } from '../../lib/pose-landmarks';
import { computeSkinAlpha } from '../../lib/skin-alpha';
import { counters, sameNavigation } from './counters';
import { flushCurrentPhotoEdits } from './edit-cache';
import {
  ensureAutoFaceGroupTags,
  ensurePerFaceReshapeSeed,
  isFaceHeld,
  nameAwaitedFaces,
  renumberFaces,
} from './face-groups';
import { previewSize } from './framing';
import { loadOriginalPreview } from './original-preview';
import { markPortraitMainStale, portrait } from './portrait-data';
import {
  currentGeometryBinding,
  prefetchHairMatteBestEffort,
  syncPortraitCachesToMain,
} from './portrait-session';
import { renderOnceMore } from './render';
import { state, type DetectorStatus } from './state';

/** Looks for one thing that belongs to the people in the open photo. */
interface Detector<Found> {
  name: 'skinAlpha' | 'faceGeoms' | 'bodyPose';
  /** What the stages of the edit call it. */
  finding: FindingName;
  /** In the photo as decoded, seen as the edit turns it. */
  look(photo: ImageData, turn: Rotation): Promise<Found | null>;
  adopt(found: Found): void;
  /** Nothing is left of what was known. Answers whether anything was. */
  forget?(): Promise<boolean>;
  /** Once the session has it, and before the edit is saved. */
  follow?(): Promise<void>;
}

const faceGeoms = {
  name: 'faceGeoms',
  finding: 'faces',
  async look(photo: ImageData, turn: Rotation) {
    const faces = computeFaceGeoms(photo, counters.previewSessionId, turn);
    facesIn.set(photo, faces);
    const found = await faces;
    const numbered = keepFaceNumbers(
      found,
      state.faceGeoms ?? [],
      photo,
      state.geometry.rotation,
      isFaceHeld,
    );
    const wasTurned = turn !== state.geometry.rotation && numbered.faces.some(liesNow);
    return numbered.faces.length > 0 && !wasTurned ? numbered : null;
  },
  adopt({ faces, ...numbers }: NumberedFaces) {
    renumberFaces(numbers);
    state.faceGeoms = faces;
    nameAwaitedFaces(faces);
    counters.geometryRevision++;
  },
  /** All of them were misread, such as in a tree. */
  async forget() {
    if (!state.faceGeoms?.length) return false;
    renumberFaces({ gone: [...state.faceGeoms.keys()], misread: [] });
    state.faceGeoms = null;
    await api.editor.setFaceGeoms([], currentGeometryBinding() ?? undefined);
    return true;
  },
  async follow() {
    const current = sameNavigation();
    await ensureAutoFaceGroupTags();
    if (!current()) return;
    chooseFaceToReshape();
    void handRests().then(() => (current() ? prefetchHairMatteBestEffort() : undefined));
  },
} satisfies Detector<NumberedFaces>;

const liesNow = (face: FaceGeom) => isDoubtful(face, previewSize(), state.geometry.rotation);

/** Who looks for the body wants to know how many people there are. */
const facesIn = new WeakMap<ImageData, Promise<FaceGeom[]>>();

const bodyPose: Detector<NonNullable<typeof portrait.bodyPose>> = {
  name: 'bodyPose',
  finding: 'pose',
  async look(photo, turn) {
    const faces = (await facesIn.get(photo)?.catch(() => null)) ?? state.faceGeoms ?? [];
    return computeBodyPoseGeom(photo, turnToFaces(faces, photo) ?? turn, faces);
  },
  adopt(pose) {
    portrait.bodyPose = pose;
  },
};

const skinAlpha: Detector<{ grid: typeof portrait.skinAlpha }> = {
  name: 'skinAlpha',
  finding: 'skin',
  async look(photo, turn) {
    const known = await findSkinInSession();
    if (known !== null) return known ? { grid: null } : null;
    const grid = await computeSkinAlpha(photo, turn);
    return grid.width > 0 && grid.height > 0 ? { grid } : null;
  },
  adopt({ grid }) {
    portrait.skinAlpha = grid;
  },
};

/** The session finds skin better than the page. Null where it can't. */
async function findSkinInSession(): Promise<boolean | null> {
  const sessionId = counters.previewSessionId;
  const found = (await api.editor.findSkin?.(sessionId ?? undefined)) ?? null;
  return found === null && sessionId !== counters.previewSessionId ? findSkinInSession() : found;
}

export async function ensureSkinAlpha() {
  const { skinAlphaStatus: status } = state;
  if (status === 'ready') return portrait.skinAlpha ? sendAgain() : undefined;
  if (status !== 'running' && status !== 'empty') await detect(skinAlpha);
}

export async function ensureBodyPose() {
  const { bodyPoseStatus: status } = state;
  if (status === 'ready') return portrait.bodyPose ? sendAgain() : undefined;
  if (status !== 'running' && status !== 'empty') await detect(bodyPose);
}

/** With `force` the photo is looked at again, though its faces are known. */
export async function ensureFaceGeoms({ force = false }: { force?: boolean } = {}) {
  const { faceGeomsStatus: status } = state;
  if (!state.photo || status === 'running') return;
  if (force) tell('faceGeoms', 'idle');
  if (force || status !== 'ready') return detect(faceGeoms);
  const current = sameNavigation();
  await sendAgain();
  if (current()) await faceGeoms.follow();
}

/** Who was found lying may have been misread. Answers whether there is anybody to look at again. */
export function lookAgainAtDoubtfulFaces(): boolean {
  const isNeeded = state.faceGeomsStatus === 'ready' && state.faceGeoms!.some(liesNow);
  if (isNeeded) void detect(faceGeoms);
  return isNeeded;
}

/** Nobody is found who lies on their side. */
export function lookAgainAfterTurn() {
  lookAgainAtDoubtfulFaces();
  for (const detector of [skinAlpha, faceGeoms, bodyPose]) {
    if (state[`${detector.name}Status`] === 'empty') void detect(detector as Detector<unknown>);
  }
}

/** With the lens corrected, they stand elsewhere. */
export function lookAgainForPeople() {
  for (const detector of [faceGeoms, bodyPose]) {
    if (state[`${detector.name}Status`] === 'idle') continue;
    tell(detector.name, 'idle');
    void detect(detector as Detector<unknown>);
  }
}

async function sendAgain() {
  markPortraitMainStale();
  await syncPortraitCachesToMain();
}

function tell(name: Detector<unknown>['name'], status: DetectorStatus, error: string | null = null) {
  state[`${name}Status`] = status;
  state[`${name}Error`] = error;
}

const newestLook = new Map<string, object>();

async function detect<Found>(detector: Detector<Found>) {
  if (!state.photo) return;
  const { name } = detector;
  const samePhoto = sameNavigation();
  await handRests();
  if (!samePhoto()) return;
  await loadOriginalPreview();
  if (!samePhoto() || state[`${name}Status`] === 'running') return;
  const photo = state.originalPreviewImageData;
  if (!photo) {
    const { status, originalPreviewStatus, originalPreviewError } = state;
    if (originalPreviewMissIsFailure(status, originalPreviewStatus))
      tell(name, 'error', originalPreviewError ?? 'original preview unavailable');
    return;
  }

  const mine = {};
  newestLook.set(name, mine);
  const current = () => samePhoto() && newestLook.get(name) === mine;
  tell(name, 'running');
  try {
    let found: Found | null;
    let turn: Rotation;
    do {
      turn = state.geometry.rotation;
      found = await detector.look(photo, turn);
      if (!current()) return;
    } while (!found && turn !== state.geometry.rotation);
    if (!found) {
      tell(name, 'empty');
      if (!(await detector.forget?.())) return;
    } else {
      detector.adopt(found);
      markPortraitMainStale();
      // A session that takes over just now gets it all before its first frame.
      await syncPortraitCachesToMain().catch((failure) => {
        if (!isOvertaken(failure)) throw failure;
      });
      if (!current()) return;
      tell(name, 'ready');
      await detector.follow?.();
    }
    if (!current()) return;
    flushCurrentPhotoEdits();
    if (neededFindings(state.params!).includes(detector.finding)) await renderOnceMore();
  } catch (failure) {
    if (!current()) return;
    console.error(`[editor] looking for ${name} failed:`, failure);
    tell(name, 'error', failureText(failure, '未知错误'));
  }
}

/** Sliders for a single face need one. It is no change of the user's. */
function chooseFaceToReshape() {
  const { params, faceGeoms } = state;
  if (params?.reshapeTarget !== 'face' || !faceGeoms) return;
  const reshapeFaceIndex = params.reshapeFaceIndex ?? largestFaceIndex(faceGeoms);
  state.params = {
    ...params,
    reshapeFaceIndex,
    perFaceReshape: ensurePerFaceReshapeSeed(reshapeFaceIndex),
  };
}
