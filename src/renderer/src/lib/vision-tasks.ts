import { errorMessage } from '#shared/error-message';
import { processingFailureMessage } from '#shared/processing-failure';

// The worker's end of `vision-runtime.ts`.

export type VisionTasks = Record<string, (...args: never[]) => unknown>;

export type MessageToVision =
  | { id: number; task: string; args: unknown[] }
  | { file: string; blob: Blob }
  | { file: string; error: string };
export type MessageFromVision =
  { id: number; result: unknown } | { id: number; error: string } | { file: string };

const tell = (message: MessageFromVision) => postMessage(message);

interface Wanted {
  resolve(file: Blob): void;
  reject(reason: Error): void;
}
const wanted = new Map<string, Wanted>();

export function serveVision(tasks: VisionTasks) {
  addEventListener('message', async ({ data }: MessageEvent<MessageToVision>) => {
    if ('file' in data) {
      const { resolve, reject } = wanted.get(data.file)!;
      if ('blob' in data) resolve(data.blob);
      else reject(new Error(data.error));
      return;
    }
    const { id, task, args } = data;
    try {
      tell({ id, result: await tasks[task](...(args as never[])) });
    } catch (error) {
      tell({ id, error: errorMessage(error) });
    }
  });
}

/** The page fetches it. Nothing asks for the same file twice at once. */
function fetchFile(file: string): Promise<Blob> {
  return new Promise((resolve, reject) => {
    wanted.set(file, { resolve, reject });
    tell({ file });
  });
}

interface Model {
  close(): void;
}
interface Runtime {
  wasmLoaderPath: string;
  wasmBinaryPath: string;
}

/** Its script and its program, for all models. */
let runtimeFiles: Promise<Blob[]> | null = null;

function fetchRuntime(): Promise<Blob[]> {
  runtimeFiles ??= Promise.all(
    ['js', 'wasm'].map((type) => fetchFile(`wasm/vision_wasm_module_internal.${type}`)),
  ).catch((error) => {
    runtimeFiles = null;
    throw error;
  });
  return runtimeFiles;
}

/** The runtime puts itself together in global variables: models load one after the other. */
let lastLoad: Promise<unknown> = Promise.resolve();

/**
 * Looks at pictures with a model that loads when the first one comes. After a failure, to load or to look, it loads
 * anew for the next picture.
 */
export function visionModel<Loaded extends Model, Seen>(
  file: string,
  create: (runtime: Runtime, modelAssetBuffer: Uint8Array) => Promise<Loaded>,
  look: (model: Loaded, picture: OffscreenCanvas) => Seen,
): (picture: OffscreenCanvas) => Promise<Seen> {
  let loading: Promise<Loaded> | null = null;

  async function load(): Promise<Loaded> {
    const [bytes, runtime] = await Promise.all([
      fetchFile(`models/${file}`).then((blob) => blob.arrayBuffer()),
      fetchRuntime(),
    ]).catch(tellUser('MODEL_MISSING'));
    // A module runs once for each address, and each model needs a runtime of its own.
    const [wasmLoaderPath, wasmBinaryPath] = runtime.map((blob) => URL.createObjectURL(blob));
    try {
      const model = await create({ wasmLoaderPath, wasmBinaryPath }, new Uint8Array(bytes)).catch(
        tellUser('MODEL_LOAD_FAILED'),
      );
      // The first look takes many times as long as the next one.
      const nothing = new OffscreenCanvas(256, 256);
      nothing.getContext('2d');
      look(model, nothing);
      return model;
    } finally {
      URL.revokeObjectURL(wasmLoaderPath);
      URL.revokeObjectURL(wasmBinaryPath);
    }
  }

  /** The user reads a few words, the log the reason. */
  const tellUser = (code: 'MODEL_MISSING' | 'MODEL_LOAD_FAILED') => (reason: unknown) => {
    console.error(`[vision] ${file}:`, reason);
    throw new Error(processingFailureMessage(code));
  };

  return async (picture) => {
    if (!loading) {
      loading = lastLoad.then(load);
      lastLoad = loading.catch(() => {});
    }
    const mine = loading;
    try {
      return look(await mine, picture);
    } catch (error) {
      if (loading === mine) loading = null;
      void mine.then((model) => model.close()).catch(() => {});
      throw error;
    }
  };
}
