/*
 * Runs preview sessions on small generated photos and checks frames, errors and how often the
 * costly work is done. A test opens a photo, turns the result into a render request, and compares
 * pixels or the state of the active session. That session is shared by the module and stays open
 * from one test to the next, while the decode and matte caches are emptied before each. Searches
 * for people and sky are replaced through finders, so a test decides what they find and when they
 * end.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { defaultGeometry, type EditGeometry } from '#shared/editor-types';
import type { FaceGeom } from '#shared/face-geom';
import { isStaleJobError } from '#shared/latest-only-job';
import type { MattePlane } from '#shared/matte-types';
import { makeIdentityGeometryBinding, type RenderRequest } from '#shared/portrait-geometry-protocol';
import { packedLength } from '#shared/packed-frame';
import type { PreviewOpenResult } from '#shared/preview-session-types';
import type { ProcessParams } from '#shared/process-params';
import type { ShellFolders } from '#shell/port';
import { writeDng } from '../../../tests/support/dng';
import { faceMesh } from '../../../tests/support/face-mesh';
import * as host from './decode-preview-process-host';
import * as identity from './decode/decode-identity';
import { clearDecodedPreviewCache } from './decoded-preview-cache';
import { finders } from './findings/finders';
import { editorHandlers } from './handlers';
import { clearMatteCache } from './matte-cache';
import * as session from './preview-session';
import { lastGradeToRgbaMetrics } from './render-common';
import { noteRenderRequestStarted } from './render-request-state';
import { activeSession } from './session/state';

// With spy the real functions still run and their calls are recorded. Tests can so count decodes,
// or replace a single answer.
vi.mock('./decode-preview-process-host', { spy: true });
vi.mock('./decode/decode-identity', { spy: true });
const decode = vi.mocked(host.decodePreviewSourceIsolated);

const folder = mkdtempSync(join(tmpdir(), 'pellux-session-'));
const photos: string[] = [];
beforeAll(async () => {
  // The photos differ in their red value alone, 40, 90 or 140, so the colour of a frame tells
  // which photo it shows.
  for (const [index, red] of [40, 90, 140].entries()) {
    const photo = join(folder, `${index}.png`);
    await sharp({ create: { width: 900, height: 600, channels: 3, background: { r: red, g: 90, b: 60 } } })
      .png()
      .toFile(photo);
    photos.push(photo);
  }
});
afterAll(() => rmSync(folder, { recursive: true }));

// Caches and finders belong to modules: what one test leaves there would answer in the next and
// spoil its counts. mockClear forgets the recorded calls but leaves the real decode in place.
beforeEach(() => {
  clearDecodedPreviewCache();
  clearMatteCache();
  decode.mockClear();
  delete finders.person;
  delete finders.sky;
});

const plane = (value: number): MattePlane => ({ data: new Float32Array([value]), width: 1, height: 1 });

/**
 * Gives a promise that the test settles by hand, to hold a search open while something else
 * happens. The executor runs at once, so resolve is set by the time it is returned.
 */
function held<Value>() {
  let resolve!: (value: Value) => void;
  const promise = new Promise<Value>((settle) => (resolve = settle));
  return { promise, resolve };
}

let renders = 0;
/**
 * Builds a request that fits the opened session: the geometry is bound to its id and its size.
 * Each call takes a new id, r1, r2 and so on, since a render is known by it when a newer one
 * overtakes it. What is in more comes last and wins.
 */
function request(opened: PreviewOpenResult, more: Partial<RenderRequest> = {}): RenderRequest {
  return {
    renderRequestId: `r${++renders}`,
    paramsRevision: '7',
    geometry: makeIdentityGeometryBinding({
      projectId: 'local',
      photoId: 'a',
      previewSessionId: opened.previewSessionId,
      previewWidth: opened.width,
      previewHeight: opened.height,
    }),
    previewPass: 'settle',
    ...more,
  };
}

const edit = (changes: Partial<ProcessParams>): ProcessParams => ({
  ...session.getDefaultParams(),
  ...changes,
});
/**
 * The middle pixel without its alpha. In a frame of 900 by 600 it is pixel 900 * 300 + 450 =
 * 270450, which starts at byte 1081800.
 */
const centre = ({ pixels, width, height }: { pixels: Uint8ClampedArray; width: number; height: number }) => [
  ...pixels.subarray(4 * (width * (height >> 1) + (width >> 1))).subarray(0, 3),
];

// Has to stay ahead of the tests that open a photo: none of them closes it again, so further down
// there would be a session.
test('AI colour without an open photo fails as all AI does, with a record', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await session.runAutoColor()).toMatchObject({ ok: false, code: 'AI_INIT_FAILED' });
});

