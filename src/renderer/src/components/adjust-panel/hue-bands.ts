// What every panel with a mixer by colour shows.

export const BAND_COLORS = [
  '#e5484d',
  '#f76b15',
  '#f5d90a',
  '#46a758',
  '#12a594',
  '#0090ff',
  '#8e4ec6',
  '#d6409f',
] as const;

export const BAND_SLIDERS = [
  { field: 'hslBandHue', label: '色相', track: 'hue' },
  { field: 'hslBandSaturation', label: '饱和度', track: 'saturation' },
  { field: 'hslBandLightness', label: '明度', track: 'lightness' },
] as const;
