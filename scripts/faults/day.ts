import { copyFile, mkdir, readdir } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { launchApp, type LaunchedApp } from '../../tests/support/app';
import { writeDng } from '../../tests/support/dng';
import { drawPortrait } from '../../tests/support/portrait';
import { button, cell, offFromFile, picture, tab, type } from '../../tests/support/screen';

const PHOTOS = ['IMG_2.jpg', '婚礼 "一".jpg', 'Свадьба.heic', 'عرس.dng', 'ảnh cưới.jpg'];

/** By the rule, the last second before a death may be lost. */
const MAY_BE_LOST_MS = 1000;
/** Nobody waits that long, but the machine may be busy. */
const PATIENCE_MS = 60_000;

/** What can be done to a photo, and how the screen tells that it was. */
interface Tool {
  name: string;
  use(app: LaunchedApp, value: string): Promise<unknown>;
  read(app: LaunchedApp): Promise<string | null>;
  values: readonly string[];
}

function sliderOf(category: string, section: string | null, name: string): Tool {
  const show = async (app: LaunchedApp) => {
    await tab(app, category).click();
    if (!section) return;
    const header = app.page.locator('.accordion-toggle', { hasText: section }).first();
    if ((await header.getAttribute('aria-expanded')) === 'false') await header.click();
  };
  return {
    name,
    values: ['10', '35', '60'],
    async use(app, value) {
      await show(app);
      await type(app, name, Number(value));
    },
    async read(app) {
      await show(app);
      return (await app.page.getByLabel(`${name} 数值`, { exact: true }).inputValue()).replace('%', '');
    },
  };
}

const TOOLS: readonly Tool[] = [
  sliderOf('色彩调节', '影调', '曝光'),
  sliderOf('色彩调节', '影调', '对比度'),
  sliderOf('色彩调节', '细节', '清晰度'),
  sliderOf('人像美化', '磨皮', '磨皮强度'),
  sliderOf('人像美化', '全身美白', '全身美白'),
  sliderOf('人像美化', '脸型', '瘦脸'),
  sliderOf('人像美化', null, '祛细褶皱'),
  sliderOf('图像美化', null, '光影均匀'),
  {
    name: 'stars',
    values: ['1', '2', '3', '4', '5'],
    use: ({ page }, value) => page.getByRole('button', { name: `${value}星` }).click(),
    async read({ page }) {
      for (let stars = 5; stars > 0; stars--) {
        const star = page.getByRole('button', { name: `${stars}星` });
        if ((await star.getAttribute('aria-pressed')) === 'true') return String(stars);
      }
      return '0';
    },
  },
];

/** What was done to one photo with one tool, oldest first. An attempt that a death broke off has no end. */
type History = { value: string; end?: number }[];

