/*
 * Holds the settings of one album while they are edited, and saves changes after a short pause.
 * Each draft has a baseline, the state the album is known to have; the difference between them is
 * what counts as unsaved, is kept in local storage, and is laid over newer data when the album is
 * read again. Changes pass through `followChange` to a timer, then to `flushSave`, which queues
 * behind the save before it. An epoch counter marks each visit, so that answers to an earlier one
 * leave the page alone. Leaving the page queues a last save from a snapshot before the state is
 * cleared.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import { ALBUM_FORM, detailsIn } from '#shared/album-details';
import type {
  AlbumDetailUpdate,
  AlbumRetouchMode,
  AlbumViewSettings,
  BeautifyPreset,
  CloudAlbumDetail,
} from '#shared/cloud-album-types';
import type { ProjectRecord } from '#shared/library-types';
import { failureText } from '../lib/failure-text';
import { loadStoredRecord, storeRecord } from '../lib/stored-value';
import { showToast } from '../lib/toast';
import { albumMediaDetailToSlots, emptyAlbumMediaSlots } from '../utils/album-media';
import { clockTimeOf, ymdOf } from '../utils/calendar';
import { useAuthStore, type LoadStatus } from './auth';
import { useCloudLinkStore } from './cloud-link';
import { useWorkspaceStore } from './workspace';

/**
 * Counted from the latest change, since each one starts the timer anew.
 */
const SAVE_DELAY_MS = 800;
const UNSAVED_KEY = 'pellux-studio.unsaved-album-settings.v1';

/** Times are local, to the minute, as a date-time field holds them. */
export type AlbumDetailDraft = typeof ALBUM_FORM;
export type AlbumBrowseDraft = Omit<AlbumViewSettings, 'albumId'>;

export type AlbumSection =
  | 'detail'
  | 'password'
  | 'browse'
  | 'media'
  | 'theme'
  | 'watermark'
  | 'decoration'
  | 'retouch'
  | 'category'
  | 'members'
  | 'pack';

/**
 * Its identity carries meaning: a baseline that is this very object says that the settings were
 * never read, while equal values from the service are a different object. The refs that hold it
 * are shallow, so the comparison sees the object itself and not a proxy.
 */
const EMPTY_BROWSE: AlbumBrowseDraft = {
  id: 0,
  displayEnabled: true,
  manualViewCount: 0,
  autoIncreaseEnabled: false,
  increaseHours: 0,
  hourlyIncreaseRate: 0,
  estimatedIncrease: 0,
};

export function toDatetimeLocalValue(text: string): string {
  const written = text.trim();
  const time = new Date(written);
  // Text that is no date is cut to 16 characters, the length of "2026-07-20T09:05".
  if (!written || Number.isNaN(time.getTime())) return written.slice(0, 16);
  return `${ymdOf(time)}T${clockTimeOf(time)}`;
}

/**
 * The counterpart for sending: a text without an offset is read as local time and becomes UTC.
 * What can't be parsed is handed on trimmed, and empty text stays empty.
 */
export function fromDatetimeLocalValue(text: string): string {
  const written = text.trim();
  const time = new Date(written);
  return !written || Number.isNaN(time.getTime()) ? written : time.toISOString();
}

/**
 * Makes both the draft and the baseline, so a freshly read album compares as unchanged although
 * its times have lost their seconds.
 */
export const detailToDraft = (detail: CloudAlbumDetail): AlbumDetailDraft => ({
  ...detailsIn(ALBUM_FORM, detail),
  activityStartTime: toDatetimeLocalValue(detail.activityStartTime),
  activityEndTime: toDatetimeLocalValue(detail.activityEndTime),
});

/**
 * The id is taken off because a save adds that of its own album.
 */
export const settingsToBrowseDraft = ({ albumId: _, ...settings }: AlbumViewSettings): AlbumBrowseDraft =>
  settings;

/**
 * Goes by the keys of the first draft and compares with `===`, which suits flat drafts; a nested
 * object would count as changed as soon as it was replaced by an equal one.
 */