describe('opening', () => {
  test('of a burst at most the first and the last are decoded, and the last is open', async () => {
    // The opens start in one go without waiting for each other. Index 19 is odd, so the last asks
    // for photos[1].
    const opens = Array.from({ length: 20 }, (_, index) => session.openPreview(photos[index % 2]));
    const results = await Promise.allSettled(opens);
    expect(results.at(-1)!.status).toBe('fulfilled');
    for (const result of results) {
      if (result.status === 'rejected') expect(isStaleJobError(result.reason)).toBe(true);
    }
    expect(activeSession()!.sourcePath).toBe(photos[1]);
    // The first may already be decoding when the others arrive. Those in between have to be
    // dropped before they cost a decode.
    expect(decode.mock.calls.length).toBeLessThanOrEqual(2);
  });

  test('a photo whose drive does not answer keeps no other one waiting', async () => {
    // The identity of the first photo never comes, as from a drive that hangs. Only one call is
    // answered like this, the next goes to the real function.
    const away = vi.mocked(identity.identifyDecode).mockReturnValueOnce(new Promise(() => {}));
    const silent = session.openPreview(photos[0]);
    // The first open must have taken the unanswered promise before the second starts, or the
    // second might be the one that hangs.
    await vi.waitFor(() => expect(away).toHaveBeenCalled());
    const opened = session.openPreview(photos[1]);
    await expect(silent).rejects.toSatisfy(isStaleJobError);
    expect(await opened).toMatchObject({ sourceWidth: 900 });
  });

  test('a neighbour decoded ahead opens without a decode, also while that still runs', async () => {
    await session.openPreview(photos[0], 1024);
    const prefetched = session.prefetchDecodedPreview(photos[1], 1024);
    // The prefetch has not been awaited, so this open has to join the decode that is under way.
    // Starting its own would make three decodes at the end instead of two, one for each photo.
    expect(await session.openPreview(photos[1], 1024)).toMatchObject({ width: 900, height: 600, raw: null });
    expect(await prefetched).toBe('decoded');
    expect(await session.prefetchDecodedPreview(photos[1], 1024)).toBe('skipped');
    await session.openPreview(photos[0], 1024);
    expect(decode).toHaveBeenCalledTimes(2);
  });

  test('a RAW file that has to be developed is so once, whatever the page asks for then', async () => {
    const raw = join(folder, 'small-jpeg.dng');
    await writeDng(raw, { width: 120, height: 80, rgb: new Uint8Array(120 * 80 * 3).fill(120) });
    const choices = { rawWbMode: 'tungsten', denoiseMode: 'auto' } as const;
    await session.prefetchDecodedPreview(raw, 1024, choices);
    const opened = await session.openPreview(raw, 1024, choices);
    expect(opened.raw).toMatchObject({ decodeSource: 'libraw', wbMode: 'tungsten' });
    const { photo } = activeSession()!.findings;
    // Another photo in between ends the session, so the RAW file really is opened again and has to
    // come from the cache.
    await session.openPreview(photos[0], 1024);
    await session.openPreview(raw, 1024, { ...choices, rawSource: 'libraw' });
    // Compares the object itself, as a second development would give equal pixels too. The two
    // decodes are the RAW file and the PNG.
    expect(activeSession()!.findings.photo).toBe(photo);
    expect(decode).toHaveBeenCalledTimes(2);
  });

  test('a RAW file that can’t be developed shows its camera’s picture, and says so to whoever asks for more', async () => {
    const path = join(folder, 'new-camera.dng');
    const size = { width: 120, height: 80 };
    const rgb = new Uint8Array(120 * 80 * 3).fill(120);
    const jpeg = await sharp(rgb, { raw: { ...size, channels: 3 } })
      .jpeg()
      .toBuffer();
    // The sensor data can't be read but a JPEG is embedded, so there is one picture to show even
    // though the open asks for libraw.
    await writeDng(path, { ...size, rgb }, { isUnreadable: true, preview: { ...size, jpeg } });
    const opened = await session.openPreview(path, 1024, { rawSource: 'libraw', rawWbMode: 'cloudy' });
    expect(opened.raw!.decodeSource).toBe('embedded');
    // Functions rather than promises, so that the second choice is made only after the first has
    // failed. Both have to leave the session and its embedded source as they were.
    for (const choose of [
      () => session.setRawDecodeSource('libraw', 1024, opened.previewSessionId),
      () => session.setRawDenoiseMode('strong', 1024, opened.previewSessionId),
    ]) {
      await expect(choose()).rejects.toThrow('无法显影');
      expect(activeSession()).toMatchObject({
        previewSessionId: opened.previewSessionId,
        raw: { rawSource: 'embedded' },
      });
    }
  });

  test('a photo decoded ahead does not cost the one just left its place', async () => {
    await session.openPreview(photos[0], 1024);
    await session.openPreview(photos[1], 1024);
    await session.prefetchDecodedPreview(photos[2], 1024);
    await session.openPreview(photos[0], 1024);
    await session.openPreview(photos[2], 1024);
    await session.openPreview(photos[0], 1024);
    // Three photos, three decodes. Had the prefetch of photos[2] pushed out photos[0], the open
    // right after it would have been a fourth.
    expect(decode).toHaveBeenCalledTimes(3);
  });

  test('a photo that fails to open leaves the last one in place', async () => {
    const opened = await session.openPreview(photos[0]);
    await expect(session.openPreview(join(folder, 'missing.jpg'))).rejects.toThrow('ENOENT');
    // The failed open must not have replaced the session: the id is still that of the photo opened
    // before.
    expect(session.getPreviewSessionId()).toBe(opened.previewSessionId);
  });

  test('development settings changed in one go all last, and never reach another photo', async () => {
    const first = await session.openPreview(photos[0]);
    // Not awaited, so the next call overtakes it. Its promise is rejected, but its choice is not
    // lost: the session ends with 'cloudy' from this call and 'strong' from the next.
    const overtaken = session.setRawWbMode('cloudy', 1024, first.previewSessionId);
    const last = session.setRawDenoiseMode('strong', 1024, first.previewSessionId);
    await expect(overtaken).rejects.toThrow('STALE_OPEN_REQUEST');
    await last;
    expect(activeSession()!.raw).toMatchObject({
      rawSource: 'libraw',
      rawWbMode: 'cloudy',
      denoiseMode: 'strong',
    });

    // An older session of the photo still names it.
    await session.setRawLensCorrect(false, 1024, first.previewSessionId);
    await session.setRawWbSliders(0.4, 0.1, 1024);
    await session.setRawDecodeSource('libraw', 1024);
    expect(activeSession()!.raw).toMatchObject({ lensCorrect: false, wbTemperature: 0, wbTint: 0 });
    // The same call fails in two ways. While the other photo is opening it is stale, and once that
    // one is open the session id no longer fits. The mode is still 'as_shot' afterwards, so
    // neither call reached the new photo.
    const next = session.openPreview(photos[1]);
    await expect(session.setRawWbMode('shade', 1024, first.previewSessionId)).rejects.toThrow('STALE_OPEN');
    await next;
    await expect(session.setRawWbMode('shade', 1024, first.previewSessionId)).rejects.toThrow(
      'SESSION_MISMATCH',
    );
    expect(activeSession()!.raw.rawWbMode).toBe('as_shot');
  });
});

