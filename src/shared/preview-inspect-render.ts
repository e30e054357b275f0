import { clamp } from './clamp';
import type { MattePlane } from './matte-types';
import { planeValueAt } from './plane-value';
import {
  copyRect,
  dropHalo,
  extractRgbRect,
  prefetchNeighborTiles,
  visibleInspectTiles,
  type InspectTile,
  type PixelRect,
} from './preview-inspect-tiles';
import type { Size } from './rect';

export interface RgbImage {
  width: number;
  height: number;
  /** Three bytes a pixel. */
  rgb: Uint8Array;
}

type Core = Uint8Array | Uint16Array | Float32Array;

/** Graded tile cores within a budget of bytes. A stored array belongs to the cache. */
export interface InspectTileCache<Pixels extends Core = Float32Array> {
  get(id: string): Pixels | undefined;
  set(id: string, core: Pixels): void;
  clear(): void;
  usedBytes(): number;
}

/** What was used longest ago leaves first. What is larger than the whole budget is not kept at all. */
export function createInspectTileCache<Pixels extends Core = Float32Array>(
  maxBytes: number,
): InspectTileCache<Pixels> {
  const cores = new Map<string, Pixels>();
  let used = 0;
  const drop = (id: string) => {
    used -= cores.get(id)?.byteLength ?? 0;
    cores.delete(id);
  };
  return {
    get(id) {
      const core = cores.get(id);
      if (core) {
        cores.delete(id);
        cores.set(id, core);
      }
      return core;
    },
    set(id, core) {
      drop(id);
      if (core.byteLength > maxBytes) return;
      cores.set(id, core);
      used += core.byteLength;
      for (const oldest of cores.keys()) {
        if (used <= maxBytes) break;
        drop(oldest);
      }
    },
    clear() {
      cores.clear();
      used = 0;
    },
    usedBytes: () => used,
  };
}

/** The bytes of one tile with its halo. */
export const inspectTileWorkingSetBytes = (input: {
  imageWidth: number;
  imageHeight: number;
  tileSize: number;
  halo: number;
}): number => 3 * (input.tileSize + 2 * input.halo) ** 2;

/** Works on each tile that the viewport touches. The rest of the answer's pixels mean nothing. */
export function renderInspectViewport(input: {
  source: RgbImage;
  viewport: PixelRect;
  tileSize: number;
  halo: number;
  processPadded: (tile: RgbImage) => RgbImage;
  cache?: InspectTileCache<Uint8Array>;
  prefetchNeighbors?: boolean;
}): RgbImage {
  const { source, viewport, tileSize, halo, processPadded, cache, prefetchNeighbors = false } = input;
  const { width, height } = source;
  const coreOf = ({ id, padded, core }: InspectTile) => {
    const kept = cache?.get(id);
    if (kept) return kept;
    const rgb = extractRgbRect(source.rgb, width, height, padded);
    const done = processPadded({ width: padded.width, height: padded.height, rgb });
    const { pixels } = dropHalo(done.rgb, padded, core);
    cache?.set(id, pixels);
    return pixels;
  };

  const rendered: RgbImage = { width, height, rgb: new Uint8Array(source.rgb.length) };
  const visible = visibleInspectTiles({ imageWidth: width, imageHeight: height, viewport, tileSize, halo });
  for (const tile of visible) {
    const { core } = tile;
    copyRect({ rgb: coreOf(tile), width: core.width }, { ...core, x: 0, y: 0 }, rendered, core);
  }
  if (prefetchNeighbors) neighborsOf(visible, { width, height }).forEach(coreOf);
  return rendered;
}

/** The tiles beside those, each once. */
export function neighborsOf(tiles: readonly InspectTile[], frame: Size): InspectTile[] {
  const seen = new Set(tiles.map(({ id }) => id));
  const around = tiles.flatMap((tile) => prefetchNeighborTiles(tile, frame.width, frame.height));
  return around.filter(({ id }) => !seen.has(id) && seen.add(id));
}

/** The part of a mask over the whole frame that lies under a rectangle of it, each pixel that of its cell. */
export function resampleMaskRect(
  mask: Uint8Array,
  maskWidth: number,
  maskHeight: number,
  frameWidth: number,
  frameHeight: number,
  rect: PixelRect,
): Uint8Array {
  const plane = new Uint8Array(rect.width * rect.height);
  const cell = (pixel: number, pixels: number, cells: number) =>
    clamp(Math.floor(((pixel + 0.5) * cells) / pixels), 0, cells - 1);
  for (let row = 0, at = 0; row < rect.height; row++) {
    const start = maskWidth * cell(rect.y + row, frameHeight, maskHeight);
    for (let column = 0; column < rect.width; column++, at++) {
      plane[at] = mask[start + cell(rect.x + column, frameWidth, maskWidth)]!;
    }
  }
  return plane;
}

/** The same, smooth between the cells as all stages read a mask. */
export function resampleFloatMaskRect(
  data: Float32Array,
  maskWidth: number,
  maskHeight: number,
  frameWidth: number,
  frameHeight: number,
  rect: PixelRect,
): Float32Array {
  const mask: MattePlane = { data, width: maskWidth, height: maskHeight };
  const plane = new Float32Array(rect.width * rect.height);
  for (let row = 0, at = 0; row < rect.height; row++) {
    const y = (rect.y + row + 0.5) / frameHeight;
    for (let column = 0; column < rect.width; column++, at++) {
      plane[at] = planeValueAt(mask, (rect.x + column + 0.5) / frameWidth, y);
    }
  }
  return plane;
}
