/*
 * Tests the account side of the main process on two levels: functions that map or judge a single
 * value, and the auth and cloud link channels, called through a local bridge against a running
 * test service. The channel tests share one service, registry and held session. Switches, clock
 * and the `decide` function therefore carry over from one test to the next, and a test has to put
 * back what would disturb those after it.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, test, vi } from 'vitest';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import { DEFAULT_CLIENT_CONFIG, type HomeRecommendItem } from '#shared/client-config';
import type { DesktopShell, PageVisit } from '#shell/port';
import { grantOnPage, readPage, startTestService } from '../../../tests/support/album-service';
import { cloudLinkHandlers } from '../cloud-link/handlers';
import { createLinkService } from '../cloud-link/service';
import { isAllowedExternalUrl } from '../net/external-url';
import { mapClientConfig, readClientConfigCache } from './client-config';
import { authHandlers } from './handlers';
import { createHeldSession } from './held-session';
import { mapUser } from './user';

/**
 * Meets every rule for a card, so a spoiled copy is refused for just the change that its case
 * makes.
 */
const card: HomeRecommendItem = {
  id: 'a',
  title: 't',
  subtitle: 's',
  cta: 'c',
  tone: 'card',
  theme: 'gray',
  actionType: 'none',
  actionTarget: '',
  sortOrder: 2,
  enabled: true,
};
/**
 * Goes through the whole mapping, since the reader of the cards is not exported.
 */
const recommend = (homeRecommend: unknown) =>
  mapClientConfig({ featureFlags: { homeRecommend } }).featureFlags;

describe('the client configuration keeps what it knows and trusts', () => {
  test('unsafe addresses and unknown fields stay out; missing values are the built-in ones', () => {
    // Three addresses are not https, and `supportQrUrl` among them has no fallback, so it is left
    // out. The empty working hours stay empty, the number 7 becomes text, and `'no'` is not a
    // boolean, so the built-in switch stands.
    const record = {
      agreementUrl: 'javascript:alert(1)',
      privacyUrl: 'http://orvane.example/privacy',
      supportQrUrl: 'file:///etc/passwd',
      supportWorkHours: '',
      anything: 'https://x.example',
      token: 'secret',
      configVersion: 7,
      updatedAt: '2026-01-01',
      featureFlags: { showPanBinding: false, enableAccountCancel: 'no' },
    };
    expect(mapClientConfig(record)).toEqual({
      ...DEFAULT_CLIENT_CONFIG,
      supportWorkHours: '',
      configVersion: '7',
      updatedAt: '2026-01-01',
      featureFlags: { ...DEFAULT_CLIENT_CONFIG.featureFlags, showPanBinding: false },
    });
    // A value that is no record is read as an empty one, so each field falls back.
    for (const nothing of [{}, null, 'text']) expect(mapClientConfig(nothing)).toEqual(DEFAULT_CLIENT_CONFIG);
  });

  test('cards keep their order, and lose what is not theirs', () => {
    // The second card has the lower `sortOrder` and still comes second: the mapping checks the
    // cards and does not sort them.
    const cards = [card, { ...card, id: 'b', sortOrder: 1, enabled: false }];
    const sent = cards.map((each) => ({ ...each, style: 'color: red' }));
    expect(recommend(sent).homeRecommend).toEqual(cards);
  });

  // The ids differ, so nine of these can fail only for their number.
  const many = (count: number) => Array.from({ length: count }, (_, index) => ({ ...card, id: `${index}` }));
  test.each([
    ['nine cards', many(9)],
    ['two of one id', [card, card]],
    ['a colour as the theme', [{ ...card, theme: 'linear-gradient(red, blue)' }]],
    ['a plain http target', [{ ...card, actionType: 'external', actionTarget: 'http://x.example' }]],
  ])('%s: exactly the built-in cards', (_, cards) => {
    // Eight cards from the same helper pass, which shows that the limit lies between eight and
    // nine.
    expect(recommend(many(8)).homeRecommend).toHaveLength(8);
    expect(recommend(cards).homeRecommend).toEqual(DEFAULT_CLIENT_CONFIG.featureFlags.homeRecommend);
  });

  test('a cached one is stale at its exact expiry, and an old one has the built-in cards', () => {
    // `as never` lets in a configuration without `homeRecommend`, which the type would refuse but
    // an older cache file may hold.
    const config = { ...DEFAULT_CLIENT_CONFIG, featureFlags: { showPanBinding: false } } as never;
    const cache = { config, cachedAt: 0, expiresAt: 100, source: 'remote' } as const;
    // The comparison is strict: 100 < 100 is false, so the copy is already stale at that
    // millisecond.
    expect(readClientConfigCache(cache, 100)).toBeUndefined();
    expect(readClientConfigCache(cache, 0)).toEqual({
      source: 'cache',
      config: {
        ...DEFAULT_CLIENT_CONFIG,
        featureFlags: { ...DEFAULT_CLIENT_CONFIG.featureFlags, showPanBinding: false },
      },
    });
  });
});

