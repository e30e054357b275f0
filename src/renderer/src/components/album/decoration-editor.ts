/*
 * Holds the editing state of one album's stickers: the lists fetched through the cloud link store,
 * the selection, the orientation on show and a trial geometry for conversion. Input from the
 * controls changes the list at once and goes through `edit` to a single shared timer, while
 * one-off actions save without delay. Both ways end in `save`, which builds a payload from the
 * list and queues it behind the earlier ones. `reload` waits for that queue before it fetches,
 * since its answer replaces the whole list.
 */
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue';
import type {
  AlbumDecorationItem,
  DecorationGeometryV2,
  DecorationLibraryItem,
  DecorationPlacement,
  DecorationVariantKey,
} from '#shared/album-decoration-types';
import { clamp } from '#shared/clamp';
import { createAnchoredGeometry } from '#shared/decoration-geometry-v2';
import {
  buildDecorationUpdatePayload,
  copyLandscapePlacement,
  decorationEditorMode,
  hasDecorationVariantOverride,
  resolveDecorationPlacement,
} from '#shared/decoration-placement';
import { failureText } from '../../lib/failure-text';
import { showToast } from '../../lib/toast';
import { useCloudLinkStore } from '../../stores/cloud-link';

export const MAX_DECORATIONS = 10;
const SAVE_DELAY_MS = 280;
const FIRST_PLACE = { posX: 0.5, posY: 0.5, widthRatio: 0.2, heightRatio: 0 };
const FIRST_GEOMETRY = createAnchoredGeometry('center');

export const VARIANT_TABS: { value: DecorationVariantKey; label: string }[] = [
  { value: 'landscape', label: '横图' },
  { value: 'portrait', label: '竖图' },
  { value: 'square', label: '方图' },
];

export type GeometryChange = Partial<Omit<DecorationGeometryV2, 'version' | 'mode'>>;
type Change = (decoration: AlbumDecorationItem) => AlbumDecorationItem;

export const isAnchored = (decoration: AlbumDecorationItem) =>
  decorationEditorMode(decoration) === 'anchored';
/**
 * Missing sizes fail here too: null counts as 0 and undefined as NaN, and neither is above 0.
 */
export const hasSize = ({ origWidth, origHeight }: DecorationLibraryItem) =>
  Number(origWidth) > 0 && Number(origHeight) > 0;

/**
 * The landscape place lies on the decoration itself, the others under `variants`. The whole
 * resolved place is written and not just the changed fields, so the first move in portrait gives
 * that orientation a complete place of its own.
 */
function patchPlacement(
  decoration: AlbumDecorationItem,
  key: DecorationVariantKey,
  to: Partial<DecorationPlacement>,
) {
  const place = { ...resolveDecorationPlacement(decoration, key), ...to };
  return key === 'landscape'
    ? { ...decoration, ...place }
    : { ...decoration, variants: { ...decoration.variants, [key]: place } };
}

/**
 * With the last override the `variants` field goes as well. Of portrait and square, clearing
 * portrait leaves `{ square }`; clearing square after that returns the decoration without the
 * field.
 */
function withoutOverride({ variants, ...decoration }: AlbumDecorationItem, key: DecorationVariantKey) {
  const rest = Object.entries(variants ?? {}).filter(([name]) => name !== key);
  return rest.length > 0 ? { ...decoration, variants: Object.fromEntries(rest) } : decoration;
}

