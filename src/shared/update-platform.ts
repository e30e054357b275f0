import { requestAddress } from './album-service-requests';

export type UpdatePlatform = 'mac' | 'windows' | 'linux';

/** What the album service calls a system. */
export function resolveUpdatePlatform(platform: string): UpdatePlatform {
  if (platform === 'darwin') return 'mac';
  return platform === 'win32' ? 'windows' : 'linux';
}

/** `baseUrl` ends in "/". */
export const buildCheckVersionUrl = (
  baseUrl: string,
  platform: UpdatePlatform,
  buildNumber: number,
  channel = 'stable',
): string => requestAddress('checkVersion', { platform, buildNumber, channel }, baseUrl);
