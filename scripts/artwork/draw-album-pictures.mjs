/**
 * Draws what the album service shows of its own: the example album's photos, and what an album opens with until
 * its owner chooses something else. Run by hand: node scripts/artwork/draw-album-pictures.mjs [part of a name]
 */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { root } from '../setup.mjs';

/** The same pictures each time. */
function randomFrom(seed) {
  // The product can exceed 32 bits, as it does for seed 3; the bit operations and `Math.imul`
  // below cut it down to 32.
  let state = seed * 2654435761;
  // Each call moves the one shared state on, so an added, removed or reordered call changes
  // everything drawn after it in that picture.
  return (from = 0, to = 1) => {
    state = (Math.imul(state ^ (state >>> 15), 1 | state) + 0x6d2b79f5) | 0;
    // `>>> 0` makes the bits an unsigned number, so the share runs from 0 up to but not including
    // 1. That is why `Math.floor(random(0, colors.length))` is a valid index.
    return from + (((state ^ (state >>> 14)) >>> 0) / 2 ** 32) * (to - from);
  };
}

const list = (count, make) => Array.from({ length: count }, (_, index) => make(index)).join('');
/**
 * Spreads the colours evenly from top to bottom: three stand at 0, 0.5 and 1. It needs at least
 * two, since one alone would give 0 / 0. The glow and the two blurs are defined here too, and
 * other helpers refer to them by id.
 */
const sky = (...colors) => `<linearGradient id="sky" x2="0" y2="1">${colors
  .map((color, index) => `<stop offset="${index / (colors.length - 1)}" stop-color="${color}"/>`)
  .join('')}</linearGradient>
  <radialGradient id="glow"><stop offset="0" stop-color="#fff" stop-opacity=".95"/><stop offset=".12" stop-color="#fff3d6" stop-opacity=".8"/>
    <stop offset=".4" stop-color="#ffd9a0" stop-opacity=".28"/><stop offset="1" stop-color="#ffd9a0" stop-opacity="0"/></radialGradient>
  <filter id="soft"><feGaussianBlur stdDeviation="6"/></filter><filter id="far"><feGaussianBlur stdDeviation="26"/></filter>`;
/**
 * A scene starts with this, because `sun` and the blurred groups find their gradient and filters
 * in its `defs`.
 */
const backdrop = (w, h, ...colors) =>
  `<defs>${sky(...colors)}</defs><rect width="${w}" height="${h}" fill="url(#sky)"/>`;
const sun = (x, y, r) => `<circle cx="${x}" cy="${y}" r="${r}" fill="url(#glow)"/>`;

/** A line of hills as a closed shape, down to the lower edge. */
function ridge(w, h, random, top, height, color, extra = '') {
  // Five waves, each faster and smaller than the last: the sizes 1, 1/2, 1/3, 1/4 and 1/5 add up
  // to about 2.28, so after the division by 3 a hill strays at most 0.76 of `height` from `top`.
  const waves = Array.from({ length: 5 }, (_, i) => [
    random(0.6, 1.4) * (i + 1) * 2.1,
    random(0, 7),
    1 / (i + 1),
  ]);
  // 121 points make 120 steps, so the line starts exactly at 0 and ends exactly at `w`, where the
  // two lower corners close the shape.
  const points = Array.from({ length: 121 }, (_, i) => {
    const lift = waves.reduce(
      (sum, [pace, phase, size]) => sum + Math.sin((i / 120) * pace + phase) * size,
      0,
    );
    return `${(w * i) / 120},${top - (lift * height) / 3}`;
  });
  return `<polygon points="${points.join(' ')} ${w},${h} 0,${h}" fill="${color}" ${extra}/>`;
}

const lights = (w, h, random, count, colors, [small, large]) =>
  list(count, () => {
    const color = colors[Math.floor(random(0, colors.length))];
    const at = `cx="${random(0, w)}" cy="${random(0, h)}" r="${random(small, large)}"`;
    return `<circle ${at} fill="${color}" opacity="${random(0.12, 0.5)}" stroke="${color}" stroke-width="4"/>`;
  });

