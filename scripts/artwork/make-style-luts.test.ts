import { expect, test } from 'vitest';
import { rgbToLab } from '#shared/cie-lab';
import { applyColorGrade } from '../../src/main/editor/apply-color-grade';
import { listBundledStyleLutPresets } from '../../src/main/editor/style-lut-presets';

/** Light, tan and dark, each in the light and in the shade; the first with a flushed cheek. */
const skins = [
  [247, 214, 196], [226, 160, 145], [224, 172, 145], [150, 105, 88],
  [196, 140, 108], [120, 78, 58],
  [165, 120, 95], [92, 58, 44],
]; // prettier-ignore

const hueOf = (colour: ArrayLike<number>) => {
  const { a, b } = rgbToLab(255 * colour[0], 255 * colour[1], 255 * colour[2]);
  return (Math.atan2(b, a) * 180) / Math.PI;
};

test.each(['teal_orange', 'warm_film'])('%s keeps the hue of skin', async (look) => {
  const styleLutPath = listBundledStyleLutPresets().find(({ id }) => id === look)!.path;
  const rgb = Float32Array.from(skins.flat(), (value) => value / 255);
  const styled = await applyColorGrade(rgb, skins.length, 1, { styleLutPath, styleLutIntensity: 1 });
  for (let i = 0; i < rgb.length; i += 3) {
    const turned = hueOf(styled.rgb.subarray(i, i + 3)) - hueOf(rgb.subarray(i, i + 3));
    expect(Math.abs(turned), `skin ${i / 3}`).toBeLessThan(5);
  }
});