export async function startDay(pick: <Item>(items: readonly Item[]) => Item, random: () => number) {
  let app = await launchApp({ signedIn: true });
  const { dataDir } = app;
  const folder = join(dataDir, '婚礼');
  const target = join(dataDir, '成片');
  await mkdir(folder);
  await mkdir(target);
  for (const [index, name] of PHOTOS.entries()) {
    const path = join(folder, name);
    const photo = drawPortrait({ x: 500 + 120 * index });
    if (name.endsWith('heic')) await copyFile('tests/fixtures/turned-p3.heic', path);
    else if (name.endsWith('dng')) {
      const { data, info } = await photo.removeAlpha().raw().toBuffer({ resolveWithObject: true });
      await writeDng(path, { width: info.width, height: info.height, rgb: data });
    } else await photo.jpeg({ quality: 95 }).toFile(path);
  }

  const histories = new Map<string, Map<Tool, History>>();
  /** Since the last death. */
  const touched = new Set<string>();
  let windows = 0;

  function follow(page: Page) {
    app = { ...app, page };
    app.desktop.openFolder = () => target;
    page.setDefaultTimeout(PATIENCE_MS);
    page.once('crash', async () => {
      // It is loaded again at once. Until then, there is none to be found.
      for (let tries = 0; tries < 20; tries++) {
        await pause(1000);
        const again = await app.samePage().catch(() => null);
        if (!again) continue;
        follow(again);
        return windows++;
      }
    });
  }
  function watchWindow() {
    follow(app.page);
    const opened = app.nextPage().then((page) => {
      windows++;
      app = { ...app, page };
      watchWindow();
    });
    // The application has ended.
    opened.catch(() => {});
  }
  watchWindow();
  await button(app, '打开照片').first().waitFor();
  await app.dropFiles([folder], { x: 640, y: 600 });
  await picture(app).waitFor();

  async function open(name: string) {
    // An export tells in a dialog that it has ended.
    while (await app.page.getByRole('dialog').count()) {
      await app.page.keyboard.press('Escape');
      await pause(100);
    }
    if (!(await tab(app, '精修').count())) await button(app, '婚礼').click();
    await tab(app, '精修').click();
    await cell(app, name).click();
    await picture(app).waitFor();
  }

  function historyOf(name: string, tool: Tool): History {
    if (!histories.has(name)) histories.set(name, new Map());
    const tools = histories.get(name)!;
    if (!tools.has(tool)) tools.set(tool, []);
    return tools.get(tool)!;
  }

  async function useTool() {
    const name = pick(PHOTOS);
    const tool = pick(TOOLS);
    const history = historyOf(name, tool);
    const value = pick(tool.values.filter((one) => one !== history.at(-1)?.value));
    await open(name);
    touched.add(name);
    const attempt: History[number] = { value };
    history.push(attempt);
    await tool.use(app, value);
    attempt.end = Date.now();
  }

  /** In the background, from now on. */
  async function startExport() {
    await open(pick(PHOTOS));
    await app.page.keyboard.press('Control+a');
    await button(app, '批量导出').click();
    await button(app, '开始导出').click();
  }

  /** Answers what broke it off. */
  async function work(moves: number): Promise<Error | null> {
    try {
      for (let move = 0; move < moves; move++) await (random() < 0.12 ? startExport() : useTool());
      return null;
    } catch (error) {
      return error as Error;
    }
  }

  /** What is not as it was a second before. */
  async function findLosses(death: number): Promise<string[]> {
    const losses: string[] = [];
    for (const name of touched) {
      await open(name);
      for (const [tool, history] of histories.get(name) ?? []) {
        const sure = history.findLastIndex(({ end }) => end !== undefined && end < death - MAY_BE_LOST_MS);
        const allowed = history.slice(Math.max(0, sure)).map(({ value }) => value);
        if (sure < 0) allowed.push('0');
        let shown = await tool.read(app);
        for (let tries = 0; tries < 20 && !allowed.includes(shown!); tries++) {
          await pause(250);
          shown = await tool.read(app);
        }
        if (!allowed.includes(shown!))
          losses.push(`${name} has ${tool.name} ${shown}, not ${allowed.join(' or ')}`);
        histories.get(name)!.set(tool, [{ value: shown!, end: 0 }]);
      }
    }
    touched.clear();
    return losses;
  }

  async function findBrokenFiles(): Promise<string[]> {
    const broken: string[] = [];
    for (const name of await readdir(target)) {
      if (!name.endsWith('.jpg')) continue;
      await sharp(join(target, name), { failOn: 'warning' })
        .stats()
        .catch((error: Error) => broken.push(`the file ${name} is broken: ${error.message}`));
    }
    return broken;
  }

  return {
    dataDir,
    pid: () => app.process.pid!,
    work,

    /** Answers what is wrong after the death. */
    async survive(kill: () => void, worked: ReturnType<typeof work>): Promise<string[]> {
      const before = windows;
      const death = Date.now();
      kill();
      const failure = await worked;
      await pause(1000);
      if (app.process.exitCode !== null || app.process.signalCode !== null) {
        app = await launchApp({ dataDir });
        watchWindow();
      } else if (failure) {
        // The window may be on its way.
        for (let tries = 0; tries < 200 && windows === before; tries++) await pause(100);
        if (windows === before) return [`the work did not go on: ${failure.message}`];
      }
      return [...(await findLosses(death)), ...(await findBrokenFiles())];
    },

    /** Exports all photos once more, and compares the files with the screen. */
    async deliver(): Promise<string[]> {
      const wrong: string[] = [];
      const last = join(dataDir, '交付');
      await mkdir(last);
      app.desktop.openFolder = () => last;
      await startExport();
      await app.page.getByText(`完成：成功 ${PHOTOS.length} 张`).first().waitFor();
      for (const name of PHOTOS) {
        await open(name);
        const file = join(last, `${parse(name).name}.jpg`);
        let off = Infinity;
        for (let tries = 0; tries < 40 && off > 14; tries++) {
          await pause(250);
          off = await offFromFile(app, file);
        }
        if (off > 14) wrong.push(`the file of ${name} is ${off} steps from the screen`);
      }
      return wrong;
    },

    photograph: (path: string) => app.page.screenshot({ path }),
    end: () => app.quit(),
  };
}
