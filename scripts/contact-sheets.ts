import { mkdir, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { defaultProcessParams } from '#pellux-native';
import { clamp } from '#shared/clamp';
import type { FaceGeom } from '#shared/face-geom';
import { createLocalAdjustmentLayer } from '#shared/local-adjustment';
import { deserializeBodyPose, deserializeFaceGeoms } from '#shared/persisted-geom';
import type { RgbFrame } from '#shared/pixel-frames';
import {
  BODY_SLIM_DEFAULTS,
  FACE_RESHAPE_DEFAULTS,
  SKIN_BEAUTY_KEYS,
  type ProcessParams,
} from '#shared/process-params';
import type { Rect } from '#shared/rect';
import { linearFromSrgb, srgbFromLinear } from '#shared/srgb';
import { neededFindings } from '#shared/stages';
import { autoColorParams, predictAutoColor } from '../src/main/editor/auto-color';
import { safetyProfileForAutoColorBase } from '../src/main/editor/color-grade-safety';
import { openFindings, type PhotoFindings } from '../src/main/editor/findings/photo-findings';
import { applyEdit } from '../src/main/editor/stages/apply-edit';
import { listBundledStyleLutPresets } from '../src/main/editor/style-lut-presets';
import { drawPeople, type DrawnPerson } from '../tests/support/drawn-people';
import { isTwoWay } from '../tests/support/face-mesh';
import { loadFloatRgb, pictureOf } from './picture-files';

/** A folder of photographs to try the tools on; without it the chart alone is drawn. */
const { LOOKS_PHOTOS } = process.env;
const CELL = 400;
const TITLE = 36;
/** Of a photograph of 24 megapixels. */
const FILE_EDGE = 6000;

interface Picture extends RgbFrame {
  findings?: PhotoFindings;
  /** What is shown of it, at 100 %. */
  part?: Rect;
}

interface Sheet {
  name: string;
  /**
   * What is shown besides the chart and the photographs: their faces, of which the detector's five points alone tell
   * without the page; faces with a mesh; whole photographs with all that is found in them; or places with fine
   * outlines in the size of the file, where masks end.
   */
  of?: 'faces' | 'meshes' | 'scenes' | 'outlines';
  columns: { title: string; params: Partial<ProcessParams>; spoil?: Spoil; autoColor?: boolean }[];
}

type Spoil = (light: number, channel: number) => number;

/** What goes wrong with photos, in linear light. */
const SPOILT: Record<string, Spoil> = {
  'as it is': (light) => light,
  '1.5 stops dark': (light) => light * 2 ** -1.5,
  tungsten: (light, channel) => light * [1.3, 1, 0.6][channel],
  cool: (light, channel) => light * [0.86, 1, 1.25][channel],
  green: (light, channel) => light * [0.93, 1.08, 0.93][channel],
  flat: (light) => linearFromSrgb(0.15 + 0.65 * srgbFromLinear(light)),
};

const slider = (
  name: string,
  values: number[],
  params: (value: number) => Partial<ProcessParams>,
): Sheet => ({
  name,
  columns: values.map((value) => ({ title: `${name} ${value}`, params: params(value) })),
});

const TWO_WAY = [-1, -0.5, 0, 0.5, 1];
const ONE_WAY = [0, 0.25, 0.5, 0.75, 1];
const BODY_TOOLS = Object.keys(BODY_SLIM_DEFAULTS);
/** With what else they need to show. */
const SCENE_TOOLS: Record<string, Partial<ProcessParams>> = {
  clothingFineWrinkleStrength: {},
  clothingCoarseWrinkleStrength: {},
  bgCleanupStrength: {},
  bgEvenLightStrength: {},
  bgReplaceOpacity: { bgReplaceColor: '#1d4f91' },
  skyReplaceStrength: { skyReplacePreset: 'sunset' },
};

const autoColor: Sheet = {
  name: 'auto',
  columns: Object.entries(SPOILT).flatMap(([title, spoil]) => [
    { title, spoil, params: {} },
    { title: 'AI', spoil, params: {}, autoColor: true },
  ]),
};

function sheets(): Sheet[] {
  const scalars = Object.entries(defaultProcessParams()).filter(
    ([name, value]) => typeof value === 'number' && !/^(split|hslEngine|styleLut|lensDistortion)/.test(name),
  );
  const bands = ['red', 'orange', 'yellow', 'green', 'aqua', 'blue', 'purple', 'magenta'];
  const moveBand = (index: number, value: number) => bands.map((_, i) => (i === index ? value : 0));
  const looks = listBundledStyleLutPresets().map(({ id, path }) => ({
    title: id,
    params: { styleLutPath: path, styleLutIntensity: 1 },
  }));
  return [
    { name: 'looks', columns: [{ title: 'none', params: {} }, ...looks] },
    autoColor,
    ...scalars.map(([name]) =>
      slider(name, name === 'sharpen' || name === 'denoise' ? ONE_WAY : TWO_WAY, (value) => ({
        [name]: value,
      })),
    ),
    ...bands.flatMap((band, index) => [
      slider(`hue-${band}`, TWO_WAY, (value) => ({ hslBandHue: moveBand(index, value) })),
      slider(`saturation-${band}`, TWO_WAY, (value) => ({ hslBandSaturation: moveBand(index, value) })),
      slider(`lightness-${band}`, TWO_WAY, (value) => ({ hslBandLightness: moveBand(index, value) })),
    ]),
    ...SKIN_BEAUTY_KEYS.map((name) => ({
      ...slider(name, [0, 0.3, 0.6, 1], (value) => ({ [name]: value })),
      of: 'faces' as const,
    })),
    ...Object.keys(FACE_RESHAPE_DEFAULTS).map((name) => ({
      ...slider(name, isTwoWay(name) ? TWO_WAY : ONE_WAY, (value) => ({ [name]: value })),
      of: 'meshes' as const,
    })),
    ...(['subject', 'background', 'sky'] as const).map((providerId) => ({
      ...slider(`mask-${providerId}`, [-0.7, 0, 0.7], (exposure) => {
        const layer = createLocalAdjustmentLayer(providerId, providerId);
        return { localAdjustments: [{ ...layer, params: { ...layer.params, exposure } }] };
      }),
      of: 'outlines' as const,
    })),
    ...[...BODY_TOOLS, ...Object.keys(SCENE_TOOLS)].map((name) => ({
      ...slider(name, [0, 0.3, 0.6, 1], (value) => ({ ...SCENE_TOOLS[name], [name]: value })),
      of: 'scenes' as const,
    })),
    slider('split-teal-orange', ONE_WAY, (value) => ({
      splitShadowHue: 0.5,
      splitShadowSat: value,
      splitHighlightHue: 0.0625,
      splitHighlightSat: value,
    })),
    slider('curve-middle', [0.2, 0.35, 0.5, 0.65, 0.8], (value) => ({
      toneCurves: {
        ...defaultProcessParams().toneCurves,
        enabled: true,
        master: [0, 0.25, value, 0.75, 1],
      },
    })),
  ];
}

/** A grey ramp, every hue from black to white, and skin, sky and foliage as flat patches. */
function chart(): Picture {
  const [width, height] = [480, 320];
  const rgb = new Float32Array(width * height * 3);
  const patches = [
    [115, 82, 68], [194, 150, 130], [241, 200, 175], [98, 122, 157], [87, 108, 67], [133, 128, 177],
    [214, 126, 44], [193, 90, 99], [157, 188, 64], [56, 61, 150], [175, 54, 60], [231, 199, 31],
  ]; // prettier-ignore
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      let colour: number[];
      if (y < 60) colour = Array(3).fill(x / (width - 1));
      else if (y < 200) {
        const light = 1 - (y - 60) / 139;
        const hue = (x / width) * 6;
        colour = [0, 2, 4].map((at) => {
          const away = Math.abs(((hue - at + 9) % 6) - 3);
          const full = Math.min(1, Math.max(0, 2 - away));
          return light < 0.5 ? full * light * 2 : full + (1 - full) * (light * 2 - 1);
        });
      } else {
        const patch = Math.floor((x / width) * 6) + (y < 260 ? 0 : 6);
        colour = patches[patch].map((value) => value / 255);
      }
      rgb.set(colour, (y * width + x) * 3);
    }
  }
  return { rgb, width, height };
}

