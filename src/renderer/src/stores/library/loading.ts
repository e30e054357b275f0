import type { LibraryPhoto, PhotoIdRemap } from '#shared/library-types';
import { migrateLibraryPhotosToOpaqueIds, remapIdKeyedRecord, remapIdKeyedSet } from '#shared/photo-id';
import { failureText } from '../../lib/failure-text';
import { showToast } from '../../lib/toast';
import { useWorkspaceStore } from '../workspace';
import { leftOutPaths } from '../workspace/records';
import { followOriginals } from './album-originals';
import { findLeft } from './left-places';
import type { markActions, MarksThen } from './marks';
import { asFound, asMissing, byPath, followFiles, inListOrder, isInFolder, mergePhotosByPath } from './merge';
import { persistExportedIds, persistMarks, type LibraryState } from './state';
import { tellUnopenable } from './tell-unopenable';

/** Whether the list still belongs to the project that an answer was asked for. */
export type IsCurrent = () => boolean;

export function loadingActions(
  state: LibraryState,
  { marksOfList, partLaterMarks }: ReturnType<typeof markActions>,
) {
  const { folderPath, photos, status, error, isFolderRefreshing } = state;
  let load = 0;

  const followLoad = (): IsCurrent => {
    const mine = load;
    return () => mine === load;
  };
  const beginLoad = (): IsCurrent => {
    load++;
    isFolderRefreshing.value = false;
    return followLoad();
  };

  function show(list: readonly LibraryPhoto[]) {
    photos.value = inListOrder(list, photos.value);
    status.value = 'ready';
    dropLostSelection();
  }

  function dropLostSelection() {
    if (!state.selectedPhoto.value) state.selectedPhotoId.value = null;
  }

  function fail(failure: unknown) {
    status.value = 'error';
    error.value = failureText(failure, '读取照片失败');
  }

  const sync = (marksThen?: MarksThen) => useWorkspaceStore().syncActiveProjectLibrary(marksThen);
  /** What a scan of the folder finds, without what does not belong to the project. */
  const notRemoved = (found: readonly LibraryPhoto[]) => {
    const removed = leftOutPaths(useWorkspaceStore().activeProject);
    return found.filter(({ path }) => !removed.has(path));
  };

  /** Everything kept under a photo's old id moves to its new one. */
  function applyPhotoIdRemapsToLocalState(remaps: readonly PhotoIdRemap[]) {
    if (remaps.length === 0) return;
    state.marks.value = remapIdKeyedRecord(state.marks.value, remaps);
    persistMarks(
      state,
      remaps.flatMap(({ from, to }) => [from, to]),
    );
    const exported = remapIdKeyedSet(state.exportedIds.value, remaps);
    if (exported.join() !== state.exportedIds.value.join()) {
      state.exportedIds.value = exported;
      persistExportedIds(state);
    }
    const backup = state.cullingMarksBackup.value;
    if (backup) state.cullingMarksBackup.value = remapIdKeyedRecord(backup, remaps);
    keepSelected(remaps);
  }

  function keepSelected(remaps: readonly PhotoIdRemap[]) {
    state.batchSelectedIds.value = remapIdKeyedSet(state.batchSelectedIds.value, remaps);
    const selected = remaps.find(({ from }) => from === state.selectedPhotoId.value);
    if (selected) state.selectedPhotoId.value = selected.to;
  }

  const findReplaced = (projectId: string) =>
    api.library.findReplacedPhotos(projectId).catch((failure: unknown) => {
      console.error('[library] findReplacedPhotos failed:', failure);
      return [];
    });

  function underOwnIds(list: readonly LibraryPhoto[], replaced: readonly PhotoIdRemap[]) {
    const newIds = new Map(replaced.map(({ from, to }) => [from, to]));
    return list.map((photo) => {
      const id = newIds.get(photo.id);
      return id ? { ...photo, id } : photo;
    });
  }

  /** Where another photo has taken a known one's place, it must not get that one's marks and edit. */
  async function partReplacedPhotos(projectId: string, marksThen: MarksThen) {
    const isCurrent = followLoad();
    const replaced = await findReplaced(projectId);
    if (replaced.length === 0) return;
    partLaterMarks(replaced, marksThen);
    if (!isCurrent()) return;
    photos.value = underOwnIds(photos.value, replaced);
    keepSelected(replaced);
    console.info(`[library] ${replaced.length} photo(s) have taken the place of others`);
    await sync();
  }

  function migrate(saved: readonly unknown[]) {
    const migration = migrateLibraryPhotosToOpaqueIds(saved, () => crypto.randomUUID());
    applyPhotoIdRemapsToLocalState(migration.remapped);
    return migration;
  }

  /** Shows a stored list at once, without a word to the main process. */
  function hydrateFromCache(folder: string, cached: readonly LibraryPhoto[]) {
    beginLoad();
    folderPath.value = folder;
    error.value = null;
    state.batchSelectedIds.value = [];
    const migration = migrate(cached);
    // Files that are really gone are found out when they are shown.
    photos.value = migration.photos.map((photo) => (photo.missing ? asFound(photo) : photo));
    status.value = photos.value.length > 0 ? 'ready' : 'scanning';
    dropLostSelection();
    if (migration.changed) void sync();
    console.info(`[library] hydrateFromCache: ${photos.value.length} photo(s) in ${folder}`);
  }

  /** Runs a refresh of the open project; its answer counts only while that project is still shown. */
  async function refresh(name: string, subject: string, run: (isCurrent: IsCurrent) => Promise<void>) {
    const isCurrent = followLoad();
    isFolderRefreshing.value = true;
    try {
      await run(isCurrent);
    } catch (failure) {
      if (!isCurrent()) return;
      console.error(`[library] ${name} failed:`, subject, failure);
      if (photos.value.length === 0) fail(failure);
    } finally {
      if (isCurrent()) isFolderRefreshing.value = false;
    }
  }

  async function refreshFolderInBackground(folder: string) {
    if (folderPath.value !== folder) return;
    await refresh('refreshFolderInBackground', folder, async (isCurrent) => {
      const marksThen = marksOfList();
      const scan = await api.library.scanFolder(folder);
      if (!isCurrent()) return;
      state.scanElapsedMs.value = scan.elapsedMs;
      const hasLeft = await findLeft(photos.value, scan.photos, folder);
      // An album may have got another folder meanwhile, which is scanned next.
      if (!isCurrent() || folderPath.value !== folder) return;
      const { activeProject } = useWorkspaceStore();
      const followed = followFiles(photos.value, scan.photos, hasLeft);
      const known = followOriginals(activeProject, followed, scan.photos);
      const outside = known.filter(({ path }) => !isInFolder(path, folder));
      show(mergePhotosByPath(mergePhotosByPath(known, notRemoved(scan.photos)), outside));
      void sync(new Map([...marksOfList(), ...marksThen]));
      console.info(
        `[library] refreshFolderInBackground: ${photos.value.length} photo(s) in ${folder} (${scan.elapsedMs}ms)`,
      );
    });
  }

  /** Looks again at exactly these paths: the folder around them holds photos that nobody chose. */
  async function refreshSelectionInBackground(paths: readonly string[]) {
    if (paths.length === 0) {
      status.value = 'ready';
      return;
    }
    await refresh('refreshSelectionInBackground', `${paths.length} path(s)`, async (isCurrent) => {
      const marksThen = marksOfList();
      const before = byPath(photos.value);
      const found = byPath(await api.library.resolvePaths([...paths]));
      if (!isCurrent()) return;
      const known = byPath(photos.value);
      // What the user has added or taken out while the disk was asked stays so.
      const added = photos.value.filter(({ path }) => !before.has(path));
      const wanted = paths.filter((path) => known.has(path) || !before.has(path));
      const checked = wanted.flatMap((path) => {
        const [now, old] = [found.get(path), known.get(path)];
        if (now) return asFound(now, old?.id);
        return old ? asMissing(old) : [];
      });
      show(mergePhotosByPath(checked, added));
      void sync(new Map([...marksOfList(), ...marksThen]));
      console.info(
        `[library] refreshSelectionInBackground: ${photos.value.length} photo(s) (${countMissing()} missing)`,
      );
    });
  }

  const countMissing = () => photos.value.filter(({ missing }) => missing).length;

  /** Puts a whole list in the place of the one on show, unless another project has been opened meanwhile. */
  async function loadAnew(name: string, folder: string, find: () => Promise<readonly LibraryPhoto[]>) {
    const isCurrent = beginLoad();
    status.value = 'scanning';
    error.value = null;
    try {
      const found = await find();
      if (!isCurrent()) return false;
      folderPath.value = folder;
      photos.value = [];
      show(found);
      state.batchSelectedIds.value = [];
      return true;
    } catch (failure) {
      console.error(`[library] ${name} failed for ${folder}:`, failure);
      if (isCurrent()) fail(failure);
      return false;
    }
  }

  async function scanFolder(folder: string) {
    const scan = async () => {
      const { photos: found, elapsedMs } = await api.library.scanFolder(folder);
      state.scanElapsedMs.value = elapsedMs;
      return found;
    };
    if (!(await loadAnew('scanFolder', folder, scan))) return;
    console.info(
      `[library] scanFolder: ${photos.value.length} photo(s) in ${folder} (${state.scanElapsedMs.value}ms)`,
    );
  }

  /** Walks through the folder and looks at each saved photo, wherever it lies. */
  async function loadProjectPhotos(folder: string, saved: readonly LibraryPhoto[] | null) {
    const find = async () => {
      const scan = await api.library.scanFolder(folder).catch((failure: unknown) => {
        console.error(`[library] loadProjectPhotos: folder scan failed for ${folder}:`, failure);
      });
      if (scan) state.scanElapsedMs.value = scan.elapsedMs;
      const inFolder = notRemoved(scan?.photos ?? []);
      if (!saved?.length) return inFolder;
      const listed = migrate(saved).photos;
      const scanned = scan?.photos ?? [];
      const known = followFiles(listed, scanned, await findLeft(listed, scanned, folder));
      const found = byPath(await api.library.resolvePaths(known.map(({ path }) => path)));
      const checked = known.map((photo) => {
        const now = found.get(photo.path);
        return now ? asFound(now, photo.id) : asMissing(photo);
      });
      return mergePhotosByPath(checked, inFolder);
    };
    if (!(await loadAnew('loadProjectPhotos', folder, find))) return;
    void sync();
    console.info(
      `[library] loadProjectPhotos: ${photos.value.length} photo(s) (${countMissing()} missing) in ${folder}`,
    );
  }

  /** Neither the photo on show nor the batch selection is touched. */
  function addPhotos(added: readonly LibraryPhoto[]) {
    if (added.length === 0) return;
    useWorkspaceStore().rememberAddedPaths(added.map(({ path }) => path));
    takeIn(added);
  }

  function takeIn(added: readonly LibraryPhoto[]) {
    const { unreadProjectId, activeProjectId } = useWorkspaceStore();
    if (unreadProjectId && unreadProjectId === activeProjectId) {
      throw new Error('项目的照片列表还没有读全，请稍后再添加');
    }
    const before = byPath(photos.value);
    const isNews = ({ path }: LibraryPhoto) => before.get(path)?.missing ?? !before.has(path);
    if (!added.some(isNews)) return;
    const known = followOriginals(useWorkspaceStore().activeProject, photos.value, added);
    photos.value = inListOrder(mergePhotosByPath(known, added), photos.value);
    status.value = 'ready';
    void sync();
  }

  /**
   * The photos may arrive when another project is open: they still go where the user put them. Answers whether
   * there were any.
   */
  async function addWhenFound(find: () => Promise<LibraryPhoto[] | null>, name: string): Promise<boolean> {
    const workspace = useWorkspaceStore();
    const projectId = workspace.activeProjectId;
    const isCurrent = followLoad();
    error.value = null;
    try {
      const found = (await find()) ?? [];
      if (isCurrent()) addPhotos(found);
      else if (projectId && found.length > 0) {
        await workspace.addPhotosToProject(
          projectId,
          found.map(({ path }) => path),
        );
      }
      return found.length > 0;
    } catch (failure) {
      console.error(`[library] ${name} failed:`, failure);
      if (isCurrent()) fail(failure);
      return false;
    }
  }

  return {
    followLoad,
    applyPhotoIdRemapsToLocalState,
    partReplacedPhotos,
    /** The same for a list that is not on show yet, once the main process holds it. */
    partReplacedIn: async (projectId: string, list: readonly LibraryPhoto[]) =>
      underOwnIds(list, await findReplaced(projectId)),
    hydrateFromCache,
    refreshFolderInBackground,
    refreshSelectionInBackground,
    scanFolder,
    loadProjectPhotos,
    async openFolder() {
      const folder = await api.library.openFolder().catch(fail);
      if (folder) await scanFolder(folder);
    },
    addPhotos,
    async openPhotos() {
      const choose = async () => {
        const chosen = await api.library.openPhotos();
        if (chosen?.length) console.info(`[library] openPhotos: imported ${chosen.length} file(s)`);
        return chosen;
      };
      // Without its dialog, the click would seem to do nothing.
      if (!(await addWhenFound(choose, 'openPhotos')) && error.value) {
        showToast(error.value, { tone: 'error', duration: 3500 });
      }
    },
    /** Originals of the open album. Unlike what the user adds, they bring back nothing that was taken out. */
    async addDownloaded(paths: readonly string[]) {
      const isCurrent = followLoad();
      const found = await api.library.resolvePaths([...paths]);
      // Otherwise the album finds them when it is opened again.
      if (!isCurrent()) return;
      // It may have got another folder meanwhile, into which they come anew.
      takeIn(notRemoved(found).filter(({ path }) => isInFolder(path, folderPath.value!)));
    },
    /** The whole list takes the place of its beginning, but for what the user has taken out meanwhile. */
    completeList(whole: readonly LibraryPhoto[]) {
      const shown = byPath(photos.value);
      photos.value = migrate(notRemoved(whole)).photos.map((photo) => shown.get(photo.path) ?? photo);
      void sync();
    },
    /** The album's originals come into another folder from now on. */
    followFolder(folder: string) {
      folderPath.value = folder;
    },
    async addPathsFromDrop(paths: readonly string[]): Promise<boolean> {
      if (paths.length === 0) return false;
      console.info(`[library] addPathsFromDrop: ${paths.length} path(s) dropped`);
      return addWhenFound(async () => {
        const found = await api.library.resolvePaths([...paths]);
        console.info(`[library] addPathsFromDrop: resolved to ${found.length} photo(s)`);
        void tellUnopenable(paths);
        return found;
      }, 'addPathsFromDrop');
    },
  };
}