const isEqual = <Draft extends object>(a: Draft, b: Draft) =>
  (Object.keys(a) as (keyof Draft)[]).every((key) => a[key] === b[key]);
export const draftsEqual = isEqual<AlbumDetailDraft>;
export const browseEqual = isEqual<AlbumBrowseDraft>;

function changesOf<Draft extends object>(draft: Draft, baseline: Draft): Partial<Draft> {
  const own = (Object.keys(draft) as (keyof Draft)[]).filter((key) => draft[key] !== baseline[key]);
  return Object.fromEntries(own.map((key) => [key, draft[key]])) as Partial<Draft>;
}

/** What came, with what the user has changed since `baseline`. */
const merged = <Draft extends object>(came: Draft, draft: Draft, baseline: Draft): Draft => ({
  ...came,
  ...changesOf(draft, baseline),
});

/**
 * Just the changed fields, so that those the user left alone show the album's newer values when
 * the rest is put back.
 */
interface UnsavedSettings {
  detail: Partial<AlbumDetailDraft>;
  browse: Partial<AlbumBrowseDraft>;
}

/**
 * Turns what a number field may yield into a count: 2.9 becomes 2, and both -3 and NaN become 0.
 */
export const wholeCount = (value: number) => Math.max(Math.floor(value) || 0, 0);

/** The service's refusals of a change that was made on an older state of the album. */
export const isStaleWrite = (message: string) => /其他人修改|刷新/.test(message);

function problemOf(draft: AlbumDetailDraft): string | null {
  if (!draft.albumName.trim()) return '相册名称不能为空';
  if (!draft.activityStartTime || !draft.activityEndTime) return '请填写活动起止时间';
  // Both times have the same layout, year first and padded, so comparing the texts compares the
  // times. An end equal to the start is accepted.
  if (draft.activityEndTime < draft.activityStartTime) return '结束日期不能早于开始日期';
  return draft.hasPassword && !draft.password.trim() ? '请设置访问密码' : null;
}

