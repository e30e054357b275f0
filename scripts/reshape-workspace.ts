import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { deserializeFaceGeoms } from '#shared/persisted-geom';
import type { FaceGeom } from '#shared/face-geom';
import type { RgbFrame } from '#shared/pixel-frames';
import { FACE_RESHAPE_DEFAULTS, type FaceReshapeProcessParams } from '#shared/process-params';
import { inFolder, writeJson } from './parity/files';
import { loadFloatRgb } from './picture-files';

// What the tools share that judge the face reshape on portraits outside of the repository.

export const SCORECARD_ASSETS = [
  'frontal-white-wall-01.jpg',
  'collar-01.jpg',
  'long-hair-01.jpg',
  'multi-face-01.jpg',
  'complex-bg-01.jpg',
  'earring-01.jpg',
  'low-confidence-01.jpg',
  'profile-side-01.jpg',
  'profile-earring-collar-01.jpg',
] as const;

/** The picture on which the investigations decide. */
export const REFERENCE_ASSET = SCORECARD_ASSETS[0];

/** Each slider that a retoucher would move for a strong look, far up. */
export const HEAVY: FaceReshapeProcessParams = {
  ...FACE_RESHAPE_DEFAULTS,
  slimFace: 1,
  slimJaw: 1,
  slimCheekbone: 1,
  slimTemple: 0.85,
  smallHead: 0.85,
  chin: 0.35,
  bigEye: 0.55,
  openEyeCorner: 0.35,
  slimNose: 0.45,
  narrowNoseBridge: 0.3,
  smallMouth: 0.35,
  smileCorner: 0.15,
};

export const setting = (name: string): string | undefined => process.env[name]?.trim() || undefined;

export const evalRoot = (): string =>
  setting('PELLUX_RESHAPE_EVAL_ROOT') ?? join(homedir(), '.pellux/reshape-gold');

export const baseName = (asset: string): string => asset.replace(/\.jpg$/i, '');
export const photoPath = (asset: string): string => inFolder(evalRoot(), asset);
export const facesPath = (asset: string): string =>
  inFolder(join(evalRoot(), 'preview'), `${asset}.faces.json`);

/** The folder, made if need be. */
export async function folderInRoot(...names: string[]): Promise<string> {
  const folder = names.reduce(inFolder, evalRoot());
  await mkdir(folder, { recursive: true });
  return folder;
}

/** Lies in a root whose people are drawn: no report may pass for one on photographs. */
export const DRAWN = 'DRAWN.txt';
export const isDrawn = (): boolean => existsSync(join(evalRoot(), DRAWN));

export const writeReport = (path: string, report: object): Promise<void> =>
  writeJson(path, isDrawn() ? { people: 'drawn', ...report } : report);

/** None where nobody was found, or nobody has looked. */
export async function readFaces(asset: string): Promise<FaceGeom[]> {
  const path = facesPath(asset);
  if (!existsSync(path)) return [];
  const { faces } = JSON.parse(await readFile(path, 'utf8')) as { faces?: unknown };
  return deserializeFaceGeoms(faces) ?? [];
}

export interface Portrait extends RgbFrame {
  faces: FaceGeom[];
}

/** Of an asset that a tool can't do without; `missing` says so. */
export async function loadPortrait(asset: string, longEdge: number, missing: string): Promise<Portrait> {
  if (!existsSync(photoPath(asset)) || !existsSync(facesPath(asset))) throw new Error(missing);
  const faces = await readFaces(asset);
  if (faces.length === 0) throw new Error(`${asset}: no faces`);
  if (faces.some(({ landmarks }) => landmarks.length === 0))
    throw new Error(`${asset}: a face has no landmarks`);
  return { ...(await loadFloatRgb(photoPath(asset), longEdge)), faces };
}
