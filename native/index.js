import { createRequire } from 'node:module';
import { toNamespacedPath } from 'node:path';
import { isParityMode } from './parity-mode.js';

if (isParityMode) process.env.PELLUX_CORE_THREADS ??= '1';

const require = createRequire(import.meta.url);
const baseline = require('./build/Release/pellux_native.node');
/** The same engine, compiled for the wider vectors of most processors, which round a little differently. */
function widestEngine() {
  if (baseline.processorHasAvx512) return require('./build/Release/pellux_native_avx512.node');
  if (baseline.processorHasAvx2) return require('./build/Release/pellux_native_avx2.node');
  return baseline;
}
const engine = isParityMode ? baseline : widestEngine();

export const {
  version,
  defaultProcessParams,
  hasLibRaw,
  hasLensfun,
  lensfunDetail,
  quantizeRgba,
  packFrame,
  packPixels,
  shrinkFrame,
  shrinkPicture,
  findLargeForms,
  measureDetail,
  newFrame,
  freeMemory,
} = engine;

/** Windows takes names of over 260 characters in this form alone, which Node's own operations give them. */
const onFile = (operation) => (path) => operation(toNamespacedPath(path));

export const readHeif = onFile(engine.readHeif);
export const heifSize = onFile(engine.heifSize);
export const readRawPreview = onFile(engine.readRawPreview);
const unpackRaw = onFile(engine.unpackRaw);

export async function developRaw(path, { cameraPicture, ...options }) {
  const [sensor, camera] = await Promise.all([unpackRaw(path), cameraPicture]);
  return engine.developRaw(sensor, options, camera);
}

/** Strong enough for a spot or a shine, and fine enough for smooth skin. */
const CORRECTION_RANGE = 1;

export const correctionBetween = async (before, after, width, height, mask) => ({
  data: await engine.correctionBetween(before, after, width, height, mask, CORRECTION_RANGE),
  range: CORRECTION_RANGE,
  width,
  height,
  area: { left: 0, top: 0, right: 1, bottom: 1 },
});

export const refineMask = async (rgb, width, height, mask, likelihoodReach) => ({
  data: await engine.refineMask(rgb, width, height, mask, likelihoodReach),
  width,
  height,
});

export const seeThrough = async (rgb, width, height, sky, before) => ({
  data: await engine.seeThrough(rgb, width, height, sky, before),
  width,
  height,
});

export const cutOutPeople = async (rgb, width, height, parts) => ({
  data: await engine.cutOutPeople(rgb, width, height, parts),
  width,
  height,
});

/** From the cells that the engine filled, which lie in whole pixels of a frame. */
const correctionOf = (data, { area, columns, rows, range = CORRECTION_RANGE }, width, height) => ({
  data,
  range,
  width: columns,
  height: rows,
  area: {
    left: area.x / width,
    top: area.y / height,
    right: (area.x + area.width) / width,
    bottom: (area.y + area.height) / height,
  },
});

export function findFaceLight(tool, rgb, width, height, patches, { atOnce = false } = {}) {
  const corrections = (cells) =>
    patches.map((patch, index) => {
      const length = 3 * patch.columns * patch.rows;
      const correction = (from) =>
        correctionOf(cells[index].subarray(from, from + length), patch, width, height);
      return tool === 'shine' ? { ...correction(0), full: correction(length) } : correction(0);
    });
  const cells = engine.findFaceLight(tool, rgb, width, height, patches, atOnce);
  return atOnce ? corrections(cells) : Promise.resolve(cells).then(corrections);
}

export function findClothFolds(rgb, width, height, patch, { atOnce = false } = {}) {
  const correction = (cells) => correctionOf(cells, patch, width, height);
  const cells = engine.findClothFolds(rgb, width, height, patch, atOnce);
  return atOnce ? correction(cells) : cells.then(correction);
}

export const framePicture = (samples, width, height, placement, { into, mirrored, atOnce } = {}) =>
  engine.framePicture(samples, width, height, placement, into, mirrored, atOnce);
export const maskRange = (rgb, mask, range, { atOnce } = {}) => engine.maskRange(rgb, mask, range, atOnce);
export const drawStrokes = (strokes, plane, width, height, { atOnce } = {}) =>
  engine.drawStrokes(strokes, plane, width, height, atOnce);

/** An operation from one frame to another, `edit` saying what to do with it. */
const frameOperation =
  (operation) =>
  (rgb, width, height, edit, options = {}) =>
    options.atOnce
      ? operation(rgb, width, height, edit, options)
      : endedBy(options.signal, (cancelled) => operation(rgb, width, height, edit, options, cancelled));

export const processColorGradeBundle = frameOperation(engine.processColorGradeBundle);
export const gradeLayers = frameOperation(engine.gradeLayers);
export const distortLens = frameOperation(engine.distortLens);
export const changeBackground = frameOperation(engine.changeBackground);
export const correctLight = frameOperation(engine.correctLight);
export const toneSkin = frameOperation(engine.toneSkin);
export const blurRadially = frameOperation(engine.blurRadially);
export const mixLayer = frameOperation(engine.mixLayer);
export const warpFrame = frameOperation(engine.warpFrame);

/** Runs an operation with a flag that the engine reads between blocks of rows; the signal sets it. */
async function endedBy(signal, run) {
  if (!signal) return run();
  signal.throwIfAborted();
  const cancelled = new Int32Array(1);
  const cancel = () => Atomics.store(cancelled, 0, 1);
  signal.addEventListener('abort', cancel);
  try {
    return await run(cancelled);
  } finally {
    signal.removeEventListener('abort', cancel);
    // What an operation answers after that is not finished.
    signal.throwIfAborted();
  }
}
