import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import type { Target } from '../target';
import { winOrtDllExtraFiles, winVcRedistExtraFiles } from './extra-files';
import { installerScript } from './installer';
import { signAll, writeSigner } from './signing';
import { makeWindowProgram } from './window-program';

const root = mkdtempSync(join(tmpdir(), 'pellux-windows-'));
afterAll(() => rmSync(root, { recursive: true }));
afterEach(() => void vi.unstubAllEnvs());
const windows: Target = { platform: 'win32', arch: 'x64' };

function put(path: string) {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), '');
}

test("the AI runtime's libraries of the target's kind lie beside Node, which loads them", () => {
  const folder = 'node_modules/onnxruntime-node/bin/napi-v6/win32';
  for (const name of ['x64/onnxruntime.dll', 'x64/onnxruntime_binding.node', 'arm64/other.dll'])
    put(`${folder}/${name}`);
  expect(winOrtDllExtraFiles(windows, root)).toEqual([
    { from: join(root, folder, 'x64'), to: 'resources/node', files: ['onnxruntime.dll'] },
  ]);
  expect(winOrtDllExtraFiles({ platform: 'darwin', arch: 'arm64' }, root)).toEqual([]);
});

test('a missing redistributable fails a pack only when it is required', () => {
  expect(winVcRedistExtraFiles(windows, root)).toEqual([]);
  vi.stubEnv('PELLUX_REQUIRE_VC_REDIST', '1');
  expect(() => winVcRedistExtraFiles(windows, root)).toThrow('run node scripts/ensure-vc-redist');
  expect(winVcRedistExtraFiles({ platform: 'linux', arch: 'x64' }, root)).toEqual([]);
  put('build/runtime/vc_redist.x64.exe');
  expect(winVcRedistExtraFiles(windows, root)).toMatchObject([{ to: '.', files: ['vc_redist.x64.exe'] }]);
});

test('the installer starts the application with its own Node, and can be uninstalled', () => {
  const script = installerScript('dist/app', 'dist/setup.exe');
  expect(script).toContain(
    String.raw`"$INSTDIR\resources\node\node.exe" '"$INSTDIR\resources\application.pack.unpacked\out\main\index.js"'`,
  );
  expect(script).toContain('!insertmacro customInstall');
  expect(script).toContain(String.raw`CurrentVersion\Uninstall\com.orvane.tavio" "UninstallString"`);
});

test("the application's Node has no console window, and its maker's signature is gone", () => {
  const file = join(root, 'node.exe');
  const program = Buffer.alloc(1000, 1);
  const header = 128;
  program.writeUInt32LE(header, 60);
  program.writeUInt16LE(3, header + 92);
  program.writeUInt32LE(900, header + 168);
  writeFileSync(file, program);
  makeWindowProgram(file);
  const made = readFileSync(file);
  expect(made).toHaveLength(900);
  expect(made.readUInt16LE(header + 92)).toBe(2);
  expect(made.readBigUInt64LE(header + 168)).toBe(0n);
});

/** A program's head for x64, with or without its maker's signature. */
function windowsProgram(signature: number): Buffer {
  const program = Buffer.alloc(1000);
  program.write('MZ');
  program.writeUInt32LE(128, 60);
  program.write('PE', 128);
  program.writeUInt16LE(0x8664, 132);
  program.writeUInt32LE(signature, 128 + 168);
  return program;
}

test("all code carries a signature with the time: the maker's own, or ours", () => {
  const [bin, app] = ['bin', "it's app"].map((name) => join(root, name));
  for (const folder of [bin, app]) mkdirSync(folder);
  const signer = `#!/bin/sh
while [ "$#" -gt 0 ]; do case "$1" in -ts) time=$2;; -readpass) pass=$(cat "$2");; -out) out=$2;; esac; shift; done
echo "$time $pass" >"$out"
`;
  writeFileSync(join(bin, 'osslsigncode'), signer, { mode: 0o755 });
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`);
  vi.stubEnv('CSC_KEY_PASSWORD', 'secret');
  vi.stubEnv('PELLUX_TIMESTAMP_URL', 'http://time.example');
  writeFileSync(join(app, 'engine.node'), windowsProgram(0));
  writeFileSync(join(app, 'theirs.dll'), windowsProgram(900));
  writeFileSync(join(app, 'picture.png'), Buffer.alloc(100));
  signAll(writeSigner({ file: 'certificate.p12', folder: bin }), app);
  expect(readFileSync(join(app, 'engine.node'), 'utf8')).toBe('http://time.example secret\n');
  expect(readFileSync(join(app, 'theirs.dll'))).toEqual(windowsProgram(900));
  expect(installerScript(app, 'setup.exe', 'sign.sh')).toContain(`!uninstfinalize 'sh "sign.sh" "%1"'`);
});

test('nothing is removed or written while the application runs', () => {
  for (const section of installerScript('dist/app', 'dist/setup.exe').split('SectionEnd').slice(0, 2)) {
    const asked = section.indexOf('MessageBox');
    expect(asked).toBeGreaterThan(0);
    expect(section.search(/RMDir|Delete|File \/r/)).toBeGreaterThan(asked);
  }
});
