import { randomBytes } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type OutgoingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join, sep } from 'node:path';
import type { Duplex } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { WebSocket } from 'ws';
import { MIB } from '#shared/byte-units';
import { joinBytes } from '#shared/join-bytes';
import { contentTypeOf } from './content-types';
import type { PageWish, ShellReply, StorageArea } from './page/messages';
import type { StoredItems } from './page-storage';
import type { ShellConnection } from './port';
import type { Schemes } from './schemes';

export type PageAreas = Record<StorageArea, StoredItems>;
type WishListener = (wish: PageWish, value: Buffer) => void;

export interface PageServer {
  readonly origin: string;
  /** Known to the injected script alone. */
  readonly secret: string;
  readonly connection: ShellConnection;
  /** Settles when the page has come in for the first time. */
  readonly connected: Promise<void>;
  /** Once, before the page is let in. Apart from the start, since what it takes is slow to load. */
  takeConnections(): Promise<void>;
  /** The page waits until the shell has prepared the window, and finds this storage. */
  letPageIn(storage: PageAreas): void;
  /** For a new window, which has to be prepared first. */
  closeDoor(): void;
  onWish(listener: WishListener): void;
  /** The page is still there, but can't be reached: the browser's process for its connections has died. */
  onLost(listener: () => void): void;
  reply(reply: ShellReply): void;
  close(): void;
}

/**
 * What the page says comes by its own connection. What it is sent goes to a worker of its, which hands over whole
 * messages: the browser takes a large one in many pieces, and the page would draw a frame between two of them.
 */
interface ConnectedPage {
  address: string;
  socket: WebSocket;
  /** By the ends of their addresses. */
  readers: Map<string, Reader>;
  /** Until its first reader is there. */
  unsent: Uint8Array[];
}

interface Reader {
  socket: WebSocket;
  tcp: Duplex;
}

/** Ends the address that a page's reader connects to. */
const READER = '/reader';
/** That of a second one, which comes a little later, for large messages that may be overtaken. */
const LARGE_READER = '/large-reader';
/** What is smaller holds nothing up. */
const LARGE = MIB;

const READER_SCRIPT = `onmessage = ({ data: [address, secret] }) => {
  const socket = new WebSocket(address, secret);
  socket.binaryType = 'arraybuffer';
  socket.onmessage = ({ data }) => postMessage(data, [data]);
};`;

/** A page that is left has asked for the next one before. */
const LOST_AFTER_MS = 500;
/** Any program may ask for a page. The window's own comes in by then, also on a busy machine. */
const COMES_IN_MS = 10_000;

