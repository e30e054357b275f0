import { isOneOf } from '#shared/is-one-of';
import type { ProjectRecord } from '#shared/library-types';
import { useCloudLinkStore } from '../cloud-link';
import { useLibraryStore } from '../library';
import { isInFolder } from '../library/merge';
import { persistProjectPhotoIndex } from './photo-index';
import { describeList, persistProjects, projectSourceMode, uniquePaths } from './records';
import { ALBUM_PAGES, type ProjectSubPage, type WorkspaceState } from './state';

/** Nothing here touches a photo file: records are forgotten, never pictures. */
export function lifecycleActions(state: WorkspaceState) {
  const { projects, activeProjectId, view, activeProject } = state;
  let entrance = 0;
  const beforeLeaving: (() => Promise<void>)[] = [];

  const find = (id: string) => projects.value.find((project) => project.id === id);
  const persist = () => persistProjects(projects.value);
  const prepareLeaveProject = () => Promise.all(beforeLeaving.map((prepare) => prepare()));

  /** The user may have gone elsewhere while a project was being prepared. */
  function beginEntering(): () => boolean {
    const mine = ++entrance;
    return () => mine === entrance;
  }

  function closeProject() {
    beginEntering();
    activeProjectId.value = null;
    view.value = 'home';
    void prepareLeaveProject();
  }

  function change(id: string, apply: (project: ProjectRecord) => void) {
    const project = find(id);
    if (!project) return;
    apply(project);
    persist();
  }

  /**
   * Stores the library's list with the open project, so that nothing added to it is lost. Settles when the
   * main process holds the list. Of marks given after `marksThen`, it is found out on which photos they are.
   */
  async function syncActiveProjectLibrary(marksThen = useLibraryStore().marksOfList()): Promise<void> {
    const project = activeProject.value;
    if (!project) return;
    if (project.id === state.unreadProjectId.value) return persist();
    const { photos, exportedIds } = useLibraryStore();
    describeList(project, photos, exportedIds);
    project.updatedAt = Date.now();
    persist();
    await persistProjectPhotoIndex(project.id, photos);
    void useLibraryStore().partReplacedPhotos(project.id, marksThen);
  }

  return {
    find,
    beginEntering,
    closeProject,
    syncActiveProjectLibrary,

    /** Hands over what ends the work on the open project's photos. */
    beforeLeavingProject(prepare: () => Promise<void>) {
      beforeLeaving.push(prepare);
    },

    renameProject(id: string, name: string) {
      if (name.trim()) change(id, (project) => (project.name = name.trim()));
    },
    moveProjectToTrash(id: string) {
      change(id, (project) => (project.deletedAt = project.updatedAt = Date.now()));
      if (activeProjectId.value === id) closeProject();
    },
    restoreProjectFromTrash(id: string) {
      change(id, (project) => {
        project.deletedAt = null;
        project.updatedAt = Date.now();
      });
    },
    permanentlyDeleteProject(id: string) {
      projects.value = projects.value.filter((project) => project.id !== id);
      if (activeProjectId.value === id) closeProject();
      persist();
    },
    /** Also the albums of other accounts, which the trash does not show. */
    emptyTrash() {
      projects.value = projects.value.filter(({ deletedAt }) => !deletedAt);
      persist();
    },
    clearAllProjectMetadata() {
      projects.value = [];
      state.projectSubPage.value = 'retouch';
      closeProject();
      persist();
    },

    /** "creative" is the retouch page's name in older states. */
    setProjectSubPage(page: ProjectSubPage | 'creative') {
      const isMissing =
        page === 'creative' || (isOneOf(ALBUM_PAGES, page) && activeProject.value?.kind !== 'cloud');
      state.projectSubPage.value = isMissing ? 'retouch' : page;
    },

    requestBatchExportUpload(photoIds: readonly string[]) {
      const ids = uniquePaths(photoIds);
      if (ids.length === 0) return { ok: false, count: 0, message: '没有已修待回传的照片' };
      const cloudLink = useCloudLinkStore();
      // An ordinary export would open, and nothing would go up.
      if (!cloudLink.isBoundTo(activeProject.value?.cloudAlbumId)) {
        return { ok: false, count: 0, message: '未绑定本相册' };
      }
      useLibraryStore().setBatchSelectedIds(ids);
      cloudLink.setExportAndUpload(true);
      state.projectSubPage.value = 'library';
      state.batchExportUploadNonce.value++;
      return { ok: true, count: ids.length, message: `已选中 ${ids.length} 张待回传` };
    },

    async backToHome() {
      await prepareLeaveProject();
      void syncActiveProjectLibrary();
      closeProject();
    },

    /** What the user adds by hand belongs to the project, also if it was taken out before. */
    rememberAddedPaths(paths: readonly string[]) {
      if (activeProject.value) rememberAdded(activeProject.value, paths);
    },
    /** The next scan of the folder must not bring the photo back. */
    rememberRemovedPath(path: string) {
      const project = activeProject.value;
      if (!project) return;
      project.sources = project.sources?.filter((source) => source !== path);
      if (projectSourceMode(project) === 'folder') {
        project.removedPaths = uniquePaths([...(project.removedPaths ?? []), path]);
      }
    },
    /** Whoever exports into the folder of the shoot would find each photo there twice. */
    leaveOutExported(files: readonly { from: string; to: string }[]) {
      let isChanged = false;
      for (const project of projects.value) {
        if (project.kind === 'cloud' || projectSourceMode(project) !== 'folder') continue;
        const made = files.filter(({ from, to }) =>
          [from, to].every((path) => isInFolder(path, project.path)),
        );
        if (made.length === 0) continue;
        project.exportedPaths = uniquePaths([...(project.exportedPaths ?? []), ...made.map(({ to }) => to)]);
        isChanged = true;
      }
      if (isChanged) persist();
    },
  };
}

export function rememberAdded(project: ProjectRecord, paths: readonly string[]) {
  const added = new Set(paths);
  for (const list of ['removedPaths', 'exportedPaths'] as const) {
    if (project[list]?.length) project[list] = project[list].filter((path) => !added.has(path));
  }
  // A selection without sources is followed by its list.
  if (projectSourceMode(project) === 'selection' && project.sources?.length) {
    project.sources = uniquePaths([...project.sources, ...paths]);
  }
}
