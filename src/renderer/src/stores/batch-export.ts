import { defineStore } from 'pinia';
import { computed, ref, shallowRef, type ShallowRef } from 'vue';
import type {
  BatchExportItemResult,
  BatchExportMode,
  BatchExportPhotos,
  BatchExportProgress,
  BatchExportRequest,
  BatchExportSummary,
  BatchGeomIssue,
  BatchGradeRecipe,
} from '#shared/batch-export-types';
import { clamp } from '#shared/clamp';
import type { EditGeometry } from '#shared/editor-types';
import type { ExportHistoryJob, ExportImageFormat } from '#shared/export-types';
import type { ExportWatermark } from '#shared/export-watermark';
import type { FacePlace } from '#shared/faces-by-place';
import { isRecord } from '#shared/is-record';
import type { ProcessParams } from '#shared/process-params';
import { photoErrorText } from '#shared/processing-failure';
import { failureText } from '../lib/failure-text';
import { toIpcSafe } from '../lib/ipc-clone';
import { loadStored, store } from '../lib/stored-value';
import { showToast } from '../lib/toast';
import { useLibraryStore } from './library';
import { useWorkspaceStore } from './workspace';

const HISTORY_STORAGE_KEY = 'pellux-studio.export-history.v1';
const HISTORY_LIMIT = 50;
const REASONS_AT_MOST = 3;

/** What is known of a job beyond its row, from its start until `reset`. */
export interface LiveExport {
  id: string;
  /** Higher than that of each job begun before. */
  number: number;
  status: 'running' | 'done' | 'error';
  total: number;
  /** Finished photos, failed ones included. */
  completed: number;
  /** 0..1 */
  ratio: number;
  /** The step under way, or why the job failed. */
  message: string | null;
  /** The photo under way. */
  currentSourcePath: string | null;
  /** Of a batch. */
  summary: BatchExportSummary | null;
  /** The photo under way is still finished. */
  cancelling: boolean;
  /** Of a single export: the second file, without the watermark. */
  cleanPath: string | null;
}

let jobCounter = 0;

const newLive = (id: string, total: number): LiveExport => ({
  id,
  number: jobCounter,
  status: 'running',
  total,
  completed: 0,
  ratio: 0,
  message: null,
  currentSourcePath: null,
  summary: null,
  cancelling: false,
  cleanPath: null,
});

