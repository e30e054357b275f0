import { defaultGeometry } from '#shared/editor-types';
import { validateRenderPreviewRequest } from '#shared/ipc-validators';
import type { RgbFrame } from '#shared/pixel-frames';
import { logPhotoSwitchTrace } from '#shared/photo-switch-trace';
import type { RenderRequest } from '#shared/portrait-geometry-protocol';
import { SESSION_CHANGED, STALE_RENDER_REQUEST, type PreviewFrame } from '#shared/preview-session-types';
import { contentText, stageForParamKey, type StageCacheKeyInput } from '#shared/preview-stage';
import { getPreviewFeatureFlags } from '#shared/preview-quality';
import { replacesSky } from '#shared/preview-settle-kind';
import type { ProcessParams } from '#shared/process-params';
import { paramsForRawWbPreview } from '#shared/raw-wb-kelvin';
import type { Size } from '#shared/rect';
import { neededFindings } from '#shared/stages';
import { colorGradeCacheKey } from '../color-grade-cache';
import { safetyProfileForAutoColorBase } from '../color-grade-safety';
import { lensCorrectWarning } from '../decode-raw';
import { buildDragProxyFromRgb } from '../drag-proxy';
import { placementOf } from '../geometry';
import { identityOf } from './identity';
import { quantizeSrgbToRgba8OffMain } from '../quantize-rgba-worker-host';
import { gradeToRgba, type GradeContext } from '../render-common';
import { isRenderRequestCurrent, noteRenderRequestStarted } from '../render-request-state';
import { ensureFindings, ensureSkyMatte } from './mattes';
import { styleLutRevision } from '../style-lut-presets';
import { activeSession, NO_SESSION, sessionFor, type Session } from './state';

/** Ends the work of the newest request as soon as another one makes it useless. */
let newest = new AbortController();

export async function renderPreview(params: ProcessParams, request?: RenderRequest): Promise<PreviewFrame> {
  const checked = request && validateRenderPreviewRequest(request);
  if (checked?.ok === false) throw new Error(checked.reason);
  if (!activeSession()) throw new Error(NO_SESSION);
  const session = sessionFor(request?.geometry.previewSessionId);
  if (request) {
    noteRenderRequestStarted(request.renderRequestId);
    newest.abort(new Error(STALE_RENDER_REQUEST));
    newest = new AbortController();
  }
  const signal = request && newest.signal;

  if (request?.previewPass !== 'drag') await findForFrame(session, params, request?.deferHeavyMattes);
  const awaits = session.findings.missing(neededFindings(params));
  const { width, height, pixels, report, warnings } = await gradeSession(session, params, {
    ...request,
    signal,
  });

  if (request && !isRenderRequestCurrent(request.renderRequestId)) throw new Error(STALE_RENDER_REQUEST);
  if (session !== activeSession()) throw new Error(SESSION_CHANGED);
  session.lastReport = report;
  if (replacesSky(params) && lacksSkyRuntime(session)) warnings.push(RUNTIME_MISSING_WARNING);
  const lensWarning = lensCorrectWarning(session.preview.raw, session.raw.lensCorrect);
  if (lensWarning) warnings.push(lensWarning);
  return {
    width,
    height,
    pixels,
    ...(warnings.length > 0 && { previewWarning: warnings.join('；') }),
    ...(awaits.length > 0 && { awaits }),
    ...(request && {
      renderRequestId: request.renderRequestId,
      paramsRevision: request.paramsRevision,
      previewPass: request.previewPass,
      previewSessionId: session.previewSessionId,
    }),
  };
}

/** The decode itself, for comparing and for what looks for people in it. */
export async function renderOriginalPreview(): Promise<PreviewFrame> {
  const session = sessionFor(null);
  const { width, height, rgb } = session.preview;
  const pixels = await quantizeSrgbToRgba8OffMain(rgb, width, height);
  if (session !== activeSession()) throw new Error(SESSION_CHANGED);
  return { width, height, pixels, sourcePath: session.sourcePath };
}

