/** What the parity tools share: their folders, their records, their hashes. */
import { createHash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = resolve(fileURLToPath(import.meta.url), '../../..');
export const parityFolder = join(root, 'eval/parity');
export const chartsFolder = join(parityFolder, 'charts');
export const photosFolder = join(parityFolder, 'photos');
export const goldenRoot = join(parityFolder, 'golden');
export const reportsFolder = join(parityFolder, 'reports');
/** The run that lies in the repository: what the pictures are meant to look like. */
export const committedRun = join(goldenRoot, '_committed');

/** The first 16 digits tell two contents apart as well as all. */
export const shortHash = (bytes: Uint8Array | string): string =>
  createHash('sha256').update(bytes).digest('hex').slice(0, 16);

export async function writeJson(path: string, record: unknown) {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, `${JSON.stringify(record, null, 2)}\n`);
}

/** A file by a name from a record or from the environment, which must not lead out of the folder. */
export function inFolder(folder: string, name: string): string {
  if (/[\\/]/.test(name) || ['', '.', '..'].includes(name)) throw new Error(`不能用作文件名：${name}`);
  return join(folder, name);
}

/** Each of the valued options takes what follows it, whatever that is; one with nothing behind it is among the others. */
export function readArguments(args: readonly string[], valued: readonly string[]) {
  const values: Record<string, string[]> = {};
  const others: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const takesNext = valued.includes(args[at]) && at + 1 < args.length;
    if (takesNext) (values[args[at]] ??= []).push(args[++at]);
    else others.push(args[at]);
  }
  return {
    all: (option: string) => values[option] ?? [],
    last: (option: string) => values[option]?.at(-1),
    others,
  };
}

export const folderOption = (value: string | undefined, usual: string) =>
  value === undefined ? usual : resolve(value);
