import type { FaceGeom } from './face-geom';
import type { EditGeometry } from './editor-types';
import type { Rect } from './rect';
import { acceptReshapeEngineBinding, type ReshapeEngineBinding } from './reshape-engine';

/** a, b, c, d, e, f: x' = a·x + c·y + e, y' = b·x + d·y + f. */
type Affinity2D = [number, number, number, number, number, number];

export const IDENTITY_AFFINITY2D: Readonly<Affinity2D> = [1, 0, 0, 1, 0, 0];
export const PORTRAIT_COORD_SPACE_VERSION = 'pellux-portrait-v1';
export const PORTRAIT_DETECTOR_VERSION = 'mediapipe-facelandmarker-v1';

/** The one decode of the one photo that portrait data or a render belongs to. */
export interface PortraitGeometryBinding {
  /** "local" when no project is open. */
  projectId: string;
  photoId: string;
  /** The file's modification time in ms, ":", the long edge asked for. */
  sourceRevision: string;
  /** New at every open; never empty. */
  previewSessionId: string;
  previewWidth: number;
  previewHeight: number;
  /** EXIF numbering; always 1, the preview as decoded. */
  orientation: number;
  /** Rises with every detection that finds a face in this session. */
  geometryRevision: number;
  detectorVersion: string;
  /** Always the identity: portrait data knows nothing of the edit's own geometry. */
  cropOrEditTransform: Readonly<Affinity2D>;
  coordSpaceVersion: string;
}

export interface PortraitGeometrySnapshot extends PortraitGeometryBinding {
  faces: FaceGeom[];
}

/** "drag" is small and quick, "settle" ends an interaction, "refine" follows when idle. */
export const PREVIEW_PASSES = ['drag', 'settle', 'refine'] as const;
export type PreviewPass = (typeof PREVIEW_PASSES)[number];
export const PREVIEW_SETTLE_REASONS = ['pointer', 'keyboard', 'fallback'] as const;
export type PreviewSettleReason = (typeof PREVIEW_SETTLE_REASONS)[number];

/** How the canvas shows the photo. */
export interface ShownPart {
  /** The committed turn, straightening and crop: what depends on a pixel's place in the picture shown asks it. */
  displayGeometry?: EditGeometry;
  /** The part of that picture which is on screen, in its fractions: a frame that follows the hand may show it alone. */
  view?: Rect;
}

/** What a preview render carries beside the parameters. */
export interface RenderRequest extends ShownPart {
  renderRequestId: string;
  /** The editor's revision counter, as text. */
  paramsRevision: string;
  geometry: PortraitGeometryBinding;
  reshapeEngine?: ReshapeEngineBinding | null;
  previewPass?: PreviewPass;
  /** With "settle" only. */
  settleReason?: PreviewSettleReason;
  /** The settled frame may come without a sky matte that is not computed yet. */
  deferHeavyMattes?: true;
  /** The frame comes packed, with coarser colours: for one that follows the hand, its way takes longer than its render. */
  packed?: true;
}

type GeometryRefusal =
  | 'GEOMETRY_REVISION_MISMATCH'
  | 'GEOMETRY_MISMATCH'
  | 'RENDER_REQUEST_ID_MISMATCH'
  | 'PARAMS_REVISION_MISMATCH'
  | 'RESHAPE_ENGINE_MISMATCH';

export type GeometryAcceptance = { ok: true } | { ok: false; reason: GeometryRefusal };

/** For portrait data that lies on the preview as decoded, which all of it does. */
export function makeIdentityGeometryBinding(
  input: Pick<
    PortraitGeometryBinding,
    'projectId' | 'photoId' | 'previewSessionId' | 'previewWidth' | 'previewHeight'
  > &
    Partial<Pick<PortraitGeometryBinding, 'geometryRevision' | 'sourceRevision' | 'detectorVersion'>>,
): PortraitGeometryBinding {
  return {
    projectId: input.projectId,
    photoId: input.photoId,
    sourceRevision: input.sourceRevision ?? '',
    previewSessionId: input.previewSessionId,
    previewWidth: input.previewWidth,
    previewHeight: input.previewHeight,
    orientation: 1,
    geometryRevision: input.geometryRevision ?? 0,
    detectorVersion: input.detectorVersion ?? PORTRAIT_DETECTOR_VERSION,
    cropOrEditTransform: IDENTITY_AFFINITY2D,
    coordSpaceVersion: PORTRAIT_COORD_SPACE_VERSION,
  };
}

const BINDING_VALUE_KEYS = [
  'projectId',
  'photoId',
  'sourceRevision',
  'previewSessionId',
  'previewWidth',
  'previewHeight',
  'orientation',
  'detectorVersion',
  'coordSpaceVersion',
] as const satisfies readonly (keyof PortraitGeometryBinding)[];

const accepted: GeometryAcceptance = { ok: true };
const refused = (reason: GeometryRefusal): GeometryAcceptance => ({ ok: false, reason });

/** Every field must be equal: a newer revision is refused like an older one. */
export function acceptGeometrySnapshot(
  expected: PortraitGeometryBinding,
  incoming: PortraitGeometryBinding,
): GeometryAcceptance {
  const sameFrame =
    BINDING_VALUE_KEYS.every((key) => expected[key] === incoming[key]) &&
    expected.cropOrEditTransform.every((value, index) => value === incoming.cropOrEditTransform[index]);
  if (!sameFrame) return refused('GEOMETRY_MISMATCH');
  if (expected.geometryRevision !== incoming.geometryRevision) return refused('GEOMETRY_REVISION_MISMATCH');
  return accepted;
}

export function acceptRenderRequest(expected: RenderRequest, incoming: RenderRequest): GeometryAcceptance {
  if (expected.renderRequestId !== incoming.renderRequestId) return refused('RENDER_REQUEST_ID_MISMATCH');
  if (expected.paramsRevision !== incoming.paramsRevision) return refused('PARAMS_REVISION_MISMATCH');
  const geometry = acceptGeometrySnapshot(expected.geometry, incoming.geometry);
  return geometry.ok ? acceptReshapeEngineBinding(expected.reshapeEngine, incoming.reshapeEngine) : geometry;
}

/** A request without an id means the active session; an empty id means none. */
export function isPreviewSessionMatch(
  incomingId: string | null | undefined,
  activeId: string | null | undefined,
): boolean {
  return incomingId == null || (incomingId !== '' && incomingId === activeId);
}
