import type { PreviewPass } from './portrait-geometry-protocol';
import { COLOR_SLIDER_KEYS } from './process-params';

const SETTLED_KEYS: readonly (typeof COLOR_SLIDER_KEYS)[number][] = [
  'texture',
  'clarity',
  'sharpen',
  'denoise',
  'vignette',
];

/** Shown with every move of their control; other keys wait for the settled frame. */
export const LIVE_COLOR_NUMERIC_KEYS: ReadonlySet<string> = new Set(
  COLOR_SLIDER_KEYS.filter((key) => !SETTLED_KEYS.includes(key)),
);

export const shouldLiveColorPreview = (key: string): boolean => LIVE_COLOR_NUMERIC_KEYS.has(key);

export const interactivePreviewPass = (live: boolean): PreviewPass => (live ? 'drag' : 'settle');
