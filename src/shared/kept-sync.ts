import type { EditSyncCategory } from './edit-sync';
import type { LibraryPhoto } from './library-types';
import type { EditSyncSnapshot } from './photo-edit-types';

/** A sync or paste onto other photos, kept until the file of each of them has it. */
export interface KeptSync {
  id: string;
  /** Higher than that of all kept before: they follow each other. */
  number: number;
  edit: EditSyncSnapshot;
  categories: readonly EditSyncCategory[];
  photos: readonly Pick<LibraryPhoto, 'id' | 'path'>[];
}
