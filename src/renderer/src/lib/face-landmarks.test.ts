/*
 * Runs the real search for faces against a fake model and a fake detector. Each test tells look()
 * what the whole picture, the closer parts, the mirrored parts and the detector show, and checks
 * which faces survive and where they lie. The fake model reads the shared record of what is seen
 * at the time of the call, so the tests of this file can't run side by side.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { turnBoxBack } from '#shared/face-box';
import type { NormRect } from '#shared/face-geom';
import type { MattePlane } from '#shared/matte-types';
import type { Rotation } from '#shared/editor-types';
import { turnBack } from '#shared/turned-place';
import { computeFaceGeoms } from './face-landmarks';
import { turnRect } from './turned-photo';

/** What the models see: meshes in the whole picture, and those in a part of it. */
const seen = vi.hoisted(() => ({
  whole: [] as NormRect[],
  parts: [] as NormRect[],
  /** Only if they are shown to the models from the other side. */
  mirrored: [] as NormRect[],
  person: null as MattePlane | null,
  /** More of them in the whole picture, with all their points. */
  meshes: [] as Float32Array[],
}));

/** Its corners are enough. */
const meshOf = ({ left, top, right, bottom }: NormRect) => new Float32Array([left, top, right, bottom]);

// Answers in the shape of the real calls: a mask for a person, one list of meshes for the whole
// picture, or one list for each part.
vi.mock('./portrait-vision', () => ({
  runPortraitVision: async (
    task: string,
    { width, height }: ImageData,
    turn: Rotation,
    parts?: NormRect[],
    mirrored = false,
  ) => {
    if (task === 'personMask') return seen.person;
    if (!parts) return [[...seen.whole.map(meshOf), ...seen.meshes]];
    // Parts are in pixels of the turned picture, whose sides swap at 90 and 270 degrees.
    const [across, down] = turn % 180 === 0 ? [width, height] : [height, width];
    // Every face is told for every part, also those far outside it, with coordinates below 0 or
    // above 1. Choosing the one that belongs to the box is left to the code under test.
    return parts.map((part) =>
      (mirrored ? seen.mirrored : seen.parts).map((face) =>
        meshOf({
          left: (face.left * across - part.left) / (part.right - part.left),
          right: (face.right * across - part.left) / (part.right - part.left),
          top: (face.top * down - part.top) / (part.bottom - part.top),
          bottom: (face.bottom * down - part.top) / (part.bottom - part.top),
        }),
      ),
    );
  },
}));

/**
 * Only the size is read here, so no pixels are needed.
 */
const photo = { width: 1000, height: 800 } as ImageData;
const at = (x: number, y: number, size = 0.1): NormRect => ({
  left: x - size / 2,
  top: y - size / 2,
  right: x + size / 2,
  bottom: y + size / 2,
});

/**
 * Places are given as seen upright. Unless a test says otherwise, the detector finds just what the
 * closer look finds. Boxes without a score count as unsure, and those without landmarks don't tell
 * which way up the photo lies.
 */