/** The album that the settings page shows. What the user changes is saved by itself. */
export const useAlbumWorkbenchStore = defineStore('album-workbench', () => {
  const auth = useAuthStore();
  const cloudLink = useCloudLinkStore();

  const albumId = ref<number | null>(null);
  const section = ref<AlbumSection>('detail');
  const loading = ref(false);
  const loadError = ref<string | null>(null);
  // This and the drafts are shallow: they are replaced as a whole, and a change inside the object
  // would go unnoticed.
  const detail = shallowRef<CloudAlbumDetail | null>(null);
  const draft = shallowRef(ALBUM_FORM);
  // Must move only to what the album has been read or confirmed to hold; anything else would hide
  // unsaved changes or invent some.
  const baseline = shallowRef(ALBUM_FORM);
  const browseDraft = shallowRef(EMPTY_BROWSE);
  const browseBaseline = shallowRef(EMPTY_BROWSE);
  const mediaSlots = shallowRef(emptyAlbumMediaSlots());
  const saveStatus = ref<'clean' | 'dirty' | 'saving' | 'saved' | 'error'>('clean');
  const saveMessage = ref<string | null>(null);
  const savedAt = ref<number | null>(null);
  const retouchMode = ref<AlbumRetouchMode>('manual');
  const presets = shallowRef<BeautifyPreset[]>([]);
  const selectedPresetId = ref<number | null>(null);
  const presetsStatus = ref<LoadStatus>('idle');
  const panelBusy = ref(false);

  /** Grows whenever another album is shown, or the same one anew: older answers then change nothing. */
  let epoch = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Saves go out one by one. */
  let lastSave: Promise<void> = Promise.resolve();
  /** By user and album: what the album doesn't have yet, such as at a place without a network. */
  const unsaved = loadStoredRecord<UnsavedSettings>(UNSAVED_KEY, '[album] failed to load unsaved settings');
  /** Of the album that is shown, also when its user has just signed out. */
  let place = '';

  const invitationCode = computed(() => detail.value?.invitationCode ?? '');
  const isDirty = computed(
    () => !draftsEqual(draft.value, baseline.value) || !browseEqual(browseDraft.value, browseBaseline.value),
  );
  const saveLabel = computed(() => {
    if (saveStatus.value === 'saving') return '保存中…';
    if (saveStatus.value === 'error') return saveMessage.value || '保存失败，重试';
    if (saveStatus.value === 'dirty') return '有未保存的修改';
    // Without a time of saving there is nothing to add, as on a page where nothing was changed.
    if (saveStatus.value === 'clean' || savedAt.value === null) return '已保存';
    return `已保存 · ${clockTimeOf(new Date(savedAt.value))}`;
  });

  /** What the user may ask for again, once it has failed. */
  let failed: () => unknown = flushSave;
  // Also open to the panels, which can pass an action of their own; `retry` then runs that one
  // instead of the save.
  function fail(message: string, again: () => unknown = flushSave) {
    saveStatus.value = 'error';
    saveMessage.value = message;
    failed = again;
  }

  function scheduleSave() {
    clearTimeout(timer);
    timer = setTimeout(() => void flushSave(), SAVE_DELAY_MS);
  }

  // Null removes the entry. Where there was none, nothing is written, so a save that leaves
  // nothing behind costs no write.
  function keepUnsaved(where: string, changes: UnsavedSettings | null) {
    if (changes) unsaved[where] = changes;
    else if (where in unsaved) delete unsaved[where];
    else return;
    storeRecord(UNSAVED_KEY, '[album] failed to store unsaved settings', () => unsaved, [where]);
  }

  /** The album of somebody else will never take them. */
  const isWorthKeeping = () => isDirty.value && detail.value !== null && cloudLink.isOwnAlbum(detail.value);
  // Called on every change and not just on failure, so the stored entry is up to date even if the
  // application ends before the save delay is over. Once nothing differs from the baseline, the
  // entry goes.
  const keepDrafts = () =>
    keepUnsaved(
      place,
      isWorthKeeping()
        ? {
            detail: changesOf(draft.value, baseline.value),
            browse: changesOf(browseDraft.value, browseBaseline.value),
          }
        : null,
    );

  function followChange() {
    keepDrafts();
    // What is taken back may just be on its way.
    if (isDirty.value || saveStatus.value === 'saving') {
      saveStatus.value = 'dirty';
      // A change that is taken back doesn't stop a timer already running; the save then finds
      // nothing to send. An error status stays as well, until a save has gone through.
      scheduleSave();
    } else if (saveStatus.value === 'dirty') saveStatus.value = 'clean';
  }

  function patchDraft(change: Partial<AlbumDetailDraft>) {
    draft.value = { ...draft.value, ...change };
    followChange();
  }

  function patchBrowseDraft(change: Partial<AlbumBrowseDraft>) {
    const next = { ...browseDraft.value, ...change };
    // The estimate follows the two fields it is made of: 3 hours at 20 give 60, and 2.5 hours at
    // 10 give 20, since each is rounded down first.
    if ('increaseHours' in change || 'hourlyIncreaseRate' in change) {
      next.estimatedIncrease = wholeCount(next.increaseHours) * wholeCount(next.hourlyIncreaseRate);
    }
    browseDraft.value = next;
    followChange();
  }

  /** The project's card and the other pages read them there. */
  function tellProject(id: number, fields: Partial<ProjectRecord>) {
    // Does nothing for an album without a cloud project in the workspace.
    const { projects } = useWorkspaceStore();
    const project = projects.find(({ kind, cloudAlbumId }) => kind === 'cloud' && cloudAlbumId === id);
    if (project) Object.assign(project, fields);
  }

  /** The album gets a new one when a member is removed. */
  async function readInvitationCode(id: number) {
    const answer = await cloudLink.findAlbumMedia(id);
    if (!answer.ok) return;
    const { invitationCode } = answer.detail;
    tellProject(id, { invitationCode });
    // Goes by the album's id and not by the epoch, as the code is right for any visit to the same
    // album. The drafts and the stamp stay as they are.
    if (albumId.value === id && detail.value) detail.value = { ...detail.value, invitationCode };
  }

  /** The album may have it in a moment: a draft that is like what was there before still has to be sent. */
  let onItsWay: { epoch: number; draft: AlbumDetailDraft; browseDraft: AlbumBrowseDraft } | undefined;

  /** As it is now; null when there is nothing to send. */
  function currentSave() {
    if (albumId.value === null || !detail.value) return null;
    const stored = { draft: baseline.value, browseDraft: browseBaseline.value };
    // With a baseline of "", "a" on its way and a draft of "" again, the draft equals what is
    // stored but differs from what was sent, so it counts as unsaved. A save from another visit is
    // ignored here.
    const sent = onItsWay?.epoch === epoch ? onItsWay : stored;
    // A snapshot, because the refs may change, or belong to another album, while the requests run.
    return {
      epoch,
      place,
      albumId: albumId.value,
      detail: detail.value,
      draft: draft.value,
      isDetailDirty: [stored, sent].some((each) => !draftsEqual(draft.value, each.draft)),
      baseline: baseline.value,
      browseDraft: browseDraft.value,
      browseBaseline: browseBaseline.value,
      isBrowseDirty: [stored, sent].some((each) => !browseEqual(browseDraft.value, each.browseDraft)),
    };
  }
  type Save = NonNullable<ReturnType<typeof currentSave>>;

  async function sendDetail(save: Save): Promise<string | null> {
    const { draft: sent, baseline: before, detail: read } = save;
    // Checked before the request, so a draft that fails here never reaches the service.
    const problem = problemOf(sent);
    if (problem) return problem;
    // A field to the minute must not cut the seconds of a time that nobody changed.
    const timeOf = (key: 'activityStartTime' | 'activityEndTime') =>
      sent[key] === before[key] ? read[key] : fromDatetimeLocalValue(sent[key]);
    // The whole form goes out, not just the changes; the stamp below lets the service refuse it if
    // the album has changed since it was read.
    const fields = {
      ...sent,
      albumName: sent.albumName.trim(),
      activityStartTime: timeOf('activityStartTime'),
      activityEndTime: timeOf('activityEndTime'),
    };
    const update: AlbumDetailUpdate = { albumId: save.albumId, ...fields, expectedUpdatedAt: read.updatedAt };
    const answer = await cloudLink.updateAlbumDetail(update);
    if (!answer.ok) {
      // The message is still returned after reading anew, so the page shows an error and the user
      // decides whether to save again, now under the new stamp.
      if (isStaleWrite(answer.message) && save.epoch === epoch) await readBeside(save.albumId);
      return answer.message;
    }
    const { albumName, activityEndTime } = fields;
    tellProject(save.albumId, { name: albumName, activityEndTime });
    // The project above has been told in any case; the page's own state belongs to another visit
    // by now.
    if (save.epoch !== epoch || !detail.value) return null;
    // What was sent, not the present draft: text typed during the request still differs from it
    // and stays unsaved. The name is taken untrimmed here, as otherwise a trailing space in the
    // field would count as a change forever.
    baseline.value = sent;
    const password = sent.hasPassword ? sent.password : '';
    // The next save must carry this stamp, or the service would take it for a change to an older
    // state.
    const updatedAt = answer.updatedAt ?? detail.value.updatedAt;
    detail.value = { ...detail.value, ...fields, password, updatedAt };
    return null;
  }

  /** Where they could not be read, defaults stand on the page: these must not take the place of what is stored. */
  async function wholeBrowseDraft({ albumId: id, browseDraft: typed, browseBaseline: read }: Save) {
    if (read !== EMPTY_BROWSE) return typed;
    const { settings } = await cloudLink.getAlbumViewSettings(id);
    // Just the fields that differ from the defaults were touched by the user, so those alone are
    // laid over the settings read now.
    return settings ? merged(settingsToBrowseDraft(settings), typed, read) : typed;
  }

  async function sendBrowse(save: Save): Promise<string | null> {
    const { albumId: id, epoch: own } = save;
    const sent = await wholeBrowseDraft(save);
    const answer = await cloudLink.updateAlbumViewSettings({
      ...sent,
      albumId: id,
      manualViewCount: wholeCount(sent.manualViewCount),
      increaseHours: wholeCount(sent.increaseHours),
      hourlyIncreaseRate: wholeCount(sent.hourlyIncreaseRate),
      estimatedIncrease: wholeCount(sent.estimatedIncrease),
    });
    if (!answer.ok) return answer.message;
    if (own !== epoch) return null;
    // The service's own version is preferred, as the counts may have been rounded on the way; if
    // it sends none, what went out stands for it.
    const stored = answer.settings ? settingsToBrowseDraft(answer.settings) : sent;
    // Measured against the draft as it was when the save was taken: if 5 was sent and the user has
    // typed 7 since, 7 stays on the page as unsaved.
    browseDraft.value = merged(stored, browseDraft.value, save.browseDraft);
    browseBaseline.value = stored;
    return null;
  }

  /** Somebody else changed the album: what the user typed stays, over what came. */
  async function readBeside(id: number) {
    const own = epoch;
    const answer = await cloudLink.findAlbumMedia(id);
    if (!answer.ok || own !== epoch) return;
    const came = detailToDraft(answer.detail);
    // Has to come before the baseline moves. Compared with the new baseline, fields that the user
    // never touched would look like changes and overwrite what came.
    draft.value = merged(came, draft.value, baseline.value);
    baseline.value = came;
    // Brings the new stamp, under which the next save can be accepted.
    adopt(answer.detail);
    if (isDirty.value)
      showToast('相册已在别处修改；您填写的内容仍在，再次保存即可', { key: 'album-stale', duration: 6000 });
  }

  // Takes over everything about an album except the drafts and their baselines, which the callers
  // set since they differ in what they keep. They check the epoch first, so the id on the page is
  // that of the album read.
  function adopt(read: CloudAlbumDetail) {
    const { albumName: name, activityEndTime, invitationCode, enableManualRetouch, enableAiRetouch } = read;
    const fields = { name, activityEndTime, invitationCode, enableManualRetouch, enableAiRetouch };
    tellProject(albumId.value!, fields);
    detail.value = read;
    mediaSlots.value = albumMediaDetailToSlots(read);
    // Manual retouching wins where both flags are set.
    retouchMode.value = read.enableManualRetouch ? 'manual' : read.enableAiRetouch ? 'ai' : 'none';
  }

  // An upload may end when its panel, or the page, has long been left.
  watch(
    () => cloudLink.mediaChange,
    (change) => {
      // The change names just the slots it touched; the others stay. The watcher runs
      // synchronously, so one change can't be skipped because another follows at once.
      if (change?.albumId === albumId.value) mediaSlots.value = { ...mediaSlots.value, ...change?.slots };
    },
    { flush: 'sync' },
  );

  // Gives null on success and otherwise the message. A request that throws ends as a message, too,
  // so the queue in `lastSave` goes on to the saves behind it.
  async function send(save: Save): Promise<string | null> {
    try {
      const problem = save.isDetailDirty ? await sendDetail(save) : null;
      // Who leaves the page has no second chance to send them.
      const isLeft = save.epoch !== epoch;
      // On a page that is still open, refused details hold the view settings back; they stay
      // unsaved and go with the next attempt. Whether the page was left is asked after the first
      // request, so leaving during it counts.
      const next = save.isBrowseDirty && (!problem || isLeft) ? await sendBrowse(save) : null;
      return problem ?? next;
    } catch (error) {
      return failureText(error, '保存失败');
    }
  }

  /** Waits for the save under way, and then sends what has changed until then. */
  function flushSave(): Promise<void> {
    // This save takes along whatever the timer would have sent.
    clearTimeout(timer);
    lastSave = lastSave.then(async () => {
      // Taken when its turn comes and not when it is queued, so it has the latest text and the
      // stamp that the save before it received.
      const save = currentSave();
      if (!save) return;
      // After an error it goes on even with nothing left to send, for example when the refused
      // change was taken back; the status then turns from error to saved.
      if (!save.isDetailDirty && !save.isBrowseDirty && saveStatus.value !== 'error') {
        saveStatus.value = 'clean';
        return;
      }
      // Set before sending, as `followChange` relies on it to notice a change that is taken back
      // during the request.
      saveStatus.value = 'saving';
      saveMessage.value = null;
      onItsWay = save;
      const problem = await send(save);
      onItsWay = undefined;
      if (save.epoch !== epoch) {
        // The page shows something else by now, so a toast has to tell; the changes put aside
        // earlier are still there for the next visit.
        if (problem) tellUnsaved(save, problem);
        return;
      }
      if (problem) return fail(problem);
      // The baseline has moved, so this drops the kept entry or cuts it down to what was typed
      // during the request.
      keepDrafts();
      savedAt.value = Date.now();
      // If something was typed meanwhile, its own timer is already set or its save is queued.
      saveStatus.value = isDirty.value ? 'dirty' : 'saved';
    });
    return lastSave;
  }

  function tellUnsaved({ detail: { albumName } }: Save, problem: string) {
    showToast(`「${albumName}」的修改未保存：${problem}`, { tone: 'error', duration: 8000 });
  }

  // Needs the baselines of the fresh read in place. Kept values that differ from them become
  // unsaved changes and are sent after the usual delay; if the album has them by now, the entry is
  // dropped.
  function takeUnsaved() {
    const changes = unsaved[place];
    if (!changes) return;
    draft.value = { ...draft.value, ...changes.detail };
    browseDraft.value = { ...browseDraft.value, ...changes.browse };
    followChange();
  }

  /** Sends what isn't saved, and lets go of the album at once. */
  function leave() {
    // Must be taken before `reset` clears the drafts. Unlike `flushSave`, it can't wait for its
    // turn to read them.
    const save = currentSave();
    if (save && (save.isDetailDirty || save.isBrowseDirty)) {
      lastSave = lastSave.then(async () => {
        const problem = await send(save);
        if (problem) tellUnsaved(save, problem);
        // It had all that the one before could not bring there.
        else keepUnsaved(save.place, null);
      });
    }
    reset();
  }

  function reset() {
    clearTimeout(timer);
    // From here on, answers still under way belong to an earlier epoch and leave the page's state
    // alone. The queue of saves and the kept changes are not touched.
    epoch++;
    albumId.value = detail.value = loadError.value = saveMessage.value = savedAt.value = null;
    loading.value = panelBusy.value = false;
    // Draft and baseline may share one object, since a change replaces the draft and doesn't write
    // into it.
    draft.value = baseline.value = ALBUM_FORM;
    browseDraft.value = browseBaseline.value = EMPTY_BROWSE;
    mediaSlots.value = emptyAlbumMediaSlots();
    saveStatus.value = 'clean';
    retouchMode.value = 'manual';
    presets.value = [];
    selectedPresetId.value = null;
    presetsStatus.value = 'idle';
  }

  async function load(id: number) {
    clearTimeout(timer);
    // Raised before the wait below, so that a second call during it makes this one give up after
    // its reads.
    const own = ++epoch;
    albumId.value = id;
    place = `${auth.user?.id}/${id}`;
    loading.value = true;
    loadError.value = saveMessage.value = null;
    saveStatus.value = 'clean';
    // What was changed a moment ago may still be on its way.
    await lastSave;
    const failed = '加载相册失败';
    try {
      // Both reads run side by side, but just a failed album read is an error for the page;
      // without view settings the defaults are shown.
      const [read, settings] = await Promise.all([
        cloudLink.findAlbumMedia(id),
        cloudLink.getAlbumViewSettings(id),
      ]);
      if (own !== epoch) return;
      if (!read.ok) {
        loadError.value = read.message || failed;
        return;
      }
      adopt(read.detail);
      draft.value = baseline.value = detailToDraft(read.detail);
      browseDraft.value = browseBaseline.value = settings.settings
        ? settingsToBrowseDraft(settings.settings)
        : EMPTY_BROWSE;
      // Comes last, as it compares the kept changes with the baselines set above.
      takeUnsaved();
      // Not awaited, so the page is shown without waiting for the presets.
      if (retouchMode.value === 'ai') void loadPresets();
    } catch (error) {
      if (own === epoch) loadError.value = failureText(error, failed);
    } finally {
      // An older call must not end the loading state of the one that replaced it.
      if (own === epoch) loading.value = false;
    }
  }

  async function loadPresets() {
    const id = albumId.value;
    const own = epoch;
    if (id === null) return;
    presetsStatus.value = 'loading';
    // A request that throws is treated like a refusal: an empty list and the error status.
    const answer = await cloudLink.listBeautifyPresets(id).catch(() => ({ ok: false, list: [] }));
    if (own !== epoch) return;
    presets.value = answer.list;
    presetsStatus.value = answer.ok ? 'ready' : 'error';
    if (!answer.ok) return;
    const bound = await cloudLink.getAlbumBeautifyRecord(id).catch(() => ({ presetId: 0 }));
    // The bound preset comes first, with 0 counting as none, then the first of the list; an empty
    // list leaves the selection as it was.
    if (own === epoch)
      selectedPresetId.value = bound.presetId || (answer.list[0]?.id ?? selectedPresetId.value);
  }

  async function applyRetouchMode(mode: AlbumRetouchMode): Promise<{ ok: boolean; message: string }> {
    const id = albumId.value;
    const own = epoch;
    if (id === null) return { ok: false, message: '相册无效' };
    const name = draft.value.albumName.trim() || detail.value?.albumName;
    if (!name) return { ok: false, message: '相册名称无效' };
    if (mode === 'ai') {
      // Waits until a selection has been made from the album's record, as the check below depends
      // on it.
      if (presetsStatus.value !== 'ready') await loadPresets();
      if (own !== epoch) return { ok: false, message: '' };
      // Where the service offers no presets at all, the mode can still be switched on.
      if (presets.value.length > 0 && selectedPresetId.value === null) {
        return { ok: false, message: '请选择 AI 修图预设' };
      }
    }
    // Fixed before the request, so choosing another preset while it runs doesn't change what gets
    // bound.
    const presetId = selectedPresetId.value;
    const answer = await cloudLink.updateAlbumRetouch(id, mode, name, detail.value?.updatedAt);
    if (!answer.ok) {
      if (own === epoch && isStaleWrite(answer.message)) await readBeside(id);
      return answer;
    }
    // The mode "none" makes both flags false.
    const flags = { enableManualRetouch: mode === 'manual', enableAiRetouch: mode === 'ai' };
    tellProject(id, flags);
    // The new stamp must be taken over here, or the next save of the details would go out under
    // the old one.
    if (own === epoch && detail.value) {
      retouchMode.value = mode;
      detail.value = { ...detail.value, ...flags, updatedAt: answer.updatedAt ?? detail.value.updatedAt };
    }
    // The mode counts, whatever becomes of its preset.
    if (mode === 'ai' && presetId !== null) {
      const bound = await cloudLink.bindBeautifyPreset(id, presetId);
      // The refusal is passed on for the user to see, while the mode and its stamp set above
      // remain.
      if (!bound.ok) return bound;
    }
    return { ok: true, message: 'ok' };
  }

  return {
    albumId,
    section,
    loading,
    loadError,
    detail,
    draft,
    baseline,
    browseDraft,
    browseBaseline,
    mediaSlots,
    saveStatus,
    saveMessage,
    savedAt,
    retouchMode,
    presets,
    selectedPresetId,
    presetsStatus,
    panelBusy,
    invitationCode,
    isDirty,
    saveLabel,
    setSection: (next: AlbumSection) => void (section.value = next),
    setPanelBusy: (isBusy: boolean) => void (panelBusy.value = isBusy),
    fail,
    // Looks up the action when it is called, so it runs the one from the latest failure.
    retry: () => void failed(),
    patchDraft,
    patchBrowseDraft,
    scheduleSave,
    load,
    readBeside,
    readInvitationCode,
    loadPresets,
    flushSave,
    applyRetouchMode,
    leave,
    reset,
  };
});
