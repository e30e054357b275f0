import type { PhotoRawChoices, RawDecodeSource } from '#shared/editor-types';
import type { GradeSnapshot } from '#shared/layered-color-grade';
import { rawDecodeOptions } from '#shared/raw-decode-options';

const CHOICES = ['rawSource', 'rawWbMode', 'lensCorrect', 'rawDenoiseMode'] as const;

/** Those that the record has, and nothing else of it. */
export const rawChoicesOf = (record: PhotoRawChoices): PhotoRawChoices =>
  Object.fromEntries(CHOICES.map((key) => [key, record[key]]).filter(([, choice]) => choice !== undefined));

/** What the record lacks is as in a photo that was never edited. */
export function completeRawChoices(record: PhotoRawChoices): Required<PhotoRawChoices> {
  const { rawSource, rawWbMode, lensCorrect, denoiseMode } = rawDecodeOptions(record);
  return { rawSource, rawWbMode, lensCorrect, rawDenoiseMode: denoiseMode };
}

/** Photos that are developed even when the camera's own picture is asked for: it is too small, or there is none. */
const alwaysDeveloped = new Set<string>();

export function noteDecodeSource(photoId: string, asked: RawDecodeSource, used?: RawDecodeSource) {
  if (asked === 'embedded' && used === 'libraw') alwaysDeveloped.add(photoId);
}

/** Whether the photo has to be decoded anew for these choices. */
export const needsOtherDecode = (photoId: string, live: PhotoRawChoices, choices: PhotoRawChoices) =>
  CHOICES.some((key) => {
    if (key === 'rawSource' && alwaysDeveloped.has(photoId)) return false;
    return choices[key] !== undefined && choices[key] !== live[key];
  });

/** For the step that takes them back: the record's choices that give way to others, and none besides. */
export function replacedChoices(
  record: PhotoRawChoices,
  others: PhotoRawChoices = {},
): Pick<GradeSnapshot, 'rawChoices'> {
  const before = completeRawChoices(record);
  const replaced = CHOICES.filter((key) => others[key] !== undefined && others[key] !== before[key]);
  if (replaced.length === 0) return {};
  return { rawChoices: Object.fromEntries(replaced.map((key) => [key, before[key]])) };
}
