import { beforeEach, expect, test, vi } from 'vitest';
import type { FaceGeom } from '#shared/face-geom';
import type { PortraitGeometryBinding } from '#shared/portrait-geometry-protocol';
import { photo, startEditor } from '../../../../../tests/support/editor-store';
import { faceMesh } from '../../../../../tests/support/face-mesh';

type Mesh = Float32Array;
const mesh = (x: number, y = 0.5, size = 0.2): Mesh =>
  new Float32Array([x - size / 2, y - size / 2, x + size / 2, y + size / 2]);

/** What the models see, and how often they were asked. */
const vision = vi.hoisted(() => ({
  ms: 300,
  asked: [] as string[],
  faceMeshes: (_turn: number): Float32Array[][] => [[]],
  poses: (): Float32Array[] => [],
  personMask: () => ({ data: new Float32Array([0, 0.123, 1, 1]), width: 2, height: 2 }),
  skinAlpha: () => ({ data: new Float32Array([0, 0, 1, 1]), width: 2, height: 2 }),
}));
vi.mock('../../lib/portrait-vision', () => ({
  runPortraitVision: async (task: 'faceMeshes', _photo: ImageData, turn: number) => {
    vision.asked.push(task);
    await new Promise((resolve) => setTimeout(resolve, vision.ms));
    return vision[task](turn);
  },
}));

beforeEach(() => {
  vision.asked.length = 0;
  vision.faceMeshes = () => [[mesh(0.5)]];
  vision.poses = () => [new Float32Array(99).fill(0.5)];
});

const a = photo('a');
const b = photo('b');

async function startPortraits(handlers: Parameters<typeof startEditor>[0] = {}) {
  const told: { what: string; count: number; revision?: number }[] = [];
  let originals = 0;
  const started = await startEditor({
    'editor:renderOriginalPreview': () => {
      originals++;
      return { width: 6, height: 4, pixels: new Uint8ClampedArray(96) };
    },
    'editor:detectFaceBoxes': () => [],
    'editor:prefetchHairMatte': () => {},
    'editor:findSkin': () => null,
    'editor:setFaceGeoms': (faces, binding?: PortraitGeometryBinding) => {
      told.push({ what: 'faces', count: faces.length, revision: binding?.geometryRevision });
    },
    'editor:setSkinAlpha': (data) => void told.push({ what: 'skin', count: data.length }),
    'editor:setBodyPose': (pose) => void told.push({ what: 'pose', count: pose!.keypoints.length }),
    ...handlers,
  });
  const { editor } = started;
  const ensureAll = (force = false) =>
    Promise.all([editor.ensureSkinAlpha(), editor.ensureFaceGeoms({ force }), editor.ensureBodyPose()]);
  const statuses = () => [editor.skinAlphaStatus, editor.faceGeomsStatus, editor.bodyPoseStatus];
  return { ...started, told, ensureAll, statuses, originals: () => originals };
}

test('people are found once, from one picture, told to the session and kept with the edit', async () => {
  const { editor, pass, open, told, ensureAll, statuses, originals, files, renders } = await startPortraits();
  await open(a);
  const before = renders.length;
  void ensureAll();
  await pass(1);
  expect(statuses()).toEqual(['running', 'running', 'running']);
  await pass(3000);
  expect([statuses(), originals()]).toEqual([['ready', 'ready', 'ready'], 1]);
  expect(told).toContainEqual({ what: 'faces', count: 1, revision: 1 });
  expect(told.map(({ what }) => what)).toEqual(expect.arrayContaining(['skin', 'pose']));
  // Nothing in the edit shows them.
  expect(renders).toHaveLength(before);
  expect(files.get('a')).toMatchObject({
    faceGeoms: [{ chinY: expect.closeTo(0.6) }],
    bodyPose: { maskData: [0, 0.12, 1, 1] },
  });

  await open(b);
  await open(a);
  vision.asked.length = told.length = 0;
  void ensureAll();
  await pass(1000);
  expect([editor.faceGeoms?.length, vision.asked]).toEqual([1, ['skinAlpha']]);

  told.length = 0;
  editor.setParam('slimFace', 0.5);
  await pass(1000);
  expect(new Set(told.map(({ what }) => what))).toEqual(new Set(['faces']));
});

