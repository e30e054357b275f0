import { basename } from 'node:path';
import type { DecodedPreview, DecodedPreviewKeyInput } from '#shared/decode-types';
import type { RawDecodeOptions, RawDecodeSource, RawDenoiseMode, RawWbMode } from '#shared/editor-types';
import { LatestOnlyJobQueue, STALE_OPEN_REQUEST, StaleJobError } from '#shared/latest-only-job';
import { waitIfCurrent } from '#shared/photo-switch-stable';
import { logPhotoSwitchTrace } from '#shared/photo-switch-trace';
import type { PreviewOpenResult } from '#shared/preview-session-types';
import { completeRawOptions, identifyDecode, photoKeyOf } from '../decode/decode-identity';
import { PREVIEW_LONG_EDGE, sourceSizeOfFile } from '../decode-preview';
import {
  cancelDecodeInFlight,
  decodePreviewSourceIsolated,
  warmUpDecodeChild,
} from '../decode-preview-process-host';
import {
  decodedPreviewCacheKey,
  decodedWith,
  getCachedDecodedPreview,
  hasCachedDecodedPreview,
  setCachedDecodedPreview,
} from '../decoded-preview-cache';
import { resetFaceReshapePlanCacheOffMain } from '../face-reshape-worker-host';
import { leaveOtherPhotos, openFindings } from '../findings/photo-findings';
import { createStageCache } from '../stages/stage-cache';
import { activeSession, commitSession, mintSessionId, sessionOfPhoto, type Session } from './state';

type OpenRequest = Pick<Session, 'sourcePath' | 'longEdge' | 'raw'>;

/** Whose interest in what is found goes from photo to photo. */
const SCREEN = {};
/** Who looks into the photo that will probably be opened next. */
const AHEAD = {};

/**
 * Who goes quickly through many photos looks at none of them. After two in a row that were left before they were
 * there, the next decode waits for the hand to rest: each one that is ended costs a child process.
 */
const BURST_PAUSE_MS = 150;
let overtakenInARow = 0;

const opens = new LatestOnlyJobQueue<OpenRequest, PreviewOpenResult>(STALE_OPEN_REQUEST, () => {
  overtakenInARow++;
  leaveDrive();
  cancelDecodeInFlight();
  warmUpDecodeChild();
});
/** Another photo is opened: a drive that doesn't answer must not keep it waiting. */
let leaveDrive = () => {};
const unlessOvertaken = <Answer>(answer: Promise<Answer>): Promise<Answer> =>
  new Promise((resolve, reject) => {
    leaveDrive = () => reject(new StaleJobError());
    answer.then(resolve, reject);
  });
/** Asked for and not yet settled. */
let newestRequest: OpenRequest | null = null;

export function openPreview(
  sourcePath: string,
  longEdge = PREVIEW_LONG_EDGE,
  options?: RawDecodeOptions,
): Promise<PreviewOpenResult> {
  return open({ sourcePath, longEdge, raw: completeRawOptions(options) });
}

/** Decodes a photo that will probably be opened next. The open photo stays. */
export async function prefetchDecodedPreview(
  sourcePath: string,
  longEdge: number,
  options?: RawDecodeOptions,
): Promise<'decoded' | 'skipped'> {
  if (activeSession()?.sourcePath === sourcePath) return 'skipped';
  const identity = await identify({ sourcePath, longEdge, raw: completeRawOptions(options) });
  if (!hasCachedDecodedPreview(identity)) await decode(identity, { ahead: true });
  return 'decoded';
}

/** A look spares people: where they are known, a photo doesn't change its colours once it is open. */
export async function findPeopleAhead(sourcePath: string, longEdge: number, options?: RawDecodeOptions) {
  if (activeSession()?.sourcePath === sourcePath) return;
  const identity = await identify({ sourcePath, longEdge, raw: completeRawOptions(options) });
  const preview = await decode(identity, { ahead: true });
  await openFindings(photoKeyOf(identity, preview), {}, AHEAD).ensure(['person'], preview);
}

/** The sliders may have moved while the camera's own picture was shown: the page tells them afterwards. */
export const setRawDecodeSource = (rawSource: RawDecodeSource, longEdge: number, id?: string) =>
  decodeAgain({ rawSource, wbTemperature: 0, wbTint: 0 }, longEdge, id);
export const setRawWbMode = (rawWbMode: RawWbMode, longEdge: number, id?: string) =>
  developAgain({ rawWbMode }, longEdge, id);
export const setRawWbSliders = (wbTemperature: number, wbTint: number, longEdge: number, id?: string) =>
  developAgain({ wbTemperature, wbTint }, longEdge, id);
