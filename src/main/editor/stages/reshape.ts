import { compose, mapPoint, scaling } from '#shared/affine-map';
import { UNIT } from '#shared/displayed-frame';
import type { FaceGeom } from '#shared/face-geom';
import {
  extractFaceReshapeParams,
  faceReshapeOptionsFromParams,
  type ProcessParams,
} from '#shared/process-params';
import {
  applyFaceReshapeOffMain,
  planFaceReshapeOffMain,
  reshapesPixelsApart,
} from '../face-reshape-worker-host';
import { reshapeGridSizeForLod, reshapePreviewLodForPreviewPass } from '../reshape/level-of-detail';
import type { PlanRequest } from '../reshape/plan';
import { INTERPOLATION, photoIn, type RenderContext, type Stage, type StageFrame } from './stage';
import { bendFrame, warpOf } from './warp-fields';

/** No place is moved farther than this share of its face's width. */
const FARTHEST = 0.16;
export const reshapeStage: Stage = {
  looksBeside: () => true,
  reach(_params, { findings, photoToBuffer }) {
    const { width, height } = photoIn(photoToBuffer);
    const widths = (findings.faces ?? []).map(({ landmarks: at }) =>
      Math.hypot((at[2 * 454] - at[2 * 234]) * width, (at[2 * 454 + 1] - at[2 * 234 + 1]) * height),
    );
    return widths.length > 0 ? Math.ceil(FARTHEST * Math.max(...widths)) + INTERPOLATION : 0;
  },
  reads: (_params, { pass, reshapeEngine }) => [reshapePreviewLodForPreviewPass(pass), reshapeEngine],
  prepare(params, context) {
    const { faces } = context.findings;
    if (faces) planFaceReshapeOffMain(planRequest(faces, params, context)).catch(() => {});
  },
  async run(frame, params, context) {
    const { faces } = context.findings;
    if (!faces) return { lacked: ['美型未生效：缺少人脸关键点'] };
    try {
      const fields = await planFaceReshapeOffMain(planRequest(faces, params, context));
      if (reshapesPixelsApart())
        return { rgb: await reshapeApart(frame, params, context), warp: warpOf(fields) };
      return await bendFrame(frame, fields, context);
    } catch (error) {
      context.signal?.throwIfAborted();
      console.error('[edit] faces could not be reshaped:', error);
      return { warning: '美型未生效：处理失败' };
    }
  },
};

/** What the frame shows is the whole picture to whoever gets its pixels. */
function reshapeApart(
  { rgb, width, height }: StageFrame,
  params: Partial<ProcessParams>,
  context: RenderContext,
) {
  const toFrame = compose(context.photoToBuffer, scaling({ width, height }, UNIT));
  const faces = context.findings.faces!.map((face) => {
    const landmarks = context.carry.points(face.landmarks).slice();
    for (let at = 0; at < landmarks.length; at += 2) {
      const { x, y } = mapPoint(toFrame, { x: landmarks[at], y: landmarks[at + 1] });
      landmarks.set([x, y], at);
    }
    return { ...face, landmarks };
  });
  const options = faceReshapeOptionsFromParams(params, faces.length);
  options.reshapePreviewLod = reshapePreviewLodForPreviewPass(context.pass);
  const sliders = extractFaceReshapeParams(params);
  return applyFaceReshapeOffMain(rgb, width, height, faces, sliders, undefined, options);
}

function planRequest(
  faces: readonly FaceGeom[],
  params: Partial<ProcessParams>,
  { pass, photoToBuffer, carry }: RenderContext,
): PlanRequest {
  const photo = photoIn(photoToBuffer);
  const lod = reshapePreviewLodForPreviewPass(pass);
  return {
    faces: faces.map((face) => ({ ...face, landmarks: carry.points(face.landmarks) })),
    photo,
    params: extractFaceReshapeParams(params),
    grid: reshapeGridSizeForLod(photo.width, photo.height, lod),
    options: faceReshapeOptionsFromParams(params, faces.length),
  };
}