async function photosIn(folder: string, longEdge = CELL * 1.5): Promise<Picture[]> {
  const names = (await readdir(folder)).filter((name) => /\.(jpe?g|png)$/i.test(name));
  return Promise.all(names.sort().map((name) => loadFloatRgb(join(folder, name), longEdge)));
}

/** The largest ones of each photograph. */
async function facesIn(folder: string): Promise<Picture[]> {
  const faces: Picture[] = [];
  for (const [index, picture] of (await photosIn(folder, 1920)).entries()) {
    const { rgb, width, height } = picture;
    const findings = openFindings(`photograph ${index}`);
    await findings.ensure(['faceBoxes'], { samples: rgb, width, height });
    for (const { left, top, right, bottom } of findings.known.faceBoxes?.slice(0, 2) ?? []) {
      const size = { width: Math.min(CELL, width), height: Math.min(1.3 * CELL, height) };
      const x = clamp(Math.round(((left + right) * width - size.width) / 2), 0, width - size.width);
      const y = clamp(Math.round(((top + bottom) * height - size.height) / 2), 0, height - size.height);
      faces.push({ ...picture, findings, part: { x, y, ...size } });
    }
  }
  return faces;
}

/** Round the hair of the largest face; without one, where trees and roofs mostly end. */
async function outlinesIn(folder: string): Promise<Picture[]> {
  const pictures = await photosIn(folder, FILE_EDGE);
  return Promise.all(
    pictures.map(async (picture, index) => {
      const { rgb, width, height } = picture;
      const findings = openFindings(`outlines ${index}`);
      await findings.ensure(['faceBoxes'], { samples: rgb, width, height });
      const face = findings.known.faceBoxes?.[0];
      const size = { width: Math.min(CELL, width), height: Math.min(CELL, height) };
      const centre = face ? { x: (face.left + face.right) / 2, y: face.top } : { x: 0.5, y: 0.25 };
      const x = clamp(Math.round(centre.x * width - size.width / 2), 0, width - size.width);
      const y = clamp(Math.round(centre.y * height - size.height / 2), 0, height - size.height);
      return { ...picture, findings, part: { x, y, ...size } };
    }),
  );
}

