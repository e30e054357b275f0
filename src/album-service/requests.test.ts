import { afterAll, expect, test } from 'vitest';
import { albumServiceRequests, type JsonRequestName } from '#shared/album-service-requests';
import { startTestService } from '../../tests/support/album-service';
import type { AlbumService } from '../main/net/album-service';

const service = await startTestService();
afterAll(service.close);

test('each request of the table finds its own answer', async () => {
  const studio = service.device('studio');
  const phone = '13800138000';
  await studio.ask('sendCode', { args: { phone } });
  const { token } = (await studio.ask('login', { args: { phone, code: service.lastCode() } })).data!;
  const ask = studio.ask as (name: string, request: object) => ReturnType<AlbumService['ask']>;
  const names = Object.keys(albumServiceRequests) as JsonRequestName[];
  const routes = new Set(Object.values(albumServiceRequests).map(({ method, path }) => `${method} ${path}`));
  expect(routes.size).toBe(names.length);

  const leaveSession: JsonRequestName[] = ['logout', 'cancelAccount'];
  for (const name of names.filter((each) => !leaveSession.includes(each))) {
    const { kind, isOpen } = albumServiceRequests[name];
    if (kind !== 'json') continue;
    const args = { decorationId: 7 };
    expect((await ask(name, { token, args })).message, name).not.toBe('请求的内容不存在');
    if (!isOpen) expect(await ask(name, { args }), name).toMatchObject({ unauthorized: true });
  }
});
