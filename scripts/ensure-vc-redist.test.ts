/*
 * Copies the download script into a temporary folder and runs it there as a process of its own,
 * against a local server that offers an altered, a shortened and a signed file. Each run picks its
 * file by the path in PELLUX_VC_REDIST_URL and is judged by what it prints and, when refused, by
 * nothing lying in build/runtime. The refused files have to come first, since the accepted one
 * stays and the last run just finds it present.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

/** Of the right size, and signed by Microsoft. */
const SIGNED = 'node_modules/onnxruntime-node/bin/napi-v6/win32/x64/DirectML.dll';

/** Only who makes packages for Windows has the program that reads signatures. */
test.skipIf(!existsSync('/usr/bin/osslsigncode'))(
  "only a runtime that bears Microsoft's signature waits for the next Windows pack",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'pellux-redist-'));
    const script = join(folder, 'scripts/ensure-vc-redist.mjs');
    const roots = 'scripts/pack/windows/microsoft-roots.pem';
    mkdirSync(dirname(join(folder, roots)), { recursive: true });
    copyFileSync(roots, join(folder, roots));
    copyFileSync('scripts/ensure-vc-redist.js', script);
    const file = join(folder, 'build/runtime/vc_redist.x64.exe');

    const signed = readFileSync(SIGNED);
    const changed = Buffer.from(signed);
    // One flipped bit in the middle leaves the size as it was, so that only the signature can tell
    // this file from the good one.
    changed[signed.length >> 1] ^= 1;
    const answers = { '/signed': signed, '/changed': changed, '/short': signed.subarray(0, 1000) };
    const server = createServer(({ url }, response) => {
      response.end(answers[url as keyof typeof answers]);
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    const run = (path: string) =>
      new Promise<string>((resolve) => {
        const env = { ...process.env, PELLUX_VC_REDIST_URL: `http://127.0.0.1:${port}${path}` };
        // The error is ignored on purpose: a script that fails still resolves with its text, which
        // the expectations read.
        execFile(process.execPath, [script], { env }, (_, stdout, stderr) => resolve(stdout + stderr));
      });

    for (const [path, told] of [
      ['/changed', 'is not signed by Microsoft'],
      ['/short', 'too small (1000 bytes)'],
    ]) {
      expect(await run(path)).toContain(told);
      expect(existsSync(file)).toBe(false);
    }
    expect(await run('/signed')).toBe(`downloaded vc_redist.x64.exe (${signed.length} bytes)\n`);
    expect(await run('/none')).toContain('already present');
    server.close();
    rmSync(folder, { recursive: true });
  },
);
