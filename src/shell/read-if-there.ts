import { readFile } from 'node:fs/promises';
import { errorCode } from '#shared/error-message';

/** Null when there is no such file. Any other failure means that it is there, and must not be written over. */
export async function readIfThere(file: string): Promise<Buffer | null> {
  try {
    return await readFile(file);
  } catch (error) {
    // A name that is too long for the disk has never been written to it.
    if (['ENOENT', 'ENAMETOOLONG'].includes(errorCode(error)!)) return null;
    throw error;
  }
}
