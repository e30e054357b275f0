import type { ServiceUser } from '#shared/album-service-wire';
import { addExampleAlbum } from './example-album';
import { createLoginCodes } from './login-codes';
import { Refusal } from './refusal';
import type { RequestWork } from './requests';
import type { Service } from './service';

interface UserRow {
  id: number;
  phone: string;
  nickname: string;
}

export function accountWork(service: Service) {
  const { database, files, sessions, now, examplePictures } = service;
  const codes = createLoginCodes(service.ticks);
  const addUser = database.prepare('INSERT OR IGNORE INTO users (phone, created_at) VALUES (?, ?)');
  const userOfPhone = database.prepare<[string], UserRow>(
    'SELECT id, phone, nickname FROM users WHERE phone = ?',
  );
  const userOfId = database.prepare<[number], UserRow>('SELECT id, phone, nickname FROM users WHERE id = ?');

  return {
    sendCode({ phone }, { say }) {
      checkPhone(phone);
      const textMessage = `验证码 ${codes.make(phone)}，5 分钟内有效，请勿告诉他人。`;
      service.sendTextMessage(phone, textMessage);
      // Whoever knows the secret is the application around this service, and nobody else on the machine.
      const isInWindow = service.secret !== undefined;
      say(isInWindow ? '验证码已发送，请查看窗口中的短信' : '验证码已发送');
      return isInWindow ? { textMessage } : {};
    },

    /** The first login with a phone number makes its account. */
    async login({ phone, code }, { deviceId }) {
      checkPhone(phone);
      codes.redeem(phone, String(code));
      const isNew = addUser.run(phone, now()).changes > 0;
      const user = userOfPhone.get(phone)!;
      if (isNew && examplePictures) {
        await addExampleAlbum(service, user.id, examplePictures).catch((error) =>
          console.error('[album-service] no example album:', error),
        );
      }
      return { token: sessions.start(user.id, deviceId), user: userRecord(user) };
    },

    getUserInfo: (_, { userId }) => userRecord(userOfId.get(userId)!),
    /** What the machine was at work on is free for others. */
    logout(_, { sessionId, deviceId }) {
      sessions.end(sessionId);
      database.prepare('DELETE FROM claims WHERE device_id = ?').run(deviceId);
    },
    async cancelAccount(_, { userId }) {
      const albumIds = database
        .prepare<[number], number>('SELECT id FROM albums WHERE owner_id = ?')
        .pluck()
        .all(userId);
      database.prepare('DELETE FROM users WHERE id = ?').run(userId);
      for (const albumId of albumIds) await files.removePlace(`albums/${albumId}`);
      await files.removePlace(`users/${userId}`);
    },
  } satisfies Partial<RequestWork>;
}

function checkPhone(phone: unknown) {
  if (typeof phone !== 'string' || !/^1\d{10}$/.test(phone)) throw new Refusal('请输入正确的手机号');
}

const userRecord = ({ id, phone, nickname }: UserRow): ServiceUser => ({
  ID: id,
  phone,
  nickname,
  isVerified: false,
});
