import type { EditGeometry } from './editor-types';
import { contentText } from './preview-stage';
import type { ProcessParams } from './process-params';

/** All that a graded tile depends on. */
export interface InspectGradeKeyInput {
  tileId: string;
  sourcePath: string;
  /** Another one when the file has changed. */
  fileTag?: string;
  params: Partial<ProcessParams>;
  geometry: Partial<EditGeometry>;
  displayedWidth: number;
  displayedHeight: number;
  halo: number;
  maskRevision?: string;
  bindRevision?: string;
}

export const inspectGradeCacheKey = ({ tileId, ...shared }: InspectGradeKeyInput): string =>
  tileId + inspectSharedCacheKey(shared);

/** What all tiles of a request have in common. An edit may hold thousands of painted points: it is written once. */
export const inspectSharedCacheKey = (input: Omit<InspectGradeKeyInput, 'tileId'>): string =>
  ` ${contentText(input)}`;

export interface InspectBinding {
  faceCount?: number;
  hasPose?: boolean;
  hasClothing?: boolean;
  hasPerson?: boolean;
  hasSkin?: boolean;
  hasSky?: boolean;
}

/** Which of a photo's portrait data a grade knew. */
export function inspectBindRevision({ faceCount = 0, ...has }: InspectBinding): string {
  const mark = (name: string, present = false) => `${name}${present ? 1 : 0}`;
  return [
    `f${faceCount}`,
    mark('p', has.hasPose),
    mark('c', has.hasClothing),
    mark('m', has.hasPerson),
    mark('k', has.hasSkin),
    mark('y', has.hasSky),
  ].join('');
}