function flower(x, y, r, random, [outer, inner]) {
  // Share of the radius, colour and number of petals, from the outside in. Later rings are painted
  // over earlier ones, so the small ones must come last.
  const rings = [
    [1, outer, 11],
    [0.74, inner, 9],
    [0.46, outer, 7],
    [0.24, inner, 5],
  ];
  return rings
    .map(([size, color, petals]) =>
      list(petals, (i) => {
        const angle = (360 / petals) * i + random(-9, 9);
        const long = r * size;
        // The centre lies 0.55 of the length above the flower's middle and the half-height is the
        // same, so a petal's lower end sits in the middle and the turn swings it around that
        // point.
        return `<ellipse cx="${x}" cy="${y - long * 0.55}" rx="${long * 0.34}" ry="${long * 0.55}" fill="${color}"
          opacity=".86" stroke="#000" stroke-opacity=".07" stroke-width="${r / 50}" transform="rotate(${angle} ${x} ${y})"/>`;
      }),
    )
    .join('');
}

/**
 * Drawn along the x axis from its stem at the origin, then turned, then moved, so that (x, y) is
 * where the stem starts.
 */
const leaf = (x, y, length, angle, color) =>
  `<path d="M0 0Q${length * 0.3} ${-length * 0.28} ${length} 0Q${length * 0.3} ${length * 0.28} 0 0" fill="${color}"
    transform="translate(${x} ${y}) rotate(${angle})"/>`;

/** A viewer's phone: the album's cover, its name and the first photos. */
const page = (scene, ground, ink, tints) => (w, h, random) =>
  `<svg width="${w}" height="${h * 0.46}">${scenes[scene](w, h * 0.46, random)}</svg>
    <rect y="${h * 0.46}" width="${w}" height="${h}" fill="${ground}"/>
    <rect x="${w * 0.07}" y="${h * 0.5}" width="${w * 0.5}" height="${h * 0.026}" rx="6" fill="${ink}"/>
    <rect x="${w * 0.07}" y="${h * 0.542}" width="${w * 0.32}" height="${h * 0.014}" rx="4" fill="${ink}" opacity=".45"/>
    ${list(6, (i) => {
      const at = `x="${w * (0.07 + (i % 3) * 0.293)}" y="${h * (0.59 + Math.floor(i / 3) * 0.19)}"`;
      return `<rect ${at} width="${w * 0.274}" height="${h * 0.178}" rx="8" fill="${tints[i % tints.length]}"/>`;
    })}`;

/**
 * Each scene returns bare SVG markup for a given size, without the outer `svg` element, so that
 * `draw` can fill a picture with it and `page` can set it into the top of a phone screen.
 */
