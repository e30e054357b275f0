import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Certificate } from '../certificate';
import { nativeTarget } from '../native-file';
import { PRODUCT } from '../product';
import { signatureOf } from './window-program';

/** Without a time stamp, a signature ends with its certificate. */
const timeStamps = () => process.env.PELLUX_TIMESTAMP_URL || 'http://timestamp.digicert.com';

const quoted = (word: string) => `'${word.replaceAll("'", `'\\''`)}'`;

/** Writes the script that signs the program it is given, and answers its file: the installer's compiler runs it too. */
export function writeSigner({ file, folder }: Certificate): string {
  // As an argument, everyone on the machine could read it.
  const password = join(folder, 'password');
  writeFileSync(password, process.env.CSC_KEY_PASSWORD ?? '', { mode: 0o600 });
  const options = ['-h', 'sha256', '-n', PRODUCT.name, '-ts', timeStamps(), '-pkcs12', file];
  const command = ['osslsigncode', 'sign', ...options, '-readpass', password].map(quoted).join(' ');
  const script = join(folder, 'sign.sh');
  writeFileSync(script, `set -e\n${command} -in "$1" -out "$1.signed" >&2\nmv "$1.signed" "$1"\n`);
  return script;
}

export const sign = (signer: string, program: string) =>
  execFileSync('sh', [signer, program], { stdio: ['ignore', 'ignore', 'pipe'] });

/** All programs and libraries below the folder but those that their own makers have signed. */
export function signAll(signer: string, folder: string) {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => nativeTarget(file)?.platform === 'win32' && signatureOf(readFileSync(file)) === 0);
  for (const file of files) sign(signer, file);
}
