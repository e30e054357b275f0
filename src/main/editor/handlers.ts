import { join } from 'node:path';
import type { RequestHandlers } from '#shared/bridge/channels';
import { packFrame } from '#shared/packed-frame';
import type { ShellFolders } from '#shell/port';
import { reportAiFailure } from '../ai/report-failure';
import { editPresetHandlers } from './edit-presets';
import { photoEditFolder } from './photo-edit-cache';
import { photoEditHandlers } from './photo-edit-handlers';
import * as session from './preview-session';

export function editorHandlers(folders: ShellFolders, thumbFolder: string) {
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
      const { pixels, ...frame } = await session.renderPreview(params, request);
      if (frame.previewPass !== 'drag') return { ...frame, pixels };
      return { ...frame, packed: packFrame(pixels, frame.width, frame.height) };
    },
    'editor:renderOriginalPreview': session.renderOriginalPreview,
    'editor:releaseHighResPreviewCaches': session.releaseHighResPreviewCaches,
    'editor:setSkinAlpha': session.setSkinAlpha,
    'editor:setFaceGeoms': session.setFaceGeoms,
    'editor:setBodyPose': session.setBodyPose,
    'editor:prefetchHairMatte': session.prefetchHairMatte,
    'editor:prefetchSkyMatte': session.prefetchSkyMatte,
    'editor:runAutoColor'(previewSessionId) {
      if (session.getPreviewSessionId()) session.sessionOfPhoto(previewSessionId);
      // There is no model to run yet.
      return reportAiFailure(new Error('ENOENT: no such file auto_color_lut_predictor.onnx'));
    },
    'editor:clearAutoColor': session.clearAutoColor,
    ...editPresetHandlers(join(folders.data, 'edit-presets')),
    ...photoEditHandlers(photoEditFolder(folders), thumbFolder),
  } satisfies Partial<RequestHandlers>;
}
