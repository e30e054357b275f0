import { EventEmitter } from 'node:events';
import { describe, expect, test, vi } from 'vitest';
import type { DecodedPreview } from '#shared/decode-types';
import {
  DECODE_PREVIEW_CANCELLED,
  createDecodeHost,
  isDecodePreviewWorkerCrash,
  type DecodeRequest,
} from './decode-preview-process-host';

type Answer = (child: FakeChild, request: DecodeRequest) => void;

class FakeChild extends EventEmitter {
  killed = false;
  requests: DecodeRequest[] = [];
  constructor(private answer: Answer) {
    super();
    queueMicrotask(() => this.emit('spawn'));
  }
  postMessage(request: DecodeRequest) {
    this.requests.push(request);
    queueMicrotask(() => this.answer(this, request));
  }
  kill() {
    this.killed = true;
    queueMicrotask(() => this.emit('exit', null, 'SIGKILL'));
    return true;
  }
}

const frame: Answer = (child, { id }) => {
  const rgb = Buffer.from(new Float32Array(8 * 6 * 3).fill(0.2).buffer);
  child.emit('message', { id, ok: true, width: 8, height: 6, rgb, raw: null });
};
const silence: Answer = () => {};
const exit =
  (code: number | null, signal?: string): Answer =>
  (child) =>
    child.emit('exit', code, signal);

/** Each child answers as the next of the given ways tells it. */
function hostWith(answers: Answer[], here?: () => Promise<DecodedPreview>) {
  const children: FakeChild[] = [];
  const host = createDecodeHost(
    () => {
      const child = new FakeChild(answers[children.length]);
      children.push(child);
      return child;
    },
    here && { decode: here, decodeRegion: vi.fn() },
  );
  return { host, children };
}

describe('the decode child', () => {
  test('is one for all decodes, and idle it outlives a cancel', async () => {
    const { host, children } = hostWith([frame]);
    const decoded = await host.decode('/tmp/a.jpg', 1024);
    expect(decoded).toMatchObject({ width: 8, height: 6, raw: null });
    expect(decoded.rgb).toEqual(new Float32Array(144).fill(0.2));
    host.cancel();
    await host.decode('/tmp/b.jpg', 1920, { rawSource: 'libraw' });
    expect(children).toHaveLength(1);
    expect(children[0].killed).toBe(false);
    expect(children[0].requests).toMatchObject([
      { sourcePath: '/tmp/a.jpg', longEdge: 1024 },
      { sourcePath: '/tmp/b.jpg', longEdge: 1920, options: { rawSource: 'libraw' } },
    ]);
  });

  test('is killed by a cancel while it decodes, and the next decode has a new one', async () => {
    const here = vi.fn();
    const { host, children } = hostWith([silence, frame], here);
    const decode = host.decode('/tmp/a.jpg', 2048);
    host.cancel();
    await expect(decode).rejects.toThrow(DECODE_PREVIEW_CANCELLED);
    expect(children[0].killed).toBe(true);
    expect(await host.decode('/tmp/a.jpg', 2048)).toMatchObject({ width: 8 });
    expect(here).not.toHaveBeenCalled();
  });

  test('that only says no stays, with its own words', async () => {
    const no: Answer = (child, { id }) => child.emit('message', { id, ok: false, error: 'no picture' });
    const { host, children } = hostWith([no]);
    await expect(host.decode('/tmp/a.jpg')).rejects.toThrow('no picture');
    await expect(host.decode('/tmp/a.jpg')).rejects.toThrow('no picture');
    expect(children).toHaveLength(1);
  });

  test('that hangs is ended after a minute, and who shared it starts again', async () => {
    vi.useFakeTimers();
    try {
      const { host, children } = hostWith([silence, frame], vi.fn());
      const hung = host.decode('/tmp/a.jpg');
      const timedOut = expect(hung).rejects.toThrow('decode-preview worker timed out after 60000ms');
      await vi.advanceTimersByTimeAsync(30_000);
      const neighbour = host.decode('/tmp/b.jpg');
      await vi.advanceTimersByTimeAsync(30_000);
      await timedOut;
      expect(await neighbour).toMatchObject({ width: 8 });
      expect(children.map((child) => child.requests.length)).toEqual([2, 1]);
    } finally {
      vi.useRealTimers();
    }
  });
});

describe('a broken child', () => {
  test('is reported, or stood in for by this process if that started it', async () => {
    await expect(hostWith([exit(1)]).host.decode('/tmp/a.jpg')).rejects.toThrow(
      'decode-preview worker exited unexpectedly (code 1)',
    );
    const here = vi.fn(async () => ({ width: 1, height: 1, rgb: new Float32Array(3), raw: null }));
    expect(await hostWith([exit(1)], here).host.decode('/tmp/a.jpg')).toMatchObject({ width: 1 });
  });

  test('that a photo brought down is never followed by this process, and costs its neighbours nothing', async () => {
    const here = vi.fn();
    const crash = exit(null, 'SIGSEGV');
    const byPhoto: Answer = (child, request) =>
      (request.sourcePath === '/tmp/hostile.dng' ? crash : frame)(child, request);
    const allThere: Answer = (child, request) => {
      if (child.requests.length === 3) crash(child, request);
    };
    const { host } = hostWith([allThere, byPhoto, byPhoto, byPhoto], here);
    const [hostile, neighbour, region] = await Promise.allSettled([
      host.decode('/tmp/hostile.dng'),
      host.decode('/tmp/b.jpg'),
      host.decodeRegion('/tmp/b.jpg', { x: 0, y: 0, width: 8, height: 6 }),
    ]);
    expect(hostile).toMatchObject({ status: 'rejected', reason: { message: /已损坏.*SIGSEGV/ } });
    expect(neighbour).toMatchObject({ status: 'fulfilled', value: { width: 8 } });
    expect(region).toMatchObject({ status: 'fulfilled', value: { width: 8 } });
    expect(here).not.toHaveBeenCalled();
  });

  test.each([
    ['decode-preview worker exited unexpectedly (code 1)', true],
    ['decode-preview worker failed to spawn: spawn ENOENT', true],
    ['decode-preview worker IPC error: EPIPE', true],
    [DECODE_PREVIEW_CANCELLED, false],
    ['decode-preview worker timed out after 60000ms', false],
  ])('%s: %s', (message, crash) => {
    expect(isDecodePreviewWorkerCrash(new Error(message))).toBe(crash);
  });
});