export const setRawLensCorrect = (lensCorrect: boolean, longEdge: number, id?: string) =>
  developAgain({ lensCorrect }, longEdge, id);
export const setRawDenoiseMode = (denoiseMode: RawDenoiseMode, longEdge: number, id?: string) =>
  developAgain({ denoiseMode }, longEdge, id);

/** These choices mean nothing to the camera's own JPEG. */
const developAgain = (change: RawDecodeOptions, longEdge: number, id?: string) =>
  decodeAgain({ rawSource: 'libraw', ...change }, longEdge, id);

async function decodeAgain(change: RawDecodeOptions, longEdge: number, id?: string) {
  const session = sessionOfPhoto(id);
  // A setting changed while another one is still being developed builds on that one.
  const { sourcePath, raw } = newestRequest ?? session;
  if (sourcePath !== session.sourcePath) throw new StaleJobError();
  return open({ sourcePath, longEdge, raw: { ...raw, ...change } }, (preview) => {
    const isOther = change.rawSource === 'libraw' && preview.raw?.decodeSource === 'embedded';
    if (isOther) throw new Error('这张照片的 RAW 数据无法显影');
  });
}

/** `check` throws if the photo that is open is to stay as it is. */
async function open(
  request: OpenRequest,
  check?: (preview: DecodedPreview) => void,
): Promise<PreviewOpenResult> {
  newestRequest = request;
  try {
    return await opens.enqueue(request, (_, stillCurrent) => openNow(request, stillCurrent, check));
  } finally {
    if (newestRequest === request) newestRequest = null;
  }
}

async function openNow(
  request: OpenRequest,
  stillCurrent: () => boolean,
  check?: (preview: DecodedPreview) => void,
): Promise<PreviewOpenResult> {
  const identity = await unlessOvertaken(identify(request));
  leaveOtherPhotos(SCREEN, request.sourcePath);
  // Another decode of the same photo changes nothing about the next one.
  if (activeSession()?.sourcePath !== request.sourcePath) leaveOtherPhotos(AHEAD, request.sourcePath);
  const waits = overtakenInARow > 1 && !hasCachedDecodedPreview(identity);
  if (!(await waitIfCurrent(waits ? BURST_PAUSE_MS : 0, stillCurrent))) throw new StaleJobError();
  const preview = await decode(identity, { stillCurrent }).catch((error) => {
    throw stillCurrent() ? error : new StaleJobError();
  });
  check?.(preview);
  // Never before the decode: a file that brings its decoder down has done so in the child process.
  const { width, height, raw } = preview;
  const sourceSize = preview.source ?? (await sourceSizeOfFile(request.sourcePath, { width, height }));
  if (!stillCurrent()) {
    logPhotoSwitchTrace('decode-stale', { photo: basename(request.sourcePath) });
    throw new StaleJobError();
  }

  overtakenInARow = 0;
  const photo = photoKeyOf(identity, preview);
  // Developed differently, it is another one. A larger decode takes over what is being looked for.
  leaveOtherPhotos(SCREEN, photo);
  resetFaceReshapePlanCacheOffMain();
  const previewSessionId = mintSessionId(request.sourcePath);
  commitSession({
    ...request,
    raw: decodedWith(request.raw, preview),
    previewSessionId,
    preview,
    sourceSize,
    findings: openFindings(photo, {}, SCREEN),
    autoColorBase: null,
    stages: createStageCache(),
    lastReport: null,
    gradeAgain: null,
    lastParams: null,
    dragPicture: null,
  });
  return {
    width,
    height,
    sourceWidth: sourceSize.width,
    sourceHeight: sourceSize.height,
    sourceLongEdge: Math.max(sourceSize.width, sourceSize.height),
    previewSessionId,
    raw,
  };
}

const identify = async ({ sourcePath, longEdge, raw }: OpenRequest): Promise<DecodedPreviewKeyInput> => ({
  ...(await identifyDecode(sourcePath, raw)),
  longEdge,
});

const decoding = new Map<string, Promise<DecodedPreview>>();

async function decode(
  identity: DecodedPreviewKeyInput,
  { stillCurrent = () => true, ahead = false },
): Promise<DecodedPreview> {
  const cached = getCachedDecodedPreview(identity, { readOnly: true });
  if (cached) return cached;

  const key = decodedPreviewCacheKey(identity);
  // The user may go on to the next photo while that is still being decoded ahead.
  let running = decoding.get(key);
  if (!running) {
    running = decodePreviewSourceIsolated(identity.sourcePath, identity.longEdge, identity);
    decoding.set(key, running);
    const forget = () => void decoding.delete(key);
    running.then(forget, forget);
  }
  const decoded = await running;
  if (stillCurrent()) setCachedDecodedPreview(identity, decoded, { ahead });
  return decoded;
}
