import { readdir, rm, stat } from 'node:fs/promises';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { localOriginalName } from '#shared/album-photo-names';
import type { PendingOriginal } from '#shared/album-service-wire';
import type { BridgeRegistry } from '#shared/bridge/registry';
import type { CloudTransferItem } from '#shared/cloud-link-types';
import { errorCode, errorMessage } from '#shared/error-message';
import { isPhotoFile } from '#shared/photo-files';
import { systemErrorText } from '#shared/system-error-text';
import { flushNames } from '#shell/flush-names';
import { rename } from '#shell/rename';
import type { HeldSession } from '../auth/held-session';
import type { AlbumService, ServiceAnswer } from '../net/album-service';
import { fileIn, isFolder } from './album-folder';
import { transferFailureText } from './failure-text';
import type { TransferList } from './transfer-list';
import { createTurns } from '../turns';

const AT_ONCE = 3;
const LISTED_AT_ONCE = 100;
/** The page takes new photos in together: each time costs it a look at its whole list. */
const TELL_EVERY_MS = 1000;
/** After a refusal, each try waits twice as long as the one before. */
const FIRST_PAUSE_MS = 60_000;
const LONGEST_PAUSE_MS = 60 * 60_000;
const partialName = ({ recordId }: Pick<PendingOriginal, 'recordId'>) => `.pellux-${recordId}.part`;
const isPartial = /^\.pellux-\d+\.part$/;

export interface OriginalsOptions {
  service: AlbumService;
  session: HeldSession;
  push: BridgeRegistry['push'];
  transfers: TransferList;
}

export interface OriginalsTarget {
  albumId: number;
  folder: string;
  signal: AbortSignal;
}

/** Null: the session has ended. Otherwise the answer that ended the pass, ok when nothing is left. */
export type PassEnd = ServiceAnswer | null;

const downloadId = (recordId: number) => `download-${recordId}`;

