import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { errorMessage, errorOf } from '#shared/error-message';
import { resourcesDir } from '../resources-dir';

/** Where model files lie, the first that has one counts. `PELLUX_MODELS_DIR` is laid out as `resources` is. */
export function modelFolders(): string[] {
  const { PELLUX_MODELS_DIR } = process.env;
  return PELLUX_MODELS_DIR ? [resolve(PELLUX_MODELS_DIR), resourcesDir] : [resourcesDir];
}

/**
 * The path of a model file, such as "face-detect/face_boxes.onnx", whether or not it is there. Of several that serve
 * the same end, the first one that is there.
 */
export function modelPath(...names: [string, ...string[]]): string {
  const paths = names.flatMap((name) => modelFolders().map((folder) => join(folder, name)));
  return paths.find((path) => existsSync(path)) ?? paths.at(-1)!;
}

/** For the tables and descriptions beside a model: without them it is as good as missing. */
export async function readModelFile(path: string): Promise<Buffer> {
  try {
    return await readFile(path);
  } catch (error) {
    throw modelMissing(path, error);
  }
}

/** Also for a file that is cut off, or another one than the program expects. Its text is for the log alone. */
export const modelMissing = (path: string, reason: unknown): Error =>
  errorOf({ message: `${basename(path)}: ${errorMessage(reason)}`, code: 'AI_MODEL_MISSING' });
