/*
 * Checks a look's way from the text of a cube file to the graded picture. Small tables are written
 * as text by `nodes` and `cube`, then parsed directly or saved to a temporary folder and read
 * through the cache, the grade or the import. The grading tests share one small frame and compare
 * whole results with each other, so most expectations are about order, sameness or distance and
 * not about stored pictures. Tests that write files use names of their own, because the folder
 * lives until the last test is done.
 */
import { mkdtemp, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { STYLE_LUT_DEFAULT_INTENSITY } from '#shared/style-lut-intensity';
import { bundledStyleLutFileName, isLikelyMissingFileError } from '#shared/style-lut-ref';
import { applyColorGrade } from './apply-color-grade';
import { styleLutHandlers } from './style-lut-handlers';
import { loadStyleLutFromFile, parseCubeText, resampleEncodedToLinear } from './style-lut';
import { compositeStyleLutPersonProtect } from './style-lut-person-protect';
import { getCachedStyleLut, listBundledStyleLutPresets } from './style-lut-presets';

const nodes = (size: number, colour: (r: number, g: number, b: number) => number[]) =>
  Array.from({ length: size ** 3 }, (_, i) =>
    colour(i % size, Math.floor(i / size) % size, Math.floor(i / size ** 2))
      .map((value) => value / (size - 1))
      .join(' '),
  );
const identity = (size: number) => nodes(size, (r, g, b) => [r, g, b]);
const cube = (...lines: string[]) => lines.join('\n');

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'looks-'));
});
afterAll(() => rm(folder, { recursive: true }));

describe('cube files', () => {
  test.each([
    ['plain', cube('TITLE "x"', 'DOMAIN_MIN 0 0 0', 'DOMAIN_MAX 1 1 1', 'LUT_3D_SIZE 5', ...identity(5)), 5],
    [
      'comments, tabs, blank lines and the ends of lines of another system',
      cube('# made by hand', '', 'LUT_3D_SIZE\t2', ...identity(2))
        .replaceAll(' ', '\t')
        .replaceAll('\n', '\r\n') + ' # last',
      2,
    ],
    [
      'a byte order mark and words of other programs',
      cube('\uFEFFLUT_3D_SIZE 2', 'LUT_3D_INPUT_RANGE 0 1', ...identity(2)),
      2,
    ],
    ['the size behind the colours', cube(...identity(3), 'LUT_3D_SIZE 3'), 3],
  ])('reads %s', (_, text, size) => {
    const parsed = parseCubeText(text);
    expect(parsed.size).toBe(size);
    // The expected numbers go through a Float32Array too, since thirds and the like would differ
    // from the parsed ones in their last digits.
    expect(parsed.encodedRgb).toEqual(
      Float32Array.from(identity(size).flatMap((line) => line.split(' ').map(Number))),
    );
  });

  // A table of size 2 needs 2³ × 3 = 24 numbers; a line less gives 21, a line more 27. Where a bad
  // line is tested it takes the place of a good one, so the count of lines stays right and the
  // content alone is at fault. 1e300 is a finite number in the text but becomes infinite as a
  // 32-bit float.
  test.each([
    ['no size', cube(...identity(2)), 'LUT_3D_SIZE'],
    ['nothing', '', 'LUT_3D_SIZE'],
    ['a missing line', cube('LUT_3D_SIZE 2', ...identity(2).slice(1)), 'expected 24 data values'],
    ['a line too many', cube('LUT_3D_SIZE 2', ...identity(2), '1 1 1'), 'expected 24 data values'],
    ['one dimension', cube('LUT_1D_SIZE 2', '0 0 0', '1 1 1'), '1D LUTs'],
    [
      'another domain',
      cube('LUT_3D_SIZE 2', 'DOMAIN_MAX 4095.0 4095.0 4095.0', ...identity(2)),
      '[0, 1] domain',
    ],
    ['another range', cube('LUT_3D_SIZE 2', 'LUT_3D_INPUT_RANGE 0 4095', ...identity(2)), '[0, 1] domain'],
    ['a size of 65', cube('LUT_3D_SIZE 65', '0 0 0'), 'LUT_3D_SIZE'],
    ['a size of 1', cube('LUT_3D_SIZE 1', '0 0 0'), 'LUT_3D_SIZE'],
    ['a size that is no number', cube('LUT_3D_SIZE x', '0 0 0'), 'LUT_3D_SIZE'],
    ['words for numbers', cube('LUT_3D_SIZE 2', ...identity(2).slice(1), '0 x 0'), 'x'],
    ['what is no number', cube('LUT_3D_SIZE 2', ...identity(2).slice(1), 'nan nan nan'), 'nan'],
    ['what no table can hold', cube('LUT_3D_SIZE 2', ...identity(2).slice(1), '0 1e300 0'), '1e300'],
    ['two numbers in a line', cube('LUT_3D_SIZE 2', ...identity(2).slice(1), '0 0'), '0 0'],
  ])('refuses %s', (_, text, message) => {
    expect(() => parseCubeText(text)).toThrow(message);
  });

  test('the table comes to linear light', () => {
    // An identity between encoded values must also be one between light values, so each node
    // should come out where it went in; only interpolation and rounding may move it.
    const places = Float32Array.from(identity(9).flatMap((line) => line.split(' ').map(Number)));
    const moved = resampleEncodedToLinear(places, 9).map((value, i) => Math.abs(value - places[i]));
    expect(Math.max(...moved)).toBeLessThan(0.002);
    // With one colour everywhere the place of lookup has no effect, which leaves the conversion of
    // the outputs: encoded 0.5 is 0.21404 in light.
    for (const value of resampleEncodedToLinear(new Float32Array(24).fill(0.5), 2)) {
      expect(value).toBeCloseTo(0.21404, 4);
    }
  });
});

