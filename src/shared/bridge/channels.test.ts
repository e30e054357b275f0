/*
 * Tests the bridge from the page's `api` to the main process's handlers and back, with both ends
 * in one process. A call packs its arguments, crosses as an encoded message, runs the handler in
 * the registry, and its answer or failure returns the same way. Pushes go from the registry to the
 * page's listeners, and the eye-blink exchange adds a reply to a push. Each test builds its own
 * registry, so no handlers or subscriptions carry over.
 */
import { describe, expect, test, vi } from 'vitest';
import type { EyeBlinkReply, EyeBlinkResult } from '../culling-types';
import { systemErrorText } from '../system-error-text';
import { channelEntries, type Api, type RequestChannel } from './channels';
import { createLocalApi } from './connection';
import { createBridgeRegistry } from './registry';

/** One request channel with its handler, and the page's end. */
function serving(channel: RequestChannel, handler: (...args: unknown[]) => unknown) {
  const registry = createBridgeRegistry();
  // Handlers must be in place before the api is built, since `createLocalApi` reads the list of
  // served channels once.
  registry.serve({ [channel]: handler });
  return createLocalApi(registry);
}

/**
 * Messages cross in microtasks, and a push takes one more for each listener. A timeout runs after
 * all of them, so it serves where there is no promise to await.
 */
const delivered = () => new Promise<void>((done) => void setTimeout(done, 0));
/** What a store of the page holds. */
const wrapped = <T extends object>(value: T): T => new Proxy(value, {});

/**
 * What the reuse row must deliver. It sends a proxy with an extra `ossKey: undefined`, and the
 * JSON round trip in the packing turns that into this plain record.
 */
const logo = { id: 7, albumId: 1, name: 'logo', url: '', position: 'center', opacity: 1, scale: 0.1 };
const album = {
  albumName: '婚礼',
  activityStartTime: '2026-07-20T00:00:00.000Z',
  activityEndTime: '2026-07-21T00:00:00.000Z',
  enableManualRetouch: true,
  enableAiRetouch: false,
};

// Each row has a channel, a call with positional arguments and the argument list its handler must
// get. The two `listAlbums` rows show the default scope `manual` giving way to an explicit `all`.
// The last row reaches a `batchExport` member through a channel named after `editor`.
test.each<[RequestChannel, (api: Api) => Promise<unknown>, received: unknown[]]>([
  [
    'auth:login',
    ({ auth }) => auth.login({ phone: '13800138000', code: '012345' }),
    [{ phone: '13800138000', code: '012345' }],
  ],
  ['auth:authorizePan', ({ auth }) => auth.authorizePan('t', '138'), [{ token: 't', phone: '138' }]],
  ['cloudLink:setToken', async ({ cloudLink }) => cloudLink.setToken?.(null), [null]],
  ['cloudLink:listAlbums', ({ cloudLink }) => cloudLink.listAlbums('t'), ['t', 'manual']],
  ['cloudLink:listAlbums', ({ cloudLink }) => cloudLink.listAlbums('t', 'all'), ['t', 'all']],
  ['cloudLink:createAlbum', ({ cloudLink }) => cloudLink.createAlbum('t', album), [{ token: 't', ...album }]],
  [
    'cloudLink:uploadWatermarkImage',
    ({ cloudLink }) => cloudLink.uploadWatermarkImage('t', 1, '/logo.png'),
    [{ token: 't', albumId: 1, filePath: '/logo.png', position: 'center' }],
  ],
  [
    'cloudLink:reuseWatermarkImage',
    ({ cloudLink }) => cloudLink.reuseWatermarkImage('t', 1, wrapped({ ...logo, ossKey: undefined })),
    [{ token: 't', albumId: 1, source: logo }],
  ],
  [
    'cloudLink:listPhotoMeta',
    ({ cloudLink }) => cloudLink.listPhotoMeta('t', 1, { page: 2, pageSize: 100, includeHidden: true }),
    [{ token: 't', albumId: 1, page: 2, pageSize: 100, includeHidden: true }],
  ],
  [
    'editor:exportImage',
    ({ editor }) =>
      editor.exportImage(
        ...([
          {} as never,
          {} as never,
          'jpeg',
          90,
          undefined,
          true,
          '/out',
          'a',
          'session',
          true,
          null,
        ] as const),
      ),
    [
      {
        params: {},
        geometry: {},
        format: 'jpeg',
        quality: 90,
        watermark: undefined,
        alsoExportClean: true,
        destDir: '/out',
        suggestedFileName: 'a',
        previewSessionId: 'session',
        autoColorApplied: true,
        aiAesthetic: null,
      },
    ],
  ],
  ['editor:cancelBatchExport', ({ batchExport }) => batchExport.cancel('job'), ['job']],
])('%s receives its arguments as packed', async (channel, call, received) => {
  const handler = vi.fn();
  await call(serving(channel, handler));
  // Comparing the whole call list also proves a single call. The strict form tells `watermark:
  // undefined` from a missing key, so absent values must survive the crossing.
  expect(handler.mock.calls).toStrictEqual([received]);
});