/** Drawn faces behind straight lines: upright, tilted, by the picture's edge, cheek to cheek. */
async function drawnFaces(): Promise<Picture[]> {
  const size = { width: 640, height: 640 };
  const lines = Array.from({ length: 32 }, (_, i) => `M${20 * i} 0V640M0 ${20 * i}H640`).join('');
  const grid = Buffer.from(
    `<svg width="640" height="640"><path d="${lines}" stroke="#000" stroke-opacity=".5"/></svg>`,
  );
  const groups: DrawnPerson[][] = [
    [{ x: 320, y: 305, width: 300 }],
    [{ x: 320, y: 305, width: 300, tilt: 0.35 }],
    [{ x: 120, y: 305, width: 300 }],
    [170, 470].map((x) => ({ x, y: 305, width: 300 })),
  ];
  return Promise.all(
    groups.map(async (people, index) => {
      const { picture, faces } = drawPeople(size, people);
      const drawn = await picture
        .composite([{ input: grid }])
        .png()
        .toBuffer();
      return { ...(await loadFloatRgb(drawn, 640)), findings: facesAt(`drawn ${index}`, faces) };
    }),
  );
}

function facesAt(id: string, faces: FaceGeom[]): PhotoFindings {
  const findings = openFindings(id);
  findings.tell({ faces });
  return findings;
}

/** An edit file's `faceGeoms`, kept beside the photograph as NAME.faces.json, tell where its faces lie. */
async function meshesIn(folder: string): Promise<Picture[]> {
  const pictures: Picture[] = [];
  for (const name of (await readdir(folder)).filter((file) => file.endsWith('.faces.json')).sort()) {
    const path = join(folder, name);
    const faces = deserializeFaceGeoms(JSON.parse(await readFile(path, 'utf8')));
    const picture = await loadFloatRgb(path.replace('.faces.json', ''), 1920);
    if (faces) pictures.push({ ...picture, findings: facesAt(name, faces) });
  }
  return pictures;
}