const scenes = {
  // The power of 1.7 crowds the sun's reflections near the horizon: a draw of 0.5 becomes a depth
  // of about 0.31. With depth they grow and scatter wider, from 3% of the width on either side to
  // 29%.
  sea: (w, h, random, colors = ['#3b4a7a', '#c77f86', '#f7b778', '#ffe3b0']) => {
    const horizon = h * 0.56;
    return `${backdrop(w, h, ...colors)}${sun(w * 0.62, horizon - h * 0.05, h * 0.5)}
      <rect y="${horizon}" width="${w}" height="${h - horizon}" fill="#35496e" opacity=".82"/>
      ${list(260, () => {
        const depth = random() ** 1.7;
        const y = horizon + depth * (h - horizon);
        const spread = w * (0.03 + depth * 0.26);
        return `<ellipse cx="${w * 0.62 + random(-1, 1) * spread}" cy="${y}" rx="${20 + depth * 130}" ry="${1.5 + depth * 6}"
          fill="#ffdca6" opacity="${random(0.15, 0.62)}"/>`;
      })}
      ${ridge(w, h, random, h * 0.97, h * 0.05, '#1d2235', 'filter="url(#soft)"')}`;
  },
  // Six ridges from far to near, each filled down to the lower edge and so covering the foot of
  // the one before. Lightness falls from 70% to 20% and the hue moves from 205 to 140.
  hills: (w, h, random, colors = ['#7fa6c9', '#cfdfe6', '#fbe9d2']) =>
    `${backdrop(w, h, ...colors)}${sun(w * 0.25, h * 0.34, h * 0.42)}
      ${list(6, (i) => ridge(w, h, random, h * (0.46 + i * 0.095), h * 0.16, `hsl(${205 - i * 13} ${20 + i * 3}% ${70 - i * 10}%)`))}`,
  // The candles are as tall as the whole picture and run out below it; the dark strip from 93% of
  // the height comes last and covers their lower ends.
  lights: (w, h, random, colors = ['#1a1430', '#3a2140', '#5d2f3d']) =>
    `${backdrop(w, h, ...colors)}<g filter="url(#soft)">
      ${lights(w, h * 0.8, random, 90, ['#ffc97a', '#ff9d6b', '#ffe2b8', '#e98bb0'], [w / 60, w / 20])}</g>
      ${list(3, (i) => {
        const x = w * (0.28 + i * 0.22);
        const y = h * (0.62 + (i % 2) * 0.05);
        return `${sun(x, y - h * 0.04, h * 0.2)}<rect x="${x - h * 0.022}" y="${y}" width="${h * 0.044}" height="${h}" rx="9" fill="#f3e4cc"/>
          <path d="M${x} ${y - h * 0.075}q${h * 0.02} ${h * 0.045} 0 ${h * 0.07}q${-h * 0.02} ${-h * 0.025} 0 ${-h * 0.07}" fill="#fff4cf"/>`;
      })}<rect y="${h * 0.93}" width="${w}" height="${h}" fill="#2a1720"/>`,
  bouquet(w, h, random, colors = ['#dfe6dc', '#f4efe6', '#d8cfc4']) {
    const [x, y, size] = [w / 2, h * 0.5, Math.min(w, h)];
    const petals = [
      ['#f6c9cf', '#fbe3e2'],
      ['#fff6ec', '#f6e2cf'],
      ['#e79aa6', '#f3bcc2'],
      ['#f9d9b8', '#fdeedd'],
    ];
    // A turn of 2.4 radians, close to the golden angle, keeps neighbours from lining up, and the
    // square root spaces the heads evenly. The first sits in the middle, the last at about 0.29 of
    // `size`.
    const heads = Array.from({ length: 13 }, (_, i) => {
      const angle = i * 2.4;
      const reach = size * 0.085 * Math.sqrt(i);
      return flower(
        x + Math.cos(angle) * reach,
        y + Math.sin(angle) * reach,
        size * random(0.1, 0.135),
        random,
        petals[i % 4],
      );
    });
    const greens = ['#6f8a68', '#8aa37c', '#557257'];
    // Leaves go all the way round, 46 steps of 7.8 degrees, and lie under the flowers. Reversing
    // the heads paints the outer ones first, which leaves the middle one on top.
    return `${backdrop(w, h, ...colors)}<g filter="url(#far)">${lights(w, h, random, 24, ['#ffffff', '#cddccb'], [60, 190])}</g>
      ${list(46, (i) => leaf(x, y, size * random(0.3, 0.47), i * 7.8 + random(-6, 6), greens[i % 3]))}${heads.reverse().join('')}`;
  },
  balloons: (w, h, random, colors = ['#5d9bd3', '#a9d0ea', '#eef6f8']) =>
    `${backdrop(w, h, ...colors)}<g filter="url(#far)">${list(26, () => {
      const y = random(h * 0.45, h * 0.95);
      return `<ellipse cx="${random(0, w)}" cy="${y}" rx="${random(120, 420)}" ry="${random(40, 110)}" fill="#fff" opacity=".55"/>`;
    })}</g>${list(17, (i) => {
      const [x, y, r] = [
        random(w * 0.12, w * 0.88),
        random(h * 0.1, h * 0.72),
        random(0.035, 0.075) * Math.max(w, h),
      ];
      const color = ['#e4574c', '#f2b04a', '#f7e5d0', '#5fa8a0', '#d9799a'][i % 5];
      return `<path d="M${x} ${y + r * 1.2}q${random(-40, 40)} ${r} ${random(-30, 30)} ${r * 2.4}" fill="none" stroke="#fff" stroke-width="3" opacity=".7"/>
        <ellipse cx="${x}" cy="${y}" rx="${r}" ry="${r * 1.2}" fill="${color}"/><path d="M${x} ${y + r * 1.17}l${r * 0.1} ${r * 0.14}h${-r * 0.2}z" fill="${color}"/>
        <ellipse cx="${x - r * 0.34}" cy="${y - r * 0.46}" rx="${r * 0.2}" ry="${r * 0.34}" fill="#fff" opacity=".45" transform="rotate(24 ${x} ${y})" filter="url(#soft)"/>`;
    })}`,
  // Rows go from back to front, each lower and darker than the one behind it. The number of
  // windows is 0, 16 and 32 a building, so the farthest row stays unlit.
  city: (w, h, random, colors = ['#1d2a4f', '#5b5a8c', '#d98f7d', '#f6c48d']) =>
    `${backdrop(w, h, ...colors)}${list(3, (row) =>
      list(15, (i) => {
        const height = random(0.18, 0.5) * h * (1 - row * 0.18);
        const [x, y, wide] = [(w / 14) * i - random(0, 60), h - height, random(0.06, 0.1) * w];
        const shade = `hsl(${232 + row * 6} 28% ${26 - row * 8}%)`;
        return `<rect x="${x}" y="${y}" width="${wide}" height="${height}" fill="${shade}"/>${list(
          row * 16,
          () => {
            const at = `x="${x + random(0.08, 0.84) * wide}" y="${y + random(0.06, 0.9) * height}"`;
            return `<rect ${at} width="11" height="17" fill="#ffd88f" opacity="${random(0.35, 1)}"/>`;
          },
        )}`;
      }),
    )}`,
  // One depth decides where a blade is rooted, how high it is and how thick: at 0 it is 40 high
  // and 2 wide, at 1 it is 230 high and 8 wide, rooted just below the picture.
  meadow: (w, h, random, colors = ['#f7cf8f', '#fbe7bf', '#e9e2a9']) =>
    `${backdrop(w, h, ...colors)}${sun(w * 0.72, h * 0.3, h * 0.55)}${ridge(w, h, random, h * 0.58, h * 0.1, '#a9ad6b', 'filter="url(#soft)"')}
      ${ridge(w, h, random, h * 0.7, h * 0.06, '#7f8f4c')}${list(420, () => {
        const depth = random();
        const [x, y, high] = [random(0, w), h * (0.72 + depth * 0.32), 40 + depth * 190];
        return `<path d="M${x} ${y}q${random(-14, 14)} ${-high / 2} ${random(-50, 50)} ${-high}" stroke="hsl(${random(58, 92)} 42% ${24 + random(0, 22)}%)"
          stroke-width="${2 + depth * 6}" fill="none" stroke-linecap="round"/>`;
      })}${list(60, () => {
        const [x, y] = [random(0, w), h * random(0.68, 1)];
        return `<circle cx="${x}" cy="${y}" r="${random(6, 20)}" fill="${random() > 0.5 ? '#fff7e6' : '#e2675a'}" opacity=".9"/>`;
      })}`,
};

