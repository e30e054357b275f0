import type { ParamSyncCategory } from './edit-sync';
import type { EditGeometry } from './editor-types';
import type { ProcessParams } from './process-params';

/** A named edit that the user keeps for other photos. */
export interface EditPreset {
  id: string;
  name: string;
  /** What it applies. An empty list stands for all of them, unless the preset sets the geometry. */
  categories: ParamSyncCategory[];
  params: ProcessParams;
  includeGeometry: boolean;
  /** Only with `includeGeometry`. */
  geometry?: EditGeometry;
}

export type NewEditPreset = Omit<EditPreset, 'id'>;

export const presetName = (typed: string) => typed.trim() || '未命名预设';