async function findForFrame(session: Session, params: ProcessParams, deferHeavyMattes = false) {
  // A look shows at once, and spares people from the frame on that comes after they are found.
  const needed = neededFindings({ ...params, styleLutPath: null });
  const sky = needed.includes('sky') ? ensureSkyMatte(session) : undefined;
  await ensureFindings(session, ...needed.filter((name) => name !== 'sky'));
  if (!sky || !deferHeavyMattes || session.findings.known.sky !== undefined) return sky;
  // It goes on being looked for, for a later frame.
  logPhotoSwitchTrace('sky-deferred', { w: session.preview.width, h: session.preview.height });
}

const RUNTIME_MISSING_WARNING = '换天空未生效：安装包缺少独立 Node 运行时';

const lacksSkyRuntime = ({ findings }: Session) =>
  /ENOENT|failed to spawn/.test(String(findings.failureOf('sky')));

interface Pass extends Partial<Pick<RenderRequest, 'previewPass' | 'reshapeEngine' | 'displayGeometry'>> {
  signal?: AbortSignal;
}

async function gradeSession(session: Session, params: ProcessParams, pass: Pass) {
  const { previewPass, displayGeometry } = pass;
  // First: from here on, all is taken from the session in one go.
  const look = await lookRevision(params);
  const { raw, preview, sourceSize, autoColorBase, stages } = session;
  const input: RgbFrame = { ...preview, rgb: autoColorBase?.rgb ?? preview.rgb };
  const frame = previewPass === 'drag' ? dragProxyOf(session, input) : input;
  const graded = paramsForRawWbPreview(
    params,
    preview.raw,
    previewPass ?? 'settle',
    raw.wbTemperature,
    raw.wbTint,
  );
  const flags = getPreviewFeatureFlags();
  const context: GradeContext = {
    nativeColorPair: flags.previewNativeColorPair,
    pass: previewPass,
    reshapeEngine: pass.reshapeEngine,
    signal: pass.signal,
    safetyProfile: safetyProfileForAutoColorBase(autoColorBase),
    aiAesthetic: autoColorBase?.aiAesthetic ?? null,
    placement: {
      ...placementOf(frame, displayGeometry ?? defaultGeometry()),
      fileLongEdge: Math.max(sourceSize.width, sourceSize.height),
    },
    findings: session.findings.known,
  };
  if (flags.previewStageCache) {
    context.cache = { stages, keys: stageKeys(session, frame, graded, context, look) };
  }

  stages.renderStarts();
  try {
    return await gradeToRgba(frame.rgb, frame.width, frame.height, graded, context);
  } finally {
    stages.renderEnds();
  }
}

function dragProxyOf(session: Session, { rgb, width, height }: RgbFrame): RgbFrame {
  if (session.dragProxy?.of !== rgb) {
    session.dragProxy = { of: rgb, frame: buildDragProxyFromRgb(rgb, width, height) };
  }
  return session.dragProxy.frame;
}

/** Another one when the look's file has changed, or has gone. */
async function lookRevision({ styleLutPath, styleLutIntensity }: ProcessParams): Promise<string> {
  if (!styleLutPath || !styleLutIntensity) return 'none';
  return styleLutRevision(styleLutPath).catch(() => `${styleLutPath}: missing`);
}

/** Built from the very inputs of this render: a late result can serve only the same ones. */
function stageKeys(
  session: Session,
  { width, height }: Size,
  params: ProcessParams,
  context: GradeContext,
  look: string,
): StageCacheKeyInput {
  const { safetyProfile = 'manual', aiAesthetic = null, placement } = context;
  const color = colorGradeCacheKey(params, safetyProfile, aiAesthetic);
  return {
    sourceRevision: identityOf(session.preview),
    width,
    height,
    rawDecodeRevision: session.preview.raw?.decodeSource ?? 'none',
    // Of the colour tools the vignette alone asks where a pixel lies in the frame on show.
    colorParamsRevision: params.vignette && placement ? color + JSON.stringify(placement) : color,
    aiRecipeRevision: identityOf(session.autoColorBase),
    styleLutRevision: look === 'none' ? look : `${look} ${identityOf(context.findings?.person)}`,
    skinMaskRevision: identityOf(context.findings?.skin),
    faceGeomRevision: identityOf(context.findings?.faces),
    retouchModelRevision: 'none',
    beautyParamsRevision: contentText(
      Object.entries(params).filter(([key]) => ['retouch', 'faceFix'].includes(stageForParamKey(key))),
    ),
  };
}
