/*
 * Declares the requests that list, read, save and delete edit presets. Reading and deleting take
 * the preset's id.
 */
import type { EditPreset, NewEditPreset } from '../edit-preset-types';
import { request } from './entry';

export const editorPresets = {
  listEditPresets: request<EditPreset[]>()(() => []),
  readEditPreset: request<EditPreset | null>()((presetId: string) => [presetId]),
  saveEditPreset: request<void>()((preset: NewEditPreset) => [preset]),
  deleteEditPreset: request<void>()((presetId: string) => [presetId]),
};
