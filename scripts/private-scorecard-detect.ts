import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import sharp from 'sharp';
import type { FaceGeom, NormRect } from '#shared/face-geom';
import { serializeFaceGeoms } from '#shared/persisted-geom';
import type { Size } from '#shared/rect';
import { look, YUNET_CANVAS, YUNET_MODELS } from '../src/main/editor/yunet-face-detector';
import { geomFromFlat } from '../src/renderer/src/lib/face-landmarks';
import {
  expandRatioForFaceBox,
  flatLandmarkBounds,
  mapFlatLandmarksFromCrop,
  nmsFaceGeomsByCenter,
  normRectToPixelCrop,
} from '../src/renderer/src/lib/face-landmarks-roi';
import { openFaceMeshes } from './browser-vision';
import { loadFloatRgb } from './picture-files';
import { writeJson } from './parity/files';
import { SCORECARD_ASSETS } from './reshape-workspace';

const MIN_BOX_SCORE = 0.35;
const MIN_BOX_AREA = 0.0005;
const MAX_FACES = 10;

/** Finds the faces of the private portraits, once, for all other tools. */
export async function run(model?: string, photos?: string, folder?: string, detector?: string) {
  if (!model || !photos || !folder) {
    console.error('usage: private-scorecard-detect <model.task> <input_dir> <out_dir> [yunet.onnx]');
    process.exitCode = 2;
    return;
  }
  if (!existsSync(model)) throw new Error(`missing ${model}`);
  await mkdir(folder, { recursive: true });
  const resources = dirname(dirname(dirname(resolve(model))));
  const detectors = detector ? [detector] : YUNET_MODELS.map((name) => join(resources, name));
  const yunet = detectors.find((path) => existsSync(path));
  const vision = await openFaceMeshes(resolve(model));
  const summary: object[] = [];
  try {
    for (const file of SCORECARD_ASSETS) {
      const path = resolve(photos, file);
      const fail = (error: string, told: string) => {
        console.log(`${file}: ${told}`);
        summary.push({ file, faces: 0, error });
      };
      if (!existsSync(path)) {
        fail('missing', 'MISSING');
        continue;
      }
      const size = await sizeOf(path);
      if (!size) {
        fail('imread_failed', 'imread failed');
        continue;
      }
      const { faces, detectPath } = await findFaces(path, size, yunet, vision);
      const record = { file, ...size, detectPath, faces: serializeFaceGeoms(faces) };
      await writeFile(join(folder, `${file}.faces.json`), JSON.stringify(record));
      console.log(`${file}: ${faces.length} face(s) via ${detectPath}`);
      summary.push({ file, faces: faces.length, detectPath });
    }
  } finally {
    await vision.close();
  }
  await writeJson(join(folder, 'detect-summary.json'), summary);
}

/** Upright. Null for what is no picture. */
async function sizeOf(path: string): Promise<Size | null> {
  try {
    await sharp(path).stats();
    const { autoOrient } = await sharp(path).metadata();
    return { width: autoOrient.width, height: autoOrient.height };
  } catch {
    return null;
  }
}

async function findFaces(
  path: string,
  { width, height }: Size,
  yunet: string | undefined,
  vision: Awaited<ReturnType<typeof openFaceMeshes>>,
) {
  const boxes = yunet && Math.min(width, height) >= 8 ? await findBoxes(path, yunet) : [];
  const parts = boxes.flatMap((box) => {
    const crop = normRectToPixelCrop(box, width, height, expandRatioForFaceBox(box));
    return crop ? { box, crop } : [];
  });
  const [inWhole, ...inParts] = await vision.find(
    path,
    parts.map(({ crop }) => crop),
  );
  const refined = parts.flatMap(({ box, crop }, index) => {
    const meshes = inParts[index].map((mesh) => mapFlatLandmarksFromCrop(mesh, crop, width, height));
    return meshes.length > 0 ? geomFromFlat(nearest(meshes, box)) : [];
  });
  return chooseFaces(nmsFaceGeomsByCenter(refined), inWhole.map(geomFromFlat));
}

async function findBoxes(path: string, yunet: string): Promise<NormRect[]> {
  const frame = await loadFloatRgb(path, YUNET_CANVAS);
  const areaOf = ({ left, top, right, bottom }: NormRect) => (right - left) * (bottom - top);
  return (await look(frame, { path: yunet, minScore: MIN_BOX_SCORE }))
    .filter((box) => areaOf(box) >= MIN_BOX_AREA)
    .slice(0, MAX_FACES);
}

/** By the middles, the first one of equals. */
function nearest(meshes: readonly Float32Array[], box: NormRect): Float32Array {
  const distance = (mesh: Float32Array) => {
    const { left, top, right, bottom } = flatLandmarkBounds(mesh)!;
    return Math.hypot(left + right - box.left - box.right, top + bottom - box.top - box.bottom);
  };
  return meshes.reduce((best, mesh) => (distance(mesh) < distance(best) ? mesh : best));
}

/** The closer look holds, unless the whole photo shows more faces or a larger one. */
function chooseFaces(refined: FaceGeom[], whole: FaceGeom[]) {
  const widest = (faces: readonly FaceGeom[]) => Math.max(0, ...faces.map(({ width }) => width));
  const isCloser =
    refined.length === whole.length ? widest(refined) >= 0.9 * widest(whole) : refined.length > whole.length;
  const faces = isCloser ? refined : whole;
  return { faces, detectPath: faces.length === 0 ? 'none' : isCloser ? 'yunet+roi' : 'whole' };
}
