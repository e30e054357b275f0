import { correctLight } from '#pellux-native';
import { sharesOf } from '../face-fix';
import { skinColourLeft } from './graded-along';
import { inPlace, LACKED_SKIN, type Stage } from './stage';

export const faceFixStage: Stage = {
  reach: () => 0,
  withoutSubject: LACKED_SKIN,
  async run(frame, params, context) {
    const { skin, shine, darkCircles, neckLines, skinRetouch } = context.findings;
    const tools = [
      [params.deoilStrength, shine],
      [params.darkCircleStrength, darkCircles],
      [params.neckSmoothStrength, neckLines],
    ] as const;
    const wanted = tools.filter(([strength = 0]) => strength > 0);
    const shares = wanted.flatMap(([strength = 0, corrections]) => sharesOf(corrections ?? [], strength));
    const { rgb, width, height } = frame;
    const missing = !skin || wanted.some(([, corrections]) => corrections === undefined);
    const start = performance.now();
    // Evened skin has lost some of its shine and its shadows already: taken away twice, they left bruises and pale spots.
    const evened = params.skinRetouchStrength ?? 0;
    const earlier = skinRetouch && evened > 0 ? [{ correction: skinRetouch, strength: evened }] : undefined;
    const colour = await skinColourLeft(params, context);
    const options = { ...inPlace(frame, context), earlier, colour };
    const corrected = await correctLight(rgb, width, height, shares, options);
    const isNeckAlone = wanted.length === 1 && wanted[0][1] === neckLines;
    return {
      rgb: corrected,
      ...(isNeckAlone && { metrics: { neckMs: performance.now() - start } }),
      ...(missing && { lacked: [LACKED_SKIN] }),
    };
  },
};
