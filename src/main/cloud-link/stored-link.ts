import { copyFileSync, readFileSync } from 'node:fs';
import type { CloudLinkBinding } from '#shared/cloud-link-types';
import { isNumber, isText, listOf, orNone, withFields, type Check } from '#shared/data-form';
import { errorCode } from '#shared/error-message';
import { isRecord } from '#shared/is-record';
import { replaceFile } from '#shell/replace-file';
import { renameSync, waitHere } from '#shell/rename';
import { asideOf } from '../aside';
import { inTurn } from '../file-turns';

/** A finished photo on its way to an album. */
export interface UploadJob {
  id: string;
  userId: number;
  albumId: number;
  localPath: string;
  /** Whole: it names the photo in the album. */
  originalFileName: string;
  /** The album's last change that this machine had seen before the export. */
  seenChange?: number;
  /** Others may have sent the photo while the batch was exported. */
  isOfBatch?: boolean;
}

export interface AccountLink {
  binding: CloudLinkBinding;
  enabled: boolean;
  /** Switched off by the album itself, which may be restored. */
  isClosed?: boolean;
  /** The photos that the album had back, as far as was known last. */
  uploadedFileNames?: string[];
}

/** What the link with the albums keeps on this machine. Accounts and albums stand under their numbers. */
interface StoredLink {
  /** Whose session it is, until the service can be asked. */
  userId?: number;
  /** Each account has its own; it rests while another one is signed in. */
  links: Record<number, AccountLink>;
  /** An album keeps its folder, whatever it is called later. */
  folders: Record<number, string>;
  /** A restart goes on with them. */
  uploads: UploadJob[];
}

const isLink = withFields({
  binding: withFields({ albumId: isNumber, albumName: isText, downloadDir: isText }),
  uploadedFileNames: orNone(listOf(isText)),
});
const isJob = withFields({
  id: isText,
  userId: isNumber,
  albumId: isNumber,
  localPath: isText,
  originalFileName: isText,
});

/** A disk that was full may have room again. */
const RETRY_MS = 5000;

export function openStoredLink(file: string) {
  const { stored, problem, mayWrite } = readLink(file);
  let hasChanged = false;
  let retry: NodeJS.Timeout | undefined;

  async function write() {
    if (!hasChanged || !mayWrite) return;
    hasChanged = false;
    clearTimeout(retry);
    try {
      await replaceFile(file, JSON.stringify(stored));
    } catch (error) {
      console.error('[cloud-link] the link was not saved:', error);
      hasChanged = true;
      retry = setTimeout(saved, RETRY_MS).unref();
    }
  }
  /** Settles when all that was saved is on the disk, or was refused once more. */
  const saved = () => inTurn(file, write);

  return {
    stored,
    /** Why something of it is lost, for the user. */
    problem,
    saved,
    save() {
      hasChanged = true;
      void saved();
    },
  };
}

/** What can't be used is kept beside the file: the next write would be its end. */
function readLink(file: string) {
  const stored: StoredLink = { links: {}, folders: {}, uploads: [] };
  try {
    const text = readPatiently(file);
    if (text === null) return { stored, mayWrite: true };
    if (take(text, stored)) return { stored, mayWrite: true };
    copyFileSync(file, asideOf(file));
  } catch (error) {
    console.error('[cloud-link] the link could not be read:', error);
    try {
      renameSync(file, asideOf(file));
    } catch {
      const problem = '云空间联动的记录无法读取，本次的绑定不会保存。请检查磁盘后重新启动';
      return { stored, problem, mayWrite: false };
    }
  }
  const problem = '云空间联动的记录有损坏，原文件已另存。请检查绑定的相册，并重新回传尚未上传的照片';
  return { stored, problem, mayWrite: true };
}

const TRIES = 3;
const PAUSE_MS = 100;

/** Null when there is no such file. Another program may just hold it. */
function readPatiently(file: string, tries = TRIES): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    if (tries === 1) throw error;
    waitHere(PAUSE_MS);
    return readPatiently(file, tries - 1);
  }
}

/** Answers whether all of it could be used: records of another form would end the application at each start. */
function take(text: string, stored: StoredLink): boolean {
  let isWhole = true;
  const only = <Entry>(entries: unknown, isUsable: Check): Record<number, Entry> => {
    const isList = typeof entries === 'object' && entries !== null;
    const found = Object.entries(isList ? entries : {});
    const usable = found.filter(([, entry]) => isUsable(entry));
    if (usable.length < found.length || !isList) isWhole = false;
    return Object.fromEntries(usable);
  };
  let read: unknown;
  try {
    read = JSON.parse(text);
  } catch {
    return false;
  }
  if (!isRecord(read)) return false;
  const { userId, links, folders, uploads } = read;
  if (isNumber(userId)) stored.userId = userId as number;
  stored.links = only(links, isLink);
  stored.folders = only(folders, isText);
  stored.uploads = Object.values(only<UploadJob>(uploads, isJob));
  return isWhole;
}