describe('rendering', () => {
  test('a frame answers its own request, and only the newest one', async () => {
    const opened = await session.openPreview(photos[0]);
    const asked = request(opened);
    const frame = await session.renderPreview(edit({}), asked);
    expect(frame).toMatchObject({
      width: 900,
      height: 600,
      renderRequestId: asked.renderRequestId,
      paramsRevision: '7',
      previewPass: 'settle',
      previewSessionId: opened.previewSessionId,
    });
    // The default edit leaves the colours alone: these are the red, green and blue with which the
    // first photo was made.
    expect(centre(frame)).toEqual([40, 90, 60]);

    const old = session.renderPreview(edit({ exposure: 0.3 }), request(opened));
    const current = session.renderPreview(edit({ exposure: 0.4 }), request(opened));
    await expect(old).rejects.toThrow('STALE_RENDER_REQUEST');
    // A request for a session that isn't open is refused before it counts as the newest, so the
    // render already under way still completes.
    const stranger = request({ ...opened, previewSessionId: 'other' });
    await expect(session.renderPreview(edit({}), stranger)).rejects.toThrow('SESSION_MISMATCH');
    expect((await current).width).toBe(900);

    const noted = session.renderPreview(edit({}), request(opened));
    // Only the note of a newer request is made, without a render behind it. That alone has to end
    // the one under way.
    noteRenderRequestStarted('newer');
    await expect(noted).rejects.toThrow('STALE_RENDER_REQUEST');
  });

  test('a photo opened meanwhile ends the render of the last one', async () => {
    // The search is held open so that the render is still waiting for it when the other photo
    // opens. The matte arrives after that, and must not land in the findings of the new photo.
    const matte = held<MattePlane>();
    finders.person = { find: () => matte.promise };
    const opened = await session.openPreview(photos[0]);
    const render = session.renderPreview(edit({ bgCleanupStrength: 0.5 }), request(opened));
    await session.openPreview(photos[1]);
    matte.resolve(plane(1));
    await expect(render).rejects.toThrow('active session changed while rendering');
    expect(activeSession()!.findings.known.person).toBeUndefined();
  });

  test('a frame has all its pixels in every pass, unless it is asked for in short', async () => {
    const folders = { data: folder, cache: folder } as ShellFolders;
    const render = editorHandlers(folders, folder)['editor:renderPreview'];
    const opened = await session.openPreview(photos[0]);
    const drag = (more = {}) =>
      render(session.getDefaultParams(), request(opened, { previewPass: 'drag', ...more }));
    // A drag frame has a long edge of 640, so 900 by 600 becomes 640 by 427, rounded from 426.67.
    // At four bytes a pixel that makes 1093120 values.
    expect(await drag()).toMatchObject({ width: 640, pixels: { length: 640 * 427 * 4 } });
    const short = await drag({ packed: true });
    expect(short).toMatchObject({ packed: { length: packedLength(640, 427) } });
    expect(short).not.toHaveProperty('pixels');
  });

  test('a drag frame is small, and shows the colours of the settled one', async () => {
    const opened = await session.openPreview(photos[0]);
    const params = edit({ exposure: 0.3, bgCleanupStrength: 0.5 });
    const model = vi.fn(async () => plane(1));
    finders.person = { find: model };
    const drag = await session.renderPreview(params, request(opened, { previewPass: 'drag' }));
    expect(drag).toMatchObject({ width: 640, height: 427, previewPass: 'drag' });
    // A drag frame doesn't start the search for people, even if the edit needs it. The settled
    // frame below does, which makes the single call counted at the end.
    expect(model).not.toHaveBeenCalled();
    expect(centre(drag)).toEqual(centre(await session.renderPreview(params, request(opened))));
    expect(model).toHaveBeenCalledOnce();
  });

  // On a photo of 1600 by 1000 this area is 640 by 400 pixels, so a drag frame with a long edge of
  // 640 can show it at full sharpness.
  const zoomedIn = { x: 0.3, y: 0.4, width: 0.4, height: 0.4 };
  test.each<[string, Partial<RenderRequest>, Partial<ProcessParams>]>([
    ['a tight crop', { displayGeometry: { ...defaultGeometry(), crop: zoomedIn } }, { lensDistortion: 0.5 }],
    [
      'a turned and levelled one',
      { displayGeometry: { ...defaultGeometry(), rotation: 90, straightenDeg: 5, crop: zoomedIn } },
      { vignette: -0.8 },
    ],
    [
      'what is looked at closely',
      { view: zoomedIn },
      { clarity: 0.8, vignette: -0.8, skyReplacePreset: 'sunset' },
    ],
  ])('while the hand moves, %s is sharp, and looks as it will', async (_, shown, params) => {
    // A column of four values from top to bottom: the upper half is sky, the lower half is not.
    // The edge between them runs through the area shown.
    finders.sky = { find: async () => ({ data: Float32Array.of(1, 1, 0, 0), width: 1, height: 4 }) };
    const photo = join(folder, 'shapes.png');
    // Slanted and round edges are needed here. In the plain photos of the other tests a blurred
    // frame would look the same as a sharp one.
    const shapes = `<svg width="1600" height="1000"><path d="M0 0H1600V1000H0Z" fill="#468"/>
      <path d="M500 300L1300 500L700 900Z" fill="#c96"/><circle cx="800" cy="520" r="90" fill="#243"/></svg>`;
    await sharp(Buffer.from(shapes)).removeAlpha().png().toFile(photo);
    const opened = await session.openPreview(photo, 1600);
    const view = { x: 0, y: 0, width: 1, height: 1 };
    const render = (previewPass: 'settle' | 'drag') =>
      session.renderPreview(
        edit({ exposure: 0.1, ...params }),
        request(opened, { view, ...shown, previewPass }),
      );

    const whole = await render('settle');
    const { part, pixels, ...size } = await render('drag');
    expect(Math.max(size.width, size.height)).toBe(640);
    // The width that the whole picture would have at the sharpness of this part. A frame 640 wide
    // that covers 0.6 of the picture gives about 1067, while one that covers all of it gives only
    // 640.
    expect(size.width / part!.width).toBeGreaterThan(900);
    // The part is told in fractions of the whole frame, and sharp wants whole pixels.
    const area = {
      left: Math.round(part!.x * whole.width),
      top: Math.round(part!.y * whole.height),
      width: Math.round(part!.width * whole.width),
      height: Math.round(part!.height * whole.height),
    };
    const raw = { ...{ width: whole.width, height: whole.height }, channels: 4 as const };
    // Cuts the same area out of the settled frame and scales it to the size of the drag frame, so
    // that one index means the same spot in both.
    const settled = await sharp(whole.pixels, { raw }).extract(area).resize(size).raw().toBuffer();
    // What lies around the part is there for its edges alone.
    const [aside, above] = [size.width >> 3, size.height >> 3];
    let [difference, count] = [0, 0];
    // An eighth is left out on each side: of 640 columns, 80 to 559 are compared.
    for (let y = above; y < size.height - above; y++) {
      for (let x = aside; x < size.width - aside; x++, count++) {
        const at = 4 * (y * size.width + x);
        difference += Math.abs(pixels[at] - settled[at]);
      }
    }
    // The mean difference in red has to stay below one of 255 levels. That allows for the two ways
    // of scaling, but not for a shifted vignette or a blurred edge.
    expect(difference / count).toBeLessThan(1);
  });

  test('later stages reuse the colours, and every frame is what an empty cache gives', async () => {
    await session.openPreview(photos[0]);
    const render = async (changes: Partial<ProcessParams>) => {
      const { pixels } = await session.renderPreview(edit({ exposure: 0.2, ...changes }));
      return { pixels, ...activeSession()!.lastReport };
    };
    // Fills the caches at exposure 0.2. Slimming the face then reuses both colour and portrait,
    // while retouching the skin keeps the colour but has to redo the beauty stage.
    await render({});
    expect(await render({ slimFace: 0.3 })).toMatchObject({ colorCacheHit: true, portraitCacheHit: true });
    expect(lastGradeToRgbaMetrics()).toMatchObject({
      skippedColor: true,
      skippedBeauty: true,
      processSrgbMs: 0,
    });
    expect(await render({ skinRetouchStrength: 0.3 })).toMatchObject({
      skippedColor: true,
      skippedBeauty: false,
    });

    // Neighbours in this list differ in exposure, so each needs a new grade. The empty one goes
    // back to 0.2, which was graded before the list began but is no longer held by then.
    const edits = [
      { exposure: 0.1 },
      { exposure: 0.5, lensDistortion: 0.2 },
      {},
      { exposure: 0.4, skinWhitenStrength: 0.2, lensDistortion: -0.3 },
    ];
    const fromCache = [];
    for (const changes of edits) fromCache.push(await render(changes));
    expect(fromCache.map(({ skippedColor }) => skippedColor)).toEqual([false, false, false, false]);
    // Each edit is rendered again from released caches and compared byte by byte. A trace of the
    // edit before it, left in a reused buffer, would show up here.
    for (const [index, changes] of edits.entries()) {
      session.releaseHighResPreviewCaches();
      const fresh = await render(changes);
      expect(Buffer.from(fresh.pixels.buffer).equals(Buffer.from(fromCache[index].pixels.buffer))).toBe(true);
    }
  });

  test('frames under way together never write into each other', async () => {
    const opened = await session.openPreview(photos[0]);
    // Three exposures with two distortions each give six edits, neighbours in pairs sharing the
    // exposure: 0 and 1 have 0.1, 2 and 3 have 0.3.
    const edits = [0.1, 0.3, 0.5].flatMap((exposure) =>
      [0, 0.3].map((lensDistortion) => edit({ exposure, lensDistortion })),
    );
    // Buffer.from on an ArrayBuffer shares its memory instead of copying it. A frame that wrote
    // into an earlier one would therefore change the reference too.
    const bytesOf = ({ pixels }: { pixels: Uint8ClampedArray<ArrayBuffer> }) => Buffer.from(pixels.buffer);
    const alone: Buffer[] = [];
    for (const params of edits) alone.push(bytesOf(await session.renderPreview(params)));
    let compared = 0;
    const compare = async (index: number, asked?: RenderRequest) => {
      // A render that was overtaken is rejected and has nothing to compare. The count at the end
      // keeps the test from passing because of that alone.
      const frame = await session.renderPreview(edits[index], asked).catch(() => null);
      if (!frame) return;
      expect(bytesOf(frame).equals(alone[index])).toBe(true);
      compared++;
    };
    for (let round = 0; round < 12; round++) {
      // In the first round these are edits 0, 1 and 4: two with the same exposure but another
      // distortion, and one with another exposure. So some share a grade while others replace it.
      await Promise.all([
        compare(round % 6),
        compare((round + 1) % 6, request(opened)),
        compare((round + 4) % 6, request(opened)),
      ]);
    }
    // Twelve rounds of three make 36 renders. On average no more than one in a round may be lost
    // to a newer request.
    expect(compared).toBeGreaterThanOrEqual(24);
  });

  test('the vignette lies on the picture as it is shown', async () => {
    const opened = await session.openPreview(photos[0]);
    const render = async (vignette: number, geometry: Partial<EditGeometry>) => {
      const displayGeometry = { ...defaultGeometry(), ...geometry };
      const frame = await session.renderPreview(edit({ vignette }), request(opened, { displayGeometry }));
      return { red: centre(frame)[0], skipped: activeSession()!.lastReport!.skippedColor };
    };
    // The lower right quarter of the picture. The frame still holds the whole picture, so centre
    // reads the point (0.5, 0.5) with and without the crop.
    const quarter = { x: 0.5, y: 0.5, width: 0.5, height: 0.5 };
    expect((await render(-0.8, {})).red).toBe(40);
    // The picture's middle is a corner of the crop.
    expect((await render(-0.8, { crop: quarter })).red).toBeLessThan(20);
    // Without a vignette no crop costs a grade.
    await render(0, {});
    expect((await render(0, { crop: quarter })).skipped).toBe(true);
  });

  test('a look is graded anew once the people it spares are known, and tells when its file is gone', async () => {
    const opened = await session.openPreview(photos[0]);
    const cube = join(folder, 'red.cube');
    // In a cube file red changes fastest, so bit 1 of the index is green and bit 2 is blue. Both
    // pass through unchanged while red is always 1: entry 5 reads "1 0 1". The look thus turns
    // everything red.
    const entries = [0, 1, 2, 3, 4, 5, 6, 7].map((i) => `1 ${(i >> 1) & 1} ${i >> 2}`);
    writeFileSync(cube, ['LUT_3D_SIZE 2', ...entries].join('\n'));
    const look = edit({ styleLutPath: cube, styleLutIntensity: 1 });
    const redOf = async () => centre(await session.renderPreview(look, request(opened)))[0];
    const [before, again] = [await redOf(), await redOf()];
    expect(again).toBe(before);
    // Now the whole photo counts as a person. The look spares people, so red has to fall, which it
    // can't if the earlier grade is reused.
    finders.person = { find: async () => plane(1) };
    await session.prefetchHairMatte();
    expect(await redOf()).toBeLessThan(before);
    rmSync(cube);
    // Twice, since the second render could take its colours from the cache and must still tell
    // that the file is gone.
    for (let render = 0; render < 2; render++) {
      expect((await session.renderPreview(look, request(opened))).previewWarning).toContain('red.cube');
    }
  });

  test('a photo with a look opens without people only while the search for them takes long', async () => {
    // There is no such file. It doesn't matter, as only what the frame still awaits is looked at.
    const look = edit({ styleLutPath: 'film.cube', styleLutIntensity: 1 });
    const awaited = async (opened: PreviewOpenResult, previewPass: 'drag' | 'settle') =>
      (await session.renderPreview(look, request(opened, { previewPass }))).awaits ?? [];
    finders.person = { find: async () => plane(1) };
    const first = await session.openPreview(photos[0]);
    // The drag frame comes without waiting and names what it lacks. The settled one waits for this
    // quick search, and lacks nothing.
    expect([await awaited(first, 'drag'), await awaited(first, 'settle')]).toEqual([['person'], []]);

    await session.findPeopleAhead(photos[1], 1920);
    expect(await awaited(await session.openPreview(photos[1]), 'drag'), 'looked for ahead').toEqual([]);

    const people = held<MattePlane>();
    finders.person = { find: () => people.promise };
    const slow = await session.openPreview(photos[2]);
    // This search doesn't end by itself, so the settled frame has to stop waiting at some point
    // and say that people are still to come.
    expect(await awaited(slow, 'settle')).toEqual(['person']);
    people.resolve(plane(1));
    await session.prefetchHairMatte();
    expect(await awaited(slow, 'settle')).toEqual([]);
  });

  test('memory pressure takes the cached frames, not the picture', async () => {
    await session.openPreview(photos[0]);
    await session.renderPreview(edit({ exposure: 0.2 }));
    // Three channels of four bytes for each pixel, 6480000 bytes in all. Two such frames are held
    // before the release and one after it: the picture itself, from which the next render starts.
    const frame = 900 * 600 * 12;
    const { cacheBytesBefore, cacheBytesAfter } = session.releaseHighResPreviewCaches();
    expect([cacheBytesBefore, cacheBytesAfter]).toEqual([2 * frame, frame]);
    expect((await session.renderPreview(edit({ exposure: 0.25 }))).width).toBe(900);
  });

  test('a colour is picked from the edited picture, also when memory pressure has taken that', async () => {
    await session.openPreview(photos[0]);
    // Nothing has been rendered in this session yet, so this is the brightness of the bare photo.
    const { luma: unedited } = await session.sampleSessionPixelAt(0.5, 0.5);
    await session.renderPreview(edit({ exposure: 0.8 }));
    const edited = await session.sampleSessionPixelAt(0.5, 0.5);
    expect(edited.luma).toBeGreaterThan(unedited + 0.1);
    session.releaseHighResPreviewCaches();
    // Equal to the last digit, although the edited frame is gone: it has to be made again from the
    // edit last rendered, not read from the bare photo.
    expect(await session.sampleSessionPixelAt(0.5, 0.5)).toEqual(edited);
  });
});

