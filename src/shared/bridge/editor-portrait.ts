import type { BodyPoseGeom } from '../body-pose';
import type { RawDecodeOptions } from '../editor-types';
import type { FaceBox } from '../face-box';
import type { FaceGeom } from '../face-geom';
import type { PersistedFaceGeom } from '../persisted-geom';
import type { PortraitGeometryBinding } from '../portrait-geometry-protocol';
import type { FaceReshapePersonGroup } from '../process-params';
import type { ProcessingFailureReason } from '../processing-failure';
import { optional, request } from './entry';

export type SkinRetouchAvailability =
  { available: true } | { available: false; reason: ProcessingFailureReason };

/** Without a session id a request means the photo that is open when it arrives. */
export const editorPortrait = {
  setSkinAlpha: request<void>()(
    (data: Float32Array, width: number, height: number, previewSessionId?: string) => [
      data,
      width,
      height,
      previewSessionId,
    ],
  ),
  setFaceGeoms: request<void>()(
    (faces: (FaceGeom | PersistedFaceGeom)[], binding?: PortraitGeometryBinding) => [faces, binding],
  ),
  setBodyPose: request<void>()((pose: BodyPoseGeom | null, previewSessionId?: string) => [
    pose,
    previewSessionId,
  ]),
  /** All faces, in profile too, largest first. */
  detectFaceBoxes: optional(request<readonly FaceBox[]>()((previewSessionId?: string) => [previewSessionId])),
  /** Those of them that are no person's, beside others that are. */
  findPaintedFaces: optional(
    request<readonly FaceBox[]>()((previewSessionId?: string) => [previewSessionId]),
  ),
  /** Whether the photo shows skin; null where this can't be told, and the page looks for it itself. */
  findSkin: optional(request<boolean | null>()((previewSessionId?: string) => [previewSessionId])),
  /** By face index, as decimal text. */
  classifyFaceGroups: optional(
    request<Record<string, FaceReshapePersonGroup>>()((previewSessionId?: string) => [previewSessionId]),
  ),
  /** In a photo that will probably be opened next. */
  findPeopleAhead: optional(
    request<void>()((sourcePath: string, longEdge: number, options?: RawDecodeOptions) => [
      sourcePath,
      longEdge,
      options,
    ]),
  ),
  prefetchHairMatte: request<void>()((previewSessionId?: string) => [previewSessionId]),
  prefetchSkyMatte: request<void>()((previewSessionId?: string) => [previewSessionId]),
  skinRetouchAvailability: optional(request<SkinRetouchAvailability>()(() => [])),
};
