/*
 * Measures the portrait tools twice. `inFrames` calls the editing stages in this process on a
 * drawn portrait with made-up findings, and keeps the difference between an edit with the tools
 * and the same edit without. `firstMoves` drives the editor's store in the real window and times
 * the first skin retouch on each of several photos. In both, the findings are there before the
 * clock starts, so the search for them is not in the numbers.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { BodyPoseGeom } from '#shared/body-pose';
import type { MattePlane } from '#shared/matte-types';
import { BODY_SLIM_DEFAULTS, SKIN_BEAUTY_KEYS, type ProcessParams } from '#shared/process-params';
import { neededFindings } from '#shared/stages';
import { openFindings } from '../src/main/editor/findings/photo-findings';
import { applyEdit } from '../src/main/editor/stages/apply-edit';
import { faceMesh } from '../tests/support/face-mesh';
import { drawPortrait } from '../tests/support/portrait';
import { medianRow, type Benchmark, type Row } from './measure';
import { openWindow } from './open-window';
import { takePortraits } from './photograph';

/**
 * `goal` is in milliseconds. The last size has 24,000,000 / 273,280 ≈ 88 times the pixels of the
 * first, so it gets fewer runs.
 */
const SIZES = [
  { width: 640, height: 427, runs: 100, goal: 6 },
  { width: 1920, height: 1280, runs: 40, goal: 40 },
  { width: 6000, height: 4000, runs: 10, goal: 400 },
];
const FIRST_MOVES = 8;

/** Not one of them at rest. */
const TOOLS: Partial<ProcessParams> = {
  ...Object.fromEntries([...SKIN_BEAUTY_KEYS, ...Object.keys(BODY_SLIM_DEFAULTS)].map((key) => [key, 0.5])),
  clothingFineWrinkleStrength: 0.5,
  clothingCoarseWrinkleStrength: 0.5,
  bgCleanupStrength: 0.5,
  bgEvenLightStrength: 0.5,
  bgReplaceColor: '#1d4f91',
  bgReplaceOpacity: 0.5,
  skyReplacePreset: 'sunset',
  skyReplaceStrength: 0.5,
};

/** The upper third of the photo. */
const SKY: MattePlane = { data: Float32Array.of(1, 0, 0), width: 1, height: 3 };

/** Stands below the drawn face, with hips and legs in the photo. */
function standing(): BodyPoseGeom {
  // Three numbers for each of 33 points. The first 11 points stay at zero.
  const keypoints = new Float32Array(3 * 33);
  // One height for each pair of points from 11 on: 11 + 2 × 11 = 33 fills the array. Pair 6, side
  // 1 is point 24, written at offset 72 as 0.56, 0.72, 1.
  const heights = [0.55, 0.62, 0.68, 0.69, 0.69, 0.69, 0.72, 0.8, 0.88, 0.9, 0.91];
  heights.forEach((y, pair) => {
    for (const side of [0, 1]) keypoints.set([0.6 + (side ? -0.04 : 0.04), y, 1], 3 * (11 + 2 * pair + side));
  });
  // These repeat the heights of pairs 0, 6, 7 and 8 above and have to change with them.
  const lines = { shoulderY: 0.55, hipY: 0.72, kneeY: 0.8, ankleY: 0.88 };
  return { ...lines, keypoints, maskData: new Float32Array(4).fill(1), maskWidth: 2, maskHeight: 2 };
}

export const beauty: Benchmark = {
  name: 'beauty',
  title: 'Portrait tools, with all that they look for at hand',
  // One after the other, so no window is open while the frames are measured.
  measure: async () => [...(await inFrames()), await firstMoves()],
};

