import { clamp } from '#shared/clamp';
import type { NormRect } from '#shared/face-geom';
import { tilesIn, type Tile, type Tiled } from './tiles';

/** In stops: so much brighter is one half of most faces. */
const MODELLED = 1.2;
/** So large a share of burnt skin can't be mended. */
const BURNT = 0.1;

/** 0..1, 1 for a face whose halves are both lit, and no skin burnt. */
export function lightOn(photo: Tiled, { left, right, top, bottom }: NormRect): number {
  const [width, height] = [right - left, bottom - top];
  const half = (from: number, to: number) =>
    tilesIn(photo, {
      left: left + from * width,
      right: left + to * width,
      top: top + 0.15 * height,
      bottom: bottom - 0.15 * height,
    });
  const halves = [half(0.12, 0.5), half(0.5, 0.88)];
  const [one, other] = halves.map((tiles) => Math.max(0.01, meanOf(tiles, 'light')));
  const burnt = meanOf(halves.flat(), 'burnt');
  const stops = 2.2 * Math.abs(Math.log2(one / other));
  return clamp(1 - (stops - MODELLED) / 3, 0, 1) * clamp(1 - burnt / BURNT, 0, 1);
}

const meanOf = (tiles: readonly Tile[], kind: 'light' | 'burnt') =>
  tiles.reduce((sum, tile) => sum + tile[kind], 0) / (tiles.length || 1);
