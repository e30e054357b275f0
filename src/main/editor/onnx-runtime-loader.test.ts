/*
 * Checks that the inference runtime is loaded once, and that its failures are recognised and put
 * into words fit for the user. Two tests build a loader from a fake `resolve` and `load` over a
 * temporary package folder; another runs the real runtime on a model from the resources. The
 * second test removes the shared folder, so the first has to run before it.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { formatOrtFeatureError } from '#shared/ort-load-error';
import {
  createRuntimeLoader,
  getOrt,
  isOrtNativeLoadError,
  pathHasNonAscii,
  prependOrtNativeDirToPath,
  stageOrtNativeDir,
} from './onnx-runtime-loader';

const windowsFailure = String.raw`A dynamic link library (DLL) initialization routine failed. \\?\C:\Users\王\onnxruntime_binding.node`;

describe('the inference runtime', () => {
  const path = process.env.PATH;
  const folder = mkdtempSync(join(tmpdir(), 'runtime-'));
  // Two `dirname` steps up from here give the package folder, where the loader looks for
  // `bin/napi-*`. The file itself is never made, as `load` is faked.
  const entry = join(folder, 'dist', 'index.js');
  const nativeFolder = join(folder, 'bin', 'napi-v6', process.platform, process.arch);
  mkdirSync(nativeFolder, { recursive: true });
  // Loading puts a folder in front of PATH for the whole process, so it is put back after each
  // test.
  afterEach(() => void (process.env.PATH = path));

  test('is loaded once, and later failures do not reach it', () => {
    const load = vi
      .fn()
      .mockReturnValueOnce({ name: 'runtime' })
      .mockImplementation(() => {
        throw new Error('gone');
      });
    const loader = createRuntimeLoader({ resolve: () => entry, load });
    expect(loader.resolveOrtNativeDir()).toBe(nativeFolder);
    // A second call of `load` would throw; the loader returns the runtime it has kept before
    // getting that far.
    expect(loader.loadOnnxRuntime()).toBe(loader.loadOnnxRuntime());
    expect(loader.getOrt()).toEqual({ name: 'runtime' });
    expect(load).toHaveBeenCalledTimes(1);
    expect(process.env.PATH!.split(delimiter)[0]).toBe(nativeFolder);
    expect(prependOrtNativeDirToPath(nativeFolder)).toBe(process.env.PATH);
  });

  test('that fails to load is told without its raw text, and keeps its cause', () => {
    const loader = createRuntimeLoader({
      resolve: () => entry,
      load: () => {
        throw new Error(windowsFailure);
      },
    });
    expect(loader.loadOnnxRuntime()).toBeNull();
    expect(isOrtNativeLoadError(loader.getOnnxRuntimeLoadError())).toBe(true);
    expect(() => loader.getOrt()).toThrow(/^AI 一键调色暂时不可用：推理库未能加载。$/);
    // The runtime is still null after a failure, so each `getOrt` tries to load again and throws a
    // new error.
    expect(() => loader.getOrt()).toThrow(expect.objectContaining({ code: 'AI_RUNTIME_MISSING' }));
    rmSync(folder, { recursive: true });
  });

  test('keeps no record of the machine for its maker', async () => {
    const home = mkdtempSync(join(tmpdir(), 'runtime-home-'));
    vi.stubEnv('HOME', home);
    vi.stubEnv('XDG_CACHE_HOME', '');
    // The first use of the real loader here: it switches telemetry off before loading, and the
    // home is looked at once a session exists.
    await getOrt().InferenceSession.create('resources/face-detect/face_boxes.onnx');
    expect(readdirSync(home)).toEqual([]);
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });

  const dlopen = (message: string) => Object.assign(new Error(message), { code: 'ERR_DLOPEN_FAILED' });
  // The wrapped case has its code only on the cause, so the chain must be followed; the libvips
  // one has the code but not the runtime's name.
  test.each([
    ['Windows', new Error(windowsFailure), true],
    ['Linux', dlopen('libonnxruntime.so.1: cannot open shared object file'), true],
    ['wrapped', new Error('推理库未能加载', { cause: dlopen('/x/onnxruntime_binding.node: bad') }), true],
    ['another addon', dlopen('libvips.so: cannot open shared object file'), false],
    ['a missing file', new Error('ENOENT: no such file'), false],
  ])('its native load failure is recognised: %s', (_, error, recognised) => {
    expect(isOrtNativeLoadError(error)).toBe(recognised);
  });

  test('the user sees nothing of the raw text', () => {
    const raw = `Error invoking remote method 'editor:runAutoColor': Error: ${windowsFailure}`;
    expect(formatOrtFeatureError(raw)).toMatch(/^AI 一键调色暂时不可用(?!.*(onnxruntime|Error|C:))/);
  });

  test('a folder is staged only for the sake of its name', () => {
    expect(pathHasNonAscii('C:\\Users\\wang')).toBe(false);
    expect(pathHasNonAscii('C:\\Users\\王')).toBe(true);
    // An ASCII path is returned before anything is copied, so this folder needn't exist.
    expect(stageOrtNativeDir('/tmp/onnx-ascii-bin')).toBe('/tmp/onnx-ascii-bin');
  });
});
