import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { macFaults } from './linkage';

/** A library for macOS 15 on arm64, without a signature, that loads another one. */
function library(needed: string) {
  const name = Buffer.from(needed.padEnd(32, '\0'));
  const words = (...values: number[]) => Buffer.from(new Uint32Array(values).buffer);
  const version = words(0x32, 24, 1, 0x0f0000, 0x0f0000, 0);
  const load = Buffer.concat([words(0xc, 56, 24, 0, 0, 0), name]);
  const head = words(0xfeedfacf, 0x0100000c, 0, 8, 2, version.length + load.length, 0, 0);
  return Buffer.concat([head, version, load]);
}

/** Only who makes packages for macOS has the programs that read them. */
test.skipIf(process.platform !== 'darwin' && !existsSync('/usr/bin/llvm-nm'))(
  'what would keep a library from loading on a Mac is told',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'pellux-linkage-'));
    const [alone, served] = ['alone', 'served'].map((name) => join(folder, `${name}.dylib`));
    writeFileSync(alone, library('@loader_path/absent.dylib'));
    writeFileSync(served, library('@loader_path/alone.dylib'));
    // It stands for a Node, too, that lacks what it asks for.
    const module =
      'node_modules/@photostructure/sqlite/prebuilds/darwin-arm64/@photostructure+sqlite.glibc.node';
    const faults = macFaults([alone, served, module], 'arm64', module);
    expect(faults.filter((fault) => !fault.startsWith(module))).toEqual([
      `${alone} is for macOS 15.0`,
      `${alone} has no signature`,
      `${alone} needs @loader_path/absent.dylib`,
      `${served} is for macOS 15.0`,
      `${served} has no signature`,
    ]);
    expect(faults).toContain(`${module} asks Node for _napi_create_object`);
    rmSync(folder, { recursive: true });
  },
);
