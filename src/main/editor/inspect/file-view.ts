import { createHash } from 'node:crypto';
import type { EditGeometry } from '#shared/editor-types';
import { inspectSharedCacheKey } from '#shared/inspect-grade-cache-key';
import { inspectSourceAllowsRegionDecode } from '#shared/inspect-overlay';
import { inspectDisplayedBeatsPreview, type PixelRect } from '#shared/preview-inspect-tiles';
import { longEdge, type Size } from '#shared/rect';
import type { StoredRegion } from '../decode/photo-codec';
import { identifyDecode } from '../decode/decode-identity';
import { sourceSizeOfFile } from '../decode-preview';
import { identityOf } from '../session/identity';
import { editRevision } from '../stages/stage-cache';
import { framedFile, type FramedSource } from './framed-source';
import { contextIn, type TileEdit } from './grade-tiles';
import { planTiles, type InspectRefusal, type TilePlan } from './tile-plan';

export interface FileView {
  sourcePath: string;
  geometry: EditGeometry;
  /** The displayed preview frame, if there is one to compare with. */
  previewSize?: Size;
  edit: TileEdit;
  /** Where it is known. */
  sourceSize?: Size;
  maskRevision?: string;
  bindRevision?: string;
}

export interface PlannedView extends TilePlan {
  source: FramedSource;
  /** All that the graded tiles have in common, for their keys. */
  revision: string;
}

/** No pixel is decoded for any refusal. */
export async function planFileView(
  view: FileView,
  regionOf: (file: string, rect: PixelRect, around: PixelRect) => Promise<StoredRegion>,
): Promise<PlannedView | InspectRefusal> {
  const { sourcePath, geometry, previewSize, edit, maskRevision, bindRevision = '' } = view;
  if (!inspectSourceAllowsRegionDecode(sourcePath)) return { ok: false, reason: 'raw-full-frame' };
  const { fileTag } = await identifyDecode(sourcePath);
  const size = view.sourceSize ?? (await sourceSizeOfFile(sourcePath, { width: 0, height: 0 }));
  if (size.width === 0) throw new Error('照片无法读取');
  const source = framedFile(size, geometry, (rect, around) =>
    regionOf(`${sourcePath} ${fileTag}`, rect, around),
  );
  const { width, height } = source;
  if (previewSize && !inspectDisplayedBeatsPreview(longEdge(source), longEdge(previewSize))) {
    return { ok: false, reason: 'source-fits-preview' };
  }

  const plan = planTiles(source, edit);
  if ('ok' in plan) return plan;
  const context = contextIn(source, edit, { x: 0, y: 0, width, height });
  const shared = inspectSharedCacheKey({
    sourcePath,
    fileTag,
    params: edit.params,
    geometry,
    displayedWidth: width,
    displayedHeight: height,
    halo: plan.surroundings.halo,
    maskRevision,
    bindRevision: `${bindRevision}${identityOf(edit.autoColor)}${await editRevision(edit.params, context)}`,
  });
  return { ...plan, source, revision: createHash('sha1').update(shared).digest('base64') };
}
