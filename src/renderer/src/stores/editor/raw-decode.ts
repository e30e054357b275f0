import type { RawSourceMeta } from '#shared/decode-types';
import {
  isRawDecodeSource,
  isRawDenoiseMode,
  isRawWbMode,
  type RawDecodeSource,
  type RawDenoiseMode,
  type RawWbMode,
} from '#shared/editor-types';
import type { PhotoRawChoices } from '#shared/photo-edit-types';
import { isOvertaken, type PreviewOpenResult } from '#shared/preview-session-types';
import { rawDecodeOptions } from '#shared/raw-decode-options';
import { failureText } from '../../lib/failure-text';
import { counters, sameNavigation } from './counters';
import { flushCurrentPhotoEdits } from './edit-cache';
import { captureLiveEdit, editedPhoto, liveParams } from './live-edit';
import { ensureSkinAlpha } from './portrait';
import { adoptNewDecode, decodeInTurn, restoreSession } from './preview-session';
import { rawChoicesOf } from './raw-choices';
import { renderNow } from './render';
import { renderEdit } from './render-schedule';
import { state, type EditorState } from './state';

/** One way to decode the open RAW photo anew. */
interface Development {
  ask(longEdge: number, previewSessionId?: string): Promise<PreviewOpenResult>;
  /** What is known of the photo then. The file's facts tell what really happened, which may be something else. */
  outcome(facts: Partial<RawSourceMeta>): Partial<EditorState>;
}

export interface SlidersOutcome {
  developed: boolean;
  failure?: string;
}

export async function setRawDecodeSource(source: RawDecodeSource) {
  if (!isRawDecodeSource(source) || source === state.rawSource) return;
  await developAs('setRawDecodeSource', {
    ask: (longEdge, sessionId) => api.editor.setRawDecodeSource(source, longEdge, sessionId),
    outcome: ({ decodeSource: rawSource = source, wbMode }) => ({
      rawSource,
      ...(rawSource === 'libraw' && wbMode && { rawWbMode: wbMode }),
      rawWbSyncedTemperature: 0,
      rawWbSyncedTint: 0,
    }),
  });
}

export async function setRawWbMode(mode: RawWbMode) {
  if (!isRawWbMode(mode) || mode === state.rawWbMode) return;
  await developAs('setRawWbMode', {
    ask: (longEdge, sessionId) => api.editor.setRawWbMode(mode, longEdge, sessionId),
    outcome: ({ decodeSource: rawSource = 'libraw', wbMode: rawWbMode = mode }) => ({ rawSource, rawWbMode }),
  });
}

export async function setRawLensCorrect(lensCorrect: boolean) {
  if (lensCorrect === state.lensCorrect) return;
  await developAs('setRawLensCorrect', {
    ask: (longEdge, sessionId) => api.editor.setRawLensCorrect(lensCorrect, longEdge, sessionId),
    outcome: ({ decodeSource: rawSource = 'libraw' }) => ({ rawSource, lensCorrect }),
  });
}

export async function setRawDenoiseMode(rawDenoiseMode: RawDenoiseMode) {
  if (!isRawDenoiseMode(rawDenoiseMode) || rawDenoiseMode === state.rawDenoiseMode) return;
  await developAs('setRawDenoiseMode', {
    ask: (longEdge, sessionId) => api.editor.setRawDenoiseMode(rawDenoiseMode, longEdge, sessionId),
    outcome: ({ decodeSource: rawSource = 'libraw' }) => ({ rawSource, rawDenoiseMode }),
  });
}

/** As another photo was developed. Kept at once, for when the user goes on before the decode is there. */
export async function applyRawChoices(choices: PhotoRawChoices) {
  const current = sameNavigation();
  const before = rawChoicesOf(state);
  Object.assign(state, choices);
  flushCurrentPhotoEdits();
  const { path } = editedPhoto()!;
  const options = rawDecodeOptions(captureLiveEdit());
  const done = await developAs('applyRawChoices', {
    ask: (longEdge) => api.editor.openPreview(path, longEdge, options),
    outcome: ({ decodeSource: rawSource = options.rawSource, wbMode }) => ({
      // A choice made just before may have been answered meanwhile: none of them may be left as it was.
      rawSource,
      rawWbMode: (rawSource === 'libraw' && wbMode) || options.rawWbMode,
      lensCorrect: options.lensCorrect,
      rawDenoiseMode: options.denoiseMode,
      rawWbSyncedTemperature: options.wbTemperature,
      rawWbSyncedTint: options.wbTint,
    }),
  });
  if (done || !current()) return;
  Object.assign(state, before);
  await renderEdit();
}

