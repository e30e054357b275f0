import { randomBytes } from 'node:crypto';
import { AI_USER_COPY, type AiFailure } from '#shared/ai-runtime';
import type { RequestHandlers } from '#shared/bridge/channels';
import { getDefaultParams, openPreview, renderPreview } from './preview-session';

export function editorHandlers() {
  return {
    'editor:defaultParams': getDefaultParams,
    'editor:openPreview': openPreview,
    'editor:renderPreview': renderPreview,
    'editor:runAutoColor': missingModel,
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
