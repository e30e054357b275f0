import { existsSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';

/** `CSC_LINK` is the certificate's file, or its text in base64. Null: packages stay unsigned. */
export function signingCertificate(folder: string): string | null {
  const link = process.env.CSC_LINK?.trim();
  if (!link) return null;
  if (existsSync(link)) return resolve(link);
  const file = join(folder, 'certificate.p12');
  writeFileSync(file, Buffer.from(link, 'base64'), { mode: 0o600 });
  return file;
}
