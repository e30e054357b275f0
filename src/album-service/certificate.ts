import { X509Certificate } from 'node:crypto';
import type { ServiceDatabase } from './database';

export interface Certificate {
  key: string;
  cert: string;
}

const DAY_MS = 24 * 60 * 60 * 1000;

/** Made at the first start, for this machine alone, and again when it nears its end. */
export async function ownCertificate(database: ServiceDatabase): Promise<Certificate> {
  const stored = database.prepare(`SELECT value FROM settings WHERE name = 'certificate'`).pluck().get();
  if (typeof stored === 'string') {
    const certificate = JSON.parse(stored) as Certificate;
    if (Date.parse(new X509Certificate(certificate.cert).validTo) > Date.now() + 30 * DAY_MS)
      return certificate;
  }
  // Large, and needed once.
  const { generate } = await import('selfsigned');
  const made = await generate([{ name: 'commonName', value: 'Orvane Tavio' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notBeforeDate: new Date(Date.now() - DAY_MS),
    notAfterDate: new Date(Date.now() + 800 * DAY_MS),
    extensions: [
      { name: 'basicConstraints', cA: false, critical: true },
      { name: 'keyUsage', digitalSignature: true, critical: true },
      { name: 'extKeyUsage', serverAuth: true },
      { name: 'subjectAltName', altNames: [{ type: 7, ip: '127.0.0.1' }] },
    ],
  });
  const certificate: Certificate = { key: made.private, cert: made.cert };
  database
    .prepare(`INSERT OR REPLACE INTO settings (name, value) VALUES ('certificate', ?)`)
    .run(JSON.stringify(certificate));
  return certificate;
}
