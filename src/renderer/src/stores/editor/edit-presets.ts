import type { EditPreset } from '#shared/edit-preset-types';

export async function applyEditPreset(_presetId: string) {}

export async function saveEditPresetFromCurrent(
  _preset: Pick<EditPreset, 'name' | 'categories' | 'includeGeometry'>,
) {}
