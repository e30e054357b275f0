import type { FaceGeom } from './face-geom';
import type { EditGeometry } from './editor-types';
import type { ReshapeEngineBinding } from './reshape-engine';

/** a, b, c, d, e, f: x' = a·x + c·y + e, y' = b·x + d·y + f. */
export type Affinity2D = [number, number, number, number, number, number];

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
export type PreviewPass = 'drag' | 'settle' | 'refine';
export type PreviewSettleReason = 'pointer' | 'keyboard' | 'fallback';

/** What a preview render carries beside the parameters. */
export interface RenderRequest {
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
  /** The committed turn, straightening and crop: what depends on a pixel's place in the picture shown asks it. */
  displayGeometry?: EditGeometry;
}

export type GeometryRefusal =
  | 'GEOMETRY_REVISION_MISMATCH'
  | 'GEOMETRY_MISMATCH'
  | 'RENDER_REQUEST_ID_MISMATCH'
  | 'PARAMS_REVISION_MISMATCH'
  | 'RESHAPE_ENGINE_MISMATCH';

export type GeometryAcceptance = { ok: true } | { ok: false; reason: GeometryRefusal };
