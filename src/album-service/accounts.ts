import type { ServiceLogin, ServiceUser } from '#shared/album-service-wire';
import { createLoginCodes } from './login-codes';
import { Refusal } from './refusal';
import { answer, forUser, readBody, type Service } from './service';

interface UserRow {
  id: number;
  phone: string;
  nickname: string;
}

export function serveAccounts(service: Service) {
  const { app, database, sessions, now } = service;
  const codes = createLoginCodes(service.ticks);
  const addUser = database.prepare('INSERT OR IGNORE INTO users (phone, created_at) VALUES (?, ?)');
  const userOfPhone = database.prepare<[string], UserRow>(
    'SELECT id, phone, nickname FROM users WHERE phone = ?',
  );
  const userOfId = database.prepare<[number], UserRow>('SELECT id, phone, nickname FROM users WHERE id = ?');

  app.post('/account/sendCode', async (c) => {
    const phone = readPhone(await readBody(c));
    service.sendTextMessage(phone, `验证码 ${codes.make(phone)}，5 分钟内有效，请勿告诉他人。`);
    return answer(c, undefined, '验证码已发送，请查看系统通知或启动软件的终端');
  });

  /** The first login with a phone number makes its account. */
  app.post('/account/login', async (c) => {
    const body = await readBody(c);
    const phone = readPhone(body);
    codes.redeem(phone, String(body.code));
    addUser.run(phone, now());
    const user = userOfPhone.get(phone)!;
    const token = sessions.start(user.id, c.req.header('x-device-id') ?? '');
    return answer(c, { token, user: userRecord(user) } satisfies ServiceLogin);
  });

  app.get(
    '/account/info',
    forUser(service, ({ userId }) => userRecord(userOfId.get(userId)!)),
  );

  app.post(
    '/account/logout',
    forUser(service, ({ sessionId }) => sessions.end(sessionId)),
  );

  app.post(
    '/account/cancel',
    forUser(service, ({ userId }) => {
      database.prepare('DELETE FROM users WHERE id = ?').run(userId);
    }),
  );
}

function readPhone({ phone }: Record<string, unknown>): string {
  if (typeof phone === 'string' && /^1\d{10}$/.test(phone)) return phone;
  throw new Refusal('请输入正确的手机号');
}

const userRecord = ({ id, phone, nickname }: UserRow): ServiceUser => ({
  ID: id,
  phone,
  nickname,
  isVerified: false,
});