/** Answers whether the photo is decoded like that now. */
async function developAs(action: string, development: Development): Promise<boolean> {
  if (!liveParams() || !state.rawMeta) return false;
  const current = sameNavigation();
  try {
    await decodeInTurn(async () => {
      if (current()) state.status = 'loading';
      await develop(development, current);
      await developSliders(current);
    });
    if (!current()) return true;
    const { skinWanted } = await restoreSession(current);
    if (!current()) return true;
    await renderNow();
    if (skinWanted && current()) void ensureSkinAlpha();
    return true;
  } catch (failure) {
    tellFailure(action, failure, current);
    return false;
  }
}

/**
 * To be called before a full frame: develops the temperature and tint sliders into the pixels if they moved. Answers
 * why that failed.
 */
export async function syncRawKelvinDecode(): Promise<string | undefined> {
  if (!slidersMoved()) return undefined;
  const current = sameNavigation();
  let outcome: SlidersOutcome = { developed: false };
  await decodeInTurn(async () => {
    outcome = await developSliders(current);
  });
  if (outcome.developed && current()) await restoreSession(current);
  return outcome.failure;
}

/** On the camera's own picture they are part of the colour grade instead. */
function slidersMoved(): boolean {
  const params = liveParams();
  if (!params || !state.rawMeta || state.rawSource !== 'libraw') return false;
  const { temperature, tint } = params;
  return temperature !== state.rawWbSyncedTemperature || tint !== state.rawWbSyncedTint;
}

/**
 * Also what moves back meanwhile: that change had nothing to develop when it came to rest. A hand still at work
 * comes here by itself.
 */
export async function developSliders(current: () => boolean): Promise<SlidersOutcome> {
  let developed = false;
  try {
    while (current() && !counters.interactiveBurstActive && slidersMoved()) {
      // The picture stays in sight: the hand has only let go of a slider.
      if (state.status !== 'loading') state.status = 'rendering';
      const { temperature, tint } = liveParams()!;
      await develop(withSliders(temperature, tint), current);
      developed = true;
    }
  } catch (failure) {
    return { developed, failure: tellFailure('syncRawKelvinDecode', failure, current) };
  }
  return { developed };
}

const withSliders = (temperature: number, tint: number): Development => ({
  ask: (longEdge, sessionId) => api.editor.setRawWbSliders(temperature, tint, longEdge, sessionId),
  outcome: ({ decodeSource: rawSource = 'libraw', wbMode: rawWbMode = state.rawWbMode }) => ({
    rawSource,
    rawWbMode,
    rawWbSyncedTemperature: temperature,
    rawWbSyncedTint: tint,
  }),
});

async function develop({ ask, outcome }: Development, current: () => boolean) {
  if (!current()) return;
  const opened = await ask(state.previewLongEdge, counters.previewSessionId ?? undefined);
  if (!current()) return;
  adoptNewDecode(opened);
  Object.assign(state, outcome(opened.raw ?? {}), {
    // The AI at work goes on with this decode.
    autoColorStatus: state.autoColorStatus === 'running' ? 'running' : 'idle',
    autoColorError: null,
    autoColorFailure: null,
    // People may stand elsewhere once the lens is corrected: who needs them looks again.
    faceGeomsStatus: 'idle',
    bodyPoseStatus: 'idle',
  } satisfies Partial<EditorState>);
  flushCurrentPhotoEdits();
}

function tellFailure(action: string, failure: unknown, current: () => boolean): string | undefined {
  if (!current()) return undefined;
  if (isOvertaken(failure)) {
    void renderNow();
    return undefined;
  }
  const message = failureText(failure, 'RAW 显影失败');
  console.error(`[editor] ${action} failed:`, message);
  state.status = 'error';
  state.error = message;
  return message;
}
