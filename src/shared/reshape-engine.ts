import { isRecord } from './is-record';
import type { MattePlane } from './matte-types';
import {
  extractFaceReshapeParams,
  isFaceReshapeKernelId,
  resolveReshapeKernelFromParams,
  type FaceReshapeGateModeId,
  type FaceReshapeKernelId,
  type FaceReshapeProcessParams,
  type ProcessParams,
} from './process-params';

export const RESHAPE_ENGINE_VERSION = 2;
export const RESHAPE_CALIBRATION_VERSION = '2026-07-d15-s';

/** For edits stored before they named the engine that made them. */
export const LEGACY_RESHAPE_CALIBRATION_VERSION = '2026-07-d14-e';
export const LEGACY_RESHAPE_KERNEL: FaceReshapeKernelId = 'mlsRigid';

/** Which warp an edit was made with, so that it looks the same with a later engine. */
export interface ReshapeEngineBinding {
  kernelId: FaceReshapeKernelId;
  /** A label, compared only for equality. */
  calibrationVersion: string;
  engineVersion: number;
  /** Eight lower-case hexadecimal digits over the global sliders. */
  controlFieldHash?: string | null;
}

/** How dense the warp's grid is: for drag frames, for settled frames, for files. */
export type ReshapePreviewLod = 'drag' | 'preview' | 'quality';

export interface FaceReshapeOptions {
  /** "quality" when absent. */
  reshapePreviewLod?: ReshapePreviewLod;
  /** Softens the sliders where several or tilted faces would suffer; on unless false. */
  multiFaceGuards?: boolean;
  /** Keeps each face's warp out of its neighbours; on unless false. */
  ownershipCompose?: boolean;
  /** The faces to warp: every face when absent, none for [-1]. */
  faceIndices?: number[];
  /** A face without an entry takes the call's own sliders. */
  paramsByFaceIndex?: FaceReshapeProcessParams[];
  reshapeKernel?: FaceReshapeKernelId;
  reshapeGateMode?: FaceReshapeGateModeId;
  /** Replays the calibration of edits that named no engine. */
  reshapeEvalLegacy?: boolean;
  /** 1 when absent. */
  softRadiusScale?: number;
  personMask?: MattePlane;
  /** Guides the warp at neck and collar; never a pixel mask. */
  skinAlpha?: MattePlane;
  reshapeVacancyFill?: boolean;
  debugVacancyFill?: boolean;
}

export interface FaceReshapePerfReport {
  lod: ReshapePreviewLod;
  /** Vertices per side of the warp's grid. */
  grid: number;
  prepareMs: number;
  applyMs: number;
  /** Whether the warp was planned by an earlier call. */
  cacheHit: boolean;
}

/** 32-bit FNV-1a over the text's code units, as eight lower-case hexadecimal digits. */
export function fnv1aHex32(text: string): string {
  let hash = 2166136261;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16777619);
  }
  return (hash >>> 0).toString(16).padStart(8, '0');
}

/** Sliders at 0 leave no trace, so that a key added later changes no stored hash. */
export function hashReshapeControlDescriptor(descriptor: {
  kernelId: string;
  calibrationVersion: string;
  engineVersion: number;
  faceShape: Partial<FaceReshapeProcessParams>;
}): string {
  const { kernelId, calibrationVersion, engineVersion, faceShape } = descriptor;
  const sliders = Object.entries(faceShape)
    .filter(([, value]) => typeof value === 'number' && value !== 0)
    .map(([key, value]) => ({ sortKey: key.toLowerCase(), text: `${key}:${value.toFixed(4)}` }))
    .sort((a, b) => (a.sortKey < b.sortKey ? -1 : 1));
  return fnv1aHex32(
    [kernelId, calibrationVersion, engineVersion, ...sliders.map(({ text }) => text)].join('|'),
  );
}

export const resolveLiveReshapeKernel = resolveReshapeKernelFromParams;

/** For an edit from disk: without a kernel it was made before there was a choice. */
export const resolveSidecarReshapeKernel = ({
  reshapeKernel,
}: Partial<ProcessParams>): FaceReshapeKernelId =>
  isFaceReshapeKernelId(reshapeKernel) ? reshapeKernel : LEGACY_RESHAPE_KERNEL;

export const resolveReshapeCalibrationVersion = ({ reshapeEvalLegacy }: Partial<ProcessParams>): string =>
  reshapeEvalLegacy === true ? LEGACY_RESHAPE_CALIBRATION_VERSION : RESHAPE_CALIBRATION_VERSION;

export function buildReshapeEngineBinding(
  params: Partial<ProcessParams>,
  options: { kernelId?: FaceReshapeKernelId | null; controlFieldHash?: string | null } = {},
): ReshapeEngineBinding {
  const kernelId = options.kernelId ?? resolveLiveReshapeKernel(params);
  const calibrationVersion = resolveReshapeCalibrationVersion(params);
  const engineVersion = RESHAPE_ENGINE_VERSION;
  const controlFieldHash =
    options.controlFieldHash !== undefined
      ? options.controlFieldHash
      : hashReshapeControlDescriptor({
          kernelId,
          calibrationVersion,
          engineVersion,
          faceShape: extractFaceReshapeParams(params),
        });
  return { kernelId, calibrationVersion, engineVersion, controlFieldHash };
}

export function isReshapeEngineBinding(value: unknown): value is ReshapeEngineBinding {
  return (
    isRecord(value) &&
    isFaceReshapeKernelId(value.kernelId) &&
    typeof value.calibrationVersion === 'string' &&
    value.calibrationVersion !== '' &&
    Number.isFinite(value.engineVersion) &&
    (value.controlFieldHash == null || typeof value.controlFieldHash === 'string')
  );
}

export function acceptReshapeEngineBinding(
  expected: ReshapeEngineBinding | null | undefined,
  actual: ReshapeEngineBinding | null | undefined,
): { ok: true } | { ok: false; reason: 'RESHAPE_ENGINE_MISMATCH' } {
  const same =
    expected && actual
      ? expected.kernelId === actual.kernelId &&
        expected.calibrationVersion === actual.calibrationVersion &&
        expected.engineVersion === actual.engineVersion &&
        (expected.controlFieldHash ?? null) === (actual.controlFieldHash ?? null)
      : !expected && !actual;
  return same ? { ok: true } : { ok: false, reason: 'RESHAPE_ENGINE_MISMATCH' };
}

/** Pins a stored edit to the warp it was made with, before anything renders it. A second call changes nothing. */
export function normalizeParamsForReshapeReplay<Params extends Partial<ProcessParams>>(
  stored: Params,
  storedBinding: unknown,
): { params: Params; reshapeEngine: ReshapeEngineBinding } {
  const binding = isReshapeEngineBinding(storedBinding) ? storedBinding : null;
  const predatesChoice = !binding && !isFaceReshapeKernelId(stored.reshapeKernel);
  const legacy =
    predatesChoice ||
    stored.reshapeEvalLegacy === true ||
    binding?.calibrationVersion === LEGACY_RESHAPE_CALIBRATION_VERSION;
  const params = {
    ...stored,
    reshapeKernel: binding?.kernelId ?? resolveSidecarReshapeKernel(stored),
    reshapeEvalLegacy: legacy || null,
  };
  return { params, reshapeEngine: binding ?? buildReshapeEngineBinding(params) };
}
