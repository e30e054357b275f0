import { randomUUID } from 'node:crypto';
import sharp from 'sharp';
import { defaultProcessParams, processColorGradeBundle } from '#pellux-native';
import type { DecodedPreview } from '#shared/decode-types';
import { DEFAULT_PREVIEW_LONG_EDGE } from '#shared/editor-types';
import type { RenderRequest } from '#shared/portrait-geometry-protocol';
import type { PreviewFrame, PreviewOpenResult } from '#shared/preview-session-types';
import type { ProcessParams } from '#shared/process-params';
import { quantizeSrgbF32ToRgba8 } from '#shared/quantize-srgb-rgba';
import { decodePreviewSource } from './decode-preview';

interface Session {
  id: string;
  frame: DecodedPreview;
}

let session: Session | null = null;
let newestOpen = 0;

export const getDefaultParams = (): ProcessParams => defaultProcessParams();

export async function openPreview(
  sourcePath: string,
  longEdge = DEFAULT_PREVIEW_LONG_EDGE,
): Promise<PreviewOpenResult> {
  const mine = ++newestOpen;
  const [frame, source] = await Promise.all([
    decodePreviewSource(sourcePath, longEdge),
    sharp(sourcePath).metadata(),
  ]);
  if (mine !== newestOpen) throw new Error('STALE_OPEN_REQUEST');
  session = { id: randomUUID(), frame };
  const { width: sourceWidth, height: sourceHeight } = source.autoOrient;
  return {
    width: frame.width,
    height: frame.height,
    sourceWidth,
    sourceHeight,
    sourceLongEdge: Math.max(sourceWidth, sourceHeight),
    previewSessionId: session.id,
    raw: frame.raw,
  };
}

export async function renderPreview(params: ProcessParams, request?: RenderRequest): Promise<PreviewFrame> {
  const active = session;
  if (!active) throw new Error('no active preview session');
  const { width, height, rgb } = active.frame;
  const graded = await processColorGradeBundle(rgb, width, height, params);
  if (active !== session) throw new Error('active session changed while rendering');
  return {
    width,
    height,
    pixels: quantizeSrgbF32ToRgba8(graded, width, height),
    ...(request && {
      renderRequestId: request.renderRequestId,
      paramsRevision: request.paramsRevision,
      previewPass: request.previewPass,
      previewSessionId: active.id,
    }),
  };
}
