/*
 * Grades the part of a photo that a zoomed view shows, tile by tile, so that the whole need not be
 * graded at full size. A request is first planned, and one that tiles can not show right comes
 * back as a refusal with a reason, while a file that can not be read rejects. What remains is
 * graded for the visible tiles and put together as one block of pixels. Requests for a file keep
 * their tiles in a cache between calls, and those for a frame in memory do not. The handler at the
 * end adds the memory check and what the open session knows of the photo.
 */
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import {
  estimateInspectRequestBytes,
  inspectCacheBudgetBytes,
  shouldAllowInspectRequest,
} from '#shared/inspect-memory-gate';
import {
  scalePixelRect,
  type InspectViewportRequest,
  type InspectViewportResult,
  type SentInspectRequest,
  type SentInspectResult,
} from '#shared/inspect-overlay';
import type { Findings } from '#shared/findings';
import type { RgbFrame } from '#shared/pixel-frames';
import { neighborsOf, type InspectTileCache } from '#shared/preview-inspect-render';
import { resolveInspectTileSize, visibleInspectTiles, type PixelRect } from '#shared/preview-inspect-tiles';
import type { PreviewMemoryHealth } from '#shared/preview-memory-pressure';
import { getPreviewFeatureFlags } from '#shared/preview-quality';
import type { ProcessParams } from '#shared/process-params';
import type { Size } from '#shared/rect';
import { previewMemoryHealth } from '../machine-handlers';
import { decodePreviewSourceIsolated, decodeRegionIsolated } from './decode-preview-process-host';
import { tilesSeeAll } from './inspect/edit-in-view';
import { planFileView, type FileView } from './inspect/file-view';
import { framedPicture } from './inspect/framed-source';
import { gradeTiles, pixelsOf, tileStore } from './inspect/grade-tiles';
import { paintView } from './inspect/paint-view';
import {
  FULL_FRAME,
  planTiles,
  type InspectPortrait,
  type InspectRefusal,
  type TilePlan,
} from './inspect/tile-plan';
import { finishToldEdit, toldEdit } from './inspect/told-findings';
import { inspectTileCache } from './inspect-tile-cache';
import { inspectPhotoForSource } from './preview-session';

interface TileRequest extends InspectPortrait {
  viewport: PixelRect;
  params: Partial<ProcessParams>;
  /**
   * If left out, it is chosen from the longer side of the viewport, after that has been scaled to
   * the photo.
   */
  tileSize?: number;
}

/**
 * The viewport counts in this frame's own pixels; nothing scales it.
 */
export interface InspectFrameGradeRequest extends TileRequest {
  /** The displayed frame, ungraded. */
  source: RgbFrame;
}

/**
 * Carries no origin, because its pixels start at the corner of the frame and not of the viewport.
 */
export type InspectFrameGradeResult =
  { ok: true; rgb: Float32Array; kind: TilePlan['kind']; tileCount: number } | InspectRefusal;

export interface InspectFileGradeRequest extends TileRequest {
  sourcePath: string;
  geometry?: EditGeometry;
  /** The displayed preview frame, if the viewport is measured in that. */
  previewSize?: Size;
  /** Where graded tiles are kept. */
  cache?: InspectTileCache;
  /** Grades those beside the visible ones as well, before the answer. */
  prefetchNeighbors?: boolean;
  /** These two name the portrait data that the cache's tiles were made with. */
  maskRevision?: string;
  bindRevision?: string;
}

/** None for a viewport beside the frame. */
const visibleTiles = (
  { width, height }: Size,
  viewport: PixelRect,
  tileSize = resolveInspectTileSize(Math.max(viewport.width, viewport.height)),
) => visibleInspectTiles({ imageWidth: width, imageHeight: height, viewport, tileSize });

/** Grades what the viewport shows of a frame in memory. The answer is as large as the frame, and empty elsewhere. */
export async function gradeInspectViewport(
  request: InspectFrameGradeRequest,
): Promise<InspectFrameGradeResult> {
  const source = framedPicture(request.source);
  const { viewport, tileSize } = request;
  const told = toldEdit(request);
  // A plan has no ok field, so its presence marks a refusal. Planning comes before tiles and
  // findings, which keeps a refusal cheap.
  const plan = planTiles(source, told);
  if ('ok' in plan) return plan;
  const tiles = visibleTiles(source, viewport, tileSize);
  if (tiles.length === 0) return FULL_FRAME;
  // An edit may need a face or a layer whole, and a tile that holds a part of it would grade it
  // differently from its neighbour. Larger tiles can make the same view possible.
  if (!tilesSeeAll(source, told, viewport, tileSize)) {
    return { ok: false, reason: 'full-frame', kind: plan.kind };
  }
  // The edit is completed here, after the last refusal, because that may take work on the whole
  // picture.
  const graded = await gradeTiles(tiles, {
    source,
    edit: await finishToldEdit(request, () => request.source),
    surroundings: plan.surroundings,
    finish: (rgb) => rgb,
  });
  const { width, height } = source;
  // Covers the whole frame whatever the viewport: a frame of 640 by 480 gives 921,600 floats.
  const rgb = pixelsOf({ x: 0, y: 0, width, height }, graded);
  return { ok: true, rgb, kind: plan.kind, tileCount: tiles.length };
}

