import { MIB } from './byte-units';
import type { RawDecodeSource, RawDenoiseMode, RawWbMode } from './editor-types';
import { PHOTO_SWITCH_PERF_GATES, photoSwitchCacheBudgets } from './photo-switch-perf-gates';

export interface RecentPreviewFrame {
  /** R, G, B, A. */
  pixels: Uint8ClampedArray<ArrayBuffer>;
  width: number;
  height: number;
}

/** All that decides what a frame looks like. A photo that isn't RAW has the defaults in the last four. */
export interface RecentPreviewFrameKeyInput {
  photoId: string;
  sourcePath: string;
  mtimeMs: number;
  paramsFingerprint: string;
  geometryFingerprint: string;
  autoColorApplied: boolean;
  cropCommitted: boolean;
  rawSource: RawDecodeSource;
  rawWbMode: RawWbMode;
  lensCorrect: boolean;
  denoiseMode: RawDenoiseMode;
}

export const MAX_CACHE_BYTES = PHOTO_SWITCH_PERF_GATES.recentFrameCacheBytes;
export const MAX_ENTRY_BYTES = 20 * MIB;

/**
 * Least recently used first. Nobody writes into a frame that was on show, so the canvas and the table share it:
 * copies of that size would take longer than all else that a switch back to a photo does.
 */
const frames = new Map<string, RecentPreviewFrame>();
let totalBytes = 0;
let budgetBytes = MAX_CACHE_BYTES;

const KEY_SEPARATOR = '\0';

export function recentPreviewFrameKey(input: RecentPreviewFrameKeyInput): string {
  const flag = (value: boolean) => (value ? '1' : '0');
  return [
    input.photoId,
    input.sourcePath,
    input.mtimeMs,
    input.paramsFingerprint,
    input.geometryFingerprint,
    flag(input.autoColorApplied),
    flag(input.cropCommitted),
    input.rawSource,
    input.rawWbMode,
    flag(input.lensCorrect),
    input.denoiseMode,
  ].join(KEY_SEPARATOR);
}

export function fingerprintJson(value: unknown): string {
  try {
    return JSON.stringify(value) ?? 'null';
  } catch {
    return 'unserializable';
  }
}

export function getRecentPreviewFrame(key: string): RecentPreviewFrame | null {
  const frame = frames.get(key);
  if (!frame) return null;
  frames.delete(key);
  frames.set(key, frame);
  return frame;
}

export function setRecentPreviewFrame(key: string, frame: RecentPreviewFrame) {
  if (frame.pixels.byteLength > MAX_ENTRY_BYTES || frame.width <= 0 || frame.height <= 0) return;
  drop(key);
  frames.set(key, frame);
  totalBytes += frame.pixels.byteLength;
  evict();
}

export function dropRecentPreviewFramesForPhoto(photoId: string) {
  for (const key of [...frames.keys()]) {
    if (key.startsWith(photoId + KEY_SEPARATOR)) drop(key);
  }
}

export function clearRecentPreviewFrames() {
  frames.clear();
  totalBytes = 0;
}

/** Without a figure the default holds again. */
export function configureRecentPreviewFrameBudget(bytes?: number | null) {
  budgetBytes = bytes ?? MAX_CACHE_BYTES;
  evict();
}

export function applyPhotoSwitchRendererCachePolicy(totalMemoryBytes: number) {
  configureRecentPreviewFrameBudget(photoSwitchCacheBudgets(totalMemoryBytes).recentFrameBytes);
}

function drop(key: string) {
  totalBytes -= frames.get(key)?.pixels.byteLength ?? 0;
  frames.delete(key);
}

function evict() {
  for (const key of frames.keys()) {
    if (totalBytes <= budgetBytes) return;
    drop(key);
  }
}
