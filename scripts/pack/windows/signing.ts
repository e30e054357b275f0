import { execFileSync } from 'node:child_process';
import { renameSync, rmSync, writeFileSync } from 'node:fs';

export function signWindowsProgram(file: string, certificate: string) {
  const [signed, password] = [`${file}.signed`, `${file}.password`];
  // As an argument, everyone on the machine could read it.
  writeFileSync(password, process.env.CSC_KEY_PASSWORD ?? '', { mode: 0o600 });
  const files = ['-pkcs12', certificate, '-readpass', password, '-in', file, '-out', signed];
  try {
    execFileSync('osslsigncode', ['sign', '-h', 'sha256', ...files], {
      stdio: ['ignore', 'ignore', 'inherit'],
    });
  } finally {
    rmSync(password);
  }
  renameSync(signed, file);
}