function look({
  whole = [],
  parts = [],
  mirrored = [],
  boxes = parts,
  painted = [],
  person = null,
  turn = 0,
}: {
  whole?: NormRect[];
  parts?: NormRect[];
  mirrored?: NormRect[];
  boxes?: NormRect[] | Error;
  painted?: NormRect[] | Error;
  person?: MattePlane | null;
  turn?: Rotation;
}) {
  // The extra meshes aren't reset here; a test that sets them must empty them itself.
  Object.assign(seen, { whole, parts, mirrored, person });
  const detectFaceBoxes = async () => {
    if (boxes instanceof Error) throw boxes;
    // The detector sees the photo as it lies, so upright boxes are turned back first.
    return boxes.map((box) => ({ ...box, ...turnRect(box, turnBack(turn)) }));
  };
  const findPaintedFaces = async () => {
    if (painted instanceof Error) throw painted;
    return painted;
  };
  vi.stubGlobal('api', { editor: { detectFaceBoxes, findPaintedFaces } });
  for (const method of ['info', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();
  return computeFaceGeoms(photo, 'session', turn);
}
// The stubbed api and the silenced console would otherwise reach into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const places = (faces: { centerX: number; chinY: number }[]) =>
  faces.map(({ centerX, chinY }) => [Number(centerX.toFixed(2)), Number(chinY.toFixed(2))]);

test('nobody in a group is lost, whoever found them', async () => {
  // The widths fall from 0.06 to 0.039, which fixes the order of the result. Neighbours are 0.07
  // apart, more than 0.6 * 0.06 = 0.036, so none is taken for another.
  const row = [0.1, 0.17, 0.24, 0.31].map((x) => at(x, 0.5, 0.07 - x / 10));
  const large = at(0.8, 0.2, 0.3);
  // The detector misses the large face; the whole picture shows it, and a closer look confirms it.
  const faces = await look({ whole: [row[0], large], parts: [...row, large], boxes: row });
  expect(places(faces).map(([x]) => x)).toEqual([0.8, 0.1, 0.17, 0.24, 0.31]);
});

test('ripples that look like a face are none', async () => {
  const mesh = (centreX: number, across: number, down: number) => {
    const flat = new Float32Array(2 * 478).fill(0.5);
    // The points that the shape is measured by: forehead, chin and both cheeks.
    const points = { 10: [0, -down], 152: [0, down], 234: [-across, 0], 454: [across, 0] };
    for (const [index, [x, y]] of Object.entries(points)) flat.set([centreX + x, 0.5 + y], 2 * Number(index));
    return flat;
  };
  // In a photo that is wider than high
  seen.meshes = [mesh(0.3, 0.1, 0.15), mesh(0.7, 0.1, 0.1)];
  const faces = await look({});
  seen.meshes = [];
  expect(faces).toHaveLength(1);
});

test.each([
  ['a mesh that slipped down gives way', 0.45, 0.5],
  ['one at the same height does not', 0.47, 0.55],
])('of a single face, %s', async (_, whole, chin) => {
  // The closer mesh has its middle at 0.5. With 0.04 allowed, 0.45 is still higher and wins, with
  // its chin at 0.5; 0.47 reaches 0.51, so the closer mesh stays, with its chin at 0.55.
  expect(places(await look({ whole: [at(0.5, whole)], parts: [at(0.5, 0.5)] }))).toEqual([[0.5, chin]]);
});

test('a failing detector costs only what it alone would have found', async () => {
  expect(await look({ whole: [at(0.5, 0.5)], boxes: new Error('no model') })).toHaveLength(1);
});

test('where nobody is found, heads are looked for on top of a person', async () => {
  // The two marked cells lie diagonally, so the person spans the whole picture. Both head windows
  // then find the same face, which must count once.
  const person = { data: new Float32Array([0, 1, 1, 0]).fill(1, 1, 3), width: 2, height: 2 };
  expect(await look({ parts: [at(0.5, 0.2, 0.3)], boxes: [], person })).toHaveLength(1);
  // Without a box or a mask nobody looks closer, so the face stays unseen.
  expect(await look({ parts: [at(0.5, 0.2, 0.3)], boxes: [] })).toEqual([]);
});

test('who is seen from the other side only is found, unless the detector itself is in doubt', async () => {
  const [front, profile, petals] = [0.2, 0.5, 0.8].map((x) => at(x, 0.5, 0.12 - x / 10));
  // Only a miss with a score of at least 0.75 is looked at again mirrored: 0.8 is, 0.65 isn't.
  const boxes = [front, { ...profile, score: 0.8 }, { ...petals, score: 0.65 }];
  const faces = await look({ parts: [front], mirrored: [profile, petals], boxes });
  expect(places(faces).map(([x]) => x)).toEqual([0.2, 0.5]);
});

test('in a photo that lies on its side, faces are found upright and kept where they are', async () => {
  const upright = at(0.3, 0.2);
  const [face] = await look({ parts: [upright], turn: 90 });
  const { left, right, top, bottom } = turnRect(upright, 270);
  // The mesh's upper left corner, seen upright, is the lower left one on the photo, hence bottom
  // before top.
  expect([...face.landmarks].map((value) => value.toFixed(3))).toEqual(
    [left, bottom, right, top].map((value) => value.toFixed(3)),
  );
  expect(face.centerX).toBeCloseTo(0.2);
});

test('a photo that nobody has turned yet is seen upright all the same', async () => {
  const upright = at(0.3, 0.2);
  const eyes = { rightEye: { x: 0.28, y: 0.18 }, leftEye: { x: 0.32, y: 0.18 }, noseTip: { x: 0.3, y: 0.2 } };
  const face = { ...eyes, mouthRight: { x: 0.28, y: 0.22 }, mouthLeft: { x: 0.32, y: 0.22 } };
  // The edit's turn stays 0 here; only the eyes, nose and mouth of a sure box can tell that the
  // photo lies on its side.
  const onSide = turnBoxBack({ ...upright, score: 0.9, landmarks: face }, 90);
  const [found] = await look({ parts: [upright], boxes: [onSide] });
  // The upright left edge at 0.25 becomes the height 1 - 0.25 = 0.75 on the photo.
  expect([found.centerX, found.landmarks[1]].map((value) => value.toFixed(2))).toEqual(['0.20', '0.75']);
});

test('beside people, a face that only the whole picture shows must be seen closely as well', async () => {
  const [one, other, profile, onWall] = [0.2, 0.5, 0.8, 0.35].map((x) => at(x, 0.5));
  const boxes = [one, other];
  const whole = [one, other, profile, onWall];
  // The whole picture adds two faces to the detector's. The profile is found again closely and
  // joins; the one on the wall isn't.
  const faces = await look({ whole, parts: [one, other, profile], boxes });
  // All are equally wide, so their order isn't checked.
  expect(places(faces).map(([x]) => x)).toEqual(expect.arrayContaining([0.2, 0.5, 0.8]));
  expect(faces).toHaveLength(3);
});

test('beside people, a face that belongs to none of them does not count, whoever found it', async () => {
  const [one, other, poster] = [0.2, 0.5, 0.8].map((x) => at(x, 0.5));
  const all = [one, other, poster];
  // The poster is seen both ways and still goes, as its middle lies in a painted box.
  expect(await look({ whole: all, parts: all, painted: [poster] })).toHaveLength(2);
  // If telling them apart fails, nobody is removed.
  expect(await look({ parts: all, painted: new Error('no model') })).toHaveLength(3);
});