describe('mattes', () => {
  const sky = edit({ skyReplacePreset: 'blue', skyReplaceStrength: 0.9 });

  // Each case is rendered twice. A search that failed is remembered, so the model runs once and
  // the warning stays. One that was cancelled says nothing about the photo: it is tried again, and
  // gives no warning.
  test.each([
    { fails: 'spawn node ENOENT', runs: 1, warning: '换天空未生效：安装包缺少独立 Node 运行时' },
    { fails: 'the model failed', runs: 1, warning: '换天空未生效：天空识别失败' },
    { fails: 'SKY_MATTING_CANCELLED', runs: 2, warning: undefined },
  ])('a frame comes without its sky after "$fails"', async ({ fails, runs, warning }) => {
    const model = vi.fn(() => Promise.reject(new Error(fails)));
    finders.sky = { find: model };
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const opened = await session.openPreview(photos[0]);
    for (let render = 0; render < 2; render++) {
      expect((await session.renderPreview(sky, request(opened))).previewWarning).toBe(warning);
    }
    expect(model).toHaveBeenCalledTimes(runs);
  });

  test('a photo without sky says so to whoever asks for a new one, or for its mask', async () => {
    // Null is an answer, unlike a rejection: the search went well and there is no sky. The frame
    // and the mask each have their own words for it.
    finders.sky = { find: async () => null };
    const opened = await session.openPreview(photos[0]);
    expect(await session.renderPreview(sky, request(opened))).toMatchObject({
      previewWarning: '换天空未生效：未检测到天空',
      newSky: 'failed',
    });
    const mask = await session.resolveLocalMaskPreview('sky', 100);
    expect(mask).toEqual({ status: 'error', error: '未检测到目标区域' });
  });

  test('what nobody could find won’t come, and the part of the edit that needs it is told', async () => {
    // The failed search must not fail the frame. It comes without the new background, and the
    // warning says that the mask is not available.
    finders.person = { find: () => Promise.reject(new Error('the model is missing')) };
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const opened = await session.openPreview(photos[0]);
    const { previewWarning } = await session.renderPreview(
      edit({ bgReplaceColor: '#ffffff' }),
      request(opened),
    );
    expect(previewWarning).toBe('背景处理未生效：遮罩不可用');
  });

  test('a frame tells how long it looked for something, which only the first full one does', async () => {
    // setTimeout hands its third argument to found, so the matte arrives after 400 ms. The limit
    // below is 390 to leave room for an inexact timer.
    finders.sky = { find: () => new Promise((found) => setTimeout(found, 400, plane(1))) };
    const opened = await session.openPreview(photos[0]);
    const searched = [];
    for (const previewPass of ['drag', 'settle', 'settle'] as const) {
      const { searchMs } = await session.renderPreview(sky, request(opened, { previewPass }));
      searched.push(searchMs! >= 390);
    }
    // The drag frame doesn't search, the first settled one waits for the search, and the second
    // finds the matte already there.
    expect(searched).toEqual([false, true, false]);
  });

  test('a deferred sky is computed once, for this and every later session of the photo', async () => {
    const matte = held<MattePlane>();
    const model = vi.fn(() => matte.promise);
    finders.sky = { find: model };
    const opened = await session.openPreview(photos[0], 1024);
    // The matte is still held here, so this line would never end if the frame waited for it.
    await session.renderPreview(sky, request(opened, { deferHeavyMattes: true }));
    const prefetched = session.prefetchSkyMatte();
    matte.resolve(plane(1));
    await prefetched;
    await session.renderPreview(sky, request(opened));
    // Another size makes a new session of the same photo. The sky has to be found with the photo
    // and not with the session.
    const again = await session.openPreview(photos[0], 1920);
    await session.renderPreview(sky, request(again));
    await session.openPreview(photos[1]);
    // By now this session is no longer the open one. Asking for its sky must not start a second
    // search either.
    await session.prefetchSkyMatte(again.previewSessionId);
    expect(model).toHaveBeenCalledOnce();
  });
});

