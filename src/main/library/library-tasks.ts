/**
 * What runs in processes of its own: it may wait long for a drive, or be brought down by a damaged photo.
 * Each process loads only what it needs.
 */
export const libraryTasks = {
  warmUp: async () => {},
  scanFolder: async (folder: string) => (await import('./scanner')).scanFolder(folder),
  resolvePaths: async (paths: string[]) => (await import('./scanner')).resolvePaths(paths),
  renderThumbnail: async (path: string, longEdge: number, quality: number) =>
    (await import('./render-thumbnail')).renderThumbnail(path, longEdge, quality),
};
export type LibraryTasks = typeof libraryTasks;
