import { randomBytes } from 'node:crypto';
import { AI_USER_COPY, type AiFailure } from '#shared/ai-runtime';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { ShellFolders } from '#shell/port';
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
    'editor:renderPreview': session.renderPreview,
    'editor:renderOriginalPreview': session.renderOriginalPreview,
    'editor:releaseHighResPreviewCaches': session.releaseHighResPreviewCaches,
    'editor:setSkinAlpha': session.setSkinAlpha,
    'editor:setFaceGeoms': session.setFaceGeoms,
    'editor:setBodyPose': session.setBodyPose,
    'editor:prefetchHairMatte': session.prefetchHairMatte,
    'editor:prefetchSkyMatte': session.prefetchSkyMatte,
    'editor:runAutoColor'(previewSessionId) {
      if (session.getPreviewSessionId()) session.sessionOfPhoto(previewSessionId);
      return missingModel();
    },
    'editor:clearAutoColor': session.clearAutoColor,
    ...photoEditHandlers(photoEditFolder(folders), thumbFolder),
  } satisfies Partial<RequestHandlers>;
}

/** AI colour has no model to run yet. */
function missingModel(): AiFailure {
  const day = new Date().toISOString().slice(0, 10).replaceAll('-', '');
  return {
    ok: false,
    code: 'AI_MODEL_MISSING',
    message: AI_USER_COPY.AI_MODEL_MISSING.body,
    canRepair: false,
    diagnosticId: `AI-${day}-${randomBytes(2).toString('hex').toUpperCase()}`,
  };
}
