import { copyFile, mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchApp, removeDataDir, type LaunchedApp } from '../support/app';

/** In place of the sky's model: of the first photo all is sky, of the next one it finds nothing out. */
const SKY_WORKER = `
let answers = 0;
process.on('disconnect', () => process.exit());
process.on('message', ({ id, width, height }) => {
  if (answers++ > 0) return process.send({ id, ok: false, error: 'no sky' });
  const data = new Uint8Array(new Float32Array(width * height).fill(1).buffer);
  process.send({ id, ok: true, width, height, data });
});
`;

let app: LaunchedApp;
let models: string;

beforeAll(async () => {
  models = await mkdtemp(join(tmpdir(), 'pellux-models-'));
  await mkdir(join(models, 'sky-matting'));
  await writeFile(join(models, 'sky-matting/sky_matting_safe.onnx'), '');
  await writeFile(join(models, 'worker.mjs'), SKY_WORKER);
  const env = { PELLUX_MODELS_DIR: models, PELLUX_SKY_WORKER_PATH: join(models, 'worker.mjs') };
  app = await launchApp({ signedIn: true, env });
});

afterAll(async () => {
  await app?.quit();
  await removeDataDir(app.dataDir);
  await removeDataDir(models);
});

test('people get another background, and photos another sky or the reason why not', async () => {
  const { page } = app;
  const folder = join(app.dataDir, 'photos');
  await mkdir(folder);
  const photos = ['a', 'b'].map((name) => join(folder, `${name}.jpg`));
  for (const photo of photos) await copyFile('tests/fixtures/astronaut.jpg', photo);
  app.desktop.openFiles = () => photos;
  await page.getByRole('button', { name: '打开照片' }).first().click();
  await page.getByRole('tab', { name: '图像美化' }).click();

  /** Red, green and blue at a place given by shares of the picture. */
  const shown = (x: number, y: number) =>
    page.evaluate(
      ([left, top]) => {
        const canvas = document.querySelector<HTMLCanvasElement>('[aria-label="效果图"] canvas');
        if (!canvas) return null;
        const { width, height } = canvas;
        const pixel = canvas.getContext('2d')!.getImageData(left * width, top * height, 1, 1);
        return [...pixel.data.subarray(0, 3)];
      },
      [x, y],
    );
  const choose = (name: string) => page.getByRole('button', { name, exact: true }).click();

  await page.getByRole('tab', { name: '证件照换背景' }).click();
  await expect.poll(() => shown(0.44, 0.22)).not.toBeNull();
  const face = await shown(0.44, 0.22);
  await choose('红');
  const feather = page.getByRole('slider', { name: '边缘羽化' });
  expect(await feather.getAttribute('aria-valuenow'), 'what the picture has').toBe('0.3');
  await page.getByRole('slider', { name: '不透明度' }).press('End');
  await expect.poll(() => shown(0.95, 0.1)).toEqual([0xc8, 0x10, 0x2e]);
  expect(await shown(0.44, 0.22)).toEqual(face);
  await choose('无');

  await page.getByRole('tab', { name: '换天空' }).click();
  const progress = page.getByRole('progressbar', { name: '换天空' });
  // It may be over soon after the press.
  const began = progress.waitFor();
  await choose('夜空');
  await began;
  await expect.poll(async () => Math.max(...(await shown(0.5, 0.02))!)).toBeLessThan(20);
  // By itself, without an answer, it would stay for 45 seconds.
  await progress.waitFor({ state: 'detached', timeout: 20_000 });

  await page.getByRole('option', { name: 'b.jpg' }).click();
  await page.getByRole('button', { name: '夜空', pressed: false }).waitFor();
  await choose('夜空');
  const reason = page.getByRole('alert').getByText('换天空未生效：天空识别失败');
  await reason.waitFor();
  // Whatever the user looks at next.
  await page.getByRole('tab', { name: '人像美化' }).click();
  await reason.waitFor();
});
