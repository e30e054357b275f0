/** Fetches what the Windows installer must bring along; uses Node alone: node scripts/ensure-vc-redist */
import { execFileSync, spawnSync } from 'node:child_process';
import { createWriteStream, existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { fileURLToPath } from 'node:url';

const { PELLUX_VC_REDIST_URL: address = 'https://aka.ms/vc14/vc_redist.x64.exe' } = process.env;
const MIN_BYTES = 8 * 2 ** 20;
const root = dirname(dirname(fileURLToPath(import.meta.url)));
const file = join(root, 'build/runtime/vc_redist.x64.exe');

const sizeOf = (path) => (existsSync(path) ? statSync(path).size : 0);

function isSignedHere(path) {
  const script =
    '$s = Get-AuthenticodeSignature $env:PELLUX_FILE; "$($s.Status) $($s.SignerCertificate.Subject)"';
  const env = { ...process.env, PELLUX_FILE: path };
  const told = execFileSync('powershell.exe', ['-NoProfile', '-Command', script], { env, encoding: 'utf8' });
  return /^Valid .*\bO=Microsoft Corporation\b/.test(told);
}

/** Other systems don't know Microsoft's root certificates. */
function isSignedElsewhere(path) {
  const roots = join(root, 'scripts/pack/windows/microsoft-roots.pem');
  const args = ['verify', '-CAfile', roots, '-TSA-CAfile', roots, '-ignore-crl', '-in', path];
  const { status, error, stdout } = spawnSync('osslsigncode', args, { encoding: 'utf8' });
  if (error) throw new Error(`${path}: its signature can't be verified without osslsigncode`);
  const [, chain = ''] = stdout.split('Signing certificate chain verified');
  return status === 0 && /Signer #0:\s+Subject: .*\/O=Microsoft Corporation\//.test(chain);
}

function assertSigned(path) {
  const isSigned = process.platform === 'win32' ? isSignedHere : isSignedElsewhere;
  if (!isSigned(path)) throw new Error(`${path} is not signed by Microsoft`);
}

async function run() {
  if (sizeOf(file) >= MIN_BYTES)
    return console.log(`vc_redist.x64.exe already present (${sizeOf(file)} bytes)`);
  mkdirSync(dirname(file), { recursive: true });
  // What breaks off half way must not pass for the whole.
  const unproven = `${file}.new.exe`;
  try {
    const answer = await fetch(address).catch(() => ({ ok: false, status: 'no answer' }));
    if (!answer.ok || !answer.body)
      throw new Error(`Failed to download VC++ redistributable: HTTP ${answer.status}`);
    await pipeline(Readable.fromWeb(answer.body), createWriteStream(unproven));
    const size = sizeOf(unproven);
    if (size < MIN_BYTES) throw new Error(`Downloaded vc_redist.x64.exe is too small (${size} bytes)`);
    assertSigned(unproven);
    renameSync(unproven, file);
    console.log(`downloaded vc_redist.x64.exe (${size} bytes)`);
  } finally {
    rmSync(unproven, { force: true });
  }
}

run().catch((error) => {
  console.error(error.message);
  process.exitCode = 1;
});
