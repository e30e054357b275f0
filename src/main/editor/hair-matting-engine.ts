import { clamp } from '#shared/clamp';
import { defaultGeometry, type CropRect } from '#shared/editor-types';
import type { MattePlane, PersonParts } from '#shared/matte-types';
import { planeValueAt } from '#shared/plane-value';
import type { Size } from '#shared/rect';
import { runModel } from '../ai/run-model';
import { fitFrame } from './findings/frames';
import { planarFrame, planeOf } from './findings/tensors';
import { applyGeometry } from './geometry';

/** More of a frame the model doesn't take. */
export const INFER_MAX_EDGE = 768;
/** More threads take a third more work, and no less time. */
export const PARTS_SESSION = { intraOpNumThreads: 2 };

/**
 * The people in a frame, and what each place shows of them. Holds up the event loop, as all here do: it is a task of
 * the process for models.
 */
export async function computePersonParts(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<PersonParts> {
  const outputs = ['alpha', 'clothing', 'labels'] as const;
  const { alpha, clothing, labels } = await look(onnxPath, rgb, width, height, outputs);
  return {
    person: planeOf(alpha),
    clothing: planeOf(clothing),
    hair: planeOf(labels, 1),
    bodySkin: planeOf(labels, 2),
    faceSkin: planeOf(labels, 3),
  };
}

/** Enough of a group for its views, in which the model itself sees 256 pixels. */
export const GROUP_LONG_EDGE = 1024;
/** What the frame as a whole tells counts where no view lies. */
const WHOLE_WEIGHT = 0.001;

/** The same for people too small for one look: each of the views gets one of its own. */
export async function computePartsOfGroup(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
  views: readonly CropRect[],
): Promise<PersonParts> {
  const whole = await computePersonParts(onnxPath, rgb, width, height);
  if (views.length === 0) return whole;
  const looks = [{ x: 0, y: 0, width: 1, height: 1, parts: whole }];
  for (const view of views) {
    const crop = applyGeometry(rgb, width, height, { ...defaultGeometry(), crop: view });
    looks.push({ ...view, parts: await computePersonParts(onnxPath, crop.rgb, crop.width, crop.height) });
  }
  const names = Object.keys(whole) as (keyof PersonParts)[];
  return Object.fromEntries(
    names.map((name) => [name, joinLooks(name, looks, { width, height })]),
  ) as PersonParts;
}

type Look = CropRect & { parts: PersonParts };

function joinLooks(name: keyof PersonParts, looks: readonly Look[], { width, height }: Size): MattePlane {
  const data = new Float32Array(width * height);
  const weights = new Float32Array(width * height);
  for (const [index, { parts, ...view }] of looks.entries()) {
    const [left, right] = [view.x, view.x + view.width].map((x) => Math.round(x * width));
    const [top, bottom] = [view.y, view.y + view.height].map((y) => Math.round(y * height));
    for (let row = top; row < bottom; row++) {
      const y = ((row + 0.5) / height - view.y) / view.height;
      for (let column = left; column < right; column++) {
        const x = ((column + 0.5) / width - view.x) / view.width;
        // At its edges a view cuts people in two.
        const weight =
          index === 0 ? WHOLE_WEIGHT : inward(x, view.x, view.width) * inward(y, view.y, view.height);
        const cell = row * width + column;
        data[cell] += weight * planeValueAt(parts[name], x, y);
        weights[cell] += weight;
      }
    }
  }
  return { data: data.map((sum, cell) => sum / weights[cell]), width, height };
}

/** From 0 at the view's edges to 1 within; at the frame's own edges nothing is cut. */
function inward(place: number, start: number, length: number): number {
  const fromStart = start < 0.001 ? 1 : place;
  const fromEnd = start + length > 0.999 ? 1 : 1 - place;
  return clamp(4 * Math.min(fromStart, fromEnd), 0, 1);
}

/** The people alone. */
export const computeHairMatte = async (
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
): Promise<MattePlane> => planeOf((await look(onnxPath, rgb, width, height, ['alpha'])).alpha);

async function look<Name extends string>(
  onnxPath: string,
  rgb: Float32Array,
  width: number,
  height: number,
  outputs: readonly Name[],
) {
  const image = planarFrame(await fitFrame({ rgb, width, height }, INFER_MAX_EDGE));
  return runModel(onnxPath, { image }, outputs, PARTS_SESSION);
}