test('no two members share a channel', () => {
  // An entry without a channel of its own is named `namespace:member`, so a channel written by
  // hand could also collide with a derived name.
  const seen = channelEntries()
    .filter(({ entry }) => entry.kind !== 'local')
    .map(({ channel }) => channel);
  // Keeps each name that isn't at its first position: `a, b, a` would leave `a`.
  expect(seen.filter((channel, at) => seen.indexOf(channel) !== at)).toEqual([]);
});

test('what JSON would change crosses unharmed, both ways', async () => {
  // The three bytes of `odd` are padded to eight, so `alpha` starts at byte 8, where a
  // Float32Array may begin; unpadded it would start at 3 and throw. Of its buffer only the two
  // middle numbers are sent. The lone surrogate ending `text` survives because JSON.stringify
  // escapes it.
  const value = {
    odd: new Uint8Array([1, 2, 3]),
    // A part of a larger buffer, behind a block that ends off the grid.
    alpha: new Float32Array([9, 0.1, NaN, 9]).subarray(1, 3),
    frame: new Uint8ClampedArray([0, 128, 255]),
    empty: new Float32Array(0),
    list: [NaN, undefined, null, -Infinity, { deep: undefined, kept: 0.1 }],
    text: '新娘 😀 \ud83d',
  };
  // Returning the argument sends the same value back, so one call tests both directions.
  const handler = vi.fn((same: unknown) => same);
  const answer = await serving('auth:login', handler).auth.login(value as never);
  expect(handler.mock.calls[0]).toStrictEqual([value]);
  expect(answer).toStrictEqual(value);
});

test('a wrapped value is refused at the call, at any depth', async () => {
  const handler = vi.fn();
  const { cloudLink } = serving('cloudLink:upload', handler);
  const job = { localPath: '/a.jpg', originalFileName: 'a.jpg' };
  await expect(cloudLink.upload('t', 1, wrapped([job]))).rejects.toThrow();
  await expect(cloudLink.upload('t', 1, [wrapped(job)])).rejects.toThrow();
  // Gives a message that had been sent by mistake time to arrive; without the wait the next check
  // could pass too early.
  await delivered();
  expect(handler).not.toHaveBeenCalled();
});

// In the last row the handler succeeds, but `encodeMessage` refuses a Map and names its path.
// `serveConnection` sends the answer inside its `try`, so the refusal returns as a failure and the
// call doesn't hang.
test.each<[string, () => unknown, string]>([
  ['an error', () => Promise.reject(new Error('STALE_RENDER_REQUEST')), 'STALE_RENDER_REQUEST'],
  ['a text', () => Promise.reject('SESSION_MISMATCH'), 'SESSION_MISMATCH'],
  ['an answer that cannot be sent', () => ({ albums: new Map() }), 'albums'],
])('a handler that fails with %s rejects the call with its text', async (_what, handler, text) => {
  const call = serving('cloudLink:getSnapshot', handler).cloudLink.getSnapshot();
  await expect(call).rejects.toThrow(new RegExp(`^Error invoking remote method.*${text}`));
});

