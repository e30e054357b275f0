import { stat } from 'node:fs/promises';
import type { TaskCall } from '../worker-process';

/**
 * What runs in processes of its own: it may wait long for a drive, or be brought down by a damaged photo.
 * Each process loads only what it needs.
 */
export const libraryTasks = {
  warmUp: async () => {},
  scanFolder: async (folder: string) => (await import('./scanner')).scanFolder(folder),
  resolvePaths: async (paths: string[]) => (await import('./scanner')).resolvePaths(paths),
  countUnopenable: async (paths: string[]) => (await import('./scanner')).countUnopenable(paths),
  projectRootFromDrop: async (paths: string[]) => (await import('./scanner')).projectRootFromDrop(paths),
  findReplacedPhotos: async (notesFile: string, indexFile: string) =>
    (await import('./replaced-photos')).findReplacedPhotos(notesFile, indexFile),
  trimFolder: async (folder: string, maxBytes: number) =>
    (await import('./trim-folder')).trimFolder(folder, maxBytes),
  /** A network drive may take minutes to answer: no thread of the main process waits for it. */
  modifiedAt: async (path: string) => (await stat(path)).mtimeMs,
  /** Reports once it has read the file. */
  async renderThumbnail(this: TaskCall, path: string, longEdge: number, quality: number) {
    const { renderThumbnail } = await import('./render-thumbnail');
    return renderThumbnail(path, longEdge, quality, () => this.report(null));
  },
};
