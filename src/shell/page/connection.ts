/*
 * Links the page to the shell: a web socket carries what the page sends and brings JSON replies,
 * while binary messages arrive through two workers. What comes too early waits in order, outgoing
 * messages until the socket opens and binary ones until `onMessage` is called.
 */
import { joinBytes } from '#shared/join-bytes';
import type { PageWish, ShellReply, StorageArea } from './messages';
import type { ShellPage } from './port';

export type Shell = ShellPage['connection'] & {
  wish(wish: PageWish): void;
  store(area: StorageArea, key: string, value: string): void;
  onReply(listener: (reply: ShellReply) => void): void;
};

export function connectToShell(secret: string): Shell {
  // Each page has its own, by which the shell knows what belongs to it.
  const address = `ws://${location.host}/${crypto.randomUUID()}`;
  // The secret goes as the subprotocol, because a browser lets no script set headers on a web
  // socket.
  const socket = new WebSocket(address, secret);
  const unsent: (string | Uint8Array<ArrayBuffer>)[] = [];
  const unheard: ArrayBuffer[] = [];
  let hearMessage: ((message: ArrayBuffer) => void) | null = null;
  // Replies are not kept: one that comes before `onReply` is lost, and a later listener replaces
  // the earlier.
  let hearReply: (reply: ShellReply) => void = () => {};

  function send(message: string | Uint8Array<ArrayBuffer>) {
    if (socket.readyState === WebSocket.CONNECTING) unsent.push(message);
    else socket.send(message);
  }

  function openReader() {
    const reader = new Worker('/reader.js');
    reader.addEventListener('message', ({ data }: MessageEvent<ArrayBuffer>) => {
      if (hearMessage) hearMessage(data);
      else unheard.push(data);
    });
    return reader;
  }
  const reader = openReader();
  // The first picture needn't wait for it.
  addEventListener('load', () => openReader().postMessage([`${address}/large-reader`, secret]));
  socket.addEventListener('open', () => {
    reader.postMessage([`${address}/reader`, secret]);
    for (const message of unsent.splice(0)) socket.send(message);
  });
  socket.addEventListener('message', ({ data }: MessageEvent<string>) => {
    hearReply(JSON.parse(data) as ShellReply);
  });

  return {
    // The caller may go on changing its buffers, so what waits or is joined must be a copy.
    send: (parts) => send(joinBytes(parts)),
    onMessage(listener) {
      hearMessage = listener;
      for (const message of unheard.splice(0)) listener(message);
    },
    wish: (wish) => send(JSON.stringify(wish)),
    // JSON escapes line breaks within the key, so the first real one marks where the value begins,
    // even if the value has more.
    store: (area, key, value) => send(`${JSON.stringify({ wish: 'store', area, key })}\n${value}`),
    onReply(listener) {
      hearReply = listener;
    },
  };
}