/** An album's stickers. Each change shows at once, and is sent when the hand rests. */
export function useDecorationEditor(albumId: number) {
  const cloudLink = useCloudLinkStore();

  /** The lowest first. */
  const decorations = shallowRef<AlbumDecorationItem[]>([]);
  const library = shallowRef<DecorationLibraryItem[]>([]);
  const loading = ref(false);
  const isLoaded = ref(false);
  const working = ref(false);
  const error = ref('');
  const message = ref('');
  const selectedId = ref<number | null>(null);
  /** The photos that the stage stands for. */
  const previewVariant = ref<DecorationVariantKey>('landscape');
  /** Where the selected sticker would be anchored. */
  const conversion = shallowRef(FIRST_GEOMETRY);
  const conversionPreviewActive = ref(false);

  /** What comes then takes the place of the lists: nothing else may change them. */
  const busy = computed(() => loading.value || working.value);
  // Undefined without a selection, and also when the selected id is no longer in the list.
  const selected = computed(() => decorations.value.find(({ id }) => id === selectedId.value));
  const selectedCanUseAnchored = computed(() =>
    library.value.some((sticker) => sticker.id === selected.value?.libraryId && hasSize(sticker)),
  );
  // Shows the trial geometry without touching the stored list, so switching the preview off brings
  // the free place back. Stickers already anchored are drawn as they are.
  const drawn = computed(() =>
    decorations.value.map((decoration) =>
      conversionPreviewActive.value && decoration.id === selectedId.value && !isAnchored(decoration)
        ? { ...decoration, geometry: conversion.value, rotation: 0 }
        : decoration,
    ),
  );

  // The trial belongs to one sticker: the next one selected starts again from the centre, with the
  // preview off.
  watch(selectedId, () => {
    conversion.value = FIRST_GEOMETRY;
    conversionPreviewActive.value = false;
  });

  // --- Saving

  const runningSaves = ref(0);
  /** They go out one by one: an older state must not come last. */
  let lastSave: Promise<unknown> = Promise.resolve();
  // One sticker at most waits here; scheduling another sends this one first.
  let waiting: { id: number; timer: ReturnType<typeof setTimeout> } | undefined;
  let isLeft = false;

  /** Sends the sticker as it is now. */
  function save(id: number, done = '位置已保存', clearVariant = false) {
    // An edit still waiting for its timer is older than this save and has to enter the queue
    // before it.
    sendWaiting();
    const decoration = decorations.value.find((each) => each.id === id);
    if (!decoration) return;
    // A change for all orientations must not give this one a place of its own.
    const key = hasDecorationVariantOverride(decoration, previewVariant.value)
      ? previewVariant.value
      : 'landscape';
    // Built now and not when its turn comes, so each queued save carries the state of its own
    // moment, whatever is edited in between.
    const update = buildDecorationUpdatePayload(decoration, key, { clearVariant });
    runningSaves.value++;
    lastSave = lastSave.then(async () => {
      const answer = await cloudLink.updateAlbumDecoration(update);
      runningSaves.value--;
      // A failure is told in any case. Success keeps quiet while a list operation runs, so as not
      // to overwrite that operation's own message.
      if (!answer.ok) message.value = answer.message;
      else if (!working.value) message.value = done;
      // The override stays in the list until the service has agreed, so a refusal leaves it as it
      // was. The sticker is looked up afresh, which keeps edits made while the request was under
      // way.
      if (answer.ok && clearVariant) change(id, (each) => withoutOverride(each, key));
      // `isLeft` is read when the answer comes, so saves queued before the scope ended are covered
      // too. Nobody sees `message` by then, hence the toast.
      if (!answer.ok && isLeft) {
        showToast(`动态装饰水印的修改未保存：${answer.message}`, { tone: 'error', duration: 8000 });
      }
    });
  }

  function sendWaiting() {
    if (!waiting) return;
    const { id, timer } = waiting;
    clearTimeout(timer);
    // Emptied before the call, because `save` calls this function again and would otherwise never
    // come to an end.
    waiting = undefined;
    save(id);
  }

  // Resolves when the saves queued up to this call have been answered; later ones are not waited
  // for.
  function finishSaving() {
    sendWaiting();
    return lastSave;
  }

  // Each new change to the same sticker starts the delay afresh: changes at 0, 100 and 200 ms lead
  // to one save at about 480 ms.
  function scheduleSave(id: number) {
    if (waiting?.id === id) clearTimeout(waiting.timer);
    else sendWaiting();
    waiting = { id, timer: setTimeout(sendWaiting, SAVE_DELAY_MS) };
  }

  onScopeDispose(() => {
    isLeft = true;
    sendWaiting();
  });

  // --- The lists

  async function reload() {
    loading.value = true;
    error.value = '';
    // The saves must be through before the lists are fetched, or an older state from the service
    // would replace what was just edited.
    await finishSaving();
    const [album, stickers] = await Promise.all([
      cloudLink.listAlbumDecorations(albumId),
      cloudLink.listDecorationLibrary(),
    ]);
    // Equal levels are ordered by id, so the order does not vary from one load to the next.
    decorations.value = album.items.toSorted((a, b) => a.zIndex - b.zIndex || a.id - b.id);
    library.value = stickers.items;
    if (!album.ok) error.value = album.message;
    else if (!stickers.ok) error.value = stickers.message;
    if (!selected.value) selectedId.value = null;
    loading.value = false;
    isLoaded.value = !error.value;
  }

  // A call during a reload or another operation is dropped, not queued. `reload` itself does not
  // ask for `busy`, which is why operations can call it from in here.
  async function work(operation: () => Promise<void>) {
    if (busy.value) return;
    working.value = true;
    message.value = '';
    try {
      await operation();
    } catch (failure) {
      message.value = failureText(failure, '操作失败');
    } finally {
      working.value = false;
    }
  }

  const uploadPng = () =>
    work(async () => {
      const file = await cloudLink.pickDecorationPng();
      if (!file.ok) {
        // Closing the file picker is no failure. It is told apart by its text alone, so this must
        // match what the picker answers.
        if (file.message !== '已取消') message.value = file.message;
        return;
      }
      const answer = await cloudLink.uploadStickerToLibrary(file.path, file.name);
      message.value = answer.ok ? `已上传「${answer.item.name || '素材'}」` : answer.message;
      if (answer.ok) await reload();
    });

  const addFromLibrary = (sticker: DecorationLibraryItem) =>
    work(async () => {
      if (decorations.value.length >= MAX_DECORATIONS) {
        message.value = `每个相册最多 ${MAX_DECORATIONS} 个装饰`;
        return;
      }
      // The new sticker goes on top. The list has the highest last, so after a `zIndex` of 6 it
      // gets 7, and in an empty album -1 + 1 = 0.
      const answer = await cloudLink.addDecorationToAlbum({
        albumId,
        libraryId: sticker.id,
        ...FIRST_PLACE,
        geometry: hasSize(sticker) ? FIRST_GEOMETRY : null,
        rotation: 0,
        opacity: 1,
        zIndex: (decorations.value.at(-1)?.zIndex ?? -1) + 1,
      });
      if (!answer.ok) {
        message.value = answer.message;
        return;
      }
      const mode = hasSize(sticker) ? '贴边模式' : '素材缺少原始尺寸，已使用自由兼容模式';
      message.value = `已添加「${sticker.name}」（${mode}）`;
      await reload();
      // Selected last, since the list holds the new sticker only after the reload.
      selectedId.value = answer.item.id;
    });

  const removeDecoration = (id: number) =>
    work(async () => {
      const answer = await cloudLink.deleteAlbumDecoration(id);
      message.value = answer.ok ? '已移除' : answer.message;
      if (answer.ok) await reload();
    });

  // --- The stickers

  function change(id: number, next: Change) {
    // The array and the changed sticker are replaced, not mutated: a `shallowRef` notices only a
    // new value.
    decorations.value = decorations.value.map((each) => (each.id === id ? next(each) : each));
  }

  function edit(next: Change) {
    if (selectedId.value === null) return;
    change(selectedId.value, next);
    scheduleSave(selectedId.value);
  }

  // The change must come before `save`, which reads the sticker from the list.
  function editAtOnce(next: Change, done?: string) {
    if (selectedId.value === null) return;
    change(selectedId.value, next);
    save(selectedId.value, done);
  }

  return reactive({
    decorations,
    library,
    isLoaded,
    busy,
    error,
    message,
    selectedId,
    selected,
    selectedCanUseAnchored,
    drawn,
    previewVariant,
    conversion,
    conversionPreviewActive,
    saving: computed(() => runningSaves.value > 0),
    reload,
    uploadPng,
    addFromLibrary,
    removeDecoration,
    select: (id: number) => void (selectedId.value = id),
    showVariant(next: DecorationVariantKey) {
      // `save` takes its orientation from `previewVariant`. A waiting change to portrait must
      // therefore go out before the switch, or it would be sent for the orientation shown next.
      sendWaiting();
      previewVariant.value = next;
    },

    /** For the orientation shown. Nothing is sent before `scheduleSave`. */
    move: (id: number, posX: number, posY: number) =>
      change(id, (decoration) => patchPlacement(decoration, previewVariant.value, { posX, posY })),
    scheduleSave,
    finishSaving,
    onWidthInput: (widthRatio: number) =>
      edit((decoration) =>
        patchPlacement(decoration, previewVariant.value, { widthRatio: clamp(widthRatio, 0.05, 1) }),
      ),
    onOpacityInput: (opacity: number) => edit((decoration) => ({ ...decoration, opacity })),
    // Brings the angle into 0 to 359: -30 becomes 330, and 360 becomes 0. Input must not be below
    // -360, since `%` keeps the sign.
    onRotationInput: (degrees: number) =>
      edit((decoration) => ({ ...decoration, rotation: (Math.round(degrees) + 360) % 360 })),
    // The sticker must already have a geometry, as the change is laid over it.
    updateAnchoredGeometry: (to: GeometryChange) =>
      edit((decoration) => ({ ...decoration, geometry: { ...decoration.geometry!, ...to } })),

    copyLandscapeToActiveVariant: () =>
      editAtOnce((decoration) => copyLandscapePlacement(decoration, previewVariant.value)),
    // Nothing changes in the list here; `save` removes the override once the service has accepted.
    clearActiveVariant: () =>
      selectedId.value !== null && save(selectedId.value, '已清除本方向覆盖，跟随横图', true),

    // Touches the trial alone, so nothing is sent until the conversion itself.
    changeConversion: (to: GeometryChange) => void (conversion.value = { ...conversion.value, ...to }),
    toggleConversionPreview: () => void (conversionPreviewActive.value = !conversionPreviewActive.value),
    /** Its free place stays, for clients that know no other. */
    convertSelectedToAnchored() {
      conversionPreviewActive.value = false;
      editAtOnce(
        (decoration) => ({ ...decoration, geometry: conversion.value, rotation: 0 }),
        '已转换为贴边模式；自由位置已保留为旧客户端兼容布局',
      );
    },
    // Dropping the geometry is enough, since converting leaves the placement fields alone. The
    // rotation was set to 0 by the conversion and does not come back.
    switchSelectedToFree: () =>
      editAtOnce((decoration) => ({ ...decoration, geometry: null }), '已切换为自由（兼容）模式'),
  });
}

export type DecorationEditor = ReturnType<typeof useDecorationEditor>;
