import { useThrottleFn } from '@vueuse/core';
import type { LibraryPhoto, ProjectRecord } from '#shared/library-types';
import { isPhotoFile } from '#shared/photo-files';
import { pathBasename } from '../../lib/project-naming';
import { showToast } from '../../lib/toast';
import { useCloudLinkStore } from '../cloud-link';
import { useLibraryStore } from '../library';
import { followOriginals } from '../library/album-originals';
import { findLeft } from '../library/left-places';
import {
  asFound,
  asMissing,
  byPath,
  firstPresent,
  followFiles,
  inListOrder,
  isInFolder,
  mergePhotosByPath,
} from '../library/merge';
import { cloudProjectId } from './cloud-records';
import type { lifecycleActions } from './lifecycle';
import { isIndexed, persistProjectPhotoIndex, storedPhotos } from './photo-index';
import {
  describeList,
  leftOutPaths,
  persistProjects,
  persistProjectsSoon,
  projectSourceMode,
} from './records';
import type { WorkspaceState } from './state';

/** Originals come second by second; each count looks through the album's folder. */
const COUNT_EVERY_MS = 3000;
const READ_AGAIN_MS = 5000;

/** A project opens with what is known of it; the disk is asked afterwards. */
export function openingActions(
  state: WorkspaceState,
  { find, beginEntering, backToHome }: ReturnType<typeof lifecycleActions>,
) {
  const { projects, activeProjectId } = state;
  let readAgain: ReturnType<typeof setTimeout> | undefined;

  /** False when the user has gone elsewhere meanwhile. */
  async function enterProject(
    id: string,
    photos: readonly LibraryPhoto[],
    isWanted: () => boolean,
    isWhole = true,
  ): Promise<boolean> {
    const library = useLibraryStore();
    const project = find(id)!;
    // The bound album is that of the work before: these photos may be another client's, and go there only when asked.
    if (project.kind !== 'cloud') useCloudLinkStore().setExportAndUpload(false);
    // Before the list changes: whatever is synced from now on belongs to this project.
    activeProjectId.value = id;
    state.unreadProjectId.value = isWhole ? null : id;
    library.hydrateFromCache(project.path, photos);
    if (!isWhole) await api.library.registerCovers(library.photos);
    else if (library.photos.length > 0 && !isIndexed(id, library.photos)) {
      await persistProjectPhotoIndex(id, library.photos);
    }
    if (!isWanted()) return false;
    selectSomePhoto();
    state.projectSubPage.value = 'retouch';
    state.view.value = 'project';
    return true;
  }

  function selectSomePhoto() {
    const library = useLibraryStore();
    if (!library.selectedPhoto) library.selectPhoto(firstPresent(library.photos)?.id ?? null);
  }

  async function openProject(id: string): Promise<void> {
    const project = find(id);
    if (!project || project.deletedAt) return;
    if (activeProjectId.value && activeProjectId.value !== id) await backToHome();
    const isWanted = beginEntering();
    const photos = await storedPhotos(project).catch(() => null);
    if (!isWanted()) return;
    const shown = photos ?? project.photos ?? [];
    if (!(await enterProject(id, shown, isWanted, photos !== null))) return;
    if (!photos) {
      const text = `项目的照片列表暂时无法读取，先显示前 ${useLibraryStore().photos.length} 张，稍后自动重试`;
      showToast(text, { tone: 'error', duration: 8000 });
    }
    project.updatedAt = Date.now();
    persistProjectsSoon(() => projects.value);
    void syncOpenProjectLibrary(id);
  }

  /** Brings the open project's list in step with the disk. */
  async function syncOpenProjectLibrary(id: string): Promise<void> {
    const project = find(id);
    const isOpen = () => activeProjectId.value === id;
    if (!project || !isOpen()) return;
    const library = useLibraryStore();
    const mode = projectSourceMode(project);
    if (state.unreadProjectId.value === id && !(await readRest(project))) return;
    try {
      if (mode === 'folder') await library.refreshFolderInBackground(project.path);
      else await library.refreshSelectionInBackground(await sourcesOf(project));
      if (!isOpen()) return;
      selectSomePhoto();
      const missing = library.photos.filter((photo) => photo.missing).length;
      console.info(
        `[workspace][refresh] mode=${mode} project=${id} kept=${library.photos.length} missing=${missing}`,
      );
    } catch (error) {
      console.error('[workspace] syncOpenProjectLibrary failed:', project.path, error);
    }
  }

  /** False when the project was left, or its index still can't be read: then it is tried again. */
  async function readRest(project: ProjectRecord): Promise<boolean> {
    const isWaiting = () =>
      state.unreadProjectId.value === project.id && activeProjectId.value === project.id;
    try {
      const whole = await storedPhotos(project);
      if (!isWaiting()) return false;
      state.unreadProjectId.value = null;
      useLibraryStore().completeList(whole);
      return true;
    } catch {
      clearTimeout(readAgain);
      readAgain = setTimeout(() => isWaiting() && void syncOpenProjectLibrary(project.id), READ_AGAIN_MS);
      return false;
    }
  }

  async function sourcesOf(project: ProjectRecord): Promise<string[]> {
    if (project.sources?.length) return [...project.sources];
    return (await storedPhotos(project)).map(({ path }) => path);
  }

  /** Never touches the library's list: the editor is bound to it. The caller writes the projects. */
  async function refreshProjectIndex(project: ProjectRecord): Promise<void> {
    const { photos: seed } = project;
    const mode = projectSourceMode(project);
    const known = await storedPhotos(project);
    const found =
      mode === 'selection' ? await checkSelection(project, known) : await rescanFolder(project, known);
    // Opened or added to meanwhile: its list is newer than this one.
    if (activeProjectId.value === project.id || project.photos !== seed) return;
    const photos = inListOrder(found, known);
    describeList(project, photos, useLibraryStore().exportedIds);
    project.sourceMode = mode;
    if (mode === 'folder' && !project.sources?.length) project.sources = [project.path];
    await persistProjectPhotoIndex(project.id, photos);
  }

  async function checkSelection(project: ProjectRecord, known: readonly LibraryPhoto[]) {
    const sources = await sourcesOf(project);
    const found = byPath(await api.library.resolvePaths(sources));
    const before = byPath(known);
    const photos = sources.flatMap((path) => {
      const [now, old] = [found.get(path), before.get(path)];
      if (now) return asFound(now, old?.id);
      if (old) return asMissing(old);
      return isPhotoFile(path) ? missingSource(path) : [];
    });
    const missing = photos.filter((photo) => photo.missing).length;
    console.info(
      `[workspace][refresh] mode=selection project=${project.id} kept=${photos.length} missing=${missing}`,
    );
    return photos;
  }

  async function rescanFolder(project: ProjectRecord, listed: readonly LibraryPhoto[]) {
    const isOutside = (path: string) => !isInFolder(path, project.path);
    const scan = await api.library.scanFolder(project.path);
    const outsideSources = (project.sources ?? []).filter(isOutside);
    const outside = outsideSources.length > 0 ? await api.library.resolvePaths(outsideSources) : [];
    const hasLeft = await findLeft(listed, scan.photos, project.path);
    const known = followOriginals(project, followFiles(listed, scan.photos, hasLeft), scan.photos);
    const removed = leftOutPaths(project);
    const found = [...scan.photos, ...known.filter(({ path }) => isOutside(path)), ...outside];
    const photos = mergePhotosByPath(
      known,
      found.filter(({ path }) => !removed.has(path)),
    );
    const external = photos.filter(({ path }) => isOutside(path)).length;
    console.info(
      `[workspace][refresh] mode=folder project=${project.id} scanned=${scan.photos.length} merged=${photos.length} external=${external}`,
    );
    return photos;
  }

  async function refreshAll(chosen: readonly ProjectRecord[], name: string) {
    for (const project of chosen) {
      try {
        await refreshProjectIndex(project);
      } catch (error) {
        console.error(`[workspace] ${name} failed:`, project.path, error);
      }
    }
    persistProjects(projects.value);
  }

  /** Albums that have taken in originals since their photos were counted. */
  const grown = new Set<string>();
  const countOriginals = useThrottleFn(
    () =>
      refreshAll(
        projects.value.filter(({ id }) => grown.delete(id)),
        'countOriginals',
      ),
    COUNT_EVERY_MS,
    true,
  );

  return {
    enterProject,
    openProject,
    syncOpenProjectLibrary,
    refreshProjectIndex,
    refreshProjects: () => refreshAll([...projects.value], 'refreshProjects'),
    /** Records of earlier versions, and albums whose photos have arrived since. */
    async refreshProjectCovers() {
      const outdated = projects.value.filter(
        ({ id, coverPhotoIds }) => grown.delete(id) || !coverPhotoIds?.length,
      );
      if (outdated.length > 0) await refreshAll(outdated, 'refreshProjectCovers');
    },
    /** For an album that isn't open. Its card tells of them; who looks at another project needs no count yet. */
    noteOriginals(albumId: number, arrived: number) {
      const project = find(cloudProjectId(albumId));
      if (!project) return;
      project.pendingCount = Math.max(0, (project.pendingCount ?? 0) - arrived);
      grown.add(project.id);
      if (state.view.value === 'home') void countOriginals();
    },
    /**
     * After a start the main process serves no thumbnails until it has seen the photos. To read the whole index
     * of every project would hold the covers up for seconds.
     */
    async hydrateHomeThumbRegistry() {
      const covers: LibraryPhoto[] = [];
      const elsewhere: ProjectRecord[] = [];
      for (const project of projects.value) {
        const ids = new Set(project.coverPhotoIds);
        const found = (project.photos ?? []).filter(({ id }) => ids.has(id));
        covers.push(...found);
        if (found.length < ids.size) elsewhere.push(project);
      }
      try {
        await api.library.registerCovers(covers);
      } catch (error) {
        console.error('[workspace] hydrateHomeThumbRegistry failed:', error);
      }
      // Where the first hundreds of photos are gone, the covers come after them.
      for (const project of elsewhere) await storedPhotos(project).catch(() => {});
    },
  };
}

/** Stands for a chosen photo that was never seen, so that the user learns of it. */
function missingSource(path: string): LibraryPhoto {
  return {
    id: `missing:${path}`,
    path,
    name: pathBasename(path) || path,
    ext: '',
    size: 0,
    mtimeMs: 0,
    missing: true,
  };
}