test('the page learns nothing of a user but what its own record names', () => {
  const record = {
    ID: 12,
    phone: '1',
    realName: '王',
    iDNumber: '3',
    pan_access_token: 'a',
    pan_refresh_token: 'r',
  };
  // JSON drops keys whose value is undefined, so this compares what would be left after sending.
  expect(JSON.parse(JSON.stringify(mapUser(record)))).toEqual({ id: 12, phone: '1' });
});

// Scheme, login, port and host all have to fit. `URL` drops a written-out 443 as the default port,
// so refusing it takes a look at the address as text.
test.each([
  ['https://openapi.baidu.com/oauth/2.0/authorize?x=1', true],
  ['https://pan.baidu.com/disk', true],
  ['http://pan.baidu.com/disk', false],
  ['https://me:pw@pan.baidu.com/', false],
  ['https://pan.baidu.com:8443/', false],
  ['https://pan.baidu.com:443/', false],
  ['https://openapi.baidu.com.evil.example/', false],
  ['https://evil-pan.baidu.com/', false],
  ['pan.baidu.com', false],
])('%s is a page of the cloud drive: %s', (address, isOne) => {
  expect(isAllowedExternalUrl(address)).toBe(isOne);
});

// Vitest awaits an async `describe` while it collects the tests, so the service is running before
// the first of them is defined.
describe('the account channels, against the service', async () => {
  const service = await startTestService();
  const cache = await mkdtemp(join(tmpdir(), 'pellux-auth-'));
  // `link` is declared further down, which works because this runs after the tests. It is closed
  // first, as it uses the service and has its file in the folder that is removed last.
  afterAll(async () => {
    await link.close();
    await service.close();
    await rm(cache, { recursive: true });
  });
  const client = service.device('studio');
  const registry = createBridgeRegistry();
  const session = createHeldSession(client, registry.push);
  const openExternal = vi.fn();
  /** What the user does on the drive's page. */
  let decide = async (_visit: PageVisit) => false;
  const shell = {
    folders: { cache, pictures: '/pictures' },
    dialogs: {},
    openExternal,
    // Looks up `decide` at each call. Handing over the function itself would fix the first one, as
    // the handlers take `visitPage` only once.
    visitPage: (visit: PageVisit) => decide(visit),
  } as unknown as DesktopShell;
  registry.serve(authHandlers({ service: client, session, hosts: async () => [service.host], shell }));
  const { push } = registry;
  const link = createLinkService({
    service: client,
    session,
    push,
    file: join(cache, 'link.json'),
    pictures: cache,
  });
  registry.serve(
    cloudLinkHandlers({ service: client, session, link, push, shell, deviceId: async () => 'd' }),
  );
  const api = createLocalApi(registry);
  const phone = '13800138000';

  async function signIn() {
    // Moves the test clock on by a minute, so that two sign-ins do not ask for their codes at the
    // same moment.
    service.clock.now += 60_000;
    await api.auth.sendCode(phone);
    const { data } = await api.auth.login({ phone, code: service.lastCode() });
    // `auth:login` only returns the token. The held session knows nothing of it until the page
    // hands it over here.
    await api.cloudLink.setToken!(data!.token);
    return data!.token;
  }

  test('a login leads to an account without albums', async () => {
    const token = await signIn();
    expect(await api.auth.getUserInfo(token)).toMatchObject({ ok: true, data: { phone } });
    expect(await api.cloudLink.listAlbums(token, 'all')).toEqual({ ok: true, data: [] });
    expect(await api.cloudLink.joinAlbumByInviteCode(token, 'X')).toEqual({
      ok: false,
      message: '邀请码无效',
    });
    expect(await api.cloudLink.bindAlbum({ token, albumId: 3, albumName: '婚礼' })).toMatchObject({
      ok: false,
    });
  });

  test('the drive is bound once its user has agreed, not when the window is closed', async () => {
    const token = await signIn();
    const authorize = () => api.auth.authorizePan(token, phone);
    // `decide` still gives false, as for a closed window. That counts as a proper answer with
    // `bound: false`, not as a failure.
    expect(await authorize()).toEqual({ ok: true, data: { bound: false } });

    decide = async ({ address, finishedAddress, trustedKeys, mayShow }) => {
      // The window has to show the first page, the one at the end and the drive's own, and must
      // refuse an address that belongs to none of them.
      expect([address, finishedAddress!, 'https://pan.baidu.com/'].every(mayShow)).toBe(true);
      expect(mayShow('https://elsewhere.example/')).toBe(false);
      expect(trustedKeys).toEqual(service.host.pins);
      const request = new URL(address).searchParams.get('request')!;
      // The token may be rotated while the user thinks.
      await session.ask('getUserInfo');
      // Switched on before `authorize` was called and off again here, so that requests from this
      // point on bring no new token.
      service.switches.rotate = false;
      return grantOnPage(service.host, request);
    };
    service.switches.rotate = true;
    const answer = await authorize();
    expect(answer).toMatchObject({ ok: true, data: { bound: true } });
    expect(await api.auth.getPanBindStatus(token)).toMatchObject({ data: { bound: true } });
    await api.auth.unbindPan(token);
    expect(await api.auth.getPanBindStatus(token)).toMatchObject({ data: { bound: false } });
  });

  test('pushes of a session that the page no longer holds are dropped', async () => {
    const pushed: unknown[] = [];
    api.cloudLink.onNewToken((token) => pushed.push(token));
    api.cloudLink.onUnauthorized((reason) => pushed.push(reason));
    const token = await signIn();
    service.switches.rotate = true;
    // Not awaited, so the sign-out on the next line happens while the request is on its way. The
    // session's number has changed when the answer arrives, so `run` gives null and pushes
    // nothing.
    const late = session.ask('getUserInfo');
    session.setToken(null);
    expect(await late).toBeNull();
    // Signed in again with the same token; the token that this request brings is the first that
    // may be pushed.
    session.setToken(token);
    await session.ask('getUserInfo');
    service.switches.rotate = false;
    // The first refused request ends the session and pushes the reason. The second finds no token
    // and gives null without asking the service, so there is one such push and not two.
    service.switches.refuseSessions = true;
    await session.ask('getUserInfo');
    expect(await session.ask('getUserInfo')).toBeNull();
    service.switches.refuseSessions = false;
    // The pushes need not have reached their listeners when `ask` resolves.
    await vi.waitFor(() =>
      expect(pushed).toEqual([expect.stringMatching(/./), expect.stringContaining('重新登录')]),
    );
    expect(pushed[0]).not.toBe(token);
  });

  test('only https addresses leave the application, and the service shows its pages in a window of ours', async () => {
    // The refused addresses below are reported with `console.error`, which would clutter the test
    // output.
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const visited: PageVisit[] = [];
    // `push` returns the new length, so this records the visit and answers true in one step.
    decide = async (visit) => visited.push(visit) > 0;
    const { agreementUrl, privacyUrl } = (await api.auth.getClientConfig()).config;
    for (const address of [agreementUrl, privacyUrl]) {
      await api.auth.openExternal(address);
      expect(await readPage(service.host, address)).toContain('在您的电脑上运行');
    }
    expect(visited.map(({ address }) => address)).toEqual([agreementUrl, privacyUrl]);
    for (const address of ['file:///etc/passwd', 'http://x.example', 'calc.exe', 'https://x.example/a b']) {
      await api.auth.openExternal(address);
    }
    // A single call in all: the service's own pages went to `visitPage`, and three addresses were
    // refused. The space arrives as `%20` because the parsed address is handed on, not the text.
    expect(openExternal.mock.calls).toEqual([['https://x.example/a%20b']]);
  });
});