/** Every export of this page, and the list of the latest ones. A batch and a single export may run side by side. */
export const useBatchExportStore = defineStore('batchExport', () => {
  /** Newest first. */
  const history = shallowRef(loadHistory());
  const batch = shallowRef<LiveExport | null>(null);
  const single = shallowRef<LiveExport | null>(null);
  /** The list of exports is open. */
  const listShown = ref(false);

  const runningJobs = computed(() => history.value.filter(({ status }) => status === 'running'));
  const finishedJobs = computed(() => history.value.filter(({ status }) => status !== 'running'));

  /** The one begun last. */
  const latest = computed(() =>
    (batch.value?.number ?? 0) > (single.value?.number ?? 0) ? batch.value : (single.value ?? batch.value),
  );
  const ofLatest = <Fact, Idle>(factOf: (live: LiveExport) => Fact, idle: Idle) =>
    computed(() => (latest.value ? factOf(latest.value) : idle));

  const liveExport = (jobId: string) =>
    [batch.value, single.value].find((live) => live?.id === jobId && live.status === 'running') ?? null;

  function setHistory(rows: ExportHistoryJob[]) {
    history.value = rows;
    store(HISTORY_STORAGE_KEY, '[batchExport] failed to persist history', () => rows.slice(0, HISTORY_LIMIT));
  }

  function patchHistory(jobId: string, fields: Partial<ExportHistoryJob>) {
    setHistory(history.value.map((row) => (row.id === jobId ? { ...row, ...fields } : row)));
  }

  /** What came of its files afterwards. */
  function addToMessage(jobId: string, text: string) {
    const message = history.value.find(({ id }) => id === jobId)?.message;
    patchHistory(jobId, { message: message ? `${message}，${text}` : text });
  }

  function removeHistory(...jobIds: string[]) {
    setHistory(history.value.filter(({ id }) => !jobIds.includes(id)));
  }

  function clearFinishedHistory() {
    setHistory(runningJobs.value);
  }

  function begin(live: ShallowRef<LiveExport | null>, kind: 'batch' | 'single', name: string, total: number) {
    const createdAt = Date.now();
    jobCounter++;
    const id = `${kind}-${createdAt}-${jobCounter}`;
    live.value = newLive(id, total);
    const counts = { total, succeeded: 0, failed: 0 };
    const row = {
      id,
      name,
      ...counts,
      status: 'running',
      destDir: null,
      createdAt,
      finishedAt: null,
    } as const;
    setHistory([row, ...history.value]);
    return id;
  }

  function end(jobId: string, fields: Partial<ExportHistoryJob>) {
    patchHistory(jobId, { ...fields, finishedAt: Date.now() });
  }

  function patchLive(live: ShallowRef<LiveExport | null>, fields: Partial<LiveExport>) {
    if (live.value) live.value = { ...live.value, ...fields };
  }

  /**
   * Answers when the batch has ended; null when nothing was exported. What is told of the open photo's edit counts only
   * where all photos share that.
   */
  async function start(
    sourcePaths: string[],
    mode: BatchExportMode,
    format: ExportImageFormat,
    quality: number,
    params?: ProcessParams | null,
    geometry?: EditGeometry | null,
    jobName?: string | null,
    watermark?: ExportWatermark | null,
    alsoExportClean = false,
    destDir?: string | null,
    geomPreflight: BatchGeomIssue[] = [],
    recipe?: BatchGradeRecipe | null,
    facePlaces?: readonly FacePlace[],
  ): Promise<BatchExportSummary | null> {
    const total = sourcePaths.length;
    if (batch.value?.status === 'running' || total === 0) return null;
    const id = begin(batch, 'batch', jobName?.trim() || `批量导出_${total}张`, total);
    console.info(`[batchExport] start: job=${id} mode=${mode} count=${total} format=${format}`);

    // Another project may be open before the end.
    const idByPath = new Map(useLibraryStore().photos.map(({ path, id }) => [path, id]));
    const photoIds = sourcePaths.map((path) => idByPath.get(path) ?? '');
    const request: BatchExportRequest = {
      jobId: id,
      sourcePaths,
      ...(photoIds.some(Boolean) && { photoIds }),
      mode,
      ...(mode === 'sameParams' && {
        params: params ?? undefined,
        geometry: geometry ?? undefined,
        recipe: recipe ?? undefined,
        facePlaces,
      }),
      format,
      quality,
      watermark: watermark ?? undefined,
      alsoExportClean,
      destDir: destDir?.trim() || undefined,
      ...(mode !== 'perImageAutoColor' && geomPreflight.length > 0 && { geomPreflight }),
    };
    const ended = api.batchExport.start(toIpcSafe(request));
    return followBatch({ jobId: id, sourcePaths, photoIds }, ended);
  }

  /** After a crash of the page: the main process has gone on with what the page before had started. */
  async function resume(): Promise<void> {
    // Asked for first, so that no end is missed.
    const ended = api.batchExport.runningEnded();
    ended.catch(() => {});
    const running = await api.batchExport.running();
    const row = history.value.find(({ id }) => id === running?.jobId);
    if (!running || !row || batch.value) return;
    const completed = row.succeeded + row.failed;
    batch.value = { ...newLive(row.id, row.total), completed, ratio: completed / row.total };
    patchHistory(row.id, { status: 'running', finishedAt: null });
    await followBatch(running, ended, row.succeeded);
  }

  async function followBatch(
    { jobId: id, sourcePaths, photoIds = [] }: BatchExportPhotos,
    ended: Promise<BatchExportSummary | null>,
    succeeded = 0,
  ): Promise<BatchExportSummary | null> {
    const total = sourcePaths.length;
    const leftOut = new Set<string>();
    function leaveOut(results: readonly BatchExportItemResult[]) {
      const made = results
        .flatMap((row) =>
          row.status === 'success'
            ? [row.destPath, row.cleanPath ?? ''].map((to) => ({ from: row.sourcePath, to }))
            : [],
        )
        .filter(({ to }) => !leftOut.has(to));
      for (const { to } of made) leftOut.add(to);
      useWorkspaceStore().leaveOutExported(made);
    }
    const follow = (progress: BatchExportProgress) => {
      const { jobId, completed, status, sourcePath } = progress;
      if (jobId !== id) return;
      // At once: the folder may be scanned before the batch ends, or the application may not live to see that.
      leaveOut([progress]);
      if (status === 'success') {
        succeeded++;
        const photoId = photoIds[completed - 1];
        if (photoId) useLibraryStore().markExported(photoId);
      }
      // They are finished in the order of the request.
      const currentSourcePath = sourcePaths[completed] ?? sourcePath;
      patchLive(batch, { completed, ratio: completed / total, currentSourcePath });
      patchHistory(id, { succeeded, failed: completed - succeeded });
    };
    const stopFollowing = api.batchExport.onProgress(follow);

    try {
      const summary = await ended;
      if (!summary) {
        batch.value = null;
        removeHistory(id);
        console.info(`[batchExport] job=${id} cancelled before starting (dialog dismissed)`);
        return null;
      }
      const { destDir, failed, cancelled } = summary;
      // Those of which only the page before has heard.
      leaveOut(summary.results);
      patchLive(batch, { status: 'done', summary });
      end(id, {
        status: cancelled ? 'cancelled' : 'done',
        succeeded: summary.succeeded,
        failed,
        destDir,
        message: outcomeText(summary),
      });
      console.info(`[batchExport] job=${id} done: ${summary.succeeded}/${total} succeeded, ${failed} failed`);
      return summary;
    } catch (failure) {
      const message = failureText(failure, '导出失败');
      patchLive(batch, { status: 'error', message });
      end(id, { status: 'error', failed: total - succeeded, message });
      console.error(`[batchExport] job=${id} failed:`, message);
      return null;
    } finally {
      stopFollowing();
    }
  }

  /** The batch ends after the photo under way. Single exports can't be cancelled. */
  async function cancel() {
    if (batch.value?.status !== 'running') return;
    patchLive(batch, { cancelling: true });
    await api.batchExport.cancel(batch.value.id);
  }

  function beginSingleExport(name: string, sourcePath: string): string {
    const id = begin(single, 'single', name, 1);
    patchLive(single, { ratio: 0.08, message: '准备导出…', currentSourcePath: sourcePath });
    return id;
  }

  function setSingleExportProgress(ratio: number, message?: string) {
    patchLive(single, { ratio: clamp(ratio, 0, 1), ...(message && { message }) });
  }

  /** Another one may have begun meanwhile. */
  function endSingle(jobId: string, fields: Partial<LiveExport>) {
    if (single.value?.id === jobId) patchLive(single, fields);
  }

  function finishSingleExport(jobId: string, savedPath: string, warnings: readonly string[] = []) {
    const destDir = /^(.*)[\\/]/.exec(savedPath)?.[1] ?? savedPath;
    const message = warnings.join('；');
    endSingle(jobId, { status: 'done', completed: 1, ratio: 1, message: '导出完成' });
    end(jobId, { status: 'done', succeeded: 1, destDir, ...(message && { message }) });
  }

  function failSingleExport(jobId: string, message: string) {
    endSingle(jobId, { status: 'error', ratio: 0, message });
    end(jobId, { status: 'error', failed: 1, message });
  }

  /**
   * `work` exports the photo and answers the written file's path, null when the user chose no place for it. The
   * answer and a failure pass on to the caller.
   */
  async function trackSingleExport(
    name: string,
    sourcePath: string,
    work: () => Promise<string | null>,
  ): Promise<string | null> {
    let id: string | undefined;
    let warnings: string[] = [];
    const stopFollowing = api.editor.onExportProgress?.((event) => {
      if (event.sourcePath && event.sourcePath !== sourcePath) return;
      if (event.phase === 'started') {
        id ??= beginSingleExport(name, sourcePath);
        if (event.ratio !== undefined) setSingleExportProgress(event.ratio, '已选择保存位置…');
      } else if (id) {
        setSingleExportProgress(event.ratio ?? single.value!.ratio, event.message);
        if (event.cleanPath) patchLive(single, { cleanPath: event.cleanPath });
        warnings = event.warnings ?? warnings;
      }
    });
    try {
      const savedPath = await work();
      if (savedPath) {
        const files = [savedPath, single.value?.cleanPath ?? ''];
        useWorkspaceStore().leaveOutExported(files.map((to) => ({ from: sourcePath, to })));
        finishSingleExport((id ??= beginSingleExport(name, sourcePath)), savedPath, warnings);
        if (warnings.length > 0) showToast(`已导出「${name}」，${warnings.join('；')}`, { duration: 8000 });
      } else if (id) {
        if (single.value?.id === id) single.value = null;
        removeHistory(id);
      }
      return savedPath;
    } catch (failure) {
      const message = failureText(failure, '导出失败');
      failSingleExport((id ??= beginSingleExport(name, sourcePath)), message);
      showToast(`「${name}」导出失败：${message}`, { duration: 8000, tone: 'error' });
      throw failure;
    } finally {
      stopFollowing?.();
    }
  }

  /** Forgets how ended jobs went; their rows stay. */
  function reset() {
    for (const live of [batch, single]) if (live.value?.status !== 'running') live.value = null;
  }

  return {
    history,
    batch,
    single,
    isRunning: computed(() => runningJobs.value.length > 0),
    jobId: ofLatest(({ id }) => id, null),
    status: ofLatest(({ status }) => status, 'idle' as const),
    total: ofLatest(({ total }) => total, 0),
    completed: ofLatest(({ completed }) => completed, 0),
    liveRatio: ofLatest(({ ratio }) => ratio, 0),
    liveProgressPercent: ofLatest(
      ({ status, ratio }) => (status === 'running' ? Math.round(100 * ratio) : 0),
      0,
    ),
    liveMessage: ofLatest(({ message }) => message, null),
    currentSourcePath: ofLatest(({ currentSourcePath }) => currentSourcePath, null),
    error: ofLatest(({ status, message }) => (status === 'error' ? message : null), null),
    summary: ofLatest(({ summary }) => summary, null),
    listShown,
    runningJobs,
    finishedJobs,
    liveExport,
    start,
    resume,
    cancel,
    beginSingleExport,
    setSingleExportProgress,
    finishSingleExport,
    failSingleExport,
    trackSingleExport,
    patchHistory,
    addToMessage,
    removeHistory,
    clearFinishedHistory,
    reset,
  };
});

/** What went wrong, for the list: the photos are named only until the batch's dialog closes. */
function outcomeText({ results, warned }: BatchExportSummary): string | undefined {
  const errors = results.flatMap((row) => (row.status === 'error' ? photoErrorText(row.error) : []));
  const reasons = [...new Set(errors)].slice(0, REASONS_AT_MOST).join('、');
  return [reasons, warned > 0 && `${warned} 张有未生效效果`].filter(Boolean).join('，') || undefined;
}

function loadHistory(): ExportHistoryJob[] {
  const stored = loadStored(HISTORY_STORAGE_KEY, '[batchExport] failed to load history', Array.isArray);
  const rows = ((stored ?? []) as unknown[]).filter(isRecord) as unknown as ExportHistoryJob[];
  // What still ran has ended with the application.
  return rows
    .slice(0, HISTORY_LIMIT)
    .map((row) =>
      row.status === 'running'
        ? { ...row, status: 'cancelled', finishedAt: row.finishedAt ?? Date.now() }
        : row,
    );
}
