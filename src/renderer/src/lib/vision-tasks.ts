import { errorMessage } from '#shared/error-message';
import { processingFailureMessage } from '#shared/processing-failure';

// The worker's end of `vision-runtime.ts`.

export type VisionTasks = Record<string, (...args: never[]) => unknown>;

export type MessageToVision =
  | { id: number; task: string; args: unknown[] }
  | { file: string; blob: Blob }
  | { file: string; error: string }
  | { pause: boolean };
export type MessageFromVision =
  { id: number; result: unknown } | { id: number; error: string } | { file: string };

const tell = (message: MessageFromVision) => postMessage(message);

interface Wanted {
  resolve(file: Blob): void;
  reject(reason: Error): void;
}
const wanted = new Map<string, Wanted>();

/** What to call when the page has no more need for the machine. */
let goOn: (() => void)[] = [];
let isPaused = false;

function pause(now: boolean) {
  isPaused = now;
  if (now) return;
  for (const next of goOn) next();
  goOn = [];
}

/** Each look shares the machine's graphics with the page's frames: between two of them the hand has its turn. */
async function giveWay() {
  // Only then is heard what the page has said meanwhile.
  await new Promise((resolve) => setTimeout(resolve));
  if (isPaused) await new Promise<void>((resolve) => goOn.push(resolve));
}

export function serveVision(tasks: VisionTasks) {
  addEventListener('message', async ({ data }: MessageEvent<MessageToVision>) => {
    if ('pause' in data) return pause(data.pause);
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
type Files = Record<'wasmLoaderPath' | 'wasmBinaryPath', string>;

/** What the runtime looks for before it starts. */
interface RuntimeGlobals {
  ModuleFactory?: unknown;
  Module?: {
    instantiateWasm(
      imports: WebAssembly.Imports,
      done: (instance: WebAssembly.Instance, program: WebAssembly.Module) => void,
    ): object;
  };
}

/** Its script and its program, for all models: compiling them takes longer than any model. */
let runtime: Promise<{ factory: unknown; program: WebAssembly.Module }> | null = null;

async function loadRuntime() {
  const files = ['js', 'wasm'].map((type) => fetchFile(`wasm/vision_wasm_module_internal.${type}`));
  const [script, program] = await Promise.all(files);
  const address = URL.createObjectURL(script);
  try {
    const { default: factory } = (await import(/* @vite-ignore */ address)) as { default: unknown };
    return { factory, program: await WebAssembly.compile(await program.arrayBuffer()) };
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** The runtime puts itself together in global variables: models load one after the other. */
let lastLoad: Promise<unknown> = Promise.resolve();

/**
 * Looks at pictures with a model that loads when the first one comes. After a failure, to load or to look, it loads
 * anew for the next picture.
 */
export function visionModel<Loaded extends Model, Seen>(
  file: string,
  create: (files: Files, modelAssetBuffer: Uint8Array) => Promise<Loaded>,
  look: (model: Loaded, picture: OffscreenCanvas) => Seen,
): (picture: OffscreenCanvas) => Promise<Seen> {
  let loading: Promise<Loaded> | null = null;

  async function load(): Promise<Loaded> {
    runtime ??= loadRuntime();
    runtime.catch(() => (runtime = null));
    const [bytes, { factory, program }] = await Promise.all([
      fetchFile(`models/${file}`).then((blob) => blob.arrayBuffer()),
      runtime,
    ]).catch(tellUser('MODEL_MISSING'));
    await giveWay();
    const globals = globalThis as RuntimeGlobals;
    globals.ModuleFactory = factory;
    globals.Module = {
      instantiateWasm(imports, done) {
        void WebAssembly.instantiate(program, imports).then((instance) => done(instance, program));
        return {};
      },
    };
    const inHand = { wasmLoaderPath: '', wasmBinaryPath: '' };
    const model = await create(inHand, new Uint8Array(bytes)).catch(tellUser('MODEL_LOAD_FAILED'));
    await giveWay();
    // The first look takes many times as long as the next one.
    const nothing = new OffscreenCanvas(256, 256);
    nothing.getContext('2d');
    look(model, nothing);
    return model;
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
      const model = await mine;
      await giveWay();
      return look(model, picture);
    } catch (error) {
      if (loading === mine) loading = null;
      void mine.then((model) => model.close()).catch(() => {});
      throw error;
    }
  };
}
