export interface StyleLutPreset {
  id: string;
  label: string;
  /** Absolute: what an edit stores in `styleLutPath`. */
  path: string;
}

/** The looks that come with the application, in the order of the panel. */
export const BUNDLED_STYLE_LUT_FILE_NAMES = [
  'white_film.cube',
  'clean_bright.cube',
  'warm_film.cube',
  'teal_orange.cube',
  'soft_portrait.cube',
  'bw_classic.cube',
  'vivid_pop.cube',
] as const;
