import { randomUUID } from 'node:crypto';
import { mkdir, open, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { flushNames } from './flush-names';
import { rename } from './rename';

interface FileOptions {
  mode?: number;
}

/** Parts are written one after another, which spares joining megabytes. */
type Content = string | Uint8Array | readonly Uint8Array[] | AsyncIterable<Uint8Array>;

/** Whenever the machine stops, the file holds either the old content or the new one; once this ends, the new one. */
export async function replaceFile(file: string, content: Content, options?: FileOptions) {
  await mkdir(dirname(file), { recursive: true });
  await replaceUserFile(file, content, options);
}

/**
 * In a folder that the user has chosen. One that is gone stays so: he has moved it, with the files that are to lie
 * beside this one.
 */
export const replaceUserFile = (file: string, content: Content, options?: FileOptions) =>
  throughTemporaryFile(dirname(file), content, (temporary) => rename(temporary, file), options);

/**
 * Writes the content to the disk, in the folder but under no name of its own, and has it put in its place. The folder
 * must be there.
 */
export async function throughTemporaryFile<Result>(
  folder: string,
  content: Content,
  place: (temporary: string) => Promise<Result>,
  { mode }: FileOptions = {},
): Promise<Result> {
  const temporary = temporaryPath(folder);
  let result: Result;
  try {
    const handle = await open(temporary, 'wx', mode);
    try {
      for (const part of Array.isArray(content) ? content : [content]) await handle.writeFile(part);
      await handle.sync();
    } finally {
      await handle.close();
    }
    result = await place(temporary);
  } finally {
    await rm(temporary, { force: true });
  }
  await flushNames(folder);
  return result;
}

const [PREFIX, SUFFIX] = ['.pellux-', '.tmp'];

/** Not after the file's own name, which may be as long as a name can be. */
export const temporaryPath = (folder: string) => join(folder, `${PREFIX}${randomUUID()}${SUFFIX}`);

export const isTemporary = (name: string) => name.startsWith(PREFIX) && name.endsWith(SUFFIX);