test('a failure that has a code keeps it on its way', async () => {
  const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  const { cloudLink } = serving('cloudLink:getSnapshot', () => Promise.reject(full));
  // Caught as a value, since `systemErrorText` needs the error itself. The page rebuilds it from
  // all fields of the failure and replaces only the message.
  const failure: unknown = await cloudLink.getSnapshot().catch((error: unknown) => error);
  expect(systemErrorText(failure)).toBe('磁盘空间不足');
});

test('without a handler, only members that may be missing are missing', async () => {
  const { cloudLink } = createLocalApi(createBridgeRegistry());
  // `setToken` is marked optional, so the page can test for its presence. A required member exists
  // even unserved and rejects when called.
  expect(cloudLink).not.toHaveProperty('setToken');
  await expect(cloudLink.getSnapshot()).rejects.toThrow(/cloudLink:getSnapshot.*not available/);
});

test('each push subscription hears every push until its own removal', async () => {
  const registry = createBridgeRegistry();
  const { cloudLink } = createLocalApi(registry);
  const listener = vi.fn();
  const removeFirst = cloudLink.onNewToken(listener);
  const removeSecond = cloudLink.onNewToken(listener);
  const heardAfter = async (token: string) => {
    // Cleared before each push, so the calls returned belong to that push alone.
    listener.mockClear();
    registry.push('cloudLink:newToken', token);
    await delivered();
    return listener.mock.calls;
  };

  expect(await heardAfter('a')).toEqual([['a'], ['a']]);
  removeFirst();
  // A second removal must do nothing: it may not take away the other subscription, though both
  // share one listener.
  removeFirst();
  expect(await heardAfter('b')).toEqual([['b']]);
  removeSecond();
  expect(await heardAfter('c')).toEqual([]);
});

describe('eye-blink exchange', () => {
  const open: EyeBlinkResult = {
    backend: 'mediapipe',
    faceCount: 1,
    minEyeOpenness: 0.8,
    smileExempt: false,
    faces: [{ eyeOpenness: 0.8, smile: false }],
  };
  // The result the page sends in place of an answer when its handler fails. `error` may also be a
  // matcher, for texts whose wording is left open.
  const failed = (error: unknown) => ({
    backend: 'none',
    faceCount: 0,
    minEyeOpenness: 1,
    smileExempt: false,
    faces: [],
    error,
  });

  function exchange() {
    const registry = createBridgeRegistry();
    const replies: EyeBlinkReply[] = [];
    registry.onEyeBlinkResult((reply) => replies.push(reply));
    const ask = async (requestId: string) => {
      registry.push('culling:eyeBlinkRequest', { requestId, jpegBase64: '' });
      await delivered();
      // Empties the list while returning it, so a later `ask` sees only its own replies.
      return replies.splice(0);
    };
    return { api: createLocalApi(registry), ask };
  }

  test.each<[string, () => EyeBlinkResult | Promise<EyeBlinkResult>, unknown]>([
    ['its answer', async () => open, open],
    ['the message of its error', () => Promise.reject(new Error('no model')), failed('no model')],
    ['the text of anything else it raises', () => Promise.reject('no camera'), failed('no camera')],
    ['a failure for an answer that cannot be sent', () => wrapped(open), failed(expect.any(String))],
  ])('a handler gives one reply with %s', async (_what, handler, result) => {
    const { api, ask } = exchange();
    api.culling.onEyeBlinkRequest(handler);
    // The list must hold exactly one reply, under the request's own id, whether the handler
    // answered or failed.
    expect(await ask('r1')).toEqual([{ requestId: 'r1', result }]);
  });

  test('a removed handler replies no more', async () => {
    const { api, ask } = exchange();
    // The trailing call runs the returned removal at once, before the request is pushed.
    api.culling.onEyeBlinkRequest(() => open)();
    expect(await ask('r1')).toEqual([]);
  });
});
