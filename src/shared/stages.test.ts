import { expect, test } from 'vitest';
import type { FindingName } from './findings';
import type { ProcessParams } from './process-params';
import { neededFindings } from './stages';

test.each<[Partial<ProcessParams>, FindingName[]]>([
  [{ exposure: 0.3, lensDistortion: 0.2, styleLutPath: 'a.cube', styleLutIntensity: 0 }, []],
  [{ styleLutPath: 'a.cube', styleLutIntensity: 0.5 }, ['person']],
  [{ skinRosyStrength: 0.1, slimFace: -0.2 }, ['skin', 'faces', 'bareSkin']],
  [{ longLeg: 0.4, clothingScope: 'upper' }, ['pose']],
  [{ skyReplacePreset: 'blue', skyReplaceStrength: 0.8 }, ['sky', 'skyBorder']],
  [{ skyReplacePreset: 'blue' }, ['sky', 'skyBorder']],
  [{ bgEvenLightStrength: 0.3 }, ['person', 'cutOut', 'backdrop']],
  [
    { skyReplacePreset: 'blue', skyReplaceStrength: 0, bgReplaceColor: '#ffffff' },
    ['person', 'cutOut', 'personBorder'],
  ],
])('%o asks for %o', (params, findings) => {
  expect(neededFindings(params)).toEqual(findings);
});
