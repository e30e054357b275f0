import { photoNameKey } from '#shared/album-photo-names';
import type { ServiceClaim } from '#shared/album-service-wire';
import { recordFinder, type Machine } from './originals';
import type { RequestWork } from './requests';
import type { Service } from './service';

/** After its last renewal. A machine that died holds nothing up. */
const CLAIM_MS = 120_000;

/** Whoever knows another machine's id could sign in as that machine. */
const withoutMachine = (claim: ServiceClaim): ServiceClaim => ({ ...claim, deviceId: '' });

/** A service that starts anew may find its clock set back: what would last longer than any claim has ended. */
const IS_HELD = `ends_at - ? BETWEEN 1 AND ${CLAIM_MS}`;

/** Which machine works on which photo. */
export function claimWork({ database, albums, ticks }: Service) {
  const held = database.prepare<[number, string, number], ServiceClaim>(
    `SELECT file_name AS fileName, device_name AS deviceName, device_id AS deviceId FROM claims
     WHERE album_id = ? AND name_key = ? AND ${IS_HELD}`,
  );
  const claim = database.prepare(
    `INSERT OR REPLACE INTO claims (album_id, name_key, file_name, device_id, device_name, ends_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
  );
  const renew = database.prepare(
    `UPDATE claims SET ends_at = ? WHERE album_id = ? AND name_key = ? AND device_id = ? AND ${IS_HELD}`,
  );
  const release = database.prepare(
    'DELETE FROM claims WHERE album_id = ? AND name_key = ? AND device_id = ?',
  );
  const findRecords = recordFinder(database);
  /** What is no original of the album lies on one machine alone: others may have a photo of that name, too. */
  function sharedIn(albumId: number, machine: Machine) {
    const find = findRecords(albumId, machine);
    return (fileName: string) => Boolean(find(fileName)?.original_key);
  }

  return {
    claimPhotos({ albumId, fileNames, deviceName }, { userId, deviceId }) {
      albums.enter(albumId, userId);
      const isShared = sharedIn(albumId, { userId, deviceId });
      const claimed: string[] = [];
      const conflicts: ServiceClaim[] = [];
      database.transaction(() => {
        for (const fileName of fileNames) {
          if (!isShared(fileName)) {
            claimed.push(fileName);
            continue;
          }
          const key = photoNameKey(fileName);
          const other = held.get(albumId, key, ticks());
          if (other && other.deviceId !== deviceId) {
            conflicts.push(withoutMachine(other));
            continue;
          }
          claim.run(albumId, key, fileName, deviceId, deviceName, ticks() + CLAIM_MS);
          claimed.push(fileName);
        }
      })();
      return { claimed, conflicts };
    },

    /** What has ended meanwhile isn't named: another machine may have it. */
    renewClaims({ albumId, fileNames }, { userId, deviceId }) {
      albums.enter(albumId, userId);
      const isShared = sharedIn(albumId, { userId, deviceId });
      const isRenewed = (fileName: string) =>
        !isShared(fileName) ||
        renew.run(ticks() + CLAIM_MS, albumId, photoNameKey(fileName), deviceId, ticks()).changes > 0;
      return { claimed: fileNames.filter(isRenewed) };
    },

    releaseClaims({ albumId, fileNames }, { deviceId }) {
      for (const fileName of fileNames) release.run(albumId, photoNameKey(fileName), deviceId);
    },

    listClaims({ albumId }, { userId, deviceId }) {
      albums.enter(albumId, userId);
      return database
        .prepare<[number, number], ServiceClaim>(
          `SELECT file_name AS fileName, device_name AS deviceName, device_id AS deviceId FROM claims
           WHERE album_id = ? AND ${IS_HELD}`,
        )
        .all(albumId, ticks())
        .map((each) => (each.deviceId === deviceId ? each : withoutMachine(each)));
    },
  } satisfies Partial<RequestWork>;
}
