import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, extname, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { LibraryPhoto } from '#shared/library-types';
import { PHOTO_SWITCH_G5_SCENARIOS } from '#shared/photo-switch-g5';
import {
  evaluatePhotoSwitchBurst,
  parsePhotoSwitchTraceLine,
  type PhotoSwitchTraceEvent,
} from '#shared/photo-switch-perf-gates';
import { startEditor } from '../support/editor-store';

vi.mock('../../src/main/editor/decode-preview-process-host', { spy: true });

const folder = mkdtempSync(join(tmpdir(), 'pellux-switch-'));
const photos: LibraryPhoto[] = [];
/** Each photo has a colour of its own. */
const redOf = (index: number) => 20 + 11 * index;

beforeAll(async () => {
  const formats = ['jpg', 'jpg', 'png', 'webp', 'tiff'];
  for (let index = 0; index < 20; index++) {
    const path = join(folder, `${index}.${formats[index % formats.length]}`);
    const background = { r: redOf(index), g: 100, b: 100 };
    await sharp({ create: { width: 1500, height: 1000, channels: 3, background } }).toFile(path);
    const { size, mtimeMs } = statSync(path);
    photos.push({ id: `p${index}`, path, name: basename(path), ext: extname(path).slice(1), size, mtimeMs });
  }
});
afterAll(() => rmSync(folder, { recursive: true }));

/** The page's store and the main process's session as they are, with real files and real time. */
async function startBoth() {
  const main = await import('../../src/main/editor/preview-session');
  const { decodePreviewSourceIsolated } = await import('../../src/main/editor/decode-preview-process-host');
  const { editor } = await startEditor({
    'editor:defaultParams': main.getDefaultParams,
    'editor:openPreview': main.openPreview,
    'editor:prefetchDecodedPreview': main.prefetchDecodedPreview,
    'editor:renderPreview': main.renderPreview,
  });
  vi.useRealTimers();
  const trace: PhotoSwitchTraceEvent[] = [];
  vi.mocked(console.info).mockImplementation((line: unknown) => {
    const event = parsePhotoSwitchTraceLine(String(line));
    // The main process's own lines name no generation.
    if (event && event.event !== 'decode-stale') trace.push({ ...event, atMs: performance.now() });
  });
  return {
    editor,
    trace,
    decode: vi.mocked(decodePreviewSourceIsolated),
    settled: () =>
      vi.waitFor(() => expect([editor.status, editor.photoSwitchPhase]).toEqual(['ready', null])),
    shownRed: () => editor.previewImageData!.data[0],
  };
}

const title = (id: string) => PHOTO_SWITCH_G5_SCENARIOS.find((scenario) => scenario.id === id)!.expectation;

test(title('g5-1'), async () => {
  const { editor, trace, settled, shownRed } = await startBoth();
  for (const [index, photo] of photos.entries()) {
    void editor.openPhoto(photo);
    // Some of them get as far as a quick frame.
    await new Promise((resolve) => setTimeout(resolve, index % 5 === 0 ? 150 : 5));
  }
  await settled();
  expect(editor.photo?.id).toBe('p19');
  expect(shownRed()).toBeCloseTo(redOf(19), -1);
  expect(evaluatePhotoSwitchBurst(trace)).toMatchObject({ ok: true, failures: [], selectCount: 20 });
});

test(title('g5-2'), async () => {
  const { editor, trace, decode, settled, shownRed } = await startBoth();
  for (const photo of [photos[0], photos[1]]) {
    await editor.openPhoto(photo);
    await settled();
  }
  trace.length = 0;
  decode.mockClear();
  for (let turn = 0; turn < 20; turn++) {
    const index = turn % 2;
    const before = trace.length;
    void editor.openPhoto(photos[index]);
    await vi.waitFor(() => expect(trace.slice(before).map(({ event }) => event)).toContain('stable-window'), {
      interval: 1,
    });
    expect(shownRed()).toBeCloseTo(redOf(index), -1);
  }
  await settled();
  expect(trace.filter(({ event }) => event === 'cache-hit')).toHaveLength(20);
  expect(decode).not.toHaveBeenCalled();
});

test(title('g5-5'), async () => {
  const { editor, settled, shownRed } = await startBoth();
  for (const index of [0, 2, 3, 4, 0]) {
    await editor.openPhoto(photos[index]);
    await settled();
    expect(shownRed()).toBeCloseTo(redOf(index), -1);
  }
});
