import { join } from 'node:path';
import { packFrame } from '#pellux-native';
import type { RequestHandlers } from '#shared/bridge/channels';
import { packedLength } from '#shared/packed-frame';
import type { RenderRequest } from '#shared/portrait-geometry-protocol';
import type { SentPreviewFrame } from '#shared/preview-session-types';
import type { ProcessParams } from '#shared/process-params';
import type { ShellFolders } from '#shell/port';
import { createAnswerMemory } from './answer-memory';
import { editPresetHandlers } from './edit-presets';
import { endInspectWork } from './inspect/paint-view';
import { handleGradeInspectViewportIpc } from './inspect-tile-grade';
import { keptSyncHandlers } from './kept-syncs';
import { configureMatteDiskCache } from './matte-disk-cache';
import { photoEditFolder } from './photo-edit-cache';
import { photoEditHandlers } from './photo-edit-handlers';
import * as session from './preview-session';
import { skinRetouchAvailability } from './skin-retouch-model';

/**
 * Sixty new frames a second would have the garbage collector stop the event loop several times a second. The page
 * has read the last frame when it asks for the next, or doesn't want it any more.
 */
let dragFrame = new Uint8Array();
/** The same for what is packed into it; while a render writes there, the next one has its own. */
let dragPixels: ArrayBuffer | undefined;

const fullFrames = createAnswerMemory();
const pieces = createAnswerMemory();

async function renderPacked(params: ProcessParams, request: RenderRequest): Promise<SentPreviewFrame> {
  let memory = dragPixels;
  dragPixels = undefined;
  try {
    const { pixels, ...frame } = await session.renderPreview(params, request, memory);
    memory = pixels.buffer;
    const { width, height } = frame;
    const length = packedLength(width, height);
    if (dragFrame.length !== length) dragFrame = new Uint8Array(length);
    packFrame(pixels, width, height, dragFrame);
    return { ...frame, packed: dragFrame };
  } finally {
    dragPixels = memory;
  }
}

export function editorHandlers(folders: ShellFolders, thumbFolder: string) {
  configureMatteDiskCache(join(folders.cache, 'mattes'));
  return {
    'editor:defaultParams': session.getDefaultParams,
    'editor:openPreview': session.openPreview,
    'editor:prefetchDecodedPreview': session.prefetchDecodedPreview,
    'editor:setRawDecodeSource': session.setRawDecodeSource,
    'editor:setRawWbMode': session.setRawWbMode,
    'editor:setRawWbSliders': session.setRawWbSliders,
    'editor:setRawLensCorrect': session.setRawLensCorrect,
    'editor:setRawDenoiseMode': session.setRawDenoiseMode,
    async 'editor:renderPreview'(params, request) {
      // The sharp piece would show the edit of before, and the hand must not wait for it.
      if (request?.previewPass === 'drag') endInspectWork();
      if (request?.packed) return renderPacked(params, request);
      const { pixels, ...frame } = await session.renderPreview(params, request, request && fullFrames.take());
      if (request) fullFrames.leave(pixels.buffer);
      return { ...frame, pixels };
    },
    'editor:prepareHand': session.prepareHand,
    async 'editor:gradeInspectViewport'(request) {
      const answer = await handleGradeInspectViewportIpc(request, { memory: pieces.take() });
      if (answer.ok) pieces.leave(answer.packed.buffer);
      return answer;
    },
    'editor:renderOriginalPreview': session.renderOriginalPreview,
    'editor:releaseHighResPreviewCaches': session.releaseHighResPreviewCaches,
    'editor:setSkinAlpha': session.setSkinAlpha,
    'editor:setFaceGeoms': session.setFaceGeoms,
    'editor:setBodyPose': session.setBodyPose,
    'editor:detectFaceBoxes': session.detectFaceBoxes,
    'editor:findPaintedFaces': session.findPaintedFaces,
    'editor:findSkin': session.findSkin,
    'editor:classifyFaceGroups': session.classifyFaceGroups,
    'editor:findPeopleAhead': session.findPeopleAhead,
    'editor:prefetchHairMatte': session.prefetchHairMatte,
    'editor:prefetchSkyMatte': session.prefetchSkyMatte,
    'editor:skinRetouchAvailability': skinRetouchAvailability,
    'editor:resolveLocalMaskPreview': session.resolveLocalMaskPreview,
    'editor:resolveLocalLayerMaskPreview': session.resolveLocalLayerMaskPreview,
    'editor:sampleSessionPixelAt': session.sampleSessionPixelAt,
    'editor:samModelsAvailable': session.samModelsAvailable,
    'editor:samDecodePreview': session.samDecodePreview,
    'editor:prepareAutoColor': session.prepareAutoColor,
    'editor:runAutoColor': session.runAutoColor,
    'editor:clearAutoColor': session.clearAutoColor,
    ...editPresetHandlers(join(folders.data, 'edit-presets')),
    ...photoEditHandlers(photoEditFolder(folders), thumbFolder),
    ...keptSyncHandlers(join(folders.data, 'syncs')),
  } satisfies Partial<RequestHandlers>;
}
