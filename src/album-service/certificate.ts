import { readSetting, writeSetting, type ServiceDatabase } from './database';

export interface Certificate {
  key: string;
  cert: string;
}

/**
 * Made at the first start, for this machine alone. It never ends: the application trusts its key, and a
 * clock that is or was set wrong must not lock anybody out.
 */
export async function ownCertificate(database: ServiceDatabase): Promise<Certificate> {
  const stored = readSetting(database, 'certificate');
  if (stored) return JSON.parse(stored) as Certificate;
  // Large, and needed once.
  const { generate } = await import('selfsigned');
  const made = await generate([{ name: 'commonName', value: 'Orvane Tavio' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notBeforeDate: new Date(0),
    notAfterDate: new Date('9999-12-31T23:59:59Z'),
    extensions: [
      { name: 'basicConstraints', cA: false, critical: true },
      { name: 'keyUsage', digitalSignature: true, critical: true },
      { name: 'extKeyUsage', serverAuth: true },
      { name: 'subjectAltName', altNames: [{ type: 7, ip: '127.0.0.1' }] },
    ],
  });
  const certificate: Certificate = { key: made.private, cert: made.cert };
  writeSetting(database, 'certificate', JSON.stringify(certificate));
  return certificate;
}
