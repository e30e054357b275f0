/*
 * Answers the requests by which photos are exported, one at a time or as a batch, and joins them
 * to those for watermark logos. A batch sits in `jobs` from its request until it has ended or
 * failed, and counts as running once its folder is known. Work that writes files is also held in
 * `underWay`, which the exit waits for after it has told the batches to stop. Both kinds of export
 * share `lastFolder`, where their dialogs start.
 */
import { constants } from 'node:fs';
import { access, mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { BatchExportPhotos, BatchExportRequest, BatchExportSummary } from '#shared/batch-export-types';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { BridgeRegistry } from '#shared/bridge/registry';
import { validatePhotoId } from '#shared/ipc-validators';
import { photoIdForPath } from '#shared/photo-id';
import { removeAbandoned } from '#shell/left-behind';
import type { DesktopShell } from '#shell/port';
import type { PhotoThumbRegistry } from '../../library/photo-thumb-registry';
import { runBatchExport } from '../batch-export';
import { prepareBatchPhoto } from './batch-photo';
import { writeBatchExportDiskSummary } from '../batch-summary';
import { holdExportMemory } from './memory';
import { prepareExport } from './prepare';
import { failureText } from './failure-text';
import { findPhotoEdit, photoEditFolder, readPhotoEdit } from '../photo-edit-cache';
import { exportActivePhoto } from '../preview-session';
import { watermarkHandlers } from './watermark-handlers';
import { watermarkStampFor } from './watermark-stamp';

export interface ExportSurroundings {
  shell: Pick<DesktopShell, 'dialogs' | 'folders' | 'onExit'>;
  push: BridgeRegistry['push'];
  photos: Pick<PhotoThumbRegistry, 'findAssetIdByPath' | 'areInOneProject'>;
}

/**
 * Entered before the folder is chosen, so that a cancel can reach it while the dialog is still
 * open; the batch then finds `cancelled` already set.
 */
interface Job {
  photos: BatchExportPhotos;
  cancelled: boolean;
  /** Once it has a folder. */
  run?: Promise<BatchExportSummary>;
}

export function exportHandlers({ shell, push, photos }: ExportSurroundings) {
  const { dialogs, folders } = shell;
  const editFolder = photoEditFolder(folders);
  const jobs = new Map<string, Job>();
  // A job whose dialog is still open has no `run` and is passed over.
  const runningJob = () => [...jobs.values()].find(({ run }) => run !== undefined);
  /** What writes files now: no longer asking where to, and not done yet. */
  const underWay = new Set<Promise<unknown>>();
  /** Where the user has put a file last. */
  let lastFolder = folders.pictures;

  /** With the ids of now: the user may open another project with the same files before the batch comes to them. */
  function editsOf({ sourcePaths, photoIds }: Pick<BatchExportRequest, 'sourcePaths' | 'photoIds'>) {
    // `photoIds` runs parallel to `sourcePaths`. An id that is absent or not valid is replaced by
    // the one the registry knows for the path.
    const idOf = (path: string, index: number) => {
      const given = validatePhotoId(photoIds?.[index]);
      return given.ok ? given.value : photos.findAssetIdByPath(path);
    };
    // Worked out at once, not when a photo's turn comes. If a path is given twice, the id of its
    // last place counts.
    const ids = new Map(sourcePaths.map((path, index) => [path, idOf(path, index)]));
    // A photo without any id still gets an edit looked up, under the id made from its path.
    return (sourcePath: string) => {
      const photoId = ids.get(sourcePath);
      return photoId
        ? findPhotoEdit(editFolder, photoId, sourcePath)
        : readPhotoEdit(editFolder, photoIdForPath(sourcePath));
    };
  }
  type ReadEdit = ReturnType<typeof editsOf>;

  async function askForFolder() {
    const folder = await dialogs.openFolder({ title: '选择导出文件夹', startIn: lastFolder });
    if (folder) lastFolder = folder;
    return folder;
  }

  async function runJob(
    request: BatchExportRequest,
    destDir: string,
    job: Job,
    readEdit: ReadEdit,
  ): Promise<BatchExportSummary> {
    const { jobId, sourcePaths, format, quality, alsoExportClean, geomPreflight = [] } = request;
    // Before all else, so that a folder that can't be written to ends the batch before a photo is
    // rendered.
    await makeReady(destDir);
    const stamp = await watermarkStampFor(request.watermark);
    const summary = await holdExportMemory(() =>
      runBatchExport({
        sourcePaths,
        destDir,
        format,
        quality,
        stamp,
        alsoExportClean,
        prepareItem: (sourcePath) => prepareBatchPhoto(sourcePath, request, readEdit),
        onProgress: (event) => push('editor:batchExportProgress', { jobId, ...event }),
        isCancelled: () => job.cancelled,
      }),
    );
    // The photos are done by now, so a failure here is only logged and the caller still gets the
    // result.
    await writeBatchExportDiskSummary(destDir, summary, geomPreflight).catch((error) =>
      console.error('[export] the summary could not be written:', error),
    );
    return summary;
  }

  // Both outcomes lead to `forget`, so this branch never rejects; the error itself reaches whoever
  // awaits `work`.
  function keepTrack(work: Promise<unknown>) {
    underWay.add(work);
    const forget = () => void underWay.delete(work);
    work.then(forget, forget);
  }

  // With the photos under way complete, and a summary that tells how far a batch came.
  shell.onExit(async () => {
    // The flags come first: otherwise the wait below would last until whole batches are through.
    for (const job of jobs.values()) job.cancelled = true;
    await Promise.allSettled(underWay);
  });

  return {
    async 'editor:prepareExport'(params, sourcePath) {
      // A batch at work would wait for it, only to drop it for its own next photo.
      if (runningJob()) return;
      await prepareExport(params, sourcePath, editsOf({ sourcePaths: [sourcePath] }));
    },
    async 'editor:exportImage'(request) {
      const file = await exportActivePhoto(request, {
        dialogs,
        folder: lastFolder,
        photos,
        onProgress: (event) => push('editor:exportProgress', event),
        onWork: keepTrack,
      }).catch(tellUser);
      // Only a place chosen in the dialog is remembered, not one that the request brought along.
      if (file && !request.destDir) lastFolder = dirname(file);
      return file;
    },
    async 'editor:startBatchExport'(request) {
      const { jobId, sourcePaths, photoIds } = request;
      const job: Job = { photos: { jobId, sourcePaths, photoIds }, cancelled: false };
      jobs.set(jobId, job);
      // Before the dialog, as the ids have to be those of the moment of the request.
      const readEdit = editsOf(request);
      try {
        const destDir = request.destDir ?? (await askForFolder());
        // The dialog was dismissed: no error, and `finally` still takes the job out.
        if (!destDir) return null;
        job.run = runJob(request, destDir, job, readEdit);
        keepTrack(job.run);
        // The `await` matters: without it `finally` would remove the job while it still runs, and
        // `catch` would miss its errors.
        return await job.run;
      } catch (error) {
        return tellUser(error);
      } finally {
        jobs.delete(jobId);
      }
    },
    'editor:runningBatchExport': () => runningJob()?.photos ?? null,
    'editor:runningBatchExportEnded': async () => (await runningJob()?.run?.catch(tellUser)) ?? null,
    'editor:cancelBatchExport'(jobId) {
      const job = jobs.get(jobId);
      if (job) job.cancelled = true;
    },
    ...watermarkHandlers(shell),
  } satisfies Partial<RequestHandlers>;
}

async function makeReady(folder: string) {
  try {
    // An existing folder is no error here, which is why the right to write is asked for
    // separately. Whatever fails in these steps, the user reads the same sentence, and the cause
    // stays attached.
    await mkdir(folder, { recursive: true });
    await access(folder, constants.W_OK);
    await removeAbandoned(folder);
  } catch (error) {
    throw new Error(`无法写入文件夹：${folder}`, { cause: error });
  }
}

/** The codes are for the rows of a batch. */
function tellUser(error: unknown): never {
  // Turns "SOME_CODE: text" into "text"; a message without such a beginning stays as it is.
  throw new Error(failureText(error).replace(/^[A-Z_]+: /, ''), { cause: error });
}
