import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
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

export function resignMacHelpers(appPath: string, sign = codesign) {
  const name = stripDeveloperIdPrefix(process.env.CSC_NAME);
  if (!name) return;
  for (const item of itemsToSign(appPath))
    sign([
      ...['--force', '--options', 'runtime', '--timestamp'],
      ...['--entitlements', 'build/entitlements.mac.plist'],
      ...['--sign', `${AUTHORITY} ${name}`, item],
    ]);
}

function codesign(args: string[]) {
  execFileSync('codesign', args, { stdio: 'inherit' });
}
