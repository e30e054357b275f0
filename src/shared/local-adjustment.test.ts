import { expect, test } from 'vitest';
import {
  cloneLocalGradeParams,
  createLocalAdjustmentLayer,
  extractLocalAdjustments,
  hasLocalRadialBlur,
  isLocalGradeIdentity,
  isLocalLayerEffectIdentity,
  LOCAL_MASK_PROVIDER_LABELS,
  normalizeManualMask,
  type LocalMaskProviderId,
} from './local-adjustment';

const read = (stored: object) => extractLocalAdjustments({ localAdjustments: [stored] })[0];
const PROVIDERS = Object.keys(LOCAL_MASK_PROVIDER_LABELS) as LocalMaskProviderId[];

test.each(PROVIDERS)('a new "%s" layer changes nothing, and is stored as it is read', (providerId) => {
  const layer = createLocalAdjustmentLayer(providerId, 'a');
  expect(isLocalLayerEffectIdentity(layer)).toBe(true);
  expect(read(layer)).toEqual(layer);
});

test('of many layers the first eight good ones count', () => {
  const good = PROVIDERS.map((providerId, i) => createLocalAdjustmentLayer(providerId, String(i)));
  const stored = [null, { ...good[0], providerId: 'hair' }, { ...good[0], id: '' }, ...good];
  expect(extractLocalAdjustments({ localAdjustments: stored })).toEqual(good.slice(0, 8));
  expect(extractLocalAdjustments({ localAdjustments: 'all' })).toEqual([]);
});

test('a layer of any origin comes within its bounds', () => {
  const odd = { id: 'a', providerId: 'sam', radialBlurAmount: 1.5, radialBlurMode: 'zoom', manualMask: {} };
  const layer = read(odd);
  expect(layer).toMatchObject({
    name: '点选物体',
    enabled: true,
    opacity: 1,
    radialBlurAmount: 1,
    radialBlurMode: 'zoom',
    maskArtifactId: 'a',
  });
  expect(layer).not.toHaveProperty('manualMask');
  expect(layer).not.toHaveProperty('samPoints');
  expect([hasLocalRadialBlur(layer), isLocalLayerEffectIdentity(layer)]).toEqual([true, false]);
  expect([1.7, -0.2, '0.5'].map((opacity) => read({ ...odd, opacity }).opacity)).toEqual([1, 0, 1]);

  const points = [{ x: NaN, y: 0 }, ...Array.from({ length: 70 }, () => ({ x: 2, y: 0.5, label: 2 }))];
  const { samPoints } = read({ ...odd, samPoints: points });
  expect(samPoints).toHaveLength(64);
  expect(samPoints?.[0]).toEqual({ x: 1, y: 0.5, label: 1 });

  const grade = cloneLocalGradeParams({ hslBandHue: [1, NaN, 3] });
  expect(grade.hslBandHue).toEqual([1, 0, 3, 0, 0, 0, 0, 0]);
  expect([isLocalGradeIdentity(grade), isLocalGradeIdentity(cloneLocalGradeParams())]).toEqual([false, true]);
});

const stroke = (length: number) => ({ points: Array.from({ length }, () => ({ x: 0.5, y: 0.5 })) });

test.each([
  ['brush', { kind: 'linear' }, { kind: 'brush', radius: 0.04, strokes: [] }],
  ['brush', { kind: 'brush', radius: 0, strokes: [{ points: [] }, 3] }, { radius: 0.04, strokes: [] }],
  [
    'brush',
    { kind: 'brush', radius: 'wide', strokes: [{ ...stroke(600), erase: 1, radius: 0.02 }] },
    { radius: 0.04, strokes: [{ ...stroke(512), erase: true, radius: 0.02 }] },
  ],
  [
    'brush',
    { kind: 'brush', radius: 0.1, strokes: [{}, ...Array.from({ length: 60 }, () => stroke(1))] },
    { strokes: Array.from({ length: 47 }, () => ({ ...stroke(1), erase: false })) },
  ],
  ['linear-gradient', { kind: 'linear', y0: 0, x1: '0.2', y1: -1 }, { x0: 1, y0: 0, x1: 0.2, y1: 0 }],
  ['radial-gradient', { kind: 'radial', cx: 0, inner: 9, outer: 0 }, { cx: 0, cy: 1, inner: 9, outer: 0.35 }],
  [
    'color-range',
    { kind: 'color-range', hue: -30, satMax: 0 },
    { hue: 330, hueRange: 28, satMin: 1, satMax: 1 },
  ],
  ['luminance-range', { kind: 'luminance-range', softness: 0 }, { center: 1, range: 0.18, softness: 0.35 }],
] as const)('a stored %s mask %j is read as %j', (providerId, stored, expected) => {
  expect(normalizeManualMask(stored, providerId)).toMatchObject(expected);
});

test('a painted mask is read once, however often the edit is', () => {
  const stored = { id: 'a', providerId: 'brush', manualMask: { kind: 'brush', strokes: [stroke(3)] } };
  const { manualMask } = read(stored);
  expect(read({ ...stored }).manualMask).toBe(manualMask);
  expect(read({ ...stored, manualMask }).manualMask).toBe(manualMask);
});