test('what the page found in a photo stays with it and never lands on another one', async () => {
  const face: FaceGeom = { centerX: 0.5, chinY: 0.6, width: 0.2, landmarks: new Float32Array(4) };
  const first = await session.openPreview(photos[0]);
  session.setSkinAlpha(new Float32Array(4).fill(1), 2, 2, first.previewSessionId);
  session.setFaceGeoms([face], request(first).geometry);
  const second = await session.openPreview(photos[1]);
  expect(activeSession()!.findings.known).toEqual({});
  // Names the session of the first photo while the second is open. It has to be refused rather
  // than stored with the wrong photo.
  const stale = { ...request(first).geometry, geometryRevision: 99 };
  expect(() => session.setFaceGeoms([face], stale)).toThrow('SESSION_MISMATCH');
  expect(() => session.setBodyPose(null, first.previewSessionId)).toThrow('SESSION_MISMATCH');
  expect(session.inspectReshapeFacesForSource(photos[0])).toBeNull();
  expect(second.previewSessionId).not.toBe(first.previewSessionId);
  // Back at another size and so in a new session: skin and faces are there again, because they are
  // kept for the photo.
  await session.openPreview(photos[0], 1920);
  expect(activeSession()!.findings.known).toMatchObject({ skinByColour: { width: 2 }, faces: [face] });
});