export async function startPageServer(page: string, schemes: Schemes): Promise<PageServer> {
  const secret = randomBytes(32).toString('hex');
  const folder = dirname(page);
  const scriptHeaders = { 'content-security-policy': workerPolicy(await readFile(page, 'utf8')) };
  let storage: PageAreas | null = null;
  let openDoor = () => {};
  let mayEnter: Promise<void>;
  let isDoorOpen = false;
  /** For a page that hasn't come in yet. */
  let askedAt = -Infinity;
  const closeDoor = () => {
    isDoorOpen = false;
    mayEnter = new Promise((resolve) => (openDoor = resolve));
  };
  closeDoor();
  let pageConnected = () => {};
  const connected = new Promise<void>((resolve) => (pageConnected = resolve));
  let shown: ConnectedPage | null = null;
  let hearWish: WishListener = () => {};
  let hearLoss = () => {};
  let hearMessage: ((message: ArrayBuffer) => void) | null = null;
  const unheard: ArrayBuffer[] = [];

  const server = createServer((request, response) => {
    void answer(request, response).catch(() => response.destroy());
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const origin = `http://${host}`;

  /** Another site may have its name point here, and any local program may call. */
  function isOurs(request: IncomingMessage): boolean {
    const { origin: from } = request.headers;
    return request.headers.host === host && (from === undefined || from === origin);
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    if (!isOurs(request) || request.method !== 'GET') return refuse(response, 403);
    const { pathname, searchParams } = new URL(request.url ?? '/', origin);
    if (pathname === '/scheme') {
      if (request.headers['x-shell-secret'] !== secret) return refuse(response, 403);
      const { status, headers, body } = await schemes.answer(searchParams.get('address') ?? '');
      response.writeHead(status, headers).end(body);
    } else if (pathname === '/storage') {
      if (request.headers['x-shell-secret'] !== secret) return refuse(response, 403);
      response.writeHead(200, { 'content-type': 'application/json' });
      response.end(JSON.stringify({ local: storage?.local.entries(), session: storage?.session.entries() }));
    } else if (pathname === '/reader.js') {
      response
        .writeHead(200, { 'content-type': contentTypeOf(pathname), ...scriptHeaders })
        .end(READER_SCRIPT);
    } else if (pathname === '/') {
      askedAt = performance.now();
      await mayEnter;
      await sendFile(response, page);
    } else {
      const path = join(folder, decodeURIComponent(pathname));
      const headers = path.endsWith('.js') ? scriptHeaders : {};
      if (path.startsWith(folder + sep)) await sendFile(response, path, headers);
      else refuse(response, 403);
    }
  }

  /** Whoever has no secret is refused before a payload, which has no limit, is read. */
  const isPage = (request: IncomingMessage) =>
    isOurs(request) &&
    request.headers.origin === origin &&
    request.headers['sec-websocket-protocol'] === secret;

  async function takeConnections() {
    const { WebSocketServer } = await import('ws');
    new WebSocketServer({
      server,
      perMessageDeflate: false,
      maxPayload: 0,
      verifyClient: ({ req }: { req: IncomingMessage }) => isPage(req),
    }).on('connection', (socket, { url = '', socket: tcp }) => {
      socket.on('error', (error) => console.error('[shell] the page connection failed:', error));
      const end = [READER, LARGE_READER].find((end) => url.endsWith(end));
      if (!end) takePage(url, socket);
      // The page that it is for may have been left meanwhile.
      else if (shown && url === shown.address + end) takeReader(shown, end, { socket, tcp });
    });
  }

  function takePage(address: string, socket: WebSocket) {
    // One that was reloaded may be here before the connection that it had is closed, and has its last words.
    const page: ConnectedPage = { address, socket, readers: new Map(), unsent: [] };
    shown = page;
    askedAt = -Infinity;
    socket.binaryType = 'arraybuffer';
    socket.on('message', (data, isBinary) => {
      if (!isBinary) hearWish(...readWish(Buffer.from(data as ArrayBuffer)));
      else if (hearMessage) hearMessage(data as ArrayBuffer);
      else unheard.push(data as ArrayBuffer);
    });
    socket.on('close', () => {
      if (shown !== page) return;
      shown = null;
      tellLossUnlessLeft(null);
    });
    pageConnected();
  }

  function takeReader(page: ConnectedPage, end: string, reader: Reader) {
    page.readers.set(end, reader);
    if (end === READER) for (const message of page.unsent.splice(0)) reader.socket.send(message);
    // A page that hears no answers is as lost as one that is not heard.
    reader.socket.on('close', () => tellLossUnlessLeft(page));
  }

  function tellLossUnlessLeft(page: ConnectedPage | null) {
    const tell = () => isDoorOpen && shown === page && hearLoss();
    setTimeout(() => {
      if (performance.now() - askedAt > COMES_IN_MS) tell();
      else setTimeout(tell, COMES_IN_MS).unref();
    }, LOST_AFTER_MS).unref();
  }

  return {
    origin,
    secret,
    connected,
    connection: {
      send(parts, mayBeOvertaken = false) {
        const isLarge = parts.reduce((sum, { byteLength }) => sum + byteLength, 0) > LARGE;
        const large = mayBeOvertaken && isLarge ? shown?.readers.get(LARGE_READER) : undefined;
        const reader = large ?? shown?.readers.get(READER);
        if (!reader) return void shown?.unsent.push(joinBytes(parts));
        const { socket, tcp } = reader;
        // One fragment for each part: nothing is copied together, and all leave in one write.
        tcp.cork();
        const last = parts.length - 1;
        parts.forEach((part, index) => socket.send(part, { binary: true, fin: index === last }));
        tcp.uncork();
      },
      onMessage(listener) {
        hearMessage = listener;
        for (const message of unheard.splice(0)) listener(message);
      },
    },
    takeConnections,
    closeDoor,
    letPageIn(found) {
      storage = found;
      isDoorOpen = true;
      openDoor();
    },
    onWish(listener) {
      hearWish = listener;
    },
    onLost(listener) {
      hearLoss = listener;
    },
    reply(reply) {
      shown?.socket.send(JSON.stringify(reply));
    },
    close() {
      hearLoss = () => {};
      shown?.readers.forEach(({ socket }) => socket.terminate());
      shown?.socket.terminate();
      server.close();
      server.closeAllConnections();
    },
  };
}

function readWish(message: Buffer): Parameters<WishListener> {
  const lineEnd = message.indexOf('\n');
  const end = lineEnd < 0 ? message.length : lineEnd;
  return [JSON.parse(message.toString('utf8', 0, end)) as PageWish, message.subarray(end + 1)];
}

function refuse(response: ServerResponse, status: number) {
  response.writeHead(status).end();
}

/**
 * A page's policy doesn't bind its workers, which could send a photo anywhere: each gets it with its script. The
 * vision runtime comes to them by blob addresses.
 */
function workerPolicy(page: string): string {
  const policy = /http-equiv="Content-Security-Policy"\s+content="([^"]+)"/.exec(page)?.[1];
  if (!policy) throw new Error('the page has no content security policy');
  return policy.replace(/(script-src|connect-src)[^;]*/g, '$& blob:');
}

async function sendFile(response: ServerResponse, path: string, headers: OutgoingHttpHeaders = {}) {
  const size = await stat(path).then(
    (found) => (found.isFile() ? found.size : null),
    () => null,
  );
  if (size === null) return refuse(response, 404);
  response.writeHead(200, {
    'content-type': contentTypeOf(path),
    'content-length': size,
    'cache-control': 'no-cache',
    ...headers,
  });
  await pipeline(createReadStream(path), response);
}