test('a slider set before they were found takes effect by itself', async () => {
  const { editor, pass, open, told, renders } = await startPortraits();
  await open(a);
  editor.setParam('skinWhitenStrength', 0.5);
  await pass(1000);
  const before = renders.length;
  void editor.ensureSkinAlpha();
  await pass(1000);
  expect([renders.length, told.filter(({ what }) => what === 'skin').length]).toEqual([before + 1, 1]);
});

test('a value typed on a face is one full frame', async () => {
  const { editor, pass, open, renders } = await startPortraits({
    'editor:setFaceGeoms': () => new Promise((resolve) => setTimeout(resolve, 5)),
  });
  await open(a);
  void editor.ensureFaceGeoms();
  await pass(1000);
  void editor.patchParams({ slimFace: 0.5 });
  await pass(1000);
  renders.length = 0;
  editor.setParam('exposure', 0.5);
  await pass(1);
  editor.endInteractivePreview('keyboard');
  await pass(1000);
  expect(renders.map(({ request, params }) => [request?.previewPass, params.exposure])).toEqual([
    ['settle', 0.5],
  ]);
});

test('a hand at work has the machine to itself: the search waits for it', async () => {
  const { editor, pass, open, originals } = await startPortraits();
  const { handGoesFirst } = await import('../../lib/busy-hand');
  await open(a);
  handGoesFirst.value = true;
  void editor.ensureFaceGeoms();
  await pass(2000);
  expect([originals(), vision.asked]).toEqual([0, []]);
  handGoesFirst.value = false;
  await pass(1000);
  expect(editor.faceGeomsStatus).toBe('ready');
});

test('what is found in one photo never shows in the next', async () => {
  const { editor, pass, open, told, ensureAll, statuses, files } = await startPortraits();
  await open(a);
  void ensureAll();
  await pass(100);
  await open(b);
  expect([editor.faceGeoms, statuses(), told]).toEqual([null, ['idle', 'idle', 'idle'], []]);
  expect(files.size).toBe(0);
});

test('faces keep their numbers, and whoever lies on their side is found after the turn', async () => {
  const { editor, pass, open, ensureAll, statuses } = await startPortraits();
  vision.faceMeshes = (turn) => [turn === 90 ? [mesh(0.2), mesh(0.8, 0.5, 0.21)] : []];
  await open(a);
  void ensureAll();
  await pass(1000);
  expect(statuses()[1]).toBe('empty');
  editor.rotateClockwise();
  await pass(1000);
  expect(editor.faceGeoms).toHaveLength(2);
  vision.faceMeshes = () => [[mesh(0.2, 0.5, 0.3), mesh(0.8)]];
  void editor.ensureFaceGeoms({ force: true });
  await pass(1000);
  expect(editor.faceGeoms!.map(({ width }: FaceGeom) => width.toFixed(1))).toEqual(['0.2', '0.3']);
});

