import { freeMemory, packPixels, quantizeRgba, shrinkPicture } from '#pellux-native';
import { clamp } from '#shared/clamp';
import type { SentInspectRequest, SentInspectResult } from '#shared/inspect-overlay';
import { neighborsOf } from '#shared/preview-inspect-render';
import {
  DEFAULT_INSPECT_TILE_SIZE,
  visibleInspectTiles,
  type InspectTile,
  type PixelRect,
} from '#shared/preview-inspect-tiles';
import { STALE_RENDER_REQUEST } from '#shared/preview-session-types';
import type { Rect, Size } from '#shared/rect';
import { inspectTileCache } from '../inspect-tile-cache';
import { planFileView, type FileView } from './file-view';
import { boundsOf, gradeRect, gradeTiles, needsOfPiece, tileStore } from './grade-tiles';
import { readSourceRegion } from './source-regions';
import type { InspectRefusal } from './tile-plan';
import { giveBack, takeMemory } from './work-memory';

/** Around a larger view, it would take longer to read the neighbours than to make them when they are wanted. */
const MAX_READ_PIXELS = 8_000_000;

/** What is made ahead would take the whole machine while the piece is on its way to the screen. */
const TO_SCREEN_MS = 60;

/** For what the page has asked for last: all else is of no use any more. */
let newest = new AbortController();

/** The hand has moved a slider, say: what is being graded would show the edit of before. */
export function endInspectWork() {
  newest.abort(new Error(STALE_RENDER_REQUEST));
}

/** The visible part of a photo as the screen will show it. */
export async function paintView(
  request: SentInspectRequest,
  known: Pick<FileView, 'edit' | 'sourceSize'>,
  refusalFor: (viewport: Size) => InspectRefusal | null,
): Promise<SentInspectResult> {
  endInspectWork();
  newest = new AbortController();
  const { signal } = newest;
  const { sourcePath, previewSize, screenScale } = request;
  const view = await planFileView({ ...request, ...known }, (file, rect, around) =>
    readSourceRegion(file, sourcePath, rect, around),
  );
  if ('ok' in view) return view;
  const { source } = view;
  const scale = { x: source.width / previewSize.width, y: source.height / previewSize.height };
  const shown = coveringPixels(request.viewport, scale, source);
  const { surroundings } = view;
  const refusal = refusalFor(needsOfPiece(shown, { source, edit: known.edit, surroundings }).read);
  if (refusal) return refusal;

  const grid = { imageWidth: source.width, imageHeight: source.height, tileSize: DEFAULT_INSPECT_TILE_SIZE };
  const tiles = visibleInspectTiles({ ...grid, viewport: shown });
  const neighbors = neighborsOf(tiles, source);
  const wide = boundsOf([...tiles, ...neighbors]);
  const isClose = wide.width * wide.height <= MAX_READ_PIXELS;
  const toBytes = (rgb: Float32Array) =>
    quantizeRgba(rgb, new Uint8Array(takeMemory(rgb.length), 0, rgb.length));
  const work = {
    source,
    edit: known.edit,
    surroundings,
    cache: tileStore<Uint8Array>(inspectTileCache(), `bytes ${view.revision}`),
    finish: toBytes,
    around: isClose ? wide : boundsOf(tiles),
    signal,
  };
  const rgb = await gradeRect(shown, tiles, work);
  const onScreen = (pixels: number, perPreviewPixel: number) =>
    clamp(Math.round((pixels / perPreviewPixel) * screenScale), 1, pixels);
  const width = onScreen(shown.width, scale.x);
  const height = onScreen(shown.height, scale.y);
  const shrunk = await shrinkPicture(rgb, shown.width, shown.height, width, height);
  const bytes = await toBytes(shrunk);
  const packed = await packPixels(bytes, width, height);
  for (const { buffer } of [rgb, shrunk]) freeMemory(buffer as ArrayBuffer);
  giveBack(bytes);
  signal.throwIfAborted();
  const soonWanted = isClose ? [...tiles, ...neighbors] : tiles;
  setTimeout(() => gradeAhead(soonWanted, { ...work, background: true }).catch(() => {}), TO_SCREEN_MS);
  const previewViewport = {
    x: shown.x / scale.x,
    y: shown.y / scale.y,
    width: shown.width / scale.x,
    height: shown.height / scale.y,
  };
  return { ok: true, packed, width, height, previewViewport };
}

/** Row by row, so that it ends soon when something else is wanted. */
async function gradeAhead(tiles: readonly InspectTile[], work: Parameters<typeof gradeTiles>[1]) {
  const rows = [...new Set(tiles.map(({ ty }) => ty))].sort((a, b) => a - b);
  for (const row of rows) {
    const inRow = tiles.filter(({ ty }) => ty === row).sort((a, b) => a.tx - b.tx);
    await gradeTiles(inRow, work);
  }
}

/** A little more than the view, whose edges lie between pixels. */
function coveringPixels(
  { x, y, width, height }: Rect,
  scale: { x: number; y: number },
  frame: Size,
): PixelRect {
  const left = clamp(Math.floor((x - 1) * scale.x), 0, frame.width - 1);
  const top = clamp(Math.floor((y - 1) * scale.y), 0, frame.height - 1);
  return {
    x: left,
    y: top,
    width: clamp(Math.ceil((x + width + 1) * scale.x), left + 1, frame.width) - left,
    height: clamp(Math.ceil((y + height + 1) * scale.y), top + 1, frame.height) - top,
  };
}
