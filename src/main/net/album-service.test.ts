import { existsSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { generate } from 'selfsigned';
import { afterAll, afterEach, describe, expect, test, vi } from 'vitest';
import type { ServiceSwitches } from '../../album-service/service';
import { startTestService } from '../../../tests/support/album-service';
import { createAlbumService } from './album-service';
import { getAuthBaseUrls, type ServiceHost } from './service-hosts';
import { spkiPinFromPem } from './tls-pinning';

const service = await startTestService();
afterAll(service.close);
const ask = (hosts: ServiceHost[], timeoutMs = 50_000) =>
  createAlbumService({ hosts: async () => hosts, deviceId: async () => 'd' }).ask('getClientConfig', {
    token: 'secret-token',
    timeoutMs,
  });

const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
afterEach(() => {
  expect(JSON.stringify(logged.mock.calls)).not.toMatch(/secret/);
  logged.mockClear();
});

describe('whatever the service does, there is an answer, and nothing secret in the log', () => {
  test.each<[string, ServiceSwitches]>([
    ['slow', { delayMs: 1000 }],
    ['cut', { cut: true }],
    ['a web page', { instead: { status: 200, type: 'text/html', body: '<html>secret</html>' } }],
    ['half a JSON', { instead: { status: 200, type: 'application/json', body: '{"code":0,"data":"secret' } }],
    ['no object', { instead: { status: 200, type: 'application/json', body: 'null' } }],
    [
      'a code that is no number',
      { instead: { status: 200, type: 'application/json', body: '{"code":"0"}' } },
    ],
    [
      'a text that is none',
      { instead: { status: 200, type: 'application/json', body: '{"code":1,"msg":{}}' } },
    ],
    ['status 500', { instead: { status: 500, type: 'text/plain', body: '' } }],
  ])('%s', async (_, switches) => {
    Object.assign(service.switches, switches);
    expect(await ask([service.host], switches.delayMs && 500)).toEqual({ ok: false });
    for (const name of Object.keys(switches)) delete service.switches[name as keyof ServiceSwitches];
    expect(await ask([service.host])).toMatchObject({ ok: true });
  });

  test('an answer beyond any use: it is not read to its end', async () => {
    const body = `{"code":0,"data":"${'secret'.repeat(3_000_000)}"}`;
    service.switches.instead = { status: 200, type: 'application/json', body };
    expect(await ask([service.host])).toEqual({ ok: false });
    delete service.switches.instead;
    expect(logged.mock.calls).toEqual([['[album-service] client/config:', 'the answer is too long']]);
  });

  test('a transfer that stands still: it is given up, and nothing passes for its file', async () => {
    const hosts = async () => [service.host];
    const client = (standstillMs?: number) =>
      createAlbumService({ hosts, deviceId: async () => 'd' }, standstillMs);
    service.switches.delayMs = 1000;
    const request = { recordId: 1, file: join(tmpdir(), 'pellux-standstill'), size: 1 };
    await expect(client(200).downloadOriginal(request)).rejects.toThrow('it stands still');
    delete service.switches.delayMs;
    expect(await client().downloadOriginal(request)).toMatchObject({ ok: false, unauthorized: true });
    expect(existsSync(request.file)).toBe(false);
  });

  test('just starting: its answer has as long as any other from then on', async () => {
    const clock = vi.spyOn(AbortSignal, 'timeout');
    let start = (_: ServiceHost[]) => {};
    const started = new Promise<ServiceHost[]>((resolve) => (start = resolve));
    const client = createAlbumService({ hosts: () => started, deviceId: async () => 'd' });
    const answer = client.ask('getClientConfig');
    await new Promise((resolve) => setTimeout(resolve, 10));
    expect(clock).not.toHaveBeenCalled();
    start([service.host]);
    expect(await answer).toMatchObject({ ok: true });
  });

  test('away: only then is the next address tried', async () => {
    const away = { ...service.host, address: 'https://127.0.0.1:9/' };
    expect(await ask([away])).toEqual({ ok: false });
    expect(await ask([away, service.host])).toMatchObject({ ok: true });
  });
});

describe('a connection stands on a pinned key that vouches for the server', async () => {
  const authority = { name: 'basicConstraints', cA: true, critical: true } as const;
  const mayVouch = { name: 'keyUsage', keyCertSign: true, critical: true } as const;
  const make = (commonName: string, by?: { private: string; cert: string }, isAuthority = true) =>
    generate([{ name: 'commonName', value: commonName }], {
      keyType: 'ec',
      algorithm: 'sha256',
      extensions: isAuthority
        ? [authority, mayVouch]
        : [{ name: 'subjectAltName', altNames: [{ type: 7, ip: '127.0.0.1' }] }],
      ...(by && { ca: { key: by.private, cert: by.cert } }),
    });
  const root = await make('root');
  const issuer = await make('issuer', root);
  const leaf = await make('leaf', issuer, false);
  const stranger = await make('stranger');
  // Named like the one that issued the leaf, with another key.
  const namesake = await make('issuer');

  test.each([
    ['the leaf', [leaf, issuer], leaf, true],
    ['its issuer, whatever became of the leaf', [leaf, issuer], issuer, true],
    ['none of the chain', [leaf, issuer], stranger, false],
    ['one that is only sent along', [leaf, issuer, stranger], stranger, false],
    ['a namesake of the issuer', [leaf, namesake, issuer], namesake, false],
  ])('%s', async (_, sent, pinned, accepted) => {
    let received = 0;
    const server = createServer(
      { key: leaf.private, cert: sent.map(({ cert }) => cert).join('\n') },
      (_request, answer) => {
        received++;
        answer.end('{"code":0}');
      },
    );
    server.on('secureConnection', (socket) => socket.on('data', () => received++));
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const { port } = server.address() as AddressInfo;
    const host = {
      address: `https://127.0.0.1:${port}/`,
      certificate: root.cert,
      pins: [spkiPinFromPem(pinned.cert)!],
    };
    // A refused certificate never leads to another address.
    expect(await ask([host, service.host])).toEqual({ ok: accepted });
    expect(received > 0).toBe(accepted);
    server.close();
  });

  test('a server that nobody vouches for is refused, pinned or not', async () => {
    expect(await ask([{ ...service.host, certificate: undefined }])).toEqual({ ok: false });
    expect(spkiPinFromPem('not a certificate')).toBeNull();
  });
});

test('an installed application has one address, and never that of the developers', async () => {
  const own = service.host;
  const productionApi = { address: 'https://api.example/', pins: ['a'] };
  const developmentApi = [{ address: 'https://dev.example/', pins: ['b'] }];
  const settings = { productionApi, developmentApi };
  const env = { PELLUX_SERVICE_URL: 'https://other.example/api', PELLUX_SERVICE_PINS: 'c,d' };
  const startOwn = async () => own;
  const none = { productionApi: null, developmentApi: [] };
  const find = (isPackaged: boolean, rest: object) =>
    getAuthBaseUrls({ isPackaged, env: {}, settings, startOwn, ...rest });
  expect(await find(true, { env })).toEqual([productionApi]);
  expect(await find(true, { settings: none })).toEqual([own]);
  expect(await find(false, {})).toEqual(developmentApi);
  expect(await find(false, { settings: none })).toEqual([own]);
  expect(await find(false, { env })).toEqual([{ address: 'https://other.example/api/', pins: ['c', 'd'] }]);
});
