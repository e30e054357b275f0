import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { withCertificate, type Certificate } from '../certificate';
import { nativeTarget } from '../native-file';

const AUTHORITY = 'Developer ID Application:';

export const stripDeveloperIdPrefix = (name = '') =>
  name.replace(new RegExp(`^${AUTHORITY}\\s*`, 'i'), '').trim();

export const hasMacSigningCert = () => Boolean(process.env.CSC_LINK || process.env.CSC_NAME);

/** Null: nothing is signed. Undefined: the certificate's own identity. */
export function macBuilderIdentity(): string | null | undefined {
  if (!hasMacSigningCert()) return null;
  return stripDeveloperIdPrefix(process.env.CSC_NAME) || undefined;
}

/**
 * What is signed, and in which order: everything that holds code, from the inside out. Apple's notary refuses a
 * bundle in which one program lacks the signature of the others.
 */
function itemsToSign(appPath: string): string[] {
  const resources = join(appPath, 'Contents/Resources');
  const code = existsSync(resources)
    ? readdirSync(resources, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ parentPath, name }) => join(parentPath, name))
        .filter((file) => nativeTarget(file)?.platform === 'darwin')
    : [];
  return [...code.sort(), appPath];
}

type Run = (program: string, args: string[]) => string;

const run: Run = (program, args) =>
  execFileSync(program, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'inherit'] });

/** Puts the certificate into a key chain of this pack alone, and answers the identity that it holds. */
function openCertificate({ file, folder }: Certificate, runProgram: Run) {
  const chain = join(folder, 'signing.keychain-db');
  const security = (...args: string[]) => runProgram('security', args);
  security('create-keychain', '-p', '', chain);
  security('unlock-keychain', '-p', '', chain);
  const password = process.env.CSC_KEY_PASSWORD ?? '';
  security('import', file, '-k', chain, '-P', password, '-T', '/usr/bin/codesign');
  // Without it, the system would ask whether the signer may use the key.
  security('set-key-partition-list', '-S', 'apple-tool:,apple:', '-s', '-k', '', chain);
  const [, identity] = /\) ([0-9A-F]{40}) /.exec(security('find-identity', '-p', 'codesigning', chain)) ?? [];
  if (!identity) throw new Error('CSC_LINK holds no identity that can sign code');
  return { chain, identity };
}

/** Signs the bundle with the certificate's identity, or with the one that the machine has by the given name. */
export function signBundle(appPath: string, runProgram = run) {
  const name = macBuilderIdentity();
  if (name === null) return;
  withCertificate((certificate) => {
    const opened = certificate && openCertificate(certificate, runProgram);
    for (const item of itemsToSign(appPath))
      runProgram('codesign', [
        ...['--force', '--options', 'runtime', '--timestamp'],
        ...['--entitlements', 'build/entitlements.mac.plist'],
        ...(opened ? ['--keychain', opened.chain] : []),
        ...['--sign', opened?.identity ?? `${AUTHORITY} ${name}`, item],
      ]);
  });
}