/**
 * The first argument after node and the script's path. It is sought in the target's name with its
 * subfolder, so `theme-` redraws the five themes alone.
 */
const [, , wanted = ''] = process.argv;

async function draw(file, [w, h], scene, seed, colors, { time, folder = 'resources/album' } = {}) {
  // Skipping is harmless to the other pictures, as each one starts its own sequence from its own
  // seed.
  if (!file.includes(wanted)) return;
  const random = randomFrom(seed);
  // `scene` is a name in `scenes` or a function such as `page` returns; a name that is not there
  // would end in a call of a string. Colours left undefined give way to the scene's own. The
  // darkened edge is painted last, over everything.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${w}" height="${h}">${(scenes[scene] ?? scene)(w, h, random, colors)}
    <defs><radialGradient id="edge" r=".8"><stop offset=".55" stop-opacity="0"/><stop offset="1" stop-opacity=".3"/></radialGradient></defs>
    <rect width="${w}" height="${h}" fill="url(#edge)"/></svg>`;
  // Soft light leaves middle grey as it is, so noise around 128 adds grain without making the
  // picture lighter or darker overall. It does not draw on `random`.
  const grain = {
    create: { width: w, height: h, channels: 3, noise: { type: 'gaussian', mean: 128, sigma: 5 } },
  };
  const noise = await sharp({ ...grain, create: { ...grain.create, background: '#808080' } })
    .png()
    .toBuffer();
  const path = join(root, folder, file);
  mkdirSync(dirname(path), { recursive: true });
  let picture = sharp(Buffer.from(svg))
    .flatten()
    .composite([{ input: noise, blend: 'soft-light' }]);
  if (time) picture = picture.withExif({ IFD2: { DateTimeOriginal: time } });
  const { size } = await picture.jpeg({ quality: 80, mozjpeg: true }).toFile(path);
  console.log(`${file}: ${Math.round(size / 1024)} KB`);
}

const WIDE = [2400, 1600];
const TALL = [1600, 2400];
/**
 * Size, scene, seed and, where the scene's own won't do, colours. A photo's place in the list
 * gives it its file name and time, so inserting one shifts those after it.
 */
const photos = [
  [WIDE, 'sea', 3],
  [WIDE, 'bouquet', 5],
  [TALL, 'balloons', 7],
  [WIDE, 'hills', 11],
  [TALL, 'bouquet', 13, ['#c9b8c4', '#efe3e6', '#b9a7b0']],
  [WIDE, 'meadow', 17],
  [WIDE, 'balloons', 19, ['#e9a27c', '#f7d3ae', '#fdf1de']],
  [TALL, 'sea', 23, ['#27406e', '#6b87a8', '#e9b9a0', '#fbe0c4']],
  [WIDE, 'lights', 29],
  [TALL, 'hills', 31, ['#e8a98c', '#f4d3b5', '#fbeee0']],
  [WIDE, 'city', 37],
  [TALL, 'lights', 41, ['#101b33', '#233457', '#4b3d5c']],
];
for (const [index, [size, scene, seed, colors]] of photos.entries()) {
  // Three photos an hour, at 10, 28 and 46 minutes past, from 15:10 for the first to 18:46 for the
  // twelfth. The minutes have two digits in each case, as the Exif format wants.
  const time = `2026:05:16 ${15 + Math.floor(index / 3)}:${(index % 3) * 18 + 10}:24`;
  await draw(`example/IMG_${2031 + index * 7}.JPG`, size, scene, seed, colors, { time });
}

await draw('official/open-screen.jpg', [1080, 2280], 'sea', 43, ['#40517f', '#b98a9d', '#f3b991', '#ffe8c4']);
await draw('official/preface.jpg', [1600, 800], 'bouquet', 47, ['#dfe6dc', '#f7f2ea', '#e2d8cc']);
await draw('official/share-cover.jpg', [1080, 2280], 'bouquet', 53, ['#e7d9d2', '#faf4ee', '#d9c6bd']);

// On which the watermark studio shows the album's logos.
const assets = { folder: 'src/renderer/src/assets' };
await draw('sample-photo.jpg', [1440, 960], 'bouquet', 59, ['#a9b6a4', '#e9e4d8', '#bfae9d'], assets);

/**
 * Each entry is a function that `draw` calls in place of a named scene. The cover inside gets no
 * colours from it and so shows its scene's own.
 */
const themes = {
  classic: page('bouquet', '#ffffff', '#3a3a3a', ['#e6d9d4', '#d7dfd2', '#efe6da']),
  classic_night: page('lights', '#1d1b22', '#f0e6da', ['#4a3a44', '#6b4d47', '#33303f']),
  sunset: page('sea', '#fdf1e4', '#6b4350', ['#f3b991', '#b98a9d', '#ffe0b8']),
  garden: page('meadow', '#f5f3e2', '#4f5a30', ['#c3c98c', '#f2d7a8', '#e6a898']),
  city: page('city', '#20253f', '#f6d3a8', ['#5b5a8c', '#d98f7d', '#39406a']),
};
// The seed follows from the position, 61 for the first, so reordering the themes redraws them
// differently.
for (const [index, [name, theme]] of Object.entries(themes).entries()) {
  await draw(`official/theme-${name}.jpg`, [540, 960], theme, 61 + index);
}