/** Brings the album's originals that wait for this machine into its folder. */
export function createOriginals({ service, session, push, transfers }: OriginalsOptions) {
  const inTurn = createTurns(AT_ONCE);
  /** Those that the service refuses, by their rows. */
  const pauses = new Map<string, { ms: number; until: number }>();
  const isDue = ({ recordId }: PendingOriginal) =>
    (pauses.get(downloadId(recordId))?.until ?? 0) <= performance.now();

  function rowOf({ recordId, fileName }: PendingOriginal, folder: string) {
    const name = localOriginalName(recordId, fileName);
    return {
      id: downloadId(recordId),
      kind: 'download',
      fileName: name,
      localPath: fileIn(folder, name),
      status: 'queued',
      progress: 0,
    } satisfies CloudTransferItem;
  }

  /**
   * A program, or a link to one, would lie among the photos to be opened by a double click. It is told once, and counts
   * as fetched.
   */
  function leaveOut(row: ReturnType<typeof rowOf>) {
    transfers.put({ ...row, localPath: undefined, status: 'skipped', error: '不是照片' });
    return { path: row.localPath, isNew: false };
  }

  /** Answers the file, or null when the original isn't here. */
  async function fetch(
    item: PendingOriginal,
    { folder, signal }: OriginalsTarget,
  ): Promise<{ path: string; isNew: boolean } | null> {
    const { recordId, size } = item;
    const row = rowOf(item, folder);
    const path = row.localPath;
    if (!isPhotoFile(path)) return leaveOut(row);
    if (await isThere(path)) {
      transfers.put({ ...row, status: 'skipped', progress: 1 });
      return { path, isNew: false };
    }
    const partial = join(folder, partialName(item));
    try {
      transfers.put({ ...row, status: 'running' });
      await forgetIfDoubtful(partial);
      const answer = await session.run((token) =>
        service.downloadOriginal(
          { token, recordId, file: partial, size },
          { signal, onProgress: (done, total) => transfers.progress(row, done / total) },
        ),
      );
      if (!answer || signal.aborted) return null;
      if (!answer.ok) {
        const ms = Math.min((pauses.get(row.id)?.ms ?? FIRST_PAUSE_MS / 2) * 2, LONGEST_PAUSE_MS);
        pauses.set(row.id, { ms, until: performance.now() + ms });
        transfers.put({ ...row, status: 'failed', error: answer.message || '下载失败' });
        return null;
      }
      pauses.delete(row.id);
      // The answer knows the name best.
      const named = rowOf({ ...item, fileName: answer.data?.fileName ?? item.fileName }, folder);
      if (!isPhotoFile(named.localPath)) {
        await rm(partial, { force: true });
        return leaveOut(named);
      }
      await rename(partial, named.localPath);
      transfers.put({ ...named, status: 'success', progress: 1 });
      return { path: named.localPath, isNew: true };
    } catch (error) {
      if (signal.aborted) return null;
      console.error(`[cloud-link] ${row.fileName}:`, error);
      transfers.put({ ...row, status: 'failed', error: transferFailureText(error) });
      // A disk that is full, or away, is no better for the next one.
      if (systemErrorText(error) || errorCode(error) === 'ENOENT') throw error;
      return null;
    }
  }

  /** Goes on until nothing waits that wasn't tried. */
  async function fetchAll(target: OriginalsTarget): Promise<PassEnd> {
    const { albumId, folder, signal } = target;
    /** Tried, and still waiting as far as the service knows. */
    const tried = new Set<number>();
    let saved: { recordId: number; path: string; isNew: boolean }[] = [];
    async function tell() {
      const told = saved;
      saved = [];
      if (told.length === 0) return;
      const paths = told.filter(({ isNew }) => isNew).map(({ path }) => path);
      if (paths.length > 0) push('cloudLink:downloaded', { albumId, paths });
      // The service sends none again that was confirmed.
      const areKept = await flushNames(folder).then(
        () => true,
        (error) => console.error('[cloud-link] the disk may have lost originals:', error),
      );
      if (!areKept) return;
      const recordIds = told.map(({ recordId }) => recordId);
      const answer = await session.ask('confirmOriginals', { args: { albumId, recordIds } });
      if (answer?.ok) recordIds.forEach((id) => tried.delete(id));
    }
    const timer = setInterval(() => void tell(), TELL_EVERY_MS);
    try {
      while (!signal.aborted) {
        // These may stand first in each list.
        const limit = LISTED_AT_ONCE + tried.size + pauses.size;
        const answer = await session.ask('listPendingOriginals', { args: { albumId, limit } });
        if (!answer?.ok) return answer;
        const listed = (answer.data?.items ?? []).filter(isWhole);
        const items = listed.filter((item) => !tried.has(item.recordId) && isDue(item));
        if (items.length === 0) {
          if (listed.length < limit) await removePartials(folder, listed);
          return answer;
        }
        if (!(await isFolder(folder))) {
          return { ok: false, message: `找不到相册文件夹“${folder}”，请连接所在的磁盘后重试` };
        }
        for (const item of items.toReversed()) transfers.put(rowOf(item, folder));
        let failure: unknown;
        await Promise.all(
          items.map((item) =>
            inTurn(async () => {
              if (failure || signal.aborted) return;
              tried.add(item.recordId);
              try {
                const file = await fetch(item, target);
                if (file) saved.push({ recordId: item.recordId, ...file });
              } catch (error) {
                failure ??= error;
              }
            }),
          ),
        );
        if (failure) return { ok: false, message: transferFailureText(failure) };
        await tell();
      }
      return null;
    } finally {
      clearInterval(timer);
      await tell();
    }
  }

  return {
    fetchAll,
    /** The next pass tries it again; without an id, all of them. */
    forgetRefusal(id?: string) {
      if (id === undefined) pauses.clear();
      else pauses.delete(id);
    },
  };
}

/** Of originals that wait no longer: another machine has sent them back finished, or the album was unbound. */
export async function removePartials(folder: string, waiting: readonly PendingOriginal[] = []) {
  const kept = new Set(waiting.map(partialName));
  for (const name of await readdir(folder).catch(() => [])) {
    if (!isPartial.test(name) || kept.has(name)) continue;
    await rm(join(folder, name), { force: true }).catch((error) =>
      console.error('[cloud-link] half a download stays:', errorMessage(error)),
    );
  }
}

/** It becomes part of a path, and no more is loaded than it tells. */
const isWhole = ({ recordId, fileName, size }: PendingOriginal) =>
  Number.isSafeInteger(recordId) && typeof fileName === 'string' && Number.isSafeInteger(size);

const isThere = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );

/** A machine that lost its power may have kept less of a file than its size tells. */
async function forgetIfDoubtful(partial: string) {
  const modifiedAt = await stat(partial).then(
    ({ mtimeMs }) => mtimeMs,
    () => Infinity,
  );
  if (modifiedAt < Date.now() - uptime() * 1000) await rm(partial, { force: true });
}
