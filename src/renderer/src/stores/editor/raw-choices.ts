import type { PhotoRawChoices } from '#shared/photo-edit-types';

const CHOICES = ['rawSource', 'rawWbMode', 'lensCorrect', 'rawDenoiseMode'] as const;

/** Those that the record has, and nothing else of it. */
export const rawChoicesOf = (record: PhotoRawChoices): PhotoRawChoices =>
  Object.fromEntries(CHOICES.map((key) => [key, record[key]]).filter(([, choice]) => choice !== undefined));
