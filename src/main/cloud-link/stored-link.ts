import { readFileSync } from 'node:fs';
import type { CloudLinkBinding } from '#shared/cloud-link-types';
import { errorCode } from '#shared/error-message';
import { isRecord } from '#shared/is-record';
import { replaceFile } from '#shell/replace-file';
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

/** A disk that was full may have room again. */
const RETRY_MS = 5000;

export function openStoredLink(file: string) {
  const stored: StoredLink = { links: {}, folders: {}, uploads: [] };
  let hasChanged = false;
  let retry: NodeJS.Timeout | undefined;
  try {
    const read: unknown = JSON.parse(readFileSync(file, 'utf8'));
    const { userId, links, folders, uploads } = isRecord(read) ? (read as unknown as StoredLink) : stored;
    stored.userId = userId;
    if (isRecord(links)) stored.links = links;
    if (isRecord(folders)) stored.folders = folders;
    if (Array.isArray(uploads)) stored.uploads = uploads;
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') {
      console.error('[cloud-link] the link begins anew:', error);
    }
  }

  async function write() {
    if (!hasChanged) return;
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
    saved,
    save() {
      hasChanged = true;
      void saved();
    },
  };
}
