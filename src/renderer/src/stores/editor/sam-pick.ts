import { clamp } from '#shared/clamp';
import { createLocalAdjustmentLayer, MAX_SAM_POINTS, type SamPoint } from '#shared/local-adjustment';
import { maskShare } from '#shared/picked-thing';
import { failureText } from '../../lib/failure-text';
import { counters } from './counters';
import { addLayer, newLayerId, numberedName, takesMasks, TOO_MANY_LAYERS } from './layer-list';
import { liveParams } from './live-edit';
import { clearLocalMaskOverlay, MASK_LONG_EDGE, noteDrawnMask, setLocalMaskOverlay } from './mask-overlay';
import { cancelManualMaskTool } from './mask-tools';
import { state } from './state';

const FAILED = '点选失败，请重试';

export function beginSamPick() {
  cancelManualMaskTool();
  state.samPickMode = true;
  state.samDraftPoints = [];
  state.samPickHint = '在画面上单击选择物体；Alt/Option+单击为排除点；Enter 确认';
  state.showLocalMaskOverlay = true;
  clearLocalMaskOverlay();
}

export async function addSamDraftPoint(x: number, y: number, label: SamPoint['label'] = 1) {
  if (!state.samPickMode || !takesMasks()) return;
  if (state.samDraftPoints.length === MAX_SAM_POINTS) {
    state.samPickHint = `最多 ${MAX_SAM_POINTS} 个点，可撤销或按 Enter 确认`;
    return;
  }
  state.samDraftPoints = [...state.samDraftPoints, { x: clamp(x, 0, 1), y: clamp(y, 0, 1), label }];
  state.samPickHint = label === 1 ? '正在识别选区…' : '正在应用排除点…';
  await refreshSamDraftOverlay();
}

let newest = 0;
/** Those whose mask is on show. */
let shownPoints: readonly SamPoint[] | null = null;

/** Answers what to tell, nothing when newer points or the end of the pick have overtaken it. */
async function decodeDraft(): Promise<string | undefined> {
  const mine = ++newest;
  const points = state.samDraftPoints;
  const isCurrent = () => mine === newest && state.samPickMode && points === state.samDraftPoints;
  const sessionId = counters.previewSessionId;
  if (!sessionId) return FAILED;
  state.samPickBusy = true;
  try {
    const mask = await api.editor.samDecodePreview([...points], MASK_LONG_EDGE, sessionId);
    if (!isCurrent()) return undefined;
    if (mask.status !== 'ready') {
      const missing = mask.status === 'unavailable' && '点选模型未安装，请运行 download-mobile-sam.sh';
      return mask.error || missing || FAILED;
    }
    setLocalMaskOverlay(mask);
    shownPoints = points;
    return '已选中区域（红蒙版）。可继续点击精修，Alt+单击排除，或按 Enter 确认';
  } catch (failure) {
    return isCurrent() ? failureText(failure, FAILED) : undefined;
  } finally {
    if (mine === newest) state.samPickBusy = false;
  }
}

export function undoSamDraftPoint() {
  if (state.samDraftPoints.length === 0) return;
  state.samDraftPoints = state.samDraftPoints.slice(0, -1);
  if (state.samDraftPoints.length === 0) state.samPickHint = '在画面上单击选择物体';
  void refreshSamDraftOverlay();
}

export async function refreshSamDraftOverlay() {
  if (state.samDraftPoints.length === 0) return clearLocalMaskOverlay();
  const hint = await decodeDraft();
  if (hint) state.samPickHint = hint;
}

export async function confirmSamPick() {
  const points = state.samDraftPoints;
  if (!liveParams() || points.length === 0) return;
  // The last decode goes on showing, unless it is that of other points.
  const mask = shownPoints === points ? state.localMaskOverlay : null;
  const id = newLayerId();
  const layer = createLocalAdjustmentLayer('sam', id, {
    name: numberedName('点选', 'sam'),
    samPoints: points.map((point) => ({ ...point })),
    ...(mask && { samShare: maskShare(mask.pixels, 255) }),
    maskArtifactId: id,
  });
  const frame = addLayer(layer);
  if (!frame) {
    state.samPickHint = TOO_MANY_LAYERS;
    return;
  }
  state.samPickMode = false;
  state.samDraftPoints = [];
  state.samPickHint = null;
  if (mask) noteDrawnMask();
  await frame;
}
