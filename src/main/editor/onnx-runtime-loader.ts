import { readdirSync } from 'node:fs';
import { createRequire } from 'node:module';
import { delimiter, dirname, join } from 'node:path';
import type * as Ort from 'onnxruntime-node';
import { classifyAiError } from '#shared/ai-runtime';
import { PROGRAM_NAME } from '#shared/build-info';
import { errorCode } from '#shared/error-message';
import { ORT_UNAVAILABLE_TEXT, isOrtNativeLoadText } from '#shared/ort-load-error';
import { applicationFolders } from '#shell/folders';
import { unpackedPath } from '../packaged-out-path';
import { ownCopyOf } from './runtime-copy';

/**
 * The only module that loads the inference runtime, and only when a model is first needed: its native
 * part can fail on a machine, and then everything else must go on.
 */
export type OnnxRuntime = typeof Ort;

export interface RuntimeSource {
  resolve(name: string): string;
  load(path: string): unknown;
}

export function createRuntimeLoader(source: RuntimeSource) {
  let runtime: OnnxRuntime | null = null;
  let loadError: unknown = null;

  function resolveOrtNativeDir(): string | null {
    try {
      const packageFolder = dirname(dirname(unpackedPath(source.resolve('onnxruntime-node'))));
      const build = readdirSync(join(packageFolder, 'bin')).find((name) => name.startsWith('napi-'));
      return build ? join(packageFolder, 'bin', build, process.platform, process.arch) : null;
    } catch {
      return null;
    }
  }

  function loadOnnxRuntime(): OnnxRuntime | null {
    if (runtime) return runtime;
    // It would number the machine, and keep a record of its use to be sent to its maker.
    process.env.ORT_DISABLE_TELEMETRY = '1';
    try {
      const folder = resolveOrtNativeDir();
      if (folder) {
        const used = process.platform === 'win32' ? stageOrtNativeDir(folder) : folder;
        prependOrtNativeDirToPath(used);
        if (used !== folder) useBindingOf(used, folder);
      }
      runtime = source.load(unpackedPath(source.resolve('onnxruntime-node'))) as OnnxRuntime;
      loadError = null;
    } catch (error) {
      loadError = error;
    }
    return runtime;
  }

  return {
    resolveOrtNativeDir,
    loadOnnxRuntime,
    getOnnxRuntimeLoadError: () => loadError,
    getOrt(): OnnxRuntime {
      const loaded = loadOnnxRuntime();
      if (loaded) return loaded;
      // The cause stays behind when the failure leaves its process.
      const { code } = classifyAiError(loadError);
      throw Object.assign(new Error(ORT_UNAVAILABLE_TEXT, { cause: loadError }), { code });
    },
  };
}

const nodeRequire = createRequire(import.meta.url);

export const { resolveOrtNativeDir, loadOnnxRuntime, getOnnxRuntimeLoadError, getOrt } = createRuntimeLoader({
  resolve: (name) => nodeRequire.resolve(name),
  load: (path) => nodeRequire(path),
});

/** Windows tells the failure in its text; elsewhere it is the loader's code with the runtime's name beside it. */
export function isOrtNativeLoadError(error: unknown): boolean {
  for (let at = error, depth = 0; at instanceof Error && depth < 8; at = at.cause, depth++) {
    if (isOrtNativeLoadText(at.message)) return true;
    if (errorCode(at) === 'ERR_DLOPEN_FAILED' && at.message.includes('onnxruntime')) return true;
  }
  return false;
}

let guarded = false;

export function installOrtUncaughtGuard(): void {
  if (guarded) return;
  guarded = true;
  process.on('uncaughtException', (error) => {
    if (isOrtNativeLoadError(error)) {
      console.error('[ai] the inference runtime failed to load; AI features are off:', error);
    } else if (process.listenerCount('uncaughtException') === 1) {
      // Listening took the default away: end as Node would have.
      console.error(error);
      process.exit(1);
    }
  });
}

// eslint-disable-next-line no-control-regex
export const pathHasNonAscii = (path: string) => /[^\x00-\x7f]/.test(path);

/** On Windows the runtime's library fails to start from a folder such as a Chinese user name's. */
export function stageOrtNativeDir(folder: string): string {
  if (!pathHasNonAscii(folder)) return folder;
  const shared = process.env.ProgramData ?? 'C:\\ProgramData';
  return ownCopyOf(folder, {
    shared,
    record: join(applicationFolders(PROGRAM_NAME).cache, 'runtime-copy.json'),
  });
}

const BINDING = 'onnxruntime_binding.node';

/** The package asks for the binding by its place in the package, and the system for the library beside the binding. */
export function useBindingOf(copy: string, folder: string) {
  const [inPackage, inCopy] = [folder, copy].map((place) => nodeRequire.resolve(join(place, BINDING)));
  nodeRequire(inCopy);
  nodeRequire.cache[inPackage] = nodeRequire.cache[inCopy];
}

export function prependOrtNativeDirToPath(folder: string): string {
  const path = process.env.PATH ?? '';
  if (path.split(delimiter)[0] !== folder) process.env.PATH = path ? folder + delimiter + path : folder;
  return process.env.PATH!;
}
