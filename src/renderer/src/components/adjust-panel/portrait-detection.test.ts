import { expect, test, vi } from 'vitest';
import { effectScope, ref } from 'vue';
import { photo, startEditor } from '../../../../../tests/support/editor-store';

const asked = vi.hoisted(() => [] as string[]);
vi.mock('../../lib/portrait-vision', () => ({
  runPortraitVision: async (task: string) => {
    asked.push(task);
    if (task === 'faceMeshes') return [[]];
    return task === 'poses'
      ? [new Float32Array(99).fill(0.5)]
      : { data: new Float32Array(4).fill(1), width: 2, height: 2 };
  },
}));

test('a face or a body that was reshaped on another photo is looked for, whatever tools are open', async () => {
  const { editor, pass, open } = await startEditor({
    'editor:renderOriginalPreview': () => ({ width: 6, height: 4, pixels: new Uint8ClampedArray(96) }),
    'editor:detectFaceBoxes': () => [],
    'editor:setBodyPose': () => {},
  });
  const { usePortraitDetection } = await import('./portrait-detection');
  effectScope().run(() => usePortraitDetection(ref(false)));
  await open(photo('a'));
  await pass(1000);
  expect(asked).toEqual([]);
  editor.setParam('slimFace', 0.5);
  await pass(2000);
  expect([asked.includes('faceMeshes'), asked.includes('poses')]).toEqual([true, false]);
  editor.setParam('bodySlim', 0.5);
  await pass(2000);
  expect([editor.bodyPoseStatus, asked.filter((task) => task === 'poses').length]).toEqual(['ready', 1]);
});