/** How much longer an edit takes with all of them, measured in turn. */
async function inFrames(): Promise<Row[]> {
  const rows: Row[] = [];
  for (const { width, height, runs, goal } of SIZES) {
    // `fill` stretches to exactly this size, and without alpha there are three samples to a pixel,
    // as the edit's `rgb` needs.
    const portrait = drawPortrait().resize(width, height, { fit: 'fill' }).removeAlpha();
    const samples = new Uint8Array(await portrait.raw().toBuffer());
    // In shares of the frame, so the face sits alike at all sizes. At 1920 × 1280 that is x 1152,
    // y 537.6 and width 384, above the body that `standing` puts around 0.6.
    const face = faceMesh({ width, height }, { x: 0.6 * width, y: 0.42 * height, width: 0.2 * width });
    const findings = openFindings(`portrait of ${width}`, {
      faces: [face],
      pose: standing(),
      sky: SKY,
    });
    await findings.ensure(neededFindings(TOOLS), { samples, width, height });
    const rgb = Float32Array.from(samples, (value) => value / 255);
    const time = async (params: Partial<ProcessParams>) => {
      const start = performance.now();
      const { lacked } = await applyEdit({ rgb, width, height }, params, {
        findings: findings.known,
        takeSpare,
      });
      // A tool that lacks its finding would make the edit look quick, so the run stops instead.
      if (lacked.length > 0) throw new Error(lacked.join());
      return performance.now() - start;
    };
    // Made once, so the edits can reuse them. With two there is one left whichever frame is handed
    // in. `time` mentions `takeSpare` earlier but is first called after this.
    const spares = [new Float32Array(rgb.length), new Float32Array(rgb.length)];
    const takeSpare = (frame: Float32Array) => spares.find((spare) => spare !== frame);
    const values: number[] = [];
    // The three runs below zero warm up and are not kept. Taking both edits in the same run lets a
    // slower spell of the machine weigh on both.
    for (let run = -3; run < runs; run++) {
      const without = await time({ exposure: 0.2 });
      const more = (await time({ exposure: 0.2, ...TOOLS })) - without;
      if (run >= 0) values.push(more);
    }
    const what = `${width} × ${height}, more than without them`;
    rows.push(medianRow(what, values, goal));
  }
  return rows;
}

/** In the real window, on photos whose face is known, with the model loaded. */
async function firstMoves(): Promise<Row> {
  const window = await openWindow((folder) => takePortraits(folder, FIRST_MOVES + 1));
  try {
    await window.find('[aria-label="效果图"] canvas');
    // Leaves `moveFirst` in the page. It waits for the photo and its findings, then 1.5 seconds
    // more, because any new `previewImageData` object counts as the answer and a late one from
    // opening the photo would end the clock too soon.
    await window.evaluate(`(() => {
      const { $pinia } = document.querySelector('#app').__vue_app__.config.globalProperties;
      const [editor, library] = ['editor', 'library'].map((name) => $pinia._s.get(name));
      const until = async (isSo) => {
        while (!isSo()) await new Promise(requestAnimationFrame);
      };
      const isFound = (name) => editor[name + 'Status'] === 'ready';
      window.moveFirst = async (index) => {
        const photo = library.photos[index];
        library.selectPhoto(photo.id);
        await until(() => editor.photo?.id === photo.id && editor.status === 'ready' && !editor.photoSwitchPhase);
        void editor.ensureSkinAlpha();
        void editor.ensureFaceGeoms();
        await until(() => isFound('faceGeoms') && isFound('skinAlpha'));
        await new Promise((resolve) => setTimeout(resolve, 1500));
        const before = editor.previewImageData;
        const start = performance.now();
        editor.setParam('skinRetouchStrength', 0.5);
        editor.endInteractivePreview('keyboard');
        await until(() => editor.previewImageData !== before);
        return performance.now() - start;
      };
    })()`);
    // Takes the cost of first use away from the values, which is why one photo more than
    // FIRST_MOVES is made. No photo is used twice, as a second move on it would not be its first.
    await window.evaluate('window.moveFirst(0)');
    await pause(1000);
    const values: number[] = [];
    for (let index = 1; index <= FIRST_MOVES; index++)
      values.push(await window.evaluate<number>(`window.moveFirst(${index})`));
    return medianRow('first move of skin retouch', values, 300);
  } finally {
    await window.close();
  }
}