test('skin that the page has told counts where the model for people sees nobody, but for eyes and lips', async () => {
  const path = join(folder, 'skin.png');
  const background = { r: 199, g: 153, b: 133 };
  await sharp({ create: { width: 128, height: 128, channels: 3, background } })
    .png()
    .toFile(path);
  const opened = await session.openPreview(path);
  const face = faceMesh(opened, { x: 64, y: 64, width: 70 });
  // The page calls the whole picture skin, lips and eyes included. Whatever spares those has to
  // come from the face mesh.
  session.setSkinAlpha(new Float32Array(32 * 32).fill(1), 32, 32, opened.previewSessionId);
  session.setFaceGeoms([face], request(opened).geometry);
  const { pixels } = await session.renderPreview(edit({ skinWhitenStrength: 1 }), request(opened));
  const changeAt = (landmark: number) => {
    // Landmarks lie in one array as x, y, x, y, in fractions of the picture. Number 151 is read
    // from places 302 and 303, then scaled to 128 pixels.
    const [x, y] = [0, 1].map((axis) => Math.round(128 * face.landmarks[2 * landmark + axis]));
    return pixels[4 * (128 * y + x) + 1] - background.g;
  };
  // One point on the forehead, one on the lips and one in each eye. The forehead must gain more
  // than 10 levels of green, the others may move by 2 at most.
  const [forehead, lip, ...eyes] = [151, 13, 468, 473].map(changeAt);
  expect(forehead).toBeGreaterThan(10);
  for (const change of [lip, ...eyes]) expect(Math.abs(change)).toBeLessThanOrEqual(2);
});

