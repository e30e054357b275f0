import type { Findings } from '#shared/findings';
import type { InspectTileCache } from '#shared/preview-inspect-render';
import {
  copyRect,
  expandRectWithHalo,
  type InspectTile,
  type PixelRect,
} from '#shared/preview-inspect-tiles';
import type { ProcessParams } from '#shared/process-params';
import { buildReshapeEngineBinding } from '#shared/reshape-engine';
import { applyEdit, reachOfEdit } from '../stages/apply-edit';
import { AS_FOUND } from '../stages/carry';
import type { RenderContext } from '../stages/stage';
import { placementIn, type FramedSource } from './framed-source';

export interface TileEdit {
  params: Partial<ProcessParams>;
  findings: Findings;
}

/** Of a piece as of the whole frame. */
export const contextIn = (
  source: FramedSource,
  { params, findings }: TileEdit,
  rect: PixelRect,
): RenderContext => ({
  ...placementIn(source, rect),
  safetyProfile: 'manual',
  findings,
  carry: AS_FOUND,
  reshapeEngine: buildReshapeEngineBinding(params),
});

const wholeOf = ({ width, height }: FramedSource): PixelRect => ({ x: 0, y: 0, width, height });

/** How many pixels each piece needs around it; `Infinity` when only the whole frame can be graded. */
export const haloOf = (source: FramedSource, edit: TileEdit): number =>
  reachOfEdit(edit.params, contextIn(source, edit, wholeOf(source)));

type Core = Uint8Array | Float32Array;

type TileStore<Pixels extends Core> = Pick<InspectTileCache<Pixels>, 'get' | 'set'>;

/** Those tiles of a cache that were graded alike. */
export function tileStore<Pixels extends Core>(
  cache: InspectTileCache<Pixels> | InspectTileCache<Core | Uint16Array>,
  revision: string,
): TileStore<Pixels> {
  const kept = cache as InspectTileCache<Pixels>;
  return {
    get: (id) => kept.get(`${id} ${revision}`),
    set: (id, core) => kept.set(`${id} ${revision}`, core),
  };
}

interface TileWork<Pixels extends Core> {
  source: FramedSource;
  edit: TileEdit;
  halo: number;
  /** By the tiles' ids. */
  cache?: TileStore<Pixels>;
  /** What becomes of a piece's pixels. */
  finish: (rgb: Float32Array) => Pixels | Promise<Pixels>;
  /** All that will soon be wanted. */
  around?: PixelRect;
  signal?: AbortSignal;
  /** Gives way to all other work. */
  background?: boolean;
}

/** The graded pixels of each tile's core. Those that are missing are worked on together, as few pieces. */
export async function gradeTiles<Pixels extends Core>(
  tiles: readonly InspectTile[],
  work: TileWork<Pixels>,
): Promise<Pixels[]> {
  const { source, edit, halo, cache, finish, around, signal, background } = work;
  const cores = new Map(tiles.map((tile) => [tile, cache?.get(tile.id)]));
  for (const piece of piecesOf(tiles.filter((tile) => !cores.get(tile)))) {
    const padded = expandRectWithHalo(boundsOf(piece), halo, source);
    signal?.throwIfAborted();
    const rgb = await source.read(padded, around && expandRectWithHalo(around, halo, source));
    const context = { ...contextIn(source, edit, padded), signal, background };
    const graded = await applyEdit({ ...padded, rgb }, edit.params, context);
    const pixels = await finish(graded.rgb);
    for (const tile of piece) {
      const { width, height, x, y } = tile.core;
      const core = new (pixels.constructor as new (length: number) => Pixels)(3 * width * height);
      const part = { width, height, x: x - padded.x, y: y - padded.y };
      copyRect({ rgb: pixels, width: padded.width }, part, { rgb: core, width }, { x: 0, y: 0 });
      cache?.set(tile.id, core);
      cores.set(tile, core);
    }
  }
  return tiles.map((tile) => cores.get(tile)!);
}

export function boundsOf(tiles: readonly InspectTile[]): PixelRect {
  const x = Math.min(...tiles.map(({ core }) => core.x));
  const y = Math.min(...tiles.map(({ core }) => core.y));
  return {
    x,
    y,
    width: Math.max(...tiles.map(({ core }) => core.x + core.width)) - x,
    height: Math.max(...tiles.map(({ core }) => core.y + core.height)) - y,
  };
}

/** Tiles given row by row, as the fewest rectangles that rows of them make. */
function piecesOf(tiles: readonly InspectTile[]): InspectTile[][] {
  const rows: InspectTile[][] = [];
  for (const tile of tiles) {
    const row = rows.at(-1);
    const before = row?.at(-1);
    if (before?.ty === tile.ty && before.tx + 1 === tile.tx) row!.push(tile);
    else rows.push([tile]);
  }
  const pieces: { rowLength: number; tiles: InspectTile[] }[] = [];
  for (const row of rows) {
    const [{ tx, ty }] = row;
    const above = pieces.find(
      (piece) =>
        piece.rowLength === row.length && piece.tiles[0].tx === tx && piece.tiles.at(-1)!.ty === ty - 1,
    );
    if (above) above.tiles.push(...row);
    else pieces.push({ rowLength: row.length, tiles: row });
  }
  return pieces.map((piece) => piece.tiles);
}

/** The part of the frame that the rectangle shows, put together from the cores below it. */
export function pixelsOf<Pixels extends Core>(
  { width, height, x, y }: PixelRect,
  tiles: readonly InspectTile[],
  cores: readonly Pixels[],
): Pixels {
  const pixels = new (cores[0].constructor as new (length: number) => Pixels)(3 * width * height);
  tiles.forEach(({ core }, index) => {
    const left = Math.max(x, core.x);
    const top = Math.max(y, core.y);
    const part = {
      x: left - core.x,
      y: top - core.y,
      width: Math.min(x + width, core.x + core.width) - left,
      height: Math.min(y + height, core.y + core.height) - top,
    };
    copyRect(
      { rgb: cores[index], width: core.width },
      part,
      { rgb: pixels, width },
      { x: left - x, y: top - y },
    );
  });
  return pixels;
}