describe('looks', () => {
  const [width, height] = [8, 8];
  // Steps of 37 round 101 scatter the values: 0, 0.37, 0.74, 0.1 and so on. The 192 values are
  // enough to meet every hundredth from 0 to 1.
  const frame = Float32Array.from({ length: width * height * 3 }, (_, i) => ((i * 37) % 101) / 100);
  const vivid = listBundledStyleLutPresets().at(-1)!.path;
  // Mean distance per channel value; `b` must be at least as long as `a`.
  const mean = (a: Float32Array, b: Float32Array) =>
    a.reduce((sum, value, i) => sum + Math.abs(value - b[i]), 0) / a.length;
  const styled = async (styleLutIntensity: number, options = {}) =>
    (await applyColorGrade(frame, width, height, { styleLutPath: vivid, styleLutIntensity }, options)).rgb;

  test('all seven are there, each a look of its own', async () => {
    const presets = listBundledStyleLutPresets();
    const tables = await Promise.all(presets.map(({ path }) => getCachedStyleLut(path)));
    expect(tables).toHaveLength(7);
    for (const { size, data } of tables) {
      expect([size, data.length]).toEqual([33, 33 ** 3 * 3]);
      expect(data.every((value) => value >= 0 && value <= 1)).toBe(true);
    }
    // Each pair is compared once: seven tables make 21 pairs.
    for (const [i, one] of tables.entries()) {
      for (const other of tables.slice(i + 1)) expect(mean(one.data, other.data)).toBeGreaterThan(0.01);
    }
  });

  test.each(listBundledStyleLutPresets())('$id tears no neighbouring colours apart', async ({ path }) => {
    const { encodedRgb, size } = parseCubeText(await readFile(path, 'utf8'));
    let widest = 0;
    for (const step of [1, size, size ** 2]) {
      for (let node = 0; node < size ** 3; node++) {
        // The last node along an axis has no neighbour there. In a table of 33, node 32 plus one
        // would be node 33, which is red 0 of the next green row.
        if (Math.floor(node / step) % size === size - 1) continue;
        for (let c = 3 * node; c < 3 * node + 3; c++) {
          widest = Math.max(widest, Math.abs(encodedRgb[c + 3 * step] - encodedRgb[c]));
        }
      }
    }
    // An even ramp over 33 nodes rises by 1/32 a step, so this allows eight times that.
    expect(widest).toBeLessThan(0.25);
  });

  test('at full strength the picture has the very colours of the file, the darkest ones too', async () => {
    const size = 17;
    // Works in node numbers, as `nodes` wants: of 17 nodes, number 4 becomes 0.25 ** 1.5 × 16 = 2,
    // which is written as 0.125.
    const bend = (value: number) => (value / (size - 1)) ** 1.5 * (size - 1);
    const file = join(folder, 'bent.cube');
    await writeFile(
      file,
      cube(`LUT_3D_SIZE ${size}`, ...nodes(size, (r, g, b) => [bend(g), bend(r), bend(b)])),
    );
    // Each of the 17 greys falls on a node of the table, so the expected value is the file's own
    // and owes nothing to interpolation.
    const greys = Float32Array.from({ length: size * 3 }, (_, i) => Math.floor(i / 3) / (size - 1));
    const { rgb } = await applyColorGrade(greys, size, 1, { styleLutPath: file, styleLutIntensity: 1 });
    rgb.forEach((value, i) => expect(Math.abs(value - greys[i] ** 1.5)).toBeLessThan(0.0005));
  });

  test('a packaged look is found from any installation, once for all renders', async () => {
    const moved = `C:\\Old App\\resources\\style-luts\\${basename(vivid).toUpperCase()}`;
    // `toBe` asks for the same object: both paths must lead to one cache entry, not just to equal
    // tables.
    expect(await getCachedStyleLut(moved)).toBe(await getCachedStyleLut(vivid));
    expect(bundledStyleLutFileName('/photos/my.cube')).toBeNull();
    expect(bundledStyleLutFileName(null)).toBeNull();
  });

  test('an edited file is read again, and a failed read is tried again', async () => {
    const file = join(folder, 'mine.cube');
    // Here the file's time and size cannot be had, so the call fails before the cache is touched;
    // the next failure comes from parsing, after the promise was cached.
    await expect(getCachedStyleLut(file)).rejects.toSatisfy(isLikelyMissingFileError);
    await writeFile(file, 'LUT_3D_SIZE 2');
    await expect(getCachedStyleLut(file)).rejects.toThrow('expected 24');
    await writeFile(file, cube('LUT_3D_SIZE 2', ...identity(2)));
    const first = await getCachedStyleLut(file);
    expect(await getCachedStyleLut(file)).toBe(first);
    await writeFile(file, cube('LUT_3D_SIZE 2', ...nodes(2, (r, g, b) => [b, g, r])));
    // The new text has exactly as many bytes as the old, so only the time can tell them apart.
    // Setting it by hand keeps a quick rewrite from landing on the same time.
    await utimes(file, 1, 1);
    expect((await getCachedStyleLut(file)).data).not.toEqual(first.data);
  });

  test('the slider sets the strength', async () => {
    const full = await styled(1);
    const half = await styled(0.5);
    // At strength 0 the very same array comes back, not a copy.
    expect(await styled(0)).toBe(frame);
    const between = half.filter((value, i) => {
      const ends = [frame[i], full[i]];
      return value >= Math.min(...ends) - 2 / 255 && value <= Math.max(...ends) + 2 / 255;
    });
    // Of 192 values at least 189 must lie between the ends, give or take two byte steps.
    expect(between.length / half.length).toBeGreaterThan(0.98);
    expect(mean(half, frame)).toBeGreaterThan(mean(await styled(0.25), frame));
  });

  test('people take less of a look, by the mask', async () => {
    const mask = (value: number) => ({ data: new Float32Array(4).fill(value), width: 2, height: 2 });
    const open = await styled(1);
    expect(mean(await styled(1, { personMask: mask(0) }), open)).toBeLessThan(1e-6);
    const person = await styled(1, { personMask: mask(1) });
    expect(mean(person, open)).toBeGreaterThan(1e-4);
    // A frame full of people at strength 1 must match the whole frame graded at 0.16.
    expect(mean(person, await styled(0.16))).toBeLessThan(1e-5);

    const red = Float32Array.from([1, 0, 0]);
    const green = Float32Array.from([0, 1, 0]);
    // The mix is made in light: red keeps 0.45 and green gets 0.55, which encode to about 0.70 and
    // 0.77. Blue is equal in both grades and so stays exactly 0.
    const soft = { data: Float32Array.of(0.55), width: 1, height: 1 };
    const [r, g, b] = compositeStyleLutPersonProtect(red, green, 1, 1, soft);
    for (const value of [r, g]) expect(value > 0 && value < 1).toBe(true);
    expect(b).toBe(0);
  });

  test('a black-and-white look takes the colour away bit by bit, from people too, and all of it where it starts', async () => {
    const styleLutPath = listBundledStyleLutPresets().find(({ id }) => id.includes('bw'))!.path;
    const personMask = { data: Float32Array.of(0, 1), width: 2, height: 1 };
    const colourAt = async (styleLutIntensity: number) => {
      const edit = { styleLutPath, styleLutIntensity };
      const { rgb } = await applyColorGrade(frame, width, height, edit, { personMask });
      // The mask marks half the frame as people, yet must change nothing: this look treats them
      // like the rest.
      expect(rgb).toEqual((await applyColorGrade(frame, width, height, edit)).rgb);
      // Sums how far each channel lies from its pixel's red, so a grey picture gives 0.
      return rgb.reduce((sum, value, i) => sum + Math.abs(value - rgb[i - (i % 3)]), 0);
    };
    const colours = await Promise.all([0, 0.01, 0.1, 0.3, 0.5].map(colourAt));
    // Equal to its own descending sort means that colour never grows as the slider rises.
    expect(colours).toEqual(colours.toSorted((a, b) => b - a));
    expect(colours[1]).toBeGreaterThan(0.7 * colours[0]);
    expect(colours[4]).toBeGreaterThan(0.01 * colours[0]);
    for (const slider of [STYLE_LUT_DEFAULT_INTENSITY, 1]) expect(await colourAt(slider)).toBeLessThan(0.01);
  });

  test('the older path comes to the same', async () => {
    const soft = { data: Float32Array.of(0, 1, 0.5, 0.2), width: 2, height: 2 };
    const params = {
      exposure: 0.25,
      vignette: -0.4,
      hslBandSaturation: [0.45, 0, 0, 0, 0, 0, 0, 0],
      styleLutPath: vivid,
      styleLutIntensity: 0.6,
    };
    const options = { personMask: soft, safetyProfile: 'auto-dominant' } as const;
    const pair = await applyColorGrade(frame, width, height, params, options);
    const older = await applyColorGrade(frame, width, height, params, { ...options, nativeColorPair: false });
    // The counters prove that the two calls took different routes; otherwise the comparison below
    // could pass by comparing one route with itself.
    expect([pair.jsFloatByteRoundtrips, pair.nativeBufferCopies]).toEqual([0, 2]);
    expect(older.jsFloatByteRoundtrips).toBeGreaterThanOrEqual(3);
    pair.rgb.forEach((value, i) => expect(Math.abs(value - older.rgb[i])).toBeLessThan(1 / 255 + 1e-6));
  });

  test('a look that has gone missing is told, and the rest of the edit applied', async () => {
    // The strength stays in both edits, so the lost path is the only difference between them.
    const params = { exposure: 0.3, styleLutIntensity: 1 };
    const lost = { ...params, styleLutPath: '/gone/夏天.cube' };
    const { rgb, warning } = await applyColorGrade(frame, width, height, lost);
    expect(warning).toContain('夏天.cube');
    expect(rgb).toEqual((await applyColorGrade(frame, width, height, params)).rgb);
  });
});

