/**
 * `npm run parity:fingerprint [-- --json | --out FILE]`: what lies beneath the application on this machine. Runs before
 * anything is set up: what can't be read yet is told as missing.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import { dirname, extname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isParityMode } from '../native/parity-mode.js';

/**
 * Two steps up from the script, so that what is read below doesn't depend on the folder it is
 * started from.
 */
const root = dirname(dirname(fileURLToPath(import.meta.url)));
const { env } = process;

/**
 * Turns a failure into a value, so that one unreadable thing doesn't cost the whole record. Takes
 * plain and async readers alike; undefined becomes null, and a throw becomes { error }. As that is
 * an object too, callers can ask it for fields and just get undefined.
 */
async function safe(read) {
  try {
    return (await read()) ?? null;
  } catch (error) {
    return { error: error.message };
  }
}

/**
 * Null for a path that is missing or is no file. The digest is cut to its first 16 hex digits, 64
 * bits: enough to compare two machines, but not equal to a full SHA-256 from elsewhere.
 */
function fileHash(path) {
  if (!existsSync(path) || !statSync(path).isFile()) return null;
  const bytes = readFileSync(path);
  return { bytes: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex').slice(0, 16) };
}

/**
 * Hashes by file name, of this folder alone and not of those within it. The extension has to come
 * with its dot and in lower case: '.cube' also finds 'A.CUBE'. A missing folder gives null, one
 * without such files an empty object.
 */
function hashDir(folder, extension) {
  if (!existsSync(folder)) return null;
  const names = readdirSync(folder).filter((name) => extname(name).toLowerCase() === extension);
  // Sorted, since the order of a folder's listing isn't the same on all systems and would make
  // equal folders look different in the JSON.
  const hashes = names.sort().map((name) => [name, fileHash(join(folder, name))]);
  // Drops a folder whose name ends like a file's, for which fileHash answers null.
  return Object.fromEntries(hashes.filter(([, hash]) => hash));
}

const readJson = (path) => JSON.parse(readFileSync(join(root, path), 'utf8'));
/**
 * Reads the version from the package's manifest instead of loading the package, so it is told even
 * where its binary can't be loaded.
 */
const installed = (name) => safe(() => readJson(`node_modules/${name}/package.json`).version);

/** A program's answer; it must be there and succeed. */
function answerOf(program, ...args) {
  // spawnSync doesn't throw by itself: a program that can't be started comes back as error, a
  // failed one as a status other than 0. Both are thrown here for safe to record.
  const { error, status, stdout, stderr } = spawnSync(program, args, { cwd: root, encoding: 'utf8' });
  if (error) throw error;
  if (status !== 0) throw new Error(stderr.trim() || `${program} exited ${status}`);
  return stdout.trim();
}

/**
 * The first program that answers --version with success wins. PELLUX_BROWSER replaces the list
 * instead of heading it, so if that one fails, no other is tried and the answer is null.
 */
function browserVersion() {
  const programs = env.PELLUX_BROWSER
    ? [env.PELLUX_BROWSER]
    : [
        ...['chromium', 'chromium-browser', 'google-chrome', 'microsoft-edge'],
        '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
      ];
  for (const program of programs) {
    // A program that isn't there has the status null, not an exception, and the loop goes on to
    // the next.
    const { status, stdout } = spawnSync(program, ['--version'], { encoding: 'utf8' });
    if (status === 0) return stdout.trim();
  }
  return null;
}

/**
 * Imported only here, inside what safe guards: at the top of the module, a missing sharp would end
 * the script before it could tell anything. The SIMD query has a guard of its own, so its failure
 * leaves the versions in place.
 */
async function imageLibrary() {
  const { default: sharp } = await import('sharp');
  return { ...sharp.versions, simd: await safe(() => sharp.simd()) };
}

/**
 * Loaded on demand for the same reason as sharp: before the addon is built, the import fails and
 * becomes an { error } in the record.
 */
async function addon() {
  const { version, hasLibRaw, hasLensfun } = await import('../native/index.js');
  return { coreVersion: version, hasLibRaw: hasLibRaw(), hasLensfun: hasLensfun() };
}

function coreThreads() {
  // A number set from outside goes before parity mode: with PELLUX_CORE_THREADS=4 the answer is
  // '4' in either mode. Null means that neither decides it.
  return env.PELLUX_CORE_THREADS ?? (isParityMode ? '1 (parity mode 注入)' : null);
}

async function fingerprint() {
  // The engine, once loaded, sets the number of its threads.
  const effectiveCoreThreads = coreThreads();
  // Taken before addon() runs further down, so that the record holds what the caller had set. Move
  // both reads together, and keep them ahead of the first import of the engine.
  const { PELLUX_CORE_THREADS = null } = env;
  const manifest = await safe(() => readJson('package.json'));
  // A pair for Object.fromEntries. A binary that hasn't been built keeps its name, with null
  // beside it.
  const binary = (name) => [name, fileHash(join(root, 'native/build/Release', name))];
  const assets = (name, extension = '.onnx') => hashDir(join(root, 'resources', name), extension);
  return {
    generatedAt: new Date().toISOString(),
    app: {
      version: manifest.version ?? null,
      buildNumber: await safe(() => {
        const text = readFileSync(join(root, 'src/shared/build-info.ts'), 'utf8');
        // Without a match, the empty array leaves number undefined, which safe turns into null;
        // 'APP_BUILD_NUMBER = 42' gives the number 42.
        const [, number] = /APP_BUILD_NUMBER\s*=\s*(\d+)/.exec(text) ?? [];
        return number && Number(number);
      }),
      // The installed browser: no package brings it.
      declaredShell: null,
      declaredSharp: manifest.dependencies?.sharp ?? null,
      declaredOnnxRuntime: manifest.dependencies?.['onnxruntime-node'] ?? null,
    },
    host: {
      platform: process.platform,
      arch: process.arch,
      osRelease: os.release(),
      cpuModel: await safe(() => os.cpus()[0]?.model),
      hardwareConcurrency: await safe(() => os.availableParallelism() || null),
      totalMemGiB: Math.round((os.totalmem() / 1024 ** 3) * 10) / 10,
      node: process.version,
    },
    toolchain: {
      sharpVersions: await safe(imageLibrary),
      onnxRuntime: await installed('onnxruntime-node'),
      shell: await safe(browserVersion),
      skyMattingExecutionProvider: process.platform === 'darwin' && !isParityMode ? 'coreml+cpu' : 'cpu',
    },
    native: {
      addon: await safe(addon),
      binaries: Object.fromEntries(
        ['pellux_native.node', 'pellux_native_avx2.node', 'pellux_native_avx512.node'].map(binary),
      ),
      coreBuild: null,
      referenceRenderer: null,
    },
    // The engine's RAW library brings the matrices: there is no table beside it.
    cameraMatrices: {
      envOverride: env.PELLUX_CAMERA_MATRICES ?? null,
      resolvedPath: null,
      besideAddon: false,
      cameraCount: null,
      hash: null,
    },
    assets: {
      styleLuts: assets('style-luts', '.cube'),
      autoColorLut: assets('auto-color-lut'),
      skinRetouch: assets('skin-retouch'),
      skyMatting: assets('sky-matting'),
      hairMatting: assets('hair-matting'),
      faceDetect: assets('face-detect'),
    },
    parity: {
      PELLUX_PARITY_MODE: env.PELLUX_PARITY_MODE ?? null,
      parityModeActive: isParityMode,
      PELLUX_CORE_THREADS,
      effectiveCoreThreads,
      PELLUX_CAMERA_MATRICES: env.PELLUX_CAMERA_MATRICES ?? null,
      PELLUX_RENDER_BMP: env.PELLUX_RENDER_BMP ?? null,
    },
    git: await safe(() => ({
      commit: answerOf('git', 'rev-parse', '--short', 'HEAD'),
      dirty: answerOf('git', 'status', '--short') !== '',
    })),
  };
}

function printTable({ generatedAt, app, host, toolchain, native, cameraMatrices, parity, git }) {
  // An { error } from safe is shown as a dash like a missing value, so its message is found in the
  // JSON alone. False and 0 are values and are printed.
  const text = (value) => (value == null || typeof value === 'object' ? '—' : String(value));
  const groups = {
    应用: {
      version: `${text(app.version)} (build ${text(app.buildNumber)})`,
      git: `${text(git.commit)}${git.dirty ? ' (dirty)' : ''}`,
    },
    主机: {
      'platform / arch': `${host.platform} / ${host.arch}`,
      cpu: host.cpuModel,
      hardwareConcurrency: host.hardwareConcurrency,
    },
    '依赖链（两端预期会有差异，必须记录）': {
      libvips: toolchain.sharpVersions.vips,
      sharp: toolchain.sharpVersions.sharp,
      'onnxruntime-node': toolchain.onnxRuntime,
      browser: toolchain.shell,
      'sky matting EP': toolchain.skyMattingExecutionProvider,
    },
    原生层: {
      'pellux core version': native.addon.coreVersion,
      hasLibRaw: native.addon.hasLibRaw,
      hasLensfun: native.addon.hasLensfun,
      'core preset': null,
      PELLUX_ENABLE_LCMS2: null,
      pellux_render_bmp: '缺失（无法做字节级对比）',
    },
    '相机矩阵表（RAW 颜色的关键依赖）': {
      resolved: cameraMatrices.resolvedPath,
      cameraCount: cameraMatrices.cameraCount,
    },
    对齐模式: {
      PELLUX_PARITY_MODE: parity.parityModeActive ? '已开启' : '未开启',
      'core threads': parity.effectiveCoreThreads,
    },
  };
  console.log(`\nOrvane Tavio · 环境指纹 (Mac↔Windows 对齐)\n生成时间 ${generatedAt}\n`);
  for (const [heading, items] of Object.entries(groups)) {
    console.log(heading);
    for (const [label, value] of Object.entries(items)) console.log(`  ${label.padEnd(30)} ${text(value)}`);
    console.log();
  }
}

const args = process.argv.slice(2);
/**
 * A path after --out goes before --json: the record is then written to the file, and just the path
 * is printed.
 */
const outFile = args.includes('--out') && args[args.indexOf('--out') + 1];
const record = await fingerprint();
const json = JSON.stringify(record, null, 2);
if (outFile) {
  // Relative to the folder the command runs in, unlike the paths that are read, which start at
  // root.
  const path = resolve(outFile);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `${json}\n`);
  console.log(`环境指纹已写入 ${path}`);
} else if (args.includes('--json')) console.log(json);
else printTable(record);