test('faces that were misread while they lay are read anew after the turn, and what hangs on them goes along', async () => {
  const lying = (x: number, y: number, width: number) =>
    faceMesh({ width: 6, height: 4 }, { x, y, width, tilt: -Math.PI / 2 }).landmarks;
  const tree = lying(3, 0.6, 0.7);
  vision.faceMeshes = (turn) =>
    turn === 0
      ? [[tree, lying(1, 2, 0.6), lying(5, 2, 0.5)]]
      : [[faceMesh({ width: 4, height: 6 }, { x: 2, y: 1, width: 0.8 }).landmarks]];
  let seen = ['female', 'female', 'child'] as const;
  const { editor, pass, open, files } = await startPortraits({
    'editor:classifyFaceGroups': () => Object.fromEntries(seen.entries()),
  });
  await open(a);
  void editor.ensureFaceGeoms();
  await pass(1000);
  editor.pickFaceForReshape(2);
  editor.setFaceReshapeParam('bigEye', 0.5);
  await pass(1000);
  editor.setParam('exposure', 0.5);
  await pass(1000);

  seen = ['male', 'male'] as never;
  editor.rotateClockwise();
  await pass(2000);
  expect(editor.faceGeoms!.map(({ centerX }) => Math.round(6 * centerX))).toEqual([1, 5]);
  const moved = {
    faceGroupTags: { 0: 'male', 1: 'child' },
    perFaceReshape: { 1: expect.objectContaining({ bigEye: 0.5 }) },
    reshapeFaceIndex: 1,
  };
  expect(editor.params).toMatchObject({ ...moved, exposure: 0.5 });
  expect(files.get('a')!.foundFaceGroups).toEqual({ 0: 'male', 1: 'child' });
  void editor.undo();
  await pass(1000);
  expect(editor.params).toMatchObject({ ...moved, exposure: 0 });

  // A turn back for a moment changes nothing of who stood upright.
  const [man] = editor.faceGeoms!;
  vision.faceMeshes = () => [[]];
  editor.rotateCounterClockwise();
  await pass(2000);
  expect(editor.faceGeoms![0]).toBe(man);
});

test('two people have no pose, however often each is found', async () => {
  const { pass, open, ensureAll, statuses } = await startPortraits();
  vision.faceMeshes = () => [[mesh(0.3), mesh(0.7, 0.5, 0.12)]];
  vision.poses = () => [new Float32Array(99).fill(0.5), new Float32Array(99).fill(0.5)];
  await open(a);
  void ensureAll();
  await pass(2000);
  expect(statuses()).toEqual(['ready', 'ready', 'empty']);
});

test('a failure is told in words, and the next call tries again', async () => {
  const { editor, pass, open, ensureAll, statuses } = await startPortraits();
  vi.spyOn(console, 'error').mockReturnValue();
  void editor.openPhoto(a);
  void ensureAll();
  expect(statuses()).toEqual(['idle', 'idle', 'idle']);
  await open(a);
  vision.faceMeshes = () => {
    throw new Error('模型文件缺失');
  };
  void ensureAll();
  await pass(1000);
  expect([statuses(), editor.faceGeomsError]).toEqual([['ready', 'error', 'ready'], '模型文件缺失']);
  vision.faceMeshes = () => [[mesh(0.5)]];
  void editor.ensureFaceGeoms();
  await pass(1000);
  expect([editor.faceGeomsStatus, editor.faceGeomsError]).toEqual(['ready', null]);
});

test('without the photo itself, all three say why', async () => {
  const { editor, pass, open, ensureAll, statuses } = await startPortraits({
    'editor:renderOriginalPreview': () => {
      throw new Error('decode blew up');
    },
  });
  vi.spyOn(console, 'error').mockReturnValue();
  await open(a);
  void ensureAll();
  await pass(1000);
  expect(statuses()).toEqual(['error', 'error', 'error']);
  expect([editor.skinAlphaError, editor.faceGeomsError]).toEqual(['decode blew up', 'decode blew up']);
});

test('skin that the session finds itself is left to it', async () => {
  const { editor, pass, open, told } = await startPortraits({ 'editor:findSkin': () => true });
  await open(a);
  void editor.ensureSkinAlpha();
  await pass(1000);
  expect([editor.skinAlphaStatus, told, vision.asked]).toEqual(['ready', [], []]);
});

test('with the lens corrected people are looked for again, with another white balance not', async () => {
  let sessions = 0;
  const decode = () => ({
    ...{ width: 6, height: 4, sourceWidth: 6000, sourceHeight: 4000, sourceLongEdge: 6000 },
    previewSessionId: `raw-${++sessions}`,
    raw: { decodeSource: 'libraw', wbMode: 'camera' } as never,
  });
  const { editor, pass, open, ensureAll, statuses } = await startPortraits({
    'editor:openPreview': decode,
    'editor:setRawLensCorrect': decode,
    'editor:setRawWbSliders': decode,
    'editor:renderPreview': (_params, request) => ({
      ...{ width: 6, height: 4, pixels: new Uint8ClampedArray(96) },
      ...{ renderRequestId: request!.renderRequestId, paramsRevision: request!.paramsRevision },
      previewPass: request!.previewPass,
    }),
  });
  await open(photo('raw', { path: '/photos/raw.dng' }));
  void ensureAll();
  await pass(2000);
  vision.asked.length = 0;
  editor.setParam('temperature', 0.3);
  await pass(3000);
  expect([statuses(), vision.asked]).toEqual([['ready', 'ready', 'ready'], ['skinAlpha']]);
  void editor.setRawLensCorrect(!editor.lensCorrect);
  await pass(3000);
  expect(statuses()).toEqual(['ready', 'ready', 'ready']);
  expect(vision.asked).toEqual(expect.arrayContaining(['faceMeshes', 'poses']));
});