/** Grades what the viewport shows of a photo, of which only that part is decoded. */
export async function gradeInspectViewportFromFile(
  request: InspectFileGradeRequest,
): Promise<InspectViewportResult> {
  // Handed on as a function, so the whole photo is decoded only if completing the edit calls for
  // it.
  const readPhoto = () => decodePreviewSourceIsolated(request.sourcePath);
  return gradeView(request, { edit: toldEdit(request) }, () => finishToldEdit(request, readPhoto));
}

/**
 * The path that requests with findings told and requests for the open photo share. The latter pass
 * no finishEdit, and their edit is used as it is.
 */
async function gradeView(
  request: InspectFileGradeRequest,
  known: Pick<FileView, 'edit' | 'sourceSize'>,
  finishEdit = async () => known.edit,
): Promise<InspectViewportResult> {
  const { sourcePath, geometry = defaultGeometry(), previewSize, tileSize } = request;
  // The decoder gets the area with its surroundings, not the bare view, since edits also look at
  // pixels beside it.
  const view = await planFileView({ ...request, geometry, ...known }, (_file, _rect, around) =>
    decodeRegionIsolated(sourcePath, around),
  );
  if ('ok' in view) return view;
  const { source, kind, surroundings, revision } = view;
  // Without a preview size this changes nothing. With a preview of 100 by 150 for a photo of 1000
  // by 1500, a view of 50 by 75 becomes 500 by 750.
  const viewport = scalePixelRect(request.viewport, previewSize ?? source, source);
  const tiles = visibleTiles(source, viewport, tileSize);
  if (tiles.length === 0) return FULL_FRAME;
  // The revision is part of the key, so tiles made with other params are not found, and the prefix
  // sets floats apart from other pixels in the same cache.
  const cache = tileStore<Float32Array>(request.cache ?? inspectTileCache(), `rgb ${revision}`);
  const neighbors = request.prefetchNeighbors ? neighborsOf(tiles, source) : [];
  // Completing the edit may cost a decode of the whole photo, so it is left out if the tiles,
  // neighbours included, are all stored already.
  const isAtHand = [...tiles, ...neighbors].every(({ id }) => cache.get(id));
  const edit = isAtHand ? known.edit : await finishEdit();
  const work = { source, edit, surroundings, cache, finish: (rgb: Float32Array) => rgb };
  // Visible tiles go first. The neighbours' pixels are not used here; they are graded for the
  // cache, and the answer waits for them.
  const graded = await gradeTiles(tiles, work);
  await gradeTiles(neighbors, work);
  const { x: originX, y: originY, width, height } = viewport;
  const rgb = pixelsOf(viewport, graded);
  return { ok: true, rgb, width, height, originX, originY, kind, tileCount: tiles.length };
}

interface InspectOptions {
  /** In place of what is measured. */
  health?: Pick<PreviewMemoryHealth, 'pressure' | 'totalMemoryBytes'>;
  /** Of an earlier answer that nobody needs any more. */
  memory?: ArrayBuffer;
}

/** The open photo's visible part, in floats; who tells the scale of his screen gets finished pixels for it. */
export function handleGradeInspectViewportIpc(
  request: SentInspectRequest,
  options?: InspectOptions,
): Promise<SentInspectResult>;
export function handleGradeInspectViewportIpc(
  request?: InspectViewportRequest,
  options?: InspectOptions,
): Promise<InspectViewportResult>;
/**
 * Checks run from cheap to costly: the flag, the shape of the request, memory, and then the photo.
 */
export async function handleGradeInspectViewportIpc(
  request?: InspectViewportRequest | SentInspectRequest,
  options: InspectOptions = {},
): Promise<InspectViewportResult | SentInspectResult> {
  if (!getPreviewFeatureFlags().previewInspectTiles) return { ok: false, reason: 'flag-off' };
  if (!request?.viewport || !request.params) return FULL_FRAME;
  const { pressure, totalMemoryBytes } = options.health ?? (await previewMemoryHealth());
  // Kept as a function because paintView asks again with the sizes it is about to work on. Null
  // means that there is room.
  const refusalFor = (viewport: Size): InspectRefusal | null => {
    const requestBytes = estimateInspectRequestBytes({ viewport });
    const cacheBudgetBytes = inspectCacheBudgetBytes(totalMemoryBytes);
    const { reason } = shouldAllowInspectRequest({ pressure, requestBytes, cacheBudgetBytes });
    return reason && { ok: false, reason };
  };
  const refusal = refusalFor(request.viewport);
  if (refusal) return refusal;

  const photo = inspectPhotoForSource(request.sourcePath, request.params);
  // Names that were looked for without success become null, which counts as an answer, whereas a
  // name left out is unknown.
  const absent = 'notFound' in request ? request.notFound.map((name) => [name, null]) : [];
  // The session's findings come last and so win over those nulls, but its undefined entries are
  // dropped first, as they would overwrite a null.
  const findings: Findings = { ...Object.fromEntries(absent), ...withoutGaps(photo?.findings) };
  const { autoColor, aiAesthetic } = photo ?? {};
  const edit = { params: request.params, findings, autoColor, aiAesthetic, forms: await photo?.forms };
  const known = { edit, sourceSize: photo?.sourceSize };
  // A request with a screen scale gets finished pixels and may be split by size, so it also takes
  // the memory check. The other gets floats.
  return 'screenScale' in request
    ? paintView(request, known, refusalFor, options.memory)
    : gradeView(request, known);
}

/** What has no value must not hide what has. */
const withoutGaps = (findings: Findings = {}): Findings =>
  Object.fromEntries(Object.entries(findings).filter(([, found]) => found !== undefined));
