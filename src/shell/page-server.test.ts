/*
 * One page server on a local port serves all tests, with plain WebSocket clients in the part of
 * the page and its readers. A client that connects under a bare name becomes the shown page; the
 * same name with a reader's ending attaches to it while it is still the shown one. Since the
 * server keeps one shown page and one listener of each kind, the tests use names of their own and
 * set the listeners they need.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startPageServer } from './page-server';
import { createSessionItems } from './page-storage';
import { createSchemes } from './schemes';

const server = await startPageServer(join(import.meta.dirname, '../renderer/index.html'), createSchemes());
afterAll(server.close);
await server.takeConnections();
const items = createSessionItems();
// Opens the door: until then a request for the page would wait, and no loss would be told.
server.letPageIn({ local: items, session: items });
const { origin, secret } = server;
const { host, hostname, port } = new URL(origin);

async function connection(name: string) {
  // The secret travels as the WebSocket subprotocol, where the server looks for it along with the
  // origin.
  const socket = new WebSocket(`ws://${host}/${name}`, secret, { origin });
  await once(socket, 'open');
  return socket;
}

test.each([
  ['no secret', undefined, origin],
  ['another secret', 'x', origin],
  ['a page of elsewhere', secret, 'https://other.example'],
])('%s: no connection that could bring a payload', async (_, shown, from) => {
  const socket = new WebSocket(`ws://${host}/`, shown, { origin: from });
  await expect(once(socket, 'open')).rejects.toThrow('401');
});

test('one who is refused and hangs up does no harm', async () => {
  // An error that nobody hears would end this process.
  for (let time = 0; time < 10; time++) {
    const socket = connect(Number(port), hostname);
    await once(socket, 'connect');
    socket.write(`GET / HTTP/1.1\r\nHost: ${host}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`);
    // Waits of 0, 1 and 2 ms in turn let the reset hit the refusal at different moments.
    await sleep(time % 3);
    socket.resetAndDestroy();
  }
  await sleep(50);
});

test('a reloaded page is answered, and the last words of the one before are heard', async () => {
  const heard: string[] = [];
  server.connection.onMessage((message) => heard.push(Buffer.from(message).toString()));
  const before = await connection('a');
  const page = await connection('b');
  before.send(Buffer.from('last'));
  before.close();
  await once(before, 'close');
  // Page b is the shown one but has no reader yet, so the answer is joined and kept for it.
  server.connection.send([Buffer.from('an'), Buffer.from('swer')]);
  // This reader belongs to the page that was left, so the server ignores it and the kept answer
  // stays for b.
  const late = await connection('a/reader');
  // Made without the helper, since the answer may arrive right after the opening and the listener
  // has to be there by then.
  const reader = new WebSocket(`ws://${host}/b/reader`, secret, { origin });
  const [answer] = await once(reader, 'message');
  expect([String(answer), ...heard]).toEqual(['answer', 'last']);
  for (const socket of [late, reader, page]) socket.close();
});

test('a picture takes a road of its own once that is there, all else keeps its order', async () => {
  const page = await connection('p');
  const reader = await connection('p/reader');
  const heard: string[] = [];
  const hear = (road: string) => (message: Buffer) => heard.push(`${road} ${message.length}`);
  reader.on('message', hear('all'));
  const picture = Buffer.alloc(2 ** 21);
  server.connection.send([picture], true);
  // With no second reader yet, even a message that may be overtaken goes by the first.
  await vi.waitFor(() => expect(heard).toEqual(['all 2097152']));
  const second = await connection('p/large-reader');
  second.on('message', hear('large'));
  // Of these three, just the first takes the second road: the next one may not be overtaken, and
  // the 9 bytes are too small.
  server.connection.send([picture], true);
  server.connection.send([picture]);
  server.connection.send([Buffer.alloc(9)], true);
  await vi.waitFor(() => expect(heard).toHaveLength(4));
  // Order is compared within one road only, as two sockets promise none between them.
  expect(heard.slice(1).filter((message) => message.startsWith('all'))).toEqual(['all 2097152', 'all 9']);
  for (const socket of [second, reader, page]) socket.close();
});

test.each(['reader', 'large-reader'])(
  'a page that can still speak but has lost its %s is lost',
  async (broken) => {
    const lost = new Promise<void>((resolve) => server.onLost(resolve));
    const name = `without-${broken}`;
    const page = await connection(name);
    const readers = {
      reader: await connection(`${name}/reader`),
      'large-reader': await connection(`${name}/large-reader`),
    };
    // The page's own socket stays open, so the loss can be noticed by the closed reader alone.
    readers[broken as keyof typeof readers].terminate();
    await lost;
    expect(page.readyState).toBe(WebSocket.OPEN);
    for (const socket of [page, ...Object.values(readers)]) socket.close();
  },
);

test('another program that asks for the page keeps no loss from being told', async () => {
  const hearLoss = vi.fn();
  server.onLost(hearLoss);
  const page = await connection('d');
  // Must come after the page has connected, since a page coming in wipes the time of the last
  // request. The server now has to reckon with a next page on its way.
  expect((await fetch(origin)).status).toBe(200);
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const before = performance.now();
  page.terminate();
  // On fake timers waitFor moves the clock by the interval at each try. The loss is told after 500
  // ms plus the 10,000 ms given to a page that was asked for, with no real wait of that length.
  await vi.waitFor(() => expect(hearLoss).toHaveBeenCalledOnce(), { timeout: 30_000, interval: 100 });
  expect(performance.now() - before, 'the window’s own next page has time').toBeGreaterThan(5000);
});
