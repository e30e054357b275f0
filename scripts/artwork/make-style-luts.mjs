/** `node scripts/artwork/make-style-luts.mjs`: writes the packaged looks as they are described here. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../setup.mjs';

const SIZE = 33;

const clamp = (value, low = 0, high = 1) => Math.min(high, Math.max(low, value));
const decode = (v) => (v <= 0.04045 ? v / 12.92 : ((v + 0.055) / 1.055) ** 2.4);
const encode = (v) => (v <= 0.0031308 ? v * 12.92 : 1.055 * v ** (1 / 2.4) - 0.055);
/** 1 at the centre of a range of hues (in degrees), falling to 0 at its width. */
const near = (hue, centre, width) => {
  const away = Math.abs(((hue - centre + 540) % 360) - 180) / width;
  return away < 1 ? 0.5 + 0.5 * Math.cos(Math.PI * away) : 0;
};
/** All of a face, from a flushed cheek to a shaded brow; greys and what lies beside it join in slowly. */
const skinShare = (hue, chroma) => {
  const away = Math.max(0, Math.abs(((hue - 40 + 540) % 360) - 180) - 35) / 30;
  const coloured = clamp((chroma - 0.005) / 0.035);
  return Math.exp(-away * away) * coloured ** 2 * (3 - 2 * coloured);
};
const SKIN = 52;
const YELLOW = 100;
const GREEN = 135;
const BLUE = 255;

/** A smooth curve through the points, all tones being sRGB-encoded. */
function curve(...points) {
  const slopes = points.map(([x, y], i) => {
    const before = points[i - 1];
    const after = points[i + 1];
    const left = before && (y - before[1]) / (x - before[0]);
    const right = after && (after[1] - y) / (after[0] - x);
    if (left === undefined || right === undefined) return left ?? right;
    return left * right > 0 ? (2 * left * right) / (left + right) : 0;
  });
  return (tone) => {
    const i = Math.max(
      0,
      Math.min(
        points.length - 2,
        points.findLastIndex(([x]) => x <= tone),
      ),
    );
    const [[x0, y0], [x1, y1]] = [points[i], points[i + 1]];
    const width = x1 - x0;
    const t = (tone - x0) / width;
    const s = 1 - t;
    return (
      s * s * (1 + 2 * t) * y0 +
      t * t * (3 - 2 * t) * y1 +
      width * (s * s * t * slopes[i] - s * t * t * slopes[i + 1])
    );
  };
}

/**
 * Each look: what becomes of the tones, of the chroma and the hue of a colour, and the tint that shadows and
 * highlights take, as [towards red, towards yellow]. Strong tints spare skin.
 */
const looks = {
  // Airy wedding pictures: high, soft tones, pale greens, rosy skin.
  white_film: {
    tone: curve([0, 0.045], [0.2, 0.26], [0.5, 0.62], [0.8, 0.9], [1, 0.985]),
    chroma: (hue) => 0.86 - 0.4 * near(hue, GREEN, 55) - 0.15 * near(hue, YELLOW, 40),
    turn: (hue) => -5 * near(hue, SKIN, 35) + 12 * near(hue, GREEN, 50),
    shadows: [0.002, -0.008],
    highlights: [0.002, -0.003],
  },
  // Clear and crisp: brighter middle, whites free of yellow, fresh blues.
  clean_bright: {
    tone: curve([0, 0], [0.15, 0.15], [0.5, 0.58], [0.8, 0.885], [1, 1]),
    chroma: (hue) => 1.04 - 0.3 * near(hue, YELLOW, 35) + 0.16 * near(hue, BLUE, 60),
    // The strongest blues stay: nothing that a screen shows lies beside them.
    turn: (hue, purity) => -8 * near(hue, BLUE, 50) * clamp((0.65 - purity) / 0.3),
    shadows: [-0.002, -0.006],
    highlights: [-0.003, -0.008],
  },
  // Golden light on negative film: faded blacks, olive greens, warm whites.
  warm_film: {
    tone: curve([0, 0.05], [0.15, 0.155], [0.5, 0.52], [0.8, 0.81], [1, 0.965]),
    chroma: (hue) => 0.95 - 0.3 * near(hue, BLUE, 70) - 0.15 * near(hue, GREEN, 50),
    turn: (hue) => -22 * near(hue, GREEN, 55) + 2 * near(hue, 25, 30),
    shadows: [-0.004, 0.008],
    highlights: [0.006, 0.03],
    sparesSkin: true,
  },
  // Of the cinema: everything cool towards teal, everything warm towards orange.
  teal_orange: {
    tone: curve([0, 0.01], [0.2, 0.165], [0.5, 0.5], [0.8, 0.83], [1, 0.99]),
    chroma: (hue) =>
      1.05 + 0.1 * near(hue, SKIN, 45) - 0.35 * near(hue, GREEN, 50) - 0.4 * near(hue, 320, 60),
    turn: (hue) => -38 * near(hue, BLUE, 60) + 40 * near(hue, GREEN, 55) - 14 * near(hue, YELLOW, 40),
    shadows: [-0.034, -0.022],
    highlights: [0.012, 0.022],
    sparesSkin: true,
  },
  // Skin first: gentle contrast, light and even, with quiet colours around it.
  soft_portrait: {
    tone: curve([0, 0.02], [0.2, 0.235], [0.5, 0.55], [0.8, 0.835], [1, 0.985]),
    chroma: (hue) => 0.78 + 0.18 * near(hue, SKIN, 45),
    turn: (hue) => 5 * near(hue, 25, 30) - 4 * near(hue, 85, 35),
    lift: (hue) => 0.03 * near(hue, SKIN, 45),
    shadows: [0.006, 0.004],
    highlights: [0.005, 0.006],
  },
  // Panchromatic film behind a yellow filter: bright skin, dark sky, deep blacks.
  bw_classic: {
    tone: curve([0, 0], [0.2, 0.15], [0.5, 0.5], [0.8, 0.85], [1, 1]),
    chroma: () => 0,
    turn: () => 0,
    lift: (hue) => 0.08 * near(hue, 60, 70) - 0.14 * near(hue, BLUE, 70),
    shadows: [0, 0],
    highlights: [0, 0],
  },
  // For parties and travel: strong contrast and colours, skin held back.
  vivid_pop: {
    tone: curve([0, 0], [0.2, 0.16], [0.5, 0.51], [0.8, 0.855], [1, 1]),
    chroma: (hue) => 1.36 - 0.26 * near(hue, SKIN, 40),
    turn: (hue) => 6 * near(hue, GREEN, 50) + 4 * near(hue, BLUE, 40),
    shadows: [0, 0],
    highlights: [0, 0],
  },
};

