import { photoNameKey } from '#shared/album-photo-names';
import type { ClaimAnswer, PhotoClaim } from '#shared/cloud-link-types';
import { fileNameOf } from '#shared/photo-files';
import { ask, read, told, type Told } from './ask';
import { state } from './state';

const withNames = (names: readonly string[]) => [...new Set([...state.myClaimedNames, ...names])];

/** Ok also when another machine holds one of the photos: `message` and `result` tell so. */
export async function claimPhotos(
  albumId: number,
  fileNames: string[],
): Promise<Told<{ result: ClaimAnswer }>> {
  const answer = await read((token) => api.cloudLink.claimPhotos(token, albumId, [...fileNames]), '认领失败');
  if (!answer.ok) return answer;
  const { claimed, conflicts } = answer.data;
  const claimedKeys = claimed.map(photoNameKey);
  const foreign = new Map(state.foreignClaims);
  for (const claim of conflicts) foreign.set(photoNameKey(claim.fileName), claim);
  for (const key of claimedKeys) foreign.delete(key);
  state.foreignClaims = foreign;
  state.myClaimedNames = withNames(claimedKeys);
  const [conflict] = conflicts;
  const message = conflict ? `「${conflict.fileName}」已被 ${conflict.deviceName || '其他机器'} 认领` : 'ok';
  return told(answer, message, (result) => ({ result }));
}

/**
 * Quietly: the next renewal follows soon. False when one of them has ended, and another machine may have the photo.
 */
export async function renewClaims(albumId: number, fileNames: string[]): Promise<boolean> {
  if (fileNames.length === 0) return true;
  const answer = await read((token) => api.cloudLink.renewClaims(token, albumId, [...fileNames]), '');
  if (!answer.ok) return true;
  const claimed = answer.data.claimed.map(photoNameKey);
  state.myClaimedNames = withNames(claimed);
  return fileNames.every((name) => claimed.includes(photoNameKey(name)));
}

/** Whatever the service answers, this machine no longer works on the photos. */
export async function releaseClaims(albumId: number, fileNames: string[]): Promise<void> {
  if (fileNames.length === 0) return;
  try {
    await ask((token) => api.cloudLink.releaseClaims(token, albumId, [...fileNames]), '');
  } catch {
    return;
  }
  const released = new Set(fileNames.map(photoNameKey));
  state.myClaimedNames = state.myClaimedNames.filter((name) => !released.has(name));
}

export async function refreshClaims(albumId: number): Promise<Told> {
  if (!(Number.isFinite(albumId) && albumId > 0)) return { ok: false, message: '相册无效' };
  const answer = await read((token) => api.cloudLink.listClaims(token, albumId), '获取认领失败');
  if (answer.ok) {
    const keyed = (claims: PhotoClaim[]) =>
      new Map(claims.map((claim) => [photoNameKey(claim.fileName), claim] as const).filter(([key]) => key));
    state.foreignClaims = keyed(answer.data.foreign);
    state.myClaimedNames = [...keyed(answer.data.mine).keys()];
  }
  return told(answer, 'ok');
}

/** What another machine holds. */
export const foreignClaimOf = (fileName: string): PhotoClaim | null =>
  state.foreignClaims.get(photoNameKey(fileName)) ?? null;

/** Takes a path or a file name. */
export const foreignClaimOfPhoto = (photo: string): PhotoClaim | null => foreignClaimOf(fileNameOf(photo));
