import { expect, test } from 'vitest';
import {
  nameFoundFaces,
  partnersByPlace,
  reshapingFor,
  reshapingUntilFound,
  type FacePlace,
} from './faces-by-place';
import { FACE_RESHAPE_DEFAULTS, type ProcessParams } from './process-params';

/** A face of this width, as wide as high in the picture. */
const at = (x: number, width = 0.1): FacePlace => ({ x0: x, x1: x + width, y0: 0.3, y1: 0.3 + width });
const slim = (slimFace: number) => ({ ...FACE_RESHAPE_DEFAULTS, slimFace });
const [bride, groom, guest] = [at(0.2), at(0.4), at(0.7)];

test('faces in the same place are the same, each once', () => {
  const partners = (from: FacePlace[], to: FacePlace[]) => partnersByPlace(from, to);
  expect(partners([bride, groom], [at(0.44), at(0.24), guest]), 'the camera moved').toEqual([1, 0]);
  expect(partners([bride, groom], [at(0.3)]), 'between both').toEqual([null, null]);
  expect(partners([bride, groom], [at(0.19, 0.04), groom]), 'somebody far behind').toEqual([null, 1]);
  expect(partners([at(0.2), at(0.23)], [at(0.22), guest])).toEqual([null, 0]);
  expect(partners([bride], [guest]), 'alone in both').toEqual([0]);
  expect(partners([bride], [])).toEqual([null]);
});

test('each face’s sliders go to the face in its place, and the others keep theirs', () => {
  const source: Partial<ProcessParams> = {
    slimFace: 0.1,
    perFaceReshape: { 0: slim(0.5) },
    faceGroupTags: { 0: 'female', 1: 'male' },
  };
  const target: Partial<ProcessParams> = {
    slimFace: 0.9,
    perFaceReshape: { 0: slim(0.8), 2: slim(0.7) },
    faceGroupTags: { 1: 'child' },
  };
  const given = reshapingFor(
    { params: source, facePlaces: [bride, groom] },
    { params: target, facePlaces: [groom, bride, guest] },
  );
  expect(given).toMatchObject({ leavesOut: false, params: { slimFace: 0.1, reshapeTarget: 'all' } });
  expect(given.params.perFaceReshape).toEqual({ 1: slim(0.5), 2: slim(0.7) });
  expect(given.params.faceGroupTags).toEqual({ 0: 'male', 1: 'child' });

  const withoutHer = reshapingFor(
    { params: source, facePlaces: [bride, groom] },
    { params: target, facePlaces: [groom, guest] },
  );
  expect(withoutHer).toMatchObject({
    leavesOut: true,
    params: { slimFace: 0.1, perFaceReshape: { 2: slim(0.7) } },
  });
});

test('where the chosen face isn’t, all reshaping stays', () => {
  const source: Partial<ProcessParams> = {
    reshapeTarget: 'face',
    reshapeFaceIndex: 1,
    perFaceReshape: { 1: slim(0.5) },
  };
  const given = (...facePlaces: FacePlace[]) =>
    reshapingFor(
      { params: source, facePlaces: [bride, groom] },
      { params: { slimFace: 0.2, perGroupReshape: { male: slim(1) } }, facePlaces },
    );
  expect(given(guest, groom)).toMatchObject({
    leavesOut: false,
    params: { slimFace: 0, reshapeTarget: 'face', reshapeFaceIndex: 1, perGroupReshape: null },
  });
  expect(given(guest, bride)).toMatchObject({
    leavesOut: true,
    params: { slimFace: 0.2, reshapeTarget: 'all', perGroupReshape: { male: slim(1) }, perFaceReshape: null },
  });
});

test('what was given before the faces were known goes to them once they are found', () => {
  const chosen = (face: number, strength: number) => ({
    params: {
      reshapeTarget: 'face',
      reshapeFaceIndex: face,
      perFaceReshape: { 0: slim(0.6), [face]: slim(strength) },
    } as const,
    facePlaces: [bride, groom],
  });
  const first = reshapingUntilFound(chosen(0, 0.5), { slimFace: 0.2 });
  const again = reshapingUntilFound(chosen(0, 0.6), first.params, first.awaitedFaces);
  const other = reshapingUntilFound(chosen(1, 0.7), again.params, again.awaitedFaces);
  expect(other.awaitedFaces!.otherwise, 'nothing piles up').toHaveLength(2);

  const found = (...places: FacePlace[]) => nameFoundFaces(other.params, other.awaitedFaces!, places);
  expect(found(guest, groom, bride)).toMatchObject({
    reshapeFaceIndex: 1,
    perFaceReshape: { 1: slim(0.7), 2: slim(0.6) },
  });
  expect(found(guest, bride)).toMatchObject({ reshapeFaceIndex: 1, perFaceReshape: { 1: slim(0.6) } });
  expect(found(guest, at(0.9))).toMatchObject({ reshapeTarget: 'all', slimFace: 0.2, perFaceReshape: null });
  // Sliders for all wait for nobody.
  expect(reshapingUntilFound({ params: { slimFace: 0.3 }, facePlaces: [bride] }, {})).toMatchObject({
    params: { slimFace: 0.3 },
  });
});
