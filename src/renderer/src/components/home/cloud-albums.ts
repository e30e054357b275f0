/*
 * Backs the cloud part of the home page: it syncs albums into projects, opens them, and holds the
 * state of the wizard, join and invite dialogs. Actions that need an album's current data first
 * load its detail, which reports its own failures through `tell`, so callers just stop when
 * nothing comes back. Renaming and configuring also require that the album belongs to the
 * signed-in user. Closing the wizard or finishing a join syncs again, so that the cards follow.
 */
import { ref, shallowRef } from 'vue';
import { ALBUM_FORM, detailsIn } from '#shared/album-details';
import type { ProjectRecord } from '#shared/library-types';
import { useAuthStore } from '../../stores/auth';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useWorkspaceStore } from '../../stores/workspace';
import { albumOfCard } from '../../stores/workspace/cloud-records';

const SIGN_IN_FIRST = '请先登录与 App 相同的账号';

/** What the home page does with cloud albums: syncing, opening, creating, joining, configuring. */
export function useCloudAlbums(tell: (text: string) => void) {
  const auth = useAuthStore();
  const workspace = useWorkspaceStore();
  const cloudLink = useCloudLinkStore();

  const isRefreshing = ref(false);
  const showAlbumWizard = ref(false);
  /** Whose album the wizard changes; without one it creates an album. */
  const wizardAlbum = shallowRef<ProjectRecord>();
  const showJoinAlbumDialog = ref(false);
  const showInviteCodeDialog = ref(false);
  const invite = shallowRef({ inviteCodeAlbumName: '', persistentInviteCode: '' });

  // The flag falls even when the work throws; the error itself still reaches the caller.
  async function whileRefreshing(work: () => Promise<unknown>) {
    isRefreshing.value = true;
    try {
      await work();
    } finally {
      isRefreshing.value = false;
    }
  }

  async function refreshCloudProjects() {
    if (!auth.isLoggedIn) return tell(SIGN_IN_FIRST);
    await whileRefreshing(() => workspace.syncCloudProjectsFromAlbums());
  }

  /** Who has pressed a button for it must hear why nothing comes. */
  async function syncNow() {
    await refreshCloudProjects();
    // The sync's result is read from the store afterwards.
    if (cloudLink.albumsStatus === 'error') tell(cloudLink.message ?? '获取相册失败');
  }

  async function open(project: ProjectRecord) {
    // A function rather than a value, because the list has to be searched again after loading.
    const find = () => cloudLink.albums.find(({ albumId }) => albumId === project.cloudAlbumId);
    // The list is loaded only if it lacks the album and the card has no photos of its own;
    // otherwise the card can be opened without waiting for it.
    if (!find() && !project.photos?.length) await cloudLink.loadAlbums('all');
    const album = find() ?? albumOfCard(project);
    // With neither a listed album nor one derived from the card, the project opens like any other.
    if (!album) await workspace.openProject(project.id);
    else if (!(await workspace.openCloudAlbum(album))) tell(cloudLink.message ?? '绑定失败');
  }

  async function loadCloudAlbumDetail({ cloudAlbumId }: ProjectRecord) {
    const albumId = Number(cloudAlbumId);
    // Written as a negation so that NaN, which a missing id turns into, is refused along with 0
    // and negative numbers.
    if (!(albumId > 0)) {
      tell('相册信息无效');
      return undefined;
    }
    const answer = await cloudLink.findAlbumMedia(albumId);
    if ('detail' in answer) return answer.detail;
    tell(answer.message || '加载相册失败');
    return undefined;
  }

  /** Null when the album has the name; else why not, empty when that was told already. */
  async function renameAlbum(project: ProjectRecord, albumName: string): Promise<string | null> {
    const detail = await loadCloudAlbumDetail(project);
    if (!detail) return '';
    if (!cloudLink.isOwnAlbum(detail)) return '只有相册主人可以重命名相册';
    // The form's existing details are sent along so that they are kept; `albumName` comes after
    // the spread and so replaces the old name. `expectedUpdatedAt` is the time stamp of the detail
    // just read, so the detail must be loaded afresh for each rename.
    const answer = await cloudLink.updateAlbumDetail({
      ...detailsIn(ALBUM_FORM, detail),
      albumId: detail.albumId,
      albumName,
      expectedUpdatedAt: detail.updatedAt,
    });
    return answer.ok ? null : answer.message;
  }

  return {
    isRefreshing,
    showAlbumWizard,
    wizardAlbum,
    showJoinAlbumDialog,
    showInviteCodeDialog,
    invite,
    whileRefreshing,
    refreshCloudProjects,
    syncNow,
    open,

    openAlbumWizard() {
      if (!auth.isLoggedIn) return tell(SIGN_IN_FIRST);
      // Clears the album of an earlier configuration, which would otherwise turn creating into
      // changing.
      wizardAlbum.value = undefined;
      showAlbumWizard.value = true;
    },
    async openAlbumConfiguration(project: ProjectRecord) {
      const detail = await loadCloudAlbumDetail(project);
      if (!detail) return;
      if (!cloudLink.isOwnAlbum(detail)) return tell('只有相册主人可以修改开场配置');
      wizardAlbum.value = project;
      showAlbumWizard.value = true;
    },
    /** The next sync would bring the album's own name back. */
    async rename(project: ProjectRecord, wanted: string) {
      // The old name is taken first, since renaming may change `project` itself and the way back
      // needs it.
      const { id, name: before } = project;
      const name = wanted.trim();
      if (!name || name === before) return;
      // The card shows the new name at once, before the service has answered.
      workspace.renameProject(id, name);
      const refusal = await renameAlbum(project, name);
      if (refusal === null) return;
      workspace.renameProject(id, before);
      // An empty refusal still restores the name but says nothing more, as the reason was told
      // while loading.
      if (refusal) tell(refusal);
    },
    async closeAlbumWizard() {
      showAlbumWizard.value = false;
      if (auth.isLoggedIn) await refreshCloudProjects();
    },

    async finishJoin(message: string) {
      tell(message);
      await refreshCloudProjects();
    },
    async openPersistentInviteCode(project: ProjectRecord) {
      const detail = await loadCloudAlbumDetail(project);
      if (!detail) return;
      if (!detail.invitationCode) return tell('该相册暂无邀请码');
      invite.value = {
        inviteCodeAlbumName: detail.albumName || project.name,
        persistentInviteCode: detail.invitationCode,
      };
      showInviteCodeDialog.value = true;
    },
  };
}