test('data that fits no photo is refused before anything of it is kept', async () => {
  await session.openPreview(photos[0]);
  const face: FaceGeom = { centerX: 0.5, chinY: 0.6, width: 0.2, landmarks: new Float32Array([0.5, NaN]) };
  // The pose is sound but for its mask, which has 5 values where 2 by 2 asks for 4. So it is the
  // mask that gets it refused.
  const pose = {
    ...{ keypoints: new Float32Array(99), shoulderY: 0, hipY: 0, kneeY: 0, ankleY: 0 },
    ...{ maskData: new Float32Array(5), maskWidth: 2, maskHeight: 2 },
  };
  expect(() => session.setSkinAlpha(new Float32Array(5), 2, 2)).toThrow('5 values');
  expect(() => session.setSkinAlpha(new Float32Array([0, 1, Infinity, 0]), 2, 2)).toThrow('finite');
  expect(() => session.setFaceGeoms([face])).toThrow('finite');
  expect(() => session.setBodyPose(pose)).toThrow('5 values');
  // The refused calls were made one after another on the same session. None may have stored a part
  // of its data before it threw.
  expect(activeSession()!.findings.known).toEqual({});
});

test('the page hears of nobody in an empty picture, and in one that is no longer open', async () => {
  const { previewSessionId } = await session.openPreview(photos[0]);
  expect(await session.detectFaceBoxes(previewSessionId)).toEqual([]);
  // An id that isn't open gets an empty answer here, not an error as when data is set.
  expect(await session.detectFaceBoxes('another')).toEqual([]);
  expect(await session.classifyFaceGroups('another')).toEqual({});
  expect(await session.findSkin('another')).toBeNull();
});

