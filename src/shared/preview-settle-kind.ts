import type { PreviewSettleKind } from './preview-quality';
import type { ProcessParams } from './process-params';
import { STAGE_TABLE } from './stages';

/** All that acts on a part of the picture. */
const HEAVY_STAGES = STAGE_TABLE.filter(({ name }) => name !== 'color' && name !== 'lens');

/** Which budget the time of a settle render is judged by. */
export function previewSettleKind(
  params: Partial<ProcessParams> | null | undefined,
  active: { faceReshapeActive?: boolean; bodySlimActive?: boolean } = {},
): PreviewSettleKind {
  if (!params) return 'basic';
  const full =
    active.faceReshapeActive ||
    active.bodySlimActive ||
    // One that is switched off may have its mask shown.
    Boolean(params.localAdjustments?.length) ||
    HEAVY_STAGES.some((stage) => stage.hasWork(params));
  return full ? 'full' : 'basic';
}
