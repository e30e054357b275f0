import { BAND_COLORS } from './hue-bands';

export interface SliderRowLook {
  label: string;
  min?: number;
  max?: number;
  step?: number;
  /** Stands in the value's place until one types there. */
  formatValue?: (value: number) => string;
  track?: SliderTrack;
  /** The coloured end of the "saturation" and "lightness" tracks. */
  trackColor?: string;
  /** From the value to the number shown; a range within -1..1 shows hundredths by itself. */
  displayScale?: number;
  title?: string;
}

export type SliderTrack = 'none' | 'temperature' | 'tint' | 'hue' | 'split-hue' | 'saturation' | 'lightness';

const HUES = [...BAND_COLORS, BAND_COLORS[0]].join(', ');

const TRACK_COLORS: Record<Exclude<SliderTrack, 'none'>, (end: string) => string> = {
  temperature: () => '#3b82f6, #c8cdd4, #f0b429',
  tint: () => '#46a758, #c8cdd4, #d6409f',
  hue: () => HUES,
  'split-hue': () => HUES,
  saturation: (end) => `#8a8f98, ${end}`,
  lightness: (end) => `#0a0a0a, ${end}, #f5f5f5`,
};

export function trackBackground(track: SliderTrack, end: string): string | undefined {
  return track === 'none' ? undefined : `linear-gradient(90deg, ${TRACK_COLORS[track](end)})`;
}

const HAIR = 0.0001;

export function sliderDisplayScale(min: number, max: number): number {
  return min >= -1 - HAIR && max <= 1 + HAIR && max > min ? 100 : 1;
}

export function displayedSliderValue(value: number, scale: number): number {
  // Never -0.
  return (scale === 1 ? Number(value.toFixed(2)) : Math.round(value * scale)) || 0;
}
