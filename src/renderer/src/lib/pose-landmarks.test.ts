/*
 * Checks when a photo counts as showing one person, and which heights and mask are kept for it.
 * The models are replaced by a stub that answers with what look has put into seen, so each case
 * sets its own poses, faces and mask size.
 */
import { expect, test, vi } from 'vitest';
import type { FaceGeom } from '#shared/face-geom';
import { serializeBodyPose } from '#shared/persisted-geom';
import { computeBodyPoseGeom } from './pose-landmarks';

/**
 * Hoisted because vi.mock is moved above the imports, and its factory needs this object.
 */
const seen = vi.hoisted(() => ({ poses: [] as Float32Array[], maskEdge: 512 }));
vi.mock('./portrait-vision', () => ({
  runPortraitVision: async (task: string) => {
    if (task === 'poses') return seen.poses;
    const { maskEdge: width } = seen;
    // The mask rises from 0 at the left edge to nearly 1 at the right, so a body's place decides
    // how much of it lies on a person.
    const data = Float32Array.from({ length: (width * width) / 2 }, (_, index) => (index % width) / width);
    return width === 0 ? null : { data, width, height: width / 2 };
  },
}));

const photo = { width: 2000, height: 1000 } as ImageData;
const [LEFT_SHOULDER, RIGHT_SHOULDER, LEFT_HIP, RIGHT_HIP] = [11, 12, 23, 24];

/**
 * 33 joints of three values; x is the middle between the shoulders.
 */
function poseAt(x: number, visibility: Record<number, number> = {}): Float32Array {
  const pose = new Float32Array(99).fill(0.9);
  const put = (joint: number, ...place: number[]) =>
    pose.set([...place, visibility[joint] ?? 0.9], 3 * joint);
  put(LEFT_SHOULDER, x - 0.1, 0.3);
  put(RIGHT_SHOULDER, x + 0.1, 0.4);
  put(LEFT_HIP, x - 0.1, 0.6);
  put(RIGHT_HIP, x + 0.1, 0.6);
  return pose;
}
const faces = (...widths: number[]) => widths.map((width) => ({ width }) as FaceGeom);

async function look(poses: Float32Array[], known?: FaceGeom[], maskEdge = 512) {
  Object.assign(seen, { poses, maskEdge });
  return computeBodyPoseGeom(photo, 0, known);
}

// The second pose at 0.54 is 80 pixels off, within a quarter of the 412 pixels between the
// shoulders. Faces of 0.05 and 0.1 make two people, since exactly half is enough. The rock's
// joints at 0.02 and 0.22 average only 0.12 on the mask.
test.each([
  ['one person', [poseAt(0.5)], faces(0.1), true],
  ['one person, found twice', [poseAt(0.5), poseAt(0.54)], faces(0.1), true],
  ['two people', [poseAt(0.3), poseAt(0.6)], faces(0.1), false],
  ['two people, of whom one was found twice', [poseAt(0.5), poseAt(0.5)], faces(0.05, 0.1), false],
  ['one person before a crowd', [poseAt(0.5)], faces(0.1, 0.04, 0.03), true],
  ['a body of rock', [poseAt(0.12)], [], false],
  ['nobody', [], [], false],
])('%s', async (_, poses, known, hasPose) => {
  expect((await look(poses, known)) !== null).toBe(hasPose);
});

test('heights go by the joints that are seen, and the mask is small enough for an edit file', async () => {
  const pose = await look([poseAt(0.5, { [RIGHT_SHOULDER]: 0.2, [LEFT_HIP]: 0.3, [RIGHT_HIP]: 0.3 })]);
  // Only the left shoulder counts; the hips sit exactly on the limit, which is not enough.
  expect([pose!.shoulderY, pose!.hipY]).toEqual([Math.fround(0.3), -1]);
  expect([pose!.maskWidth, pose!.maskHeight]).toEqual([256, 128]);
  // Cell 126 averages columns 252 and 253: 252.5 / 512 is 0.493, stored as 0.49.
  expect(serializeBodyPose(pose!).maskData.slice(126, 130)).toEqual([0.49, 0.5, 0.5, 0.5]);
  expect(await look([poseAt(0.5)], [], 0)).toBeNull();
});
