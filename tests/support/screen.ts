import sharp, { type Sharp } from 'sharp';
import type { Rect } from '#shared/rect';
import type { LaunchedApp } from './app';
import { pressAndMove } from './drag';

export const button = ({ page }: LaunchedApp, name: string) =>
  page.getByRole('button', { name, exact: true });
export const cell = ({ page }: LaunchedApp, name: string) => page.getByRole('option', { name, exact: true });
export const slider = ({ page }: LaunchedApp, name: string) => page.getByRole('slider', { name });
export const tab = ({ page }: LaunchedApp, name: string) => page.getByRole('tab', { name, exact: true });
/** The edited photo on the canvas. */
export const picture = ({ page }: LaunchedApp) => page.getByRole('img', { name: '效果图', exact: true });
/** Those whose picture has come. */
export const thumbnails = ({ page }: LaunchedApp) =>
  page
    .getByRole('option')
    .evaluateAll((cells) => cells.filter((found) => found.querySelector('img')?.naturalWidth).length);
export const closed = ({ page }: LaunchedApp) => page.getByRole('dialog').waitFor({ state: 'detached' });

/** From the middle to a share of the slider's width. The hand stays on it. */
export async function pull(app: LaunchedApp, name: string, share: number) {
  const { x, y, width, height } = (await slider(app, name).boundingBox())!;
  const at = (part: number) => ({ x: x + part * width, y: y + height / 2 });
  await pressAndMove(app.page, at(0.5), at(share));
}

/** Types the slider's value, as it is shown. */
export async function type({ page }: LaunchedApp, name: string, value: number) {
  const field = page.getByLabel(`${name} 数值`, { exact: true });
  await field.fill(String(value));
  await field.press('Enter');
}

/** Scrolls the gallery to a photo: of a long list, only what is in view has cells. */
export async function scrollTo(app: LaunchedApp, name: string) {
  const found = await app.page
    .getByRole('listbox')
    .first()
    .evaluate(async (list, name) => {
      const isThere = () =>
        [...list.querySelectorAll('[aria-label]')].some((photo) => photo.ariaLabel === name);
      for (let top = 0; top < list.scrollHeight; top += list.clientHeight / 2) {
        list.scrollTop = top;
        await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
        if (isThere()) return true;
      }
      return false;
    }, name);
  if (!found) throw new Error(`The gallery has no photo "${name}"`);
  return cell(app, name);
}

/** What the canvas shows of the photo: a grid of colours, in which brightness and place count, not the grain. */
export interface Seen {
  /** In shares of the picture: once it is enlarged, only a part is in view. */
  part: Rect;
  colours: number[];
}
const GRID = 16;
/** The lowest ones lie behind the canvas's buttons. */
const ROWS_IN_VIEW = 12;

async function coloursOf(image: Sharp): Promise<number[]> {
  const grid = image.removeAlpha().resize(GRID, GRID, { fit: 'fill' });
  return [...(await grid.raw().toBuffer())].slice(0, 3 * GRID * ROWS_IN_VIEW);
}

export async function seen(app: LaunchedApp): Promise<Seen> {
  const whole = (await picture(app).boundingBox())!;
  const stage = (await app.page.locator('.stage').boundingBox())!;
  const x = Math.max(whole.x, stage.x);
  const y = Math.max(whole.y, stage.y);
  const width = Math.min(whole.x + whole.width, stage.x + stage.width) - x;
  const height = Math.min(whole.y + whole.height, stage.y + stage.height) - y;
  return {
    part: {
      x: (x - whole.x) / whole.width,
      y: (y - whole.y) / whole.height,
      width: width / whole.width,
      height: height / whole.height,
    },
    colours: await coloursOf(sharp(await app.page.screenshot({ clip: { x, y, width, height } }))),
  };
}

/** How far a file is from what was seen, in eight-bit steps, where they differ most. */
export async function offFrom({ part, colours }: Seen, file: Buffer | string): Promise<number> {
  const { width, height } = await sharp(file).metadata();
  const region = {
    left: Math.round(part.x * width),
    top: Math.round(part.y * height),
    width: Math.round(part.width * width),
    height: Math.round(part.height * height),
  };
  const exported = await coloursOf(sharp(await sharp(file).extract(region).png().toBuffer()));
  return furthest(colours, exported);
}

/** The same of two looks at the canvas. */
export const apart = (one: Seen, other: Seen) => furthest(one.colours, other.colours);

const furthest = (one: number[], other: number[]) =>
  Math.max(...one.map((value, index) => Math.abs(value - other[index])));

/** Its upper part alone. */
export const topOf = ({ part, colours }: Seen): Seen => ({
  part,
  colours: colours.slice(0, colours.length / 3),
});

export const offFromFile = async (app: LaunchedApp, file: Buffer | string) => offFrom(await seen(app), file);