/** An edit file's `bodyPose`, kept beside the photograph as NAME.pose.json, tells where the body lies. */
async function scenesIn(folder: string): Promise<Picture[]> {
  const names = (await readdir(folder)).filter((name) => /\.(jpe?g|png)$/i.test(name));
  return Promise.all(
    names.sort().map(async (name) => {
      const path = join(folder, name);
      const told = await readFile(`${path}.pose.json`, 'utf8').catch(() => 'null');
      const findings = openFindings(`scene ${name}`);
      findings.tell({ pose: deserializeBodyPose(JSON.parse(told)) ?? undefined });
      return { ...(await loadFloatRgb(path, 1920)), findings };
    }),
  );
}

async function cell(
  { findings, part, ...given }: Picture,
  { params, spoil, autoColor }: Sheet['columns'][number],
) {
  const { width, height } = given;
  const rgb = spoil
    ? given.rgb.map((value, i) => srgbFromLinear(clamp(spoil(linearFromSrgb(value), i % 3), 0, 1)))
    : given.rgb;
  const picture = { ...given, rgb };
  const colour = autoColor ? await predictAutoColor(picture) : null;
  // As part of a preview, so that the detail tools show what they do.
  const placement = {
    frameWidth: width,
    frameHeight: height,
    toFrame: { a: 1, b: 0, c: 0, d: 1, e: 0, f: 0 },
    sourceLongEdge: 1920,
  };
  await findings?.ensure(neededFindings(params), { samples: rgb, width, height });
  const edited = await applyEdit(picture, colour ? autoColorParams(colour) : params, {
    ...{ placement, autoColor: colour, findings: findings?.known ?? {} },
    safetyProfile: safetyProfileForAutoColorBase(colour),
  });
  const image = pictureOf({ ...edited, width, height });
  if (part) image.extract({ left: part.x, top: part.y, width: part.width, height: part.height });
  else image.resize({ width: CELL });
  return image.png().toBuffer({ resolveWithObject: true });
}

async function draw(sheet: Sheet, pictures: Picture[], folder: string) {
  const layers = sheet.columns.map(({ title }, column) => ({
    input: Buffer.from(
      `<svg width="${CELL}" height="${TITLE}"><text x="8" y="25" fill="#ddd" font-size="20">${title}</text></svg>`,
    ),
    left: column * CELL,
    top: 0,
  }));
  let top = TITLE;
  for (const picture of pictures) {
    const cells = await Promise.all(sheet.columns.map((column) => cell(picture, column)));
    cells.forEach(({ data }, column) => layers.push({ input: data, left: column * CELL, top }));
    top += cells[0].info.height;
  }
  const file = join(folder, `${sheet.name}.jpg`);
  await sharp({
    create: { width: sheet.columns.length * CELL, height: top, channels: 3, background: '#222' },
  })
    .composite(layers)
    .jpeg({ quality: 92 })
    .toFile(file);
  return file;
}

export const usage = {
  text: `Usage: npm run looks [WORD ...]
Draws what sliders and looks do to pictures, all or those whose names have one of the words:
${[...new Set(sheets().map(({ name }) => name))].join(', ')}
LOOKS_PHOTOS names a folder of photographs to try them on.`,
  takes: (word: string) => sheets().some(({ name }) => name.includes(word)),
};

export async function run(words: string[], folder: string) {
  await mkdir(folder, { recursive: true });
  const photos = LOOKS_PHOTOS;
  const load = {
    photos: async () => [chart(), ...(photos ? await photosIn(photos) : [])],
    faces: async () => (photos ? facesIn(photos) : []),
    outlines: async () => (photos ? outlinesIn(photos) : []),
    scenes: async () => (photos ? scenesIn(photos) : []),
    meshes: async () => [...(await drawnFaces()), ...(photos ? await meshesIn(photos) : [])],
  };
  const loaded: { [Name in keyof typeof load]?: Promise<Picture[]> } = {};
  for (const sheet of sheets()) {
    if (words.length > 0 && !words.some((word) => sheet.name.includes(word))) continue;
    const { of = 'photos' } = sheet;
    const shown = await (loaded[of] ??= load[of]());
    if (shown.length > 0) console.log(await draw(sheet, shown, folder));
  }
}
