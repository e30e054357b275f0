/*
 * Holds the state of a six-step wizard that creates a cloud album or changes an existing one. An
 * edited album is read on opening, while a new one is created on leaving step 1; either way the
 * result lands in one shared album ref, which the later steps work on. Next is the single way
 * forward: it does the work of the current step and moves on only if that succeeded. A busy flag
 * and the panels' own flags lock the navigation meanwhile, and failures end up in one shared error
 * text.
 */
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue';
import type { AlbumRetouchMode, AlbumWatermarkImage, BeautifyPreset } from '#shared/cloud-album-types';
import type { CloudAlbumSummary } from '#shared/cloud-link-types';
import { failureText } from '../../lib/failure-text';
import { useAuthStore, type LoadStatus } from '../../stores/auth';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useWorkspaceStore } from '../../stores/workspace';
import { albumMediaDetailToSlots, albumMediaHasFace, emptyAlbumMediaSlots } from '../../utils/album-media';
import { dateInputFromApi, dateToIso, defaultActivityRange } from './album-days';

export const LAST_STEP = 6;
const DRIVE_UNBOUND = '请先在用户中心绑定百度网盘，再建相册';

type Album = Pick<
  CloudAlbumSummary,
  'albumId' | 'albumName' | 'invitationCode' | 'enableManualRetouch' | 'enableAiRetouch'
>;

export interface WizardHost {
  /** Above 0: the album to be changed. Otherwise the wizard creates one. */
  albumId?: number;
  /** For an album that has no name. */
  albumName?: string;
  close(): void;
  toast(text: string): void;
}

