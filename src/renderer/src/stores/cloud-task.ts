import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import type { LibraryPhoto } from '#shared/library-types';
import { failureText } from '../lib/failure-text';
import { loadStoredFlag, storeFlag } from '../lib/stored-value';
import { showToast } from '../lib/toast';
import { cloudFileName, isCopyInAlbum, isInAlbum, keepCloudFileName } from './album-progress';
import { useCloudLinkStore } from './cloud-link';
import { useEditorStore } from './editor';
import { useLibraryStore } from './library';
import { usePhotoClaims, type AlbumPhoto } from './photo-claims';
import { useWorkspaceStore } from './workspace';

const FOCUS_PREF_KEY = 'pellux.workbench.focusMode';

export type CloudTaskPhase = 'idle' | 'ready' | 'editing' | 'uploading' | 'exhausted';

/** The queue of photos that are retouched for the album to which this machine is bound. */
export const useCloudTaskStore = defineStore('cloud-task', () => {
  const workspace = useWorkspaceStore();
  const cloudLink = useCloudLinkStore();
  const library = useLibraryStore();
  const editor = useEditorStore();
  const claims = usePhotoClaims();

  const focusMode = ref(loadStoredFlag(FOCUS_PREF_KEY));
  const queueIds = shallowRef<readonly string[]>([]);
  const currentIndex = ref(0);
  const completedInBatch = ref(0);
  const lastError = ref<string | null>(null);
  /** Where the queue stands, whether or not a photo is being sent back meanwhile. */
  const stage = ref<Exclude<CloudTaskPhase, 'uploading'>>('idle');
  /** Stands for the photo that is being sent back. */
  const step = ref<symbol | null>(null);
  const phase = computed<CloudTaskPhase>(() => (step.value ? 'uploading' : stage.value));
  /** The user has put the queue together. */
  let isChosen = false;
  /** Whether the photo that was sent back last is still on the screen, as it was sent. */
  let showsFinished = () => false;

  const isCloudTaskContext = computed(() => {
    const project = workspace.activeProject;
    return project?.kind === 'cloud' && cloudLink.isBoundTo(project.cloudAlbumId);
  });
  const isCloudTaskMode = computed(() => isCloudTaskContext.value && !focusMode.value);
  const currentPhotoId = computed(() => queueIds.value[currentIndex.value] ?? null);
  const queueLength = computed(() => queueIds.value.length);
  const positionLabel = computed(
    () => `${Math.min(currentIndex.value + 1, queueLength.value)} / ${queueLength.value}`,
  );

  const isRetouching = () => workspace.projectSubPage === 'retouch';
  const inAlbum = (photo: LibraryPhoto | null): AlbumPhoto | null =>
    photo && !photo.missing && isCloudTaskMode.value
      ? { albumId: workspace.activeProject!.cloudAlbumId!, fileName: cloudFileName(photo) }
      : null;

  // However a photo was chosen. The editor keeps the one that it shows while the user looks at other pages.
  watch([isCloudTaskMode, () => workspace.projectSubPage, () => library.selectedPhotoId], ([isOn, page]) => {
    if (!isOn || page === 'retouch') claims.follow(inAlbum(library.selectedPhoto));
  });
  watch(
    () => library.selectedPhotoId,
    (id) => {
      lastError.value = null;
      takeAsCurrent(id);
    },
    { flush: 'sync' },
  );
  watch(
    () => workspace.activeProjectId,
    () => {
      setQueue([]);
      stage.value = 'idle';
      completedInBatch.value = 0;
      step.value = null;
    },
    { flush: 'sync' },
  );
  watch(
    () => library.photos,
    (_, before) => {
      if (!isCloudTaskMode.value || stage.value === 'idle') return;
      const wasEmpty = queueLength.value === 0;
      const known = new Set([...before.map(({ id }) => id), ...queueIds.value]);
      // A queue that the user has put together stays as it is.
      const arrived = isChosen && !wasEmpty ? [] : waitingIds().filter((id) => !known.has(id));
      const left = queueIds.value.filter((id) => library.photosById.has(id));
      changeQueue(withArrived(left, arrived));
      if (!wasEmpty || arrived.length === 0) return;
      stage.value = 'ready';
      if (isRetouching()) void goOn();
    },
  );
  // By whichever machine. Photos that were in the album before are in the queue because the user wants them there.
  watch(
    () => cloudLink.uploadedNameSet,
    (names, before) => {
      const isNew = (id: string) => {
        const photo = library.photosById.get(id);
        const name = photo && cloudFileName(photo);
        return name !== undefined && names.has(name) && !before.has(name) && !library.isEditedSinceSent(id);
      };
      changeQueue(queueIds.value.filter((id) => id === currentPhotoId.value || !isNew(id)));
      // The link sends what has failed by itself, as soon as it can.
      if (isNew(library.selectedPhotoId ?? '')) lastError.value = null;
    },
  );

  function setFocusMode(on: boolean) {
    focusMode.value = on;
    storeFlag(FOCUS_PREF_KEY, on);
  }

  /** Each stands before the first that follows it in the film strip. */
  function withArrived(ids: readonly string[], arrived: readonly string[]): readonly string[] {
    if (arrived.length === 0 || ids.length === 0) return [...ids, ...arrived];
    const places = new Map(library.sortedPhotos.map(({ id }, place) => [id, place]));
    const merged = [...ids];
    for (const id of arrived) {
      const next = merged.findIndex((other) => places.get(other)! > places.get(id)!);
      merged.splice(next < 0 ? merged.length : next, 0, id);
    }
    return merged;
  }

  /** The user stays with the photo that is current. */
  function changeQueue(ids: readonly string[]) {
    const current = ids.indexOf(currentPhotoId.value ?? '');
    queueIds.value = ids;
    currentIndex.value = current >= 0 ? current : Math.max(0, Math.min(currentIndex.value, ids.length - 1));
  }

  function setQueue(ids: readonly string[]) {
    queueIds.value = ids;
    currentIndex.value = 0;
    lastError.value = null;
    stage.value = ids.length > 0 ? 'ready' : 'exhausted';
  }

  /** What isn't in the album yet; photos that were never exported come first. */
  function waitingIds(): string[] {
    const exported = new Set(library.exportedIds);
    const ids = library.sortedPhotos
      .filter((photo) => !photo.missing && !isInAlbum(photo) && !isCopyInAlbum(photo))
      .map(({ id }) => id);
    return [...ids.filter((id) => !exported.has(id)), ...ids.filter((id) => exported.has(id))];
  }

  function rebuildQueue({ resetBatch = false } = {}) {
    isChosen = false;
    if (resetBatch) completedInBatch.value = 0;
    setQueue(waitingIds());
  }

  function takeAsCurrent(photoId: string | null): boolean {
    const index = queueIds.value.indexOf(photoId ?? '');
    if (index < 0) return false;
    currentIndex.value = index;
    stage.value = 'editing';
    return true;
  }

  /** The first that no other machine works on, as far as is known. */
  const firstFree = (ids: readonly string[]) =>
    ids.find((id) => {
      const photo = library.photosById.get(id);
      return photo && !cloudLink.foreignClaimOf(cloudFileName(photo));
    });

  async function openPhoto(photoId: string) {
    library.selectPhoto(photoId);
    takeAsCurrent(photoId);
    stage.value = 'editing';
    lastError.value = null;
    claims.follow(inAlbum(library.selectedPhoto));
    await claims.claimOpen();
  }

  /**
   * False when other machines have them all. That one of them has just begun is known only once the service has been
   * asked: then the next photo follows, unless the user has taken this one up meanwhile.
   */
  async function openFree(ids: readonly string[]): Promise<boolean> {
    const id = firstFree(ids);
    if (!id) return false;
    await openPhoto(id);
    const isUntouched = library.selectedPhotoId === id && !editor.canUndo && isRetouching();
    return !claims.claimBlocked.value || !isUntouched || openFree(ids.filter((other) => other !== id));
  }

  /** What follows in the queue, else what was skipped last. */
  async function openCurrent(): Promise<void> {
    const ids = queueIds.value;
    const inOrder = [...ids.slice(currentIndex.value), ...ids.slice(0, currentIndex.value).reverse()];
    if (inOrder.length === 0) stage.value = 'exhausted';
    else if (!(await openFree(inOrder))) await openPhoto(inOrder[0]);
  }

  /** Nothing follows the photo on the screen, with which the user is done. */
  function endBatch() {
    stage.value = 'exhausted';
    claims.follow(null);
  }

  /** The empty queue was filled: who works on another photo meanwhile stays with it. */
  async function goOn() {
    if (takeAsCurrent(library.selectedPhotoId)) await claims.claimOpen();
    else if (!library.selectedPhoto || showsFinished()) await openCurrent();
  }

  /** Starts or goes on with the queue when the retouch page comes into task mode. */
  async function ensureActive(): Promise<void> {
    if (!isCloudTaskMode.value) return;
    void cloudLink.refreshClaims(workspace.activeProject!.cloudAlbumId!);
    if (stage.value === 'idle' || queueLength.value === 0) {
      rebuildQueue({ resetBatch: stage.value === 'idle' });
    }
    // The gallery may have opened a photo that is in the album already.
    const isAtWork = library.selectedPhoto !== null && stage.value === 'editing';
    if (!takeAsCurrent(library.selectedPhotoId) && !isAtWork) return openCurrent();
    claims.follow(inAlbum(library.selectedPhoto));
    await claims.claimOpen();
  }

  /** The photo that the gallery wants retouched now. */
  function focusPhoto(photoId: string) {
    rebuildQueue();
    void openPhoto(photoId);
  }

  /** Also photos that are in the album already: the user has chosen them. */
  function setQueueFromPhotoIds(photoIds: readonly string[]) {
    completedInBatch.value = 0;
    isChosen = true;
    const present = new Set(library.photos.filter(({ missing }) => !missing).map(({ id }) => id));
    setQueue(photoIds.filter((id) => present.has(id)));
    if (queueLength.value > 0) void openCurrent();
  }

  /** One sync with the album, then the queue anew. */
  async function pullMorePending(): Promise<void> {
    if (step.value) return;
    const { activeProjectId } = workspace;
    lastError.value = null;
    let synced;
    try {
      synced = await cloudLink.pollNow();
    } catch (failure) {
      lastError.value = failureText(failure, '同步失败');
      return;
    }
    if (workspace.activeProjectId !== activeProjectId) return;
    rebuildQueue({ resetBatch: true });
    if (queueLength.value > 0) return openCurrent();
    const isMore = cloudLink.snapshot?.oldestPendingCtime != null;
    if (!synced.ok) lastError.value = synced.message;
    else lastError.value = isMore ? '云端仍有原图下载中，请稍后再拉' : '暂无新的待修原图';
  }

  /** The photo stays in the queue. */
  function skipCurrent() {
    if (step.value) return;
    void openFree(queueIds.value.slice(currentIndex.value + 1)).then((isOpen) => isOpen || endBatch());
  }

  /**
   * Exports the open photo, uploads it back and opens the next one. All of it belongs to the photo and the album of now: who
   * goes elsewhere meanwhile stays there.
   */
  async function exportUploadAndNext(): Promise<void> {
    if (!isCloudTaskMode.value || step.value) return;
    if (claims.claimBlocked.value) {
      lastError.value = claims.claimWarning.value ?? '该照片已被其他机器认领，无法回传';
      return;
    }
    const { photo } = editor;
    const target = inAlbum(photo);
    const folder = cloudLink.snapshot?.retouchedDir;
    if (!photo || !target || !folder) {
      lastError.value = photo ? '未绑定相册或修后图目录不可用' : '请先打开一张照片';
      return;
    }
    if (isCopyInAlbum(photo)) {
      lastError.value = '这是项目中相册原图的副本，请修图并回传原图';
      return;
    }
    keepCloudFileName(photo);
    const mine = Symbol();
    step.value = mine;
    lastError.value = null;
    void decodeNext(photo.id);
    const failure = await claims.whileSending(target, async (conflict) => {
      try {
        const changes = editor.editChangesUntilNow();
        const file = await editor.exportFinished(folder);
        const reason =
          (await conflict) ??
          (await sendBack(target, file.path, () => library.markSent([photo.id], changes)));
        if (!reason) showsFinished = file.isCurrent;
        return reason;
      } catch (error) {
        return failureText(error, '导出失败');
      }
    });
    // Otherwise another project has been opened.
    const isHere = step.value === mine;
    if (isHere) step.value = null;
    if (!failure) return isHere ? finish(photo.id) : undefined;
    if (isHere && library.selectedPhotoId === photo.id) lastError.value = failure;
    else showToast(`「${photo.name}」没有回传：${failure}`, { tone: 'error', duration: 8000 });
  }

  /** Answers why the album doesn't have it. */
  async function sendBack(
    { albumId, fileName }: AlbumPhoto,
    localPath: string,
    markSent: () => void,
  ): Promise<string | null> {
    const obstacle = cloudLink.whatKeepsFrom(albumId);
    if (obstacle) return `${obstacle}，照片没有回传`;
    // From here on, it goes up sooner or later.
    markSent();
    const answer = await cloudLink.uploadToAlbum(albumId, [{ localPath, originalFileName: fileName }]);
    if (!answer.ok) return answer.message;
    return answer.result.failed === 0 ? null : '回传失败，请重试';
  }

  async function finish(photoId: string) {
    const selected = library.selectedPhotoId;
    // It has been edited since: the album doesn't have that yet.
    if (selected === photoId ? !showsFinished() : library.isEditedSinceSent(photoId)) return;
    completedInBatch.value++;
    changeQueue(queueIds.value.filter((id) => id !== photoId));
    const waits = selected === photoId && isCloudTaskMode.value && isRetouching();
    if (waits && queueLength.value > 0) return openCurrent();
    if (waits) endBatch();
    else if (!takeAsCurrent(selected)) stage.value = queueLength.value > 0 ? 'ready' : 'exhausted';
  }

  async function decodeNext(photoId: string) {
    const next = firstFree(queueIds.value.slice(queueIds.value.indexOf(photoId) + 1));
    const photo = library.photosById.get(next ?? '');
    if (photo) await editor.decodeAhead(photo);
  }

  return {
    focusMode,
    phase,
    queueIds,
    currentIndex,
    completedInBatch,
    lastError,
    claimWarning: claims.claimWarning,
    claimBlocked: claims.claimBlocked,
    isCloudTaskContext,
    isCloudTaskMode,
    currentPhotoId,
    queueLength,
    positionLabel,
    setFocusMode,
    rebuildQueue,
    openCurrent,
    ensureActive,
    pullMorePending,
    skipCurrent,
    exportUploadAndNext,
    focusPhoto,
    setQueueFromPhotoIds,
  };
});
