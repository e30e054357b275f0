/*
 * Checks which cached stages get a new key when parameters or findings change between two renders
 * of one picture. A row lays `next` over `base` and lists the stages whose keys must differ. Since
 * a key contains the one before it, a change runs on into the later cached stages, which is why
 * `anew` lists end in `image`.
 */
import { expect, test } from 'vitest';
import type { Findings } from '#shared/findings';
import type { ProcessParams } from '#shared/process-params';
import type { StageName } from '#shared/stages';
import { wholePhoto } from './stage';
import { stageCacheKeys } from './stage-cache';

/**
 * Rows reuse this very object for an unchanged mask; `{ ...plane }` has equal contents but counts
 * as a new one.
 */
const plane = { data: Float32Array.of(1), width: 1, height: 1 };
const picture = new Float32Array(3);

interface Render {
  params?: Partial<ProcessParams>;
  findings?: Findings;
}

test.each<{ base?: Render; next: Render; anew: StageName[] }>([
  { next: { params: { exposure: 0.2 } }, anew: ['color', 'faceFix', 'image'] },
  { next: { params: { deoilStrength: 0.2 } }, anew: ['faceFix', 'image'] },
  { next: { params: { slimFace: 0.2 } }, anew: ['image'] },
  { next: { params: { clothingScope: 'upper', lensDistortion: 0.2, localAdjustments: [] } }, anew: [] },
  { next: { findings: { person: plane, skin: plane } }, anew: [] },
  {
    base: { params: { skinRetouchStrength: 0.5 } },
    next: { findings: { skin: plane } },
    anew: ['faceFix', 'image'],
  },
  {
    base: { params: { skinRetouchStrength: 0.5 }, findings: { skin: plane } },
    next: { findings: { skin: { ...plane } } },
    anew: ['faceFix', 'image'],
  },
  {
    base: { params: { styleLutPath: 'gone.cube', styleLutIntensity: 0.5 } },
    next: { findings: { person: plane } },
    anew: ['color', 'faceFix', 'image'],
  },
])('after $base, $next makes anew: $anew', async ({ base, next, anew }) => {
  const keysOf = ({ params = {}, findings = {} }: Render) =>
    stageCacheKeys(picture, params, { ...wholePhoto({ width: 1, height: 1 }), findings });
  const before = await keysOf({ ...base });
  // A shallow merge: `next.findings` replaces those of the base whole, while the base's `params`
  // stay if `next` has none.
  const after = await keysOf({ ...base, ...next });
  expect([...after].filter(([stage, key]) => before.get(stage) !== key).map(([stage]) => stage)).toEqual(
    anew,
  );
});
