import type { PreviewPass } from './portrait-geometry-protocol';
import type { ProcessParams } from './process-params';

/** Shown with every move of their control; other keys wait for the settled frame. */
export const LIVE_COLOR_NUMERIC_KEYS: ReadonlySet<string> = new Set<keyof ProcessParams>([
  'exposure',
  'highlights',
  'shadows',
  'whites',
  'blacks',
  'contrast',
  'saturation',
  'vibrance',
  'temperature',
  'tint',
  'dehaze',
  'hslSaturation',
  'hslLightness',
  'splitShadowHue',
  'splitShadowSat',
  'splitHighlightHue',
  'splitHighlightSat',
  'splitBalance',
  'globalHue',
  'midtones',
  'styleLutIntensity',
]);

export const shouldLiveColorPreview = (key: string): boolean => LIVE_COLOR_NUMERIC_KEYS.has(key);

export const interactivePreviewPass = (live: boolean): PreviewPass => (live ? 'drag' : 'settle');
