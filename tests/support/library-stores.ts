import { createPinia, setActivePinia } from 'pinia';
import { vi } from 'vitest';
import type { LibraryPhoto, PhotoIdRemap } from '#shared/library-types';
import { extensionOf, inNameOrder, isPhotoFile } from '#shared/photo-files';
import { applyListChange, fingerprintOfList, type PhotoListChange } from '#shared/photo-list-change';

/** A page with a disk and a main process of its own, for tests of the two stores. */
export function startFakePage() {
  /** Path to modification time. */
  const disk = new Map<string, number>();
  const indexes = new Map<string, LibraryPhoto[]>();
  const saved = new Map<string, string>();

  const photoAt = (path: string): LibraryPhoto => ({
    id: crypto.randomUUID(),
    path,
    name: path.split('/').at(-1)!,
    ext: extensionOf(path),
    size: 1,
    mtimeMs: disk.get(path)!,
  });
  const inside = (folder: string) =>
    inNameOrder(
      [...disk.keys()].filter((path) => path.startsWith(`${folder}/`) && isPhotoFile(path)).map(photoAt),
    );

  const library = {
    scanFolder: vi.fn(async (folderPath: string) => ({
      folderPath,
      photos: inside(folderPath),
      scannedDirs: 1,
      elapsedMs: 1,
    })),
    resolvePaths: vi.fn(async (paths: string[]) =>
      inNameOrder(paths.flatMap((path) => (disk.has(path) ? photoAt(path) : inside(path)))),
    ),
    countUnopenable: vi.fn(async () => 0),
    projectRootFromDrop: vi.fn(async ([path]: string[]) =>
      disk.has(path) ? path.slice(0, path.lastIndexOf('/')) : inside(path).length > 0 ? path : null,
    ),
    registerCovers: vi.fn(async () => {}),
    openPhotos: vi.fn(async (): Promise<LibraryPhoto[] | null> => null),
    readPhotoIndex: vi.fn(async (id: string) => indexes.get(id) ?? null),
    rescuePhotoIndex: vi.fn(async (): Promise<LibraryPhoto[] | null> => null),
    writePhotoIndex: vi.fn(async (id: string, photos: LibraryPhoto[]) => void indexes.set(id, photos)),
    changePhotoIndex: vi.fn(async (id: string, fingerprint: string, change: PhotoListChange) => {
      const before = indexes.get(id);
      const isKnown = before !== undefined && fingerprintOfList(before) === fingerprint;
      if (isKnown) indexes.set(id, applyListChange(before, change));
      return isKnown;
    }),
    findReplacedPhotos: vi.fn(async (): Promise<PhotoIdRemap[]> => []),
  };
  const cloudLink = {
    defaultDownloadDir: vi.fn(async (name: string, id: number) => `/albums/${name} (${id})`),
    setToken: async () => {},
  };

  vi.stubGlobal('api', { library, cloudLink, editor: {} });
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => saved.get(key) ?? null,
    setItem: (key: string, value: string) => void saved.set(key, value),
  });
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw, 0));
  vi.stubGlobal('fetch', async () => ({ ok: true, status: 200 }));
  vi.stubGlobal(
    'Image',
    class {
      onload = () => {};
      set src(_address: string) {
        setTimeout(() => this.onload(), 0);
      }
    },
  );
  for (const method of ['info', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});

  const restart = () => setActivePinia(createPinia());
  restart();
  return {
    disk,
    indexes,
    saved,
    library,
    cloudLink,
    restart,
    addFiles: (...paths: string[]) => paths.forEach((path) => disk.set(path, 1)),
  };
}

export const namesOf = (photos: readonly LibraryPhoto[]) =>
  photos.map(({ name, missing }) => (missing ? `${name}?` : name));
