import type { SkyReplacePreset } from './process-params';

/** Each sky goes over from its top colour to its bottom colour. */
export const SKY_PRESETS: readonly { id: SkyReplacePreset; label: string; top: string; bottom: string }[] = [
  { id: 'blue', label: '蓝天', top: '#4a90d9', bottom: '#d7ecfb' },
  { id: 'clear', label: '晴空', top: '#2879c7', bottom: '#d9f2ff' },
  { id: 'cyan', label: '青空', top: '#2389a8', bottom: '#d6f4ee' },
  { id: 'golden', label: '暖阳', top: '#5579a4', bottom: '#ffd18a' },
  { id: 'sunset', label: '晚霞', top: '#2f2a5c', bottom: '#ff9a63' },
  { id: 'rose', label: '粉霞', top: '#6b5687', bottom: '#f4a5ad' },
  { id: 'storm', label: '阴云', top: '#263341', bottom: '#a8b2bb' },
  { id: 'twilight', label: '暮色', top: '#141b3a', bottom: '#c36b73' },
  { id: 'night', label: '夜空', top: '#05070f', bottom: '#232a5c' },
];
