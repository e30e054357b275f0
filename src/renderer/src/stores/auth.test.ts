import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { AuthResult, AuthSession } from '#shared/auth-types';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import { useAuthStore } from './auth';
import { useCloudLinkStore } from './cloud-link';

const KEY = 'orvane.auth.v1';
const EVICTED = '已在其他设备登录，本机已下线，请重新登录';
const user = { id: 5, phone: '13800138000' };

const stored = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
  removeItem: (key: string) => void stored.delete(key),
});

/** What the main process answers and hears. */
const main = {
  info: async (_token: string): Promise<AuthResult> => ({ ok: true, data: user }),
  pan: async (): Promise<AuthResult> => ({ ok: true, data: { bound: false } }),
  logout: async (): Promise<AuthResult> => ({ ok: true }),
  cancel: async (): Promise<AuthResult> => ({ ok: true }),
  authorize: async (): Promise<AuthResult> => ({ ok: true }),
  albums: async (): Promise<AuthResult> => ({ ok: true, data: [{ albumId: 1 }] }),
};
const usual = { ...main };
let tokens: (string | null)[];

function start(session: unknown = { token: 'a', user }) {
  if (session) stored.set(KEY, typeof session === 'string' ? session : JSON.stringify(session));
  const registry = createBridgeRegistry();
  registry.serve({
    'auth:getUserInfo': (token) => main.info(token) as never,
    'auth:getPanBindStatus': () => main.pan() as never,
    'auth:authorizePan': () => main.authorize() as never,
    'auth:logout': () => main.logout(),
    'auth:cancelAccount': () => main.cancel(),
    'cloudLink:setToken': (token) => void tokens.push(token),
    'cloudLink:listAlbums': () => main.albums() as never,
  });
  vi.stubGlobal('api', createLocalApi(registry));
  return useAuthStore();
}

beforeEach(() => {
  stored.clear();
  tokens = [];
  Object.assign(main, usual);
  setActivePinia(createPinia());
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

const keptSession = () => JSON.parse(stored.get(KEY) ?? 'null') as AuthSession | null;

describe('a stored session', () => {
  test.each([
    ['{broken secret', null],
    [{ token: '' }, null],
    [
      { token: 't', user: 'x', expiresAt: 'y' },
      { token: 't', user: null, expiresAt: null },
    ],
    [
      { token: 't', user, expiresAt: 9 },
      { token: 't', user, expiresAt: 9 },
    ],
  ])('%o', (session, expected) => {
    const auth = start(session);
    expect(auth.isLoggedIn).toBe(expected !== null);
    if (expected) expect(auth).toMatchObject(expected);
    expect(JSON.stringify(vi.mocked(console.error).mock.calls)).not.toContain('secret');
  });
});

describe('an answer', () => {
  test('with a new token replaces the held one everywhere, and never signs anybody in', async () => {
    const auth = start();
    main.info = async () => ({ ok: false, newToken: 'b' });
    expect(await auth.refreshProfile()).toBe(false);
    expect([auth.token, keptSession()]).toEqual(['b', { token: 'b', user }]);
    auth.clearLocalSession();
    auth.applyNewToken('c');
    expect([auth.token, keptSession()]).toEqual([null, null]);
    await vi.waitFor(() => expect(tokens).toEqual(['b', null]));
  });

  test('that refuses the session ends it, with a notice that stays until it is shown', async () => {
    const auth = start();
    main.info = async () => ({ ok: false, unauthorized: true, newToken: 'b', message: ' ' });
    await auth.refreshProfile();
    expect(auth).toMatchObject({ token: null, user: null, sessionNotice: EVICTED, profileStatus: 'idle' });
    expect(keptSession()).toBeNull();
  });

  test('that refuses a token rotated meanwhile is asked for again with the new one', async () => {
    const auth = start();
    const asked: string[] = [];
    main.info = async (token) => {
      asked.push(token);
      if (token !== 'a') return { ok: true, data: user };
      auth.applyNewToken('b');
      return { ok: false, unauthorized: true };
    };
    expect(await auth.refreshProfile()).toBe(true);
    expect([asked, auth.token]).toEqual([['a', 'b'], 'b']);
  });

  test('that comes late belongs to its own session', async () => {
    const auth = start();
    const cloudLink = useCloudLinkStore();
    const waiting: ((answer: AuthResult) => void)[] = [];
    const late = () => new Promise<AuthResult>((resolve) => waiting.push(resolve));
    Object.assign(main, { info: late, albums: late, logout: late });
    const calls = [auth.refreshProfile(), cloudLink.loadAlbums(), auth.logout()];
    await vi.waitFor(() => expect(waiting).toHaveLength(3));
    auth.clearLocalSession();
    auth.applySession({ token: 'new', user: { id: 6 } });
    for (const answer of waiting) answer({ ok: true, data: [], newToken: 'old', unauthorized: true });
    await Promise.all(calls);
    expect(auth).toMatchObject({ token: 'new', user: { id: 6 }, sessionNotice: null, error: null });
    expect(cloudLink).toMatchObject({ albums: [], albumsStatus: 'idle' });
  });
});

test('signing out works without the service; cancelling needs its word', async () => {
  const auth = start();
  main.cancel = async () => ({ ok: false, message: '请先解除合约', newToken: 'b' });
  expect(await auth.cancelAccount()).toMatchObject({ message: '请先解除合约' });
  expect(auth.token).toBe('b');
  main.cancel = async () => ({ ok: false, unauthorized: true });
  await auth.cancelAccount();
  expect(auth).toMatchObject({ token: null, sessionNotice: null });

  auth.applySession({ token: 'c', user });
  main.logout = () => Promise.reject(new Error('线路中断'));
  expect(await auth.logout()).toEqual({ ok: false, message: '线路中断' });
  expect(auth.isLoggedIn).toBe(false);
});

test('an authorisation counts only once the drive is bound', async () => {
  const auth = start();
  expect(await auth.authorizePan()).toBe(false);
  expect(auth).toMatchObject({ panBound: false, error: '授权未完成，请重试' });
  main.pan = async () => ({ ok: true, data: { bound: true } });
  expect(await auth.authorizePan()).toBe(true);
  expect(auth).toMatchObject({ panBound: true, panStatus: 'ready', error: null });
});

test.each([
  [{ nickname: ' ming ', phone: '13800138000' }, 'ming', 'M'],
  [{ nickname: ' ', phone: '13800138000' }, '138****8000', '00'],
  [{ phone: '123456' }, '123456', '56'],
  [{}, '未绑定手机号', 'O'],
])('%o is shown as %s', (names, displayName, avatarLetter) => {
  expect(start({ token: 't', user: { id: 1, ...names } })).toMatchObject({ displayName, avatarLetter });
});