test('a face or a body that was reshaped on another photo is looked for, whatever tools are open', async () => {
  const { editor, pass, open } = await startPortraits();
  await open(a);
  await pass(1000);
  expect(vision.asked).toEqual([]);
  editor.setParam('slimFace', 0.5);
  await pass(2000);
  expect([vision.asked.includes('faceMeshes'), vision.asked.includes('poses')]).toEqual([true, false]);
  editor.setParam('bodySlim', 0.5);
  await pass(2000);
  expect([editor.bodyPoseStatus, vision.asked.filter((task) => task === 'poses').length]).toEqual([
    'ready',
    1,
  ]);
});

test('a sync reaches the faces that stand in the same places, also in photos that were never open', async () => {
  const { editor, state, pass, open, files } = await startPortraits({
    'editor:classifyFaceGroups': (): Record<string, 'male'> => ({ 0: 'male', 1: 'male' }),
  });
  const { useLibraryStore } = await import('../library');
  const [c, d] = [photo('c'), photo('d')];
  useLibraryStore().photos = [a, b, c, d];
  const look = async (at: typeof a, ...meshes: Mesh[]) => {
    vision.faceMeshes = () => [meshes];
    await open(at);
    void editor.ensureFaceGeoms();
    await pass(3000);
  };
  await look(b, mesh(0.69, 0.5, 0.2), mesh(0.31, 0.5, 0.19));
  editor.setFaceReshapeParam('bigEye', 0.4);
  await look(d, mesh(0.5, 0.2, 0.1), mesh(0.7, 0.5, 0.19));
  await look(a, mesh(0.3, 0.5, 0.2), mesh(0.7, 0.5, 0.19));
  editor.pickFaceForReshape(0);
  editor.setFaceReshapeParam('slimFace', 0.5);
  editor.pickFaceForReshape(1);
  await editor.setFaceReshapeTarget('all');
  void editor.syncCurrentEditToPhotoIds(['b', 'c', 'd']);
  await pass(3000);
  expect(editor.syncStatusMessage).toBe('已将修图设置应用到 3 张；其中 1 张没有对应的人脸，未带单人美型');
  const slimmed = { slimFace: 0.5, bigEye: 0 };
  expect(files.get('b')!.params.perFaceReshape).toMatchObject({ 1: slimmed });
  expect(files.get('d')!.params.perFaceReshape).toEqual({ 0: expect.objectContaining({ slimFace: 0 }) });

  // Its numbers come with its faces, here and in the steps back.
  expect(files.get('c')!.awaitedFaces!.places).toHaveLength(2);
  vision.faceMeshes = () => [[mesh(0.5, 0.2, 0.3), mesh(0.69, 0.5, 0.2), mesh(0.31, 0.5, 0.19)]];
  await open(c);
  void editor.patchParams({ exposure: 0.1 });
  await pass(3000);
  const names = { 1: expect.objectContaining({ slimFace: 0 }), 2: expect.objectContaining(slimmed) };
  expect(state.params!.perFaceReshape).toEqual(names);
  expect(files.get('c')).toMatchObject({ params: { perFaceReshape: names }, faceGeoms: { length: 3 } });
  expect(files.get('c')!.awaitedFaces).toBeUndefined();
  void editor.undo();
  await pass(1000);
  expect(state.params).toMatchObject({ exposure: 0, perFaceReshape: names });
});
