import { afterAll, beforeEach, expect, test } from 'vitest';
import { startTestService } from '../../tests/support/album-service';
import type { AlbumService } from '../main/net/album-service';
import { CODE_LIFETIME_MS, MAX_AT_ONCE, MAX_TRIES } from './login-codes';
import { OLD_TOKEN_GRACE_MS, ROTATE_AFTER_MS } from './sessions';

const service = await startTestService();
const studio = service.device('studio');
const laptop = service.device('laptop');
const phone = '13800138000';
afterAll(service.close);
beforeEach(() => void (service.clock.now += 60_000));

const sendCode = (to = phone) => studio.ask('sendCode', { args: { phone: to } });
const login = (device: AlbumService, code = service.lastCode()) =>
  device.ask('login', { args: { phone, code } });
const signIn = async (device: AlbumService) => {
  await sendCode();
  return (await login(device)).data!.token;
};
const info = (device: AlbumService, token: string) => device.ask('getUserInfo', { token });

test('a code is good for one login, a short time and a few tries', async () => {
  expect(await sendCode('12345')).toMatchObject({ ok: false, message: '请输入正确的手机号' });
  const sent = await sendCode();
  const code = service.lastCode();
  expect(sent, 'anybody may have asked').toEqual({ ok: true, message: '验证码已发送', data: {} });
  expect(await sendCode()).toMatchObject({ ok: false });
  const wrong = code === '000000' ? '000001' : '000000';
  expect(await login(studio, wrong)).toMatchObject({ ok: false, message: '验证码错误' });
  expect(await login(studio, code)).toMatchObject({ ok: true, data: { user: { phone } } });
  expect(await login(studio, code)).toMatchObject({ ok: false });

  await sendCode();
  for (let tries = 0; tries < MAX_TRIES; tries++) await login(studio, wrong);
  expect(await login(studio)).toMatchObject({ ok: false, message: '验证码已失效，请重新获取' });

  service.clock.now += 60_000;
  await sendCode();
  service.clock.now += CODE_LIFETIME_MS;
  expect(await login(studio)).toMatchObject({ ok: false, message: '验证码已失效，请重新获取' });
});

test('whoever asks for codes of ever other phones soon gets no more, until a minute has passed', async () => {
  const phones = Array.from({ length: MAX_AT_ONCE + 5 }, (_, index) => String(15_000_000_000 + index));
  const answers = await Promise.all(phones.map(sendCode));
  expect(answers.filter(({ ok }) => ok)).toHaveLength(MAX_AT_ONCE);
  expect(answers.at(-1)).toEqual({ ok: false, message: '验证码发送过于频繁，请稍后再试' });
  service.clock.now += 60_000;
  expect(await sendCode()).toMatchObject({ ok: true });
});

test('a second device signs the first one out; signing out and cancelling end the session', async () => {
  const first = await signIn(studio);
  const second = await signIn(laptop);
  expect(await info(studio, first)).toEqual({
    ok: false,
    unauthorized: true,
    message: '已在其他设备登录，本机已下线，请重新登录',
  });
  expect(await info(laptop, second)).toMatchObject({ ok: true, data: { phone } });
  await laptop.ask('logout', { token: second });
  expect(await info(laptop, second)).toMatchObject({ unauthorized: true, message: '登录已失效，请重新登录' });

  const third = await signIn(laptop);
  const { ID } = (await info(laptop, third)).data as { ID: number };
  expect(await laptop.ask('cancelAccount', { token: third })).toEqual({ ok: true });
  expect(await info(laptop, third)).toMatchObject({ unauthorized: true });
  const fourth = await signIn(laptop);
  expect((await info(laptop, fourth)).data).not.toMatchObject({ ID });
});

test('an old token gives way to a new one, which an answer that got lost does not cost', async () => {
  const old = await signIn(studio);
  expect(await info(studio, old)).not.toHaveProperty('newToken');
  service.clock.now += ROTATE_AFTER_MS;
  const { newToken } = await info(studio, old);
  expect(newToken).toBeTruthy();
  service.clock.now += ROTATE_AFTER_MS;
  // Also beside a refusal.
  expect(await studio.ask('findAlbum', { token: old, args: { albumId: 1 } })).toMatchObject({
    ok: false,
    newToken,
  });

  expect(await info(studio, newToken!)).toMatchObject({ ok: true });
  expect(await info(studio, old)).toMatchObject({ ok: true });
  service.clock.now += OLD_TOKEN_GRACE_MS;
  expect(await info(studio, old)).toMatchObject({ ok: false, unauthorized: true });
  expect(await info(studio, newToken!)).toMatchObject({ ok: true });
});
