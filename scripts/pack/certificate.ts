import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

export interface Certificate {
  file: string;
  /** For what the signer needs beside it; it goes when all is signed. */
  folder: string;
}

/** `CSC_LINK` is the certificate's file, or its text in base64. Null: it names none. */
export function withCertificate<Result>(work: (certificate: Certificate | null) => Result): Result {
  const link = process.env.CSC_LINK?.trim();
  if (!link) return work(null);
  const folder = mkdtempSync(join(tmpdir(), 'pellux-signing-'));
  try {
    if (existsSync(link)) return work({ file: resolve(link), folder });
    const file = join(folder, 'certificate.p12');
    writeFileSync(file, Buffer.from(link, 'base64'), { mode: 0o600 });
    return work({ file, folder });
  } finally {
    rmSync(folder, { recursive: true });
  }
}
