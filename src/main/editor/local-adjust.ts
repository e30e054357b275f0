import { defaultProcessParams, maskRange, type FrameWorkOptions, type LayerMask } from '#pellux-native';
import { scaling, type AffineMap } from '#shared/affine-map';
import type { FramePlacement } from '#shared/color-grade-types';
import { UNIT } from '#shared/displayed-frame';
import type { FaceGeom } from '#shared/face-geom';
import {
  isLocalGradeIdentity,
  LOCAL_GRADE_KEYS,
  type LocalAdjustmentLayer,
  type LocalGradeParams,
  type LocalMaskProviderId,
} from '#shared/local-adjustment';
import type { LocalMaskSources } from '#shared/local-mask-types';
import type { MattePlane } from '#shared/matte-types';
import type { ProcessParams } from '#shared/process-params';
import type { Size } from '#shared/rect';
import { applyColorGrade } from './apply-color-grade';
import { computeDragProxySize } from './drag-proxy';
import { resolveProviderMask } from './local-mask';
import { brushPlane } from './manual-masks';

/** One layer's grade over the edit that changes nothing: all else of the photo's edit has been done. */
export function buildLocalGradeParams(identity: ProcessParams, grade: LocalGradeParams): ProcessParams {
  return {
    ...identity,
    ...Object.fromEntries(LOCAL_GRADE_KEYS.map((key) => [key, grade[key]])),
    styleLutPath: null,
    styleLutIntensity: 0,
    skinWhitenStrength: 0,
    localAdjustments: [],
  };
}

interface LocalAdjustments extends Omit<FrameWorkOptions, 'into'> {
  layers: readonly LocalAdjustmentLayer[];
  masks: LocalMaskSources;
  identityParams?: ProcessParams;
  /** From fractions of the whole photo to the frame's pixels. Without it the frame shows the whole photo. */
  photoToBuffer?: AffineMap;
  placement?: FramePlacement;
  takeSpare?(frame: Float32Array): Float32Array | undefined;
  giveBack?(frame: Float32Array): void;
}

/** The layers in their order, each on the result of the one before. One without its mask changes nothing. */
export async function applyLocalAdjustments(
  rgb: Float32Array,
  width: number,
  height: number,
  {
    layers,
    masks,
    identityParams = defaultProcessParams(),
    takeSpare,
    giveBack,
    ...options
  }: LocalAdjustments,
): Promise<Float32Array> {
  const { photoToBuffer = scaling(UNIT, { width, height }) } = options;
  const photo = {
    width: Math.hypot(photoToBuffer.a, photoToBuffer.b),
    height: Math.hypot(photoToBuffer.c, photoToBuffer.d),
  };
  // All of them first: ranges are read from the frame as it comes, whose memory may be needed for a later layer.
  const working = layers.filter(({ enabled, params }) => enabled && !isLocalGradeIdentity(params));
  const found = await Promise.all(working.map((layer) => layerMask(layer, masks, rgb, photo)));

  let current = rgb;
  let spare: Float32Array | undefined;
  for (const [index, { params }] of working.entries()) {
    const layer = found[index];
    if (!layer) continue;
    const before = current;
    const grade = await applyColorGrade(
      before,
      width,
      height,
      buildLocalGradeParams(identityParams, params),
      { ...options, photoToBuffer, layer, into: spare ?? takeSpare?.(before) },
    );
    current = grade.rgb;
    spare = before === rgb ? undefined : before;
  }
  if (spare) giveBack?.(spare);
  return current;
}

/** As the engine takes it. The photo's size is that in the frame's pixels. */
async function layerMask(
  { providerId, opacity, manualMask }: LocalAdjustmentLayer,
  masks: LocalMaskSources,
  rgb: Float32Array,
  photo: Size,
): Promise<LayerMask | null> {
  if (manualMask?.kind === 'brush') return { opacity, plane: await brushPlane(manualMask, photo) };
  if (manualMask?.kind === 'linear' || manualMask?.kind === 'radial')
    return { opacity, gradient: manualMask };
  if (manualMask)
    return { opacity, pixels: await maskRange(rgb, new Uint8Array(rgb.length / 3), manualMask) };
  const plane = providerPlane(providerId, masks, photo);
  return plane && { opacity, plane, inverted: providerId === 'background' };
}

function providerPlane(
  providerId: LocalMaskProviderId,
  masks: LocalMaskSources,
  photo: Size,
): MattePlane | null {
  if (providerId === 'subject' || providerId === 'background') return masks.personMask;
  if (providerId === 'sky') return masks.skyMatte;
  return providerId === 'all-skin' ? masks.skinAlpha : facePlane(providerId, masks, photo);
}

/** Fine enough for the lips of a face in a group. */
const FACE_PLANE_LONG_EDGE = 2048;

const facePlanes = new WeakMap<readonly FaceGeom[], Map<LocalMaskProviderId, MattePlane | null>>();

function facePlane(providerId: LocalMaskProviderId, masks: LocalMaskSources, photo: Size): MattePlane | null {
  const { faceGeoms } = masks;
  if (!faceGeoms) return null;
  let known = facePlanes.get(faceGeoms);
  if (!known) facePlanes.set(faceGeoms, (known = new Map()));
  let plane = known.get(providerId);
  if (plane === undefined) {
    const scale = FACE_PLANE_LONG_EDGE / Math.max(photo.width, photo.height);
    const { width, height } = computeDragProxySize(
      photo.width * scale,
      photo.height * scale,
      FACE_PLANE_LONG_EDGE,
    );
    const data = resolveProviderMask(providerId, masks, width, height);
    plane = data && { data, width, height };
    known.set(providerId, plane);
  }
  return plane;
}
