/*
 * Times applyColorGrade directly, without an application, on computed pictures of three sizes.
 * Each size is graded with the parameters of everyToolMoved, which have a goal, and with exposure
 * alone, which has none and shows what a single tool costs. everyToolMoved starts from the native
 * defaults and serves the export benchmark as well.
 */
import { defaultProcessParams } from '#pellux-native';
import type { ProcessParams } from '#shared/process-params';
import { applyColorGrade } from '../src/main/editor/apply-color-grade';
import { listBundledStyleLutPresets } from '../src/main/editor/style-lut-presets';
import type { Benchmark, Row } from './measure';

/**
 * Small pictures are quick, so they get more runs for a steady median. The goals are in ms.
 */
const SIZES = [
  { width: 640, height: 427, runs: 200, goal: 4 },
  { width: 1920, height: 1280, runs: 60, goal: 25 },
  { width: 6000, height: 4000, runs: 12, goal: 300 },
];

/** Not one tool at rest. */
export function everyToolMoved(): Partial<ProcessParams> {
  // Picks the parameters whose default is exactly 0 and gives them 0.2, 0.25, 0.3, 0.35, 0.4 and
  // then 0.2 again. Other defaults are left out of the result, and what is set by hand below wins
  // over these.
  const moved = Object.entries(defaultProcessParams())
    .filter(([name, value]) => value === 0 && name !== 'lensDistortion')
    .map(([name], i) => [name, 0.2 + 0.05 * (i % 5)]);
  const bands = [0.2, -0.2, 0.3, -0.3, 0.1, 0.4, -0.1, 0.2];
  return {
    ...Object.fromEntries(moved),
    hslBandHue: bands,
    hslBandSaturation: bands,
    hslBandLightness: bands,
    toneCurves: {
      enabled: true,
      master: [0, 0.22, 0.5, 0.78, 1],
      r: [0, 0.25, 0.52, 0.75, 1],
      g: [0, 0.24, 0.5, 0.75, 1],
      b: [0.01, 0.25, 0.5, 0.75, 0.98],
    },
    styleLutPath: listBundledStyleLutPresets()[0].path,
  };
}

export const grade: Benchmark = {
  name: 'grade',
  title: 'Colour grade',
  async measure() {
    const rows: Row[] = [];
    for (const { width, height, runs, goal } of SIZES) {
      // A slow wave for broad tones and a quick one for differences between neighbours. Together
      // they stay between 0 and 1: 0.5 plus or minus 0.4 and 0.1.
      const rgb = Float32Array.from(
        { length: width * height * 3 },
        (_, i) => 0.5 + 0.4 * Math.sin(i / 900) + 0.1 * Math.sin(i * 7.1),
      );
      const measure = async (what: string, params: Partial<ProcessParams>, value?: number) => {
        const values: number[] = [];
        let into: Float32Array | undefined;
        // Runs -3 to -1 warm up and aren't recorded. From the second run on, the previous result
        // is handed in as the place for the next one.
        for (let run = -3; run < runs; run++) {
          const start = performance.now();
          into = (await applyColorGrade(rgb, width, height, params, { into })).rgb;
          if (run >= 0) values.push(performance.now() - start);
        }
        rows.push({
          what: `${width} × ${height}, ${what}`,
          unit: 'ms',
          values,
          ...(value && { goal: { at: 'median', value } }),
        });
      };
      await measure('every colour tool', everyToolMoved(), goal);
      await measure('exposure alone', { exposure: 0.2 });
    }
    return rows;
  },
};
