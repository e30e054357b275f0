import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { serializeFaceGeoms } from '#shared/persisted-geom';
import { drawPeople, type DrawnPerson } from '../tests/support/drawn-people';
import { DRAWN, evalRoot, facesPath, folderInRoot, SCORECARD_ASSETS } from './reshape-workspace';

export const PHOTO = { width: 1200, height: 1500 };
const MIDDLE = { x: 600, y: 620, width: 420 };

const books = Array.from({ length: 40 }, (_, i) => {
  const [column, row] = [i % 10, Math.floor(i / 10)];
  const colour = `hsl(${(i * 67) % 360} 45% ${30 + ((i * 29) % 45)}%)`;
  return `<rect x="${120 * column}" y="${375 * row}" width="${112 - ((i * 13) % 40)}" height="360" fill="${colour}"/>`;
}).join('');

const PEOPLE: Record<(typeof SCORECARD_ASSETS)[number], { people: DrawnPerson[]; behind?: string }> = {
  'frontal-white-wall-01.jpg': { people: [MIDDLE] },
  'collar-01.jpg': { people: [{ ...MIDDLE, wears: ['collar'] }] },
  'long-hair-01.jpg': { people: [{ ...MIDDLE, tilt: -0.15, wears: ['longHair'] }] },
  'multi-face-01.jpg': {
    people: [
      { x: 390, y: 640, width: 330, tilt: 0.1 },
      { x: 800, y: 600, width: 350, tilt: -0.2 },
    ],
  },
  'complex-bg-01.jpg': { people: [MIDDLE], behind: books },
  'earring-01.jpg': { people: [{ ...MIDDLE, tilt: 0.2, wears: ['earrings'] }] },
  'low-confidence-01.jpg': { people: [{ x: 700, y: 500, width: 34 }] },
  'profile-side-01.jpg': { people: [{ ...MIDDLE, turn: 0.45 }] },
  'profile-earring-collar-01.jpg': {
    people: [{ ...MIDDLE, turn: -0.4, wears: ['earrings', 'collar'] }],
  },
};

/** Fills the evaluation root with drawn people, for whoever has no private photos. */
export async function drawScorecard(size = PHOTO) {
  await folderInRoot('preview');
  await writeFile(join(evalRoot(), DRAWN), 'All people in these pictures are drawn.\n');
  for (const file of SCORECARD_ASSETS) {
    const { people, behind } = PEOPLE[file];
    const { picture, faces } = drawPeople(PHOTO, people, behind);
    await picture.resize(size).jpeg({ quality: 95 }).toFile(join(evalRoot(), file));
    const found = { file, ...size, detectPath: 'drawn', faces: serializeFaceGeoms(faces) };
    await writeFile(facesPath(file), JSON.stringify(found));
  }
}