/** One run of the wizard, from its opening on; nothing of an earlier one is left. */
export function useAlbumWizard({ albumId: givenId, albumName: givenName, close, toast }: WizardHost) {
  const cloudLink = useCloudLinkStore();
  const auth = useAuthStore();
  const workspace = useWorkspaceStore();

  // A missing, zero or negative id means that an album is to be created.
  const editedId = givenId && givenId > 0 ? givenId : null;
  const isEditMode = editedId !== null;

  const step = ref(1);
  const busy = ref(false);
  const error = ref('');
  const range = defaultActivityRange();
  const basics = reactive({
    albumName: '',
    startDate: range.start,
    endDate: range.end,
    albumAddress: '',
    albumDescription: '',
  });
  /** The one being configured. */
  const album = shallowRef<Album | null>(null);
  // Shallow refs are replaced as a whole here; a change inside the value would not be noticed.
  const mediaSlots = shallowRef(emptyAlbumMediaSlots());
  const isMediaLoading = ref(false);
  const mediaPanelBusy = ref(false);
  const watermarks = shallowRef<AlbumWatermarkImage[]>([]);
  const watermarkPanelBusy = ref(false);
  const retouchMode = ref<AlbumRetouchMode>('manual');
  const presets = shallowRef<BeautifyPreset[]>([]);
  const presetsStatus = ref<LoadStatus>('idle');
  const selectedPresetId = ref<number | null>(null);

  // Two of these flags are not set in this function. They are returned so that the panels can lock
  // Next and Back while they work.
  const panelBusy = computed(() => isMediaLoading.value || mediaPanelBusy.value || watermarkPanelBusy.value);
  const selectedPresetName = computed(
    () => presets.value.find(({ id }) => id === selectedPresetId.value)?.styleName ?? '',
  );
  const canNext = computed(() => {
    if (busy.value || panelBusy.value) return false;
    if (step.value === 1) {
      // Without its album, the wizard reads it again.
      if (isEditMode) return true;
      return basics.albumName.trim() !== '' && basics.startDate !== '' && basics.endDate !== '';
    }
    // The media must include a face picture before the step can be left.
    if (step.value === 2) return albumMediaHasFace(mediaSlots.value);
    if (step.value !== 4 || retouchMode.value !== 'ai') return true;
    // An empty list does not block, so the mode can be set even if no presets exist or loading
    // them failed. Once there are some, one has to be selected.
    return (
      presetsStatus.value !== 'loading' && (presets.value.length === 0 || selectedPresetId.value !== null)
    );
  });

  // --- What the user did, for the console

  let reachedStep = 1;
  // Set on the last press, so that the disposal which follows is not logged as an abandonment.
  let finishedOk = false;
  const mode = isEditMode ? 'edit' : 'create';
  const track = (event: string, fields: object) =>
    console.info('[wizard-analytics]', { event, ts: Date.now(), mode, ...fields });
  // While an edited album is still unread, its given id stands in.
  const trackedId = () => album.value?.albumId ?? editedId;

  track('wizard_start', { albumId: editedId });
  watch(step, (toStep, fromStep) => {
    // Keeps the furthest step: who went to 4 and back to 2 is logged as leaving at 4.
    reachedStep = Math.max(reachedStep, toStep);
    if (toStep > fromStep) track('step_complete', { fromStep, toStep, albumId: trackedId() });
  });
  onScopeDispose(() => {
    if (!finishedOk) track('wizard_abandon', { step: reachedStep, albumId: trackedId() });
  });

  // --- The steps' work

  /** From the press on: a second one must not do the same again. */
  async function whileBusy(work: () => Promise<void>) {
    if (busy.value) return;
    busy.value = true;
    error.value = '';
    try {
      await work();
    } catch (failure) {
      // Catches what was thrown. Work that gets a refusal as an answer sets the error itself and
      // returns normally, so callers must look at the state, not at this promise.
      console.error('[album-wizard]', failure);
      error.value = failureText(failure, '操作未完成，请稍后重试');
    } finally {
      busy.value = false;
    }
  }

  async function loadEditingAlbum(albumId: number) {
    const answer = await cloudLink.findAlbumMedia(albumId);
    if (!answer.ok) {
      // The album stays null, which makes the next press on step 1 read it again.
      error.value = answer.message || '加载相册配置失败';
      return;
    }
    const { detail } = answer;
    const { invitationCode, enableManualRetouch, enableAiRetouch } = detail;
    // A nameless album 12, opened without a given name, is called "相册 12".
    const albumName = detail.albumName || givenName?.trim() || `相册 ${albumId}`;
    // Also serves as the end where none is written: a start of 2026-07-20 with an empty end gives
    // that day twice. Without either, the default range stays.
    const start = dateInputFromApi(detail.activityStartTime);
    Object.assign(basics, {
      albumName,
      startDate: start || basics.startDate,
      endDate: dateInputFromApi(detail.activityEndTime) || start || basics.endDate,
      albumAddress: detail.albumAddress,
      albumDescription: detail.description,
    });
    mediaSlots.value = albumMediaDetailToSlots(detail);
    // AI wins where both flags are set.
    retouchMode.value = enableAiRetouch ? 'ai' : enableManualRetouch ? 'manual' : 'none';
    album.value = {
      albumId: detail.albumId,
      albumName,
      invitationCode,
      enableManualRetouch,
      enableAiRetouch,
    };
    // Their own steps show them, and what went wrong with them.
    const [logos, bound] = await Promise.all([
      cloudLink.listWatermarkImages(albumId).catch(() => null),
      enableAiRetouch ? cloudLink.getAlbumBeautifyRecord(albumId).catch(() => null) : null,
    ]);
    // A failed reading leaves the list empty and does not stop the rest.
    if (logos?.ok) watermarks.value = logos.list;
    // Has to come before the presets are loaded, as that picks one by itself when none is
    // selected.
    if (bound?.ok && bound.presetId > 0) selectedPresetId.value = bound.presetId;
    // Needs the album set above; without it the function returns at once.
    if (enableAiRetouch) await loadBeautifyPresets();
  }

  // Recognised by its text, so that message must reach the error unchanged.
  const isDriveMissing = computed(() => error.value === DRIVE_UNBOUND);
  const isAuthorizing = ref(false);

  /** Right here: on the way to the user centre, what was typed would be lost. */
  async function authorizeDrive() {
    isAuthorizing.value = true;
    const isBound = await auth.authorizePan();
    isAuthorizing.value = false;
    // Success clears just the message about the missing drive; another error stays.
    if (!isBound) toast(auth.error || '授权未完成，请重试');
    else if (isDriveMissing.value) error.value = '';
  }

  async function createAlbum() {
    await auth.refreshPanStatus();
    // Only a definite false stops the creation.
    if (auth.panBound === false) {
      error.value = DRIVE_UNBOUND;
      return;
    }
    const activityStartTime = dateToIso(basics.startDate, 'start');
    const activityEndTime = dateToIso(basics.endDate, 'end');
    // A day that cannot be read has become null.
    if (!activityStartTime || !activityEndTime) {
      error.value = '请选择活动开始与结束日期';
      return;
    }
    // Both days have passed the conversion, so their text sorts like dates. The same day twice is
    // allowed.
    if (basics.startDate > basics.endDate) {
      error.value = '结束日期不能早于开始日期';
      return;
    }
    // Starts with manual retouching, as the wizard's own mode does; step 4 sends the final choice.
    const answer = await cloudLink.createAlbum({
      albumName: basics.albumName.trim(),
      activityStartTime,
      activityEndTime,
      albumAddress: basics.albumAddress.trim() || undefined,
      description: basics.albumDescription.trim() || undefined,
      enableManualRetouch: true,
      enableAiRetouch: false,
    });
    if (!answer.ok) {
      error.value = answer.message || '创建失败';
      return;
    }
    // Set before the sync, so that from here on another press cannot create a second album.
    album.value = answer.album;
    await syncProjects();
  }

  /** The album is there, whether or not the list shows it yet. */
  const syncProjects = () =>
    workspace
      .syncCloudProjectsFromAlbums()
      .catch((failure) => console.error('[album-wizard] projects not synced:', failure));

  /** What the album has, and the official media where it would open with nothing. */
  async function loadOfficialMediaSlots({ albumId, albumName }: Album) {
    // Locks Next and Back until the slots are in place, since the caller does not wait.
    isMediaLoading.value = true;
    const answer = await cloudLink.loadAlbumMediaSlots({ albumId, albumName });
    // Where nothing could be read, what was read before is better than a guess.
    if (answer.ok || !albumMediaHasFace(mediaSlots.value)) mediaSlots.value = answer.slots;
    error.value = answer.ok ? '' : answer.message;
    isMediaLoading.value = false;
  }

  async function loadBeautifyPresets() {
    if (!album.value) return;
    presetsStatus.value = 'loading';
    error.value = '';
    const failed = '加载 AI 预设失败';
    // A thrown failure is turned into an answer of the same shape, so that one path below handles
    // both.
    const answer = await cloudLink
      .listBeautifyPresets(album.value.albumId)
      .catch((failure) => ({ ok: false, message: failureText(failure, failed), list: [] }));
    presets.value = answer.list;
    presetsStatus.value = answer.ok ? 'ready' : 'error';
    if (!answer.ok) error.value = answer.message || failed;
    else if (selectedPresetId.value === null && answer.list.length > 0) {
      // The official preset, or else the first. A preset that was bound or picked earlier is not
      // replaced.
      selectedPresetId.value = (answer.list.find(({ type }) => type === '官方') ?? answer.list[0]).id;
    }
  }

  /** True when the album has the chosen mode, with its preset. */
  async function applyRetouchMode({ albumId, albumName }: Album): Promise<boolean> {
    // Both are read before the first request, so a choice made while it runs cannot mix into this
    // one.
    const chosen = retouchMode.value;
    const presetId = selectedPresetId.value;
    if (chosen === 'ai' && presets.value.length > 0 && presetId === null) {
      error.value = '请选择一个 AI 修图预设';
      return false;
    }
    const answer = await cloudLink.updateAlbumRetouch(albumId, chosen, albumName);
    if (!answer.ok) {
      error.value = answer.message || '更新修图模式失败';
      return false;
    }
    // The service has the mode by now, even if binding the preset fails below.
    album.value = {
      ...album.value!,
      enableManualRetouch: chosen === 'manual',
      enableAiRetouch: chosen === 'ai',
    };
    if (chosen !== 'ai' || presetId === null) return true;
    const bound = await cloudLink.bindBeautifyPreset(albumId, presetId);
    if (!bound.ok) error.value = bound.message || '绑定 AI 预设失败';
    // False keeps the wizard on step 4; the next press sends mode and preset again.
    return bound.ok;
  }

  async function finish({ albumId, albumName }: Album) {
    await syncProjects();
    toast(`${isEditMode ? '已更新' : '已创建'}「${albumName}」`);
    // Only a new album is opened afterwards. If the list does not hold it, the wizard just closes.
    const created = isEditMode ? undefined : cloudLink.albums.find((other) => other.albumId === albumId);
    close();
    if (created) await workspace.openCloudAlbum(created);
  }

  // Each branch either does its step's work and then moves on, or stays with an error. Steps 2, 3
  // and 5 have no work here and simply count up.
  async function goNext() {
    if (!canNext.value) return;
    error.value = '';
    if (step.value === 1) {
      // Its details are shown before the next step.
      if (!album.value && editedId) return whileBusy(() => loadEditingAlbum(editedId));
      if (!album.value) await whileBusy(createAlbum);
      // Failures do not come through as exceptions, so a missing album is the sign that creation
      // did not work.
      if (!album.value) return;
      step.value = 2;
      // Runs behind step 2, which is already shown.
      void loadOfficialMediaSlots(album.value);
    } else if (step.value === 4) {
      await whileBusy(async () => {
        // The step changes only after the service has accepted the mode and any preset.
        if (await applyRetouchMode(album.value!)) step.value = 5;
      });
    } else if (step.value === LAST_STEP) {
      finishedOk = true;
      track('wizard_finish', { retouchMode: retouchMode.value, albumId: album.value?.albumId ?? null });
      await whileBusy(() => finish(album.value!));
    } else {
      step.value++;
      // Looks at the step just reached. An edited album may come here with AI already chosen,
      // without anyone choosing it again.
      if (step.value === 4 && retouchMode.value === 'ai') void loadBeautifyPresets();
    }
  }

  function goBack() {
    if (busy.value || panelBusy.value || step.value === 1) return;
    error.value = '';
    step.value--;
  }

  // Nothing is sent yet; that happens on leaving the step. Choosing AI again reloads the presets,
  // which serves as another try.
  function chooseRetouch(chosen: AlbumRetouchMode) {
    retouchMode.value = chosen;
    error.value = '';
    if (chosen === 'ai') void loadBeautifyPresets();
  }

  // Not awaited: the caller gets the state at once, with busy already set.
  if (editedId) void whileBusy(() => loadEditingAlbum(editedId));

  return {
    isEditMode,
    step,
    busy,
    error,
    basics,
    album,
    mediaSlots,
    isMediaLoading,
    mediaPanelBusy,
    watermarks,
    watermarkPanelBusy,
    retouchMode,
    presets,
    presetsStatus,
    selectedPresetId,
    panelBusy,
    selectedPresetName,
    canNext,
    goNext,
    goBack,
    chooseRetouch,
    loadBeautifyPresets,
    isDriveMissing,
    isAuthorizing,
    authorizeDrive,
  };
}