function toOkLab(r, g, b) {
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b);
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b);
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b);
  return [
    0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
  ];
}

function toLight(lightness, a, b) {
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ];
}

/** How far a colour can move away from a grey before a screen can't show it, as a share of its own distance. */
function room(grey, lightness, a, b) {
  let low = 0;
  let high = 4;
  for (let i = 0; i < 24; i++) {
    const middle = (low + high) / 2;
    const light = toLight(grey + (lightness - grey) * middle, a * middle, b * middle);
    if (light.every((v) => v > -1e-5 && v < 1 + 1e-5)) low = middle;
    else high = middle;
  }
  return low;
}

/**
 * The grey towards which a colour gives way. Strong bright ones darken a little on their way: at their own lightness,
 * a yellow would be pale beside one that is hardly darker.
 */
function greyFor(lightness, chroma) {
  const above = Math.max(0, lightness - 0.5);
  const reach = 0.5 + above + 0.5 * chroma;
  return above > 0 ? 0.5 * (1 + reach - Math.sqrt(reach * reach - 2 * above)) : lightness;
}

function apply(look, red, green, blue) {
  const [lightness, a, b] = toOkLab(decode(red), decode(green), decode(blue));
  const chroma = Math.hypot(a, b);
  const hue = ((Math.atan2(b, a) * 180) / Math.PI + 360) % 360;
  const coloured = clamp(chroma / 0.09);
  const tone = clamp(encode(lightness ** 3));
  const lifted = clamp(tone + (look.lift?.(hue) ?? 0) * coloured * 4 * tone * (1 - tone));
  const after = Math.cbrt(decode(clamp(look.tone(lifted))));

  const turn = (look.turn(hue, chroma / Math.max(lightness, 1e-6)) * Math.PI) / 180;
  const scale = look.chroma(hue) * (lightness > 0 ? Math.min(1.1, after / lightness) : 1);
  // Tints are strongest a third of the way in, and gone at black and white.
  const dark = 6.75 * tone * (1 - tone) ** 2;
  const light = 6.75 * tone ** 2 * (1 - tone);
  const tint = [0, 1].map((axis) => dark * look.shadows[axis] + light * look.highlights[axis]);
  // Skin may take some more colour from a tint, but neither another hue nor grey.
  const along = Math.max(0, tint[0] * a + tint[1] * b) / 2 / Math.max(chroma, 1e-6) ** 2;
  const skin = look.sparesSkin ? skinShare(hue, chroma) : 0;
  const newA = scale * (a * Math.cos(turn) - b * Math.sin(turn)) + tint[0] + skin * (along * a - tint[0]);
  const newB = scale * (a * Math.sin(turn) + b * Math.cos(turn)) + tint[1] + skin * (along * b - tint[1]);

  // Near the edge of what a screen shows, colours crowd together instead of ending on it.
  const grey = greyFor(after, Math.hypot(newA, newB));
  const used = 1 / Math.max(room(grey, after, newA, newB), 1e-6);
  const kept = used > 0.8 ? (0.8 + 0.2 * Math.tanh((used - 0.8) / 0.2)) / used : 1;
  return toLight(grey + (after - grey) * kept, newA * kept, newB * kept).map((v) => encode(clamp(v)));
}

const folder = join(root, 'resources/style-luts');
mkdirSync(folder, { recursive: true });
const nodes = Array.from({ length: SIZE }, (_, i) => i / (SIZE - 1));
for (const [name, look] of Object.entries(looks)) {
  const lines = [`TITLE "${name}"`, `LUT_3D_SIZE ${SIZE}`];
  for (const blue of nodes) {
    for (const green of nodes) {
      for (const red of nodes) {
        lines.push(
          apply(look, red, green, blue)
            .map((v) => String(Number(v.toFixed(4))))
            .join(' '),
        );
      }
    }
  }
  writeFileSync(join(folder, `${name}.cube`), `${lines.join('\n')}\n`);
}
