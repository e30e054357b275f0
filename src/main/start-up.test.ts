import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { formatOrtFeatureError } from '#shared/ort-load-error';
import { assetPath } from './asset-scheme';
import {
  createRuntimeLoader,
  isOrtNativeLoadError,
  pathHasNonAscii,
  prependOrtNativeDirToPath,
  stageOrtNativeDir,
} from './editor/onnx-runtime-loader';
import { mountedMacAppBundlePath } from './mac-install-location';
import {
  resolvePackagedMainSibling,
  resolvePackagedPreload,
  resolvePackagedRenderer,
  unpackedPath,
} from './packaged-out-path';

const windowsFailure = String.raw`A dynamic link library (DLL) initialization routine failed. \\?\C:\Users\王\onnxruntime_binding.node`;

describe('paths of the built application', () => {
  const windows = String.raw`C:\Apps\Tavio\resources\application.pack\out`;
  test.each([
    [
      `${windows}\\main\\chunks`,
      `${windows}\\preload\\index.js`,
      `${windows}\\renderer\\index.html`,
      `${windows}\\main\\a.js`,
    ],
    [
      '/A.app/Contents/Resources/out/main',
      '/A.app/Contents/Resources/out/preload/index.js',
      '/A.app/Contents/Resources/out/renderer/index.html',
      '/A.app/Contents/Resources/out/main/a.js',
    ],
  ])('from %s', (folder, preload, page, sibling) => {
    expect(resolvePackagedPreload(folder)).toBe(preload);
    expect(resolvePackagedRenderer(folder)).toBe(page);
    expect(resolvePackagedMainSibling(folder, 'a.js')).toBe(sibling);
  });

  test('what must be a real file lies beside the archive', () => {
    expect(unpackedPath(`${windows}\\x.js`)).toBe(
      String.raw`C:\Apps\Tavio\resources\application.pack.unpacked\out\x.js`,
    );
    expect(unpackedPath('/home/me/tavio/out/x.js')).toBe('/home/me/tavio/out/x.js');
  });
});

test.each([
  [
    '/Volumes/Orvane Tavio 0.1.19/Orvane Tavio.app/Contents/MacOS/Orvane Tavio',
    'darwin',
    '/Volumes/Orvane Tavio 0.1.19/Orvane Tavio.app',
  ],
  [
    '/private/var/folders/x/AppTranslocation/1F/d/Orvane Tavio.app/Contents/MacOS/Orvane Tavio',
    'darwin',
    '/private/var/folders/x/AppTranslocation/1F/d/Orvane Tavio.app',
  ],
  ['/Applications/Orvane Tavio.app/Contents/MacOS/Orvane Tavio', 'darwin', null],
  ['/Volumes/Orvane Tavio 0.1.19/Orvane Tavio.app/Contents/MacOS/Orvane Tavio', 'win32', null],
  ['/Volumes/Photos/example.jpg', 'darwin', null],
])('the bundle of %s on %s', (executable, platform, bundle) => {
  expect(mountedMacAppBundlePath(executable, platform)).toBe(bundle);
});

describe('the inference runtime', () => {
  const path = process.env.PATH;
  const folder = mkdtempSync(join(tmpdir(), 'runtime-'));
  const entry = join(folder, 'dist', 'index.js');
  const nativeFolder = join(folder, 'bin', 'napi-v6', process.platform, process.arch);
  mkdirSync(nativeFolder, { recursive: true });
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
    rmSync(folder, { recursive: true });
  });

  const dlopen = (message: string) => Object.assign(new Error(message), { code: 'ERR_DLOPEN_FAILED' });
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
    expect(stageOrtNativeDir('/tmp/onnx-ascii-bin')).toBe('/tmp/onnx-ascii-bin');
  });
});

test.each([
  ['pellux-asset://mediapipe/wasm/a.js', '/r/mediapipe/wasm/a.js'],
  ['pellux-asset://mediapipe/../../secret', '/r/mediapipe/secret'],
  ['pellux-asset://mediapipe/%2e%2e/%2e%2e/secret', '/r/mediapipe/secret'],
  ['pellux-asset://mediapipe/..%2f..%2fsecret', null],
  ['pellux-asset://mediapipe/x/..%2f..%2f..%2fmediapipe-other/a', null],
  ['pellux-asset://mediapipe/a%00.js', null],
  ['pellux-asset://mediapipe/%ff', null],
  ['pellux-asset://elsewhere/a.js', null],
])('%s stays inside the vision runtime', (address, path) => {
  expect(assetPath('/r/mediapipe', new URL(address))).toBe(path);
});
