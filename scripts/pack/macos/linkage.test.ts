import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { macFaults } from './linkage';

/** A library for macOS 15 on arm64, without a signature, that loads another one, and looks for it in a folder. */
function library(needed: string, folder: string) {
  const words = (...values: number[]) => Buffer.from(new Uint32Array(values).buffer);
  const text = (value: string) => Buffer.from(value.padEnd(40, '\0'));
  const commands = [
    words(0x32, 24, 1, 0x0f0000, 0x0f0000, 0),
    Buffer.concat([words(0xc, 64, 24, 0, 0, 0), text(needed)]),
    Buffer.concat([words(0x8000001c, 56, 16, 0), text(folder)]),
  ];
  const size = commands.reduce((sum, { length }) => sum + length, 0);
  return Buffer.concat([words(0xfeedfacf, 0x0100000c, 0, 8, commands.length, size, 0, 0), ...commands]);
}

/** Only who makes packages for macOS has the programs that read them. */
test.skipIf(process.platform !== 'darwin' && !existsSync('/usr/bin/llvm-nm'))(
  'what would keep a library from loading on a Mac is told',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'pellux-linkage-'));
    const [alone, served] = ['alone', 'served'].map((name) => join(folder, `${name}.dylib`));
    writeFileSync(alone, library('@loader_path/absent.dylib', '/'));
    writeFileSync(served, library('@rpath/alone.dylib', `@loader_path/../${basename(folder)}`));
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
