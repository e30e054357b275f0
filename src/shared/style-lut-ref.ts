import { errorMessage } from './error-message';
import { fileNameOf } from './photo-files';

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

/**
 * The packaged look that a stored path means, or null for the user's own file. The application's folder differs
 * between installations, so only the name counts.
 */
export function bundledStyleLutFileName(path: string | null): string | null {
  const name = path && fileNameOf(path).toLowerCase();
  return BUNDLED_STYLE_LUT_FILE_NAMES.find((bundled) => bundled === name) ?? null;
}

/** `bundled` holds this installation's path for each packaged look's name. */
export function remapBundledStyleLutPath(path: string, bundled: ReadonlyMap<string, string>): string {
  return bundled.get(bundledStyleLutFileName(path) ?? '') ?? path;
}

export const isLikelyMissingFileError = (error: unknown): boolean =>
  /ENOENT|no such file/i.test(errorMessage(error));