test('AI colour belongs to the session that asked for it, and goes without a trace', async () => {
  const { previewSessionId } = await session.openPreview(photos[0]);
  const params = session.getDefaultParams();
  const pixels = async () => Buffer.from((await session.renderPreview(params)).pixels);
  const plain = await pixels();
  // Not awaited, so it is taken back while it still runs. It then has to fail and leave no base
  // behind, or the colour would appear after it was cleared.
  const takenBack = session.runAutoColor(previewSessionId);
  session.clearAutoColor();
  await expect(takenBack).rejects.toThrow();
  expect(activeSession()!.autoColorBase).toBeNull();

  expect(await session.runAutoColor(previewSessionId)).toMatchObject({ ok: true });
  const coloured = await pixels();
  expect(coloured.equals(plain)).toBe(false);
  // Never on top of itself.
  await session.runAutoColor(previewSessionId);
  // A second run has to start from the photo and not from its own result. Otherwise the bytes
  // would drift with each run.
  expect((await pixels()).equals(coloured)).toBe(true);
  session.clearAutoColor();
  expect((await pixels()).equals(plain)).toBe(true);

  // The other photo opens while the colour is being worked out. Whether that run ends or fails,
  // its result must not become the base of the new photo, so both outcomes are accepted.
  await Promise.allSettled([session.runAutoColor(previewSessionId), session.openPreview(photos[1])]);
  expect(activeSession()!.autoColorBase).toBeNull();
});
