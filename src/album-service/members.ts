import type { ServiceDatabase } from './database';
import { readableCode } from './readable-code';
import { Refusal } from './refusal';
import type { RequestWork } from './requests';
import type { Service } from './service';

/** With which others join an album. */
export function newInvitationCode(database: ServiceDatabase): string {
  const isTaken = database.prepare('SELECT 1 FROM albums WHERE invitation_code = ?');
  let code: string;
  do code = readableCode(8);
  while (isTaken.get(code));
  return code;
}

const masked = (phone: string) => phone.replace(/^(\d{3})\d+(\d{4})$/, '$1****$2');

/** Who works on an album: its owner first, then those who joined. */
export function memberWork({ database, albums }: Service) {
  const list = database.prepare<
    { albumId: number; ownerId: number },
    { id: number; nickname: string; phone: string }
  >(
    `SELECT id, nickname, phone FROM users LEFT JOIN members ON user_id = id AND album_id = @albumId
     WHERE id = @ownerId OR album_id IS NOT NULL ORDER BY id <> @ownerId, joined_at`,
  );
  return {
    listAlbumMembers({ albumId }, { userId }) {
      const { id: ownAlbumId, owner_id: ownerId } = albums.enter(albumId, userId);
      // Members work together, and needn't know each other's numbers.
      const shown = (phone: string) => (userId === ownerId ? phone : masked(phone));
      return list.all({ albumId: ownAlbumId, ownerId }).map(({ id, nickname, phone }) => ({
        userId: id,
        nickName: nickname || masked(phone),
        phone: shown(phone),
        isOwner: id === ownerId,
      }));
    },
    removeAlbumMember({ albumId, userId: memberId }, { userId }) {
      const { id } = albums.own(albumId, userId);
      const { changes } = database
        .prepare('DELETE FROM members WHERE album_id = ? AND user_id = ?')
        .run(id, memberId);
      if (changes === 0) throw new Refusal('该成员已不在相册中', 404);
      // The one that they know would let them in again.
      database
        .prepare('UPDATE albums SET invitation_code = ? WHERE id = ?')
        .run(newInvitationCode(database), id);
    },
  } satisfies Partial<RequestWork>;
}
