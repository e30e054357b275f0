import { execFileSync } from 'node:child_process';
import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Certificate } from '../certificate';

export function signWindowsProgram(program: string, { file, folder }: Certificate) {
  const signed = `${program}.signed`;
  // As an argument, everyone on the machine could read it.
  const password = join(folder, 'password');
  writeFileSync(password, process.env.CSC_KEY_PASSWORD ?? '', { mode: 0o600 });
  const files = ['-pkcs12', file, '-readpass', password, '-in', program, '-out', signed];
  execFileSync('osslsigncode', ['sign', '-h', 'sha256', ...files], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  renameSync(signed, program);
}