test('an import named like a packaged look gets a name of its own; what is no look is refused', async () => {
  const file = join(folder, 'Warm_Film.cube');
  // The dialog reads this at each call, so the test can change the user's choice between imports.
  let chosen = [file];
  const dialogs = { openFiles: async () => chosen } as never;
  const folders = { data: join(folder, 'data') } as never;
  const importLook = styleLutHandlers({ dialogs, folders })['editor:importStyleLut'];

  await writeFile(file, cube('LUT_3D_SIZE 2', ...nodes(2, (r, g, b) => [b, g, r])));
  const path = await importLook();
  // A name that counted as packaged would be remapped, and the edit would get the bundled table
  // instead of the user's.
  expect(bundledStyleLutFileName(path)).toBeNull();
  expect((await getCachedStyleLut(path!)).data).toEqual((await loadStyleLutFromFile(file)).data);
  // The same content comes to the same path; changed content under the same file name must get
  // another.
  expect(await importLook()).toBe(path);

  await writeFile(file, cube('LUT_3D_SIZE 2', ...identity(2)));
  expect(await importLook()).not.toBe(path);
  // Lower-case text is no keyword, so the parser takes it for a colour line with one word where
  // three are due.
  await writeFile(file, 'hello');
  await expect(importLook()).rejects.toThrow('LUT');
  chosen = [];
  expect(await importLook()).toBeNull();
});
