import { expect, test } from 'vitest';
import { openCv } from './open-cv';

test('the computer-vision library starts once and works on pixels', async () => {
  const { cv } = await openCv();
  expect((await openCv()).cv).toBe(cv);
  const [picture, half] = [cv.matFromArray(2, 2, cv.CV_32F, [0, 2, 4, 6]), new cv.Mat()];
  cv.resize(picture, half, new cv.Size(1, 1), 0, 0, cv.INTER_AREA);
  expect([...half.data32F]).toEqual([3]);
  picture.delete();
  half.delete();
});
