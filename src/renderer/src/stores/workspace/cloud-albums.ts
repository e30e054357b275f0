import { watch } from 'vue';
import type { CloudAlbumSummary } from '#shared/cloud-link-types';
import type { ProjectRecord } from '#shared/library-types';
import { showToast } from '../../lib/toast';
import { useAuthStore } from '../auth';
import { useCloudLinkStore } from '../cloud-link';
import { useLibraryStore } from '../library';
import {
  cloudFields,
  cloudProjectId,
  isProjectVisibleForCloudUser,
  reconcileCloudProjectsForUser,
} from './cloud-records';
import type { lifecycleActions } from './lifecycle';
import type { openingActions } from './opening';
import { moveProject, persistProjects } from './records';
import type { WorkspaceState } from './state';

export function cloudAlbumActions(
  state: WorkspaceState,
  { find, beginEntering, closeProject, setProjectSubPage }: ReturnType<typeof lifecycleActions>,
  { openProject, syncOpenProjectLibrary }: ReturnType<typeof openingActions>,
) {
  const { projects, activeProject } = state;

  const signedInUser = (): number | null => {
    const id = useAuthStore().user?.id;
    return typeof id === 'number' ? id : null;
  };
  /** Two albums of one name have folders of their own. */
  const downloadFolder = ({ albumName, albumId }: CloudAlbumSummary) =>
    api.cloudLink.defaultDownloadDir(albumName, albumId);

  function ensureCloudProject(album: CloudAlbumSummary, folder: string, userId: number): ProjectRecord {
    const id = cloudProjectId(album.albumId);
    const fields = cloudFields(album, folder, userId);
    const known = find(id);
    if (known) {
      moveProject(known, folder);
      Object.assign(known, fields);
      // What lies on this machine counts more than what the service reports.
      if (!known.photos?.length) known.photoCount = album.photoCount ?? known.photoCount;
    } else {
      const lists = { photoCount: album.photoCount ?? 0, photos: [], coverPhotoIds: [], editedCount: 0 };
      projects.value.push({ id, ...lists, createdAt: Date.now(), ...fields });
    }
    persistProjects(projects.value);
    return find(id)!;
  }

  let linkedLast: number | undefined;

  async function linkTo(
    album: Pick<CloudAlbumSummary, 'albumId' | 'albumName'>,
    folder: string,
  ): Promise<boolean> {
    const cloudLink = useCloudLinkStore();
    linkedLast = album.albumId;
    if (!(await cloudLink.bindAlbum(album, folder))) return false;
    await cloudLink.setEnabled(true);
    void cloudLink.pollNow();
    return true;
  }

  /** Who has opened another album meanwhile needs no link to this one. */
  function tellUnlessLinked(isLinked: boolean, albumId: number) {
    if (isLinked || albumId !== linkedLast) return;
    showToast(useCloudLinkStore().message ?? '绑定失败', { tone: 'error' });
  }

  // The open album is retouched by hand from now on: its originals come as if it was opened now.
  watch(
    () => ({ id: activeProject.value?.id, isManual: activeProject.value?.enableManualRetouch }),
    async (now, before) => {
      const { cloudAlbumId: albumId, name: albumName, path } = activeProject.value ?? {};
      if (!albumId || now.id !== before.id || !now.isManual || before.isManual !== false) return;
      tellUnlessLinked(await linkTo({ albumId, albumName: albumName! }, path!), albumId);
    },
  );

  return {
    ensureCloudProject,

    setActiveCloudUser(userId: number | null) {
      state.activeCloudUserId.value = userId;
      const project = activeProject.value;
      if (project && !isProjectVisibleForCloudUser(project, userId)) closeProject();
    },

    /** Another folder was chosen for the album's originals, or the one to which the user has moved them. */
    followAlbumFolder(albumId: number, folder: string) {
      const project = find(cloudProjectId(albumId));
      if (!project || project.path === folder) return;
      moveProject(project, folder);
      persistProjects(projects.value);
      if (project !== activeProject.value) return;
      useLibraryStore().followFolder(folder);
      void syncOpenProjectLibrary(project.id);
    },

    async syncCloudProjectsFromAlbums(): Promise<ProjectRecord[]> {
      const userId = signedInUser();
      if (userId === null) return [];
      const albums = await useCloudLinkStore().loadAlbums('all');
      if (!albums || signedInUser() !== userId) return [];
      reconcileCloudProjectsForUser(projects.value, userId, new Set(albums.map(({ albumId }) => albumId)));
      const folders = await Promise.all(albums.map(downloadFolder));
      // The next account must not find its predecessor's albums among its own.
      if (signedInUser() !== userId) return [];
      const synced = albums.map((album, index) => ensureCloudProject(album, folders[index], userId));
      // All at once and always in the same order: no card may slip away from under the pointer.
      const now = Date.now();
      synced.forEach((project, index) => (project.updatedAt = now + index + 1 - synced.length));
      persistProjects(projects.value);
      return synced;
    },

    /** False when the user waits for the album in vain: this machine could not be linked to it. */
    async openCloudAlbum(album: CloudAlbumSummary): Promise<boolean> {
      const userId = signedInUser();
      if (userId === null) return false;
      // On a slow line, the user may have opened something else before the link stands.
      const isWanted = beginEntering();
      const folder = await downloadFolder(album);
      const { id, photos } = ensureCloudProject(album, folder, userId);
      if (album.enableManualRetouch !== false) {
        const linked = linkTo(album, folder);
        // What is on this machine can be retouched meanwhile: the service may not answer for long.
        if (photos?.length) void linked.then((isLinked) => tellUnlessLinked(isLinked, album.albumId));
        else if (!(await linked)) return !isWanted();
      }
      if (!isWanted()) return true;
      await openProject(id);
      if (state.activeProjectId.value === id) setProjectSubPage('collab');
      return true;
    },
  };
}
