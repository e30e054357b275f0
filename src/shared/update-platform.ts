export type UpdatePlatform = 'mac' | 'windows' | 'linux';

/** What the album service calls a system. */
export function resolveUpdatePlatform(platform: string): UpdatePlatform {
  if (platform === 'darwin') return 'mac';
  return platform === 'win32' ? 'windows' : 'linux';
}
