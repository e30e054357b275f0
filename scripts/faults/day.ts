import { copyFile, mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Locator } from 'playwright-core';
import sharp from 'sharp';
import { recordIdOf } from '#shared/album-photo-names';
import { openDatabase } from '../../src/album-service/database';
import { ALBUM, fillAlbum } from '../../bench/album';
import type { LaunchedApp } from '../../tests/support/app';
import { mountDisk } from '../../tests/support/disk';
import { writeDng } from '../../tests/support/dng';
import { drawHouse, drawPortrait } from '../../tests/support/portrait';
import {
  apart,
  button,
  cell,
  offFrom,
  offFromFile,
  picture,
  seen,
  tab,
  type,
  type Seen,
} from '../../tests/support/screen';
import { signIn } from '../../tests/support/sign-in';
import { copyResources, fullDisk, processEnds, startNetwork, type Fault } from './faults';
import { launchSteadily } from './steady-app';

const PROJECT = '婚礼';
const HOUSE = 'house.jpg';
const PHOTOS = ['IMG_2.jpg', '婚礼 "一".jpg', 'Свадьба.heic', 'عرس.dng', 'ảnh cưới.jpg', HOUSE];
const ALBUM_PHOTOS = Array.from({ length: 8 }, (_, index) => `${index + 1}_IMG_${index}.jpg`);

/** By the rule, the last second before a death may be lost. */
const MAY_BE_LOST_MS = 1000;
/** So far may a JPEG be from the screen, in eight-bit steps. */
const ALIKE = 14;

/** What can be done to a photo, and how the screen tells that it was. */
interface Tool {
  name: string;
  use(app: LaunchedApp, value: string): Promise<unknown>;
  read(app: LaunchedApp): Promise<string | null>;
  values: readonly string[];
  none: string;
}

function sliderOf(tabs: readonly string[], section: string | null, name: string): Tool {
  const show = async (app: LaunchedApp) => {
    for (const each of tabs) await tab(app, each).click();
    if (!section) return;
    const header = app.page.locator('.accordion-toggle', { hasText: section }).first();
    if ((await header.getAttribute('aria-expanded')) === 'false') await header.click();
  };
  return {
    name,
    values: ['10', '35', '60'],
    none: '0',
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
  sliderOf(['色彩调节'], '影调', '曝光'),
  sliderOf(['色彩调节'], '影调', '对比度'),
  sliderOf(['色彩调节'], '细节', '清晰度'),
  sliderOf(['人像美化'], '磨皮', '磨皮强度'),
  sliderOf(['人像美化'], '全身美白', '全身美白'),
  sliderOf(['人像美化'], '脸型', '瘦脸'),
  sliderOf(['人像美化'], null, '祛细褶皱'),
  sliderOf(['图像美化', '背景清理'], null, '光影均匀'),
  {
    name: 'stars',
    values: ['1', '2', '3', '4', '5'],
    none: '0',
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

const showSkies = async (app: LaunchedApp) => {
  await tab(app, '图像美化').click();
  await tab(app, '换天空').click();
  return app.page.getByRole('group', { name: '换天空预设' });
};
const SKY: Tool = {
  name: 'sky',
  values: ['夜空', '晴空', '暖阳'],
  none: '无',
  use: async (app, value) => (await showSkies(app)).getByRole('button', { name: value }).click(),
  read: async (app) =>
    (await showSkies(app)).locator('[aria-pressed=true]').first().getAttribute('aria-label'),
};

/** What was done to one photo with one tool, oldest first. An attempt that a fault broke off has no end. */
type History = { value: string; end?: number }[];

async function shoot(folder: string) {
  await mkdir(folder);
  for (const [index, name] of PHOTOS.entries()) {
    const path = join(folder, name);
    const photo = name === HOUSE ? drawHouse() : drawPortrait({ x: 500 + 120 * index });
    if (name.endsWith('heic')) await copyFile('tests/fixtures/turned-p3.heic', path);
    else if (name.endsWith('dng')) {
      const { data, info } = await photo.removeAlpha().raw().toBuffer({ resolveWithObject: true });
      await writeDng(path, { width: info.width, height: info.height, rgb: data });
    } else await photo.jpeg({ quality: 95 }).toFile(path);
  }
}

/** So that a fault can be followed to its cause. */
const note = (text: string) => console.log(`   ${new Date().toISOString().slice(17, 23)} ${text}`);

interface Photo {
  project: string;
  name: string;
}
const LOCAL = PHOTOS.map((name): Photo => ({ project: PROJECT, name }));
const SENT = ALBUM_PHOTOS.map((name): Photo => ({ project: ALBUM, name }));

/** Of the faults, only those come whose names have the word. */
export async function startDay(random: () => number, word: string) {
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  const dataDir = await mkdtemp(join(tmpdir(), 'pellux-faults-'));
  const disk = mountDisk(dataDir, 400);
  if (!disk) console.log('The disk is never full: only root can mount a small one.');
  const [folder, target] = [join(dataDir, PROJECT), join(dataDir, '成片')];
  await shoot(folder);
  await mkdir(target);
  await signIn(dataDir);
  const originals = ALBUM_PHOTOS.map((_, index) => join(folder, PHOTOS[index % 2]));
  await fillAlbum(dataDir, originals);
  const network = await startNetwork(dataDir);
  // Opened while there is room on the disk.
  const database = openDatabase(join(dataDir, 'album-service'));
  const resources = await copyResources(`${dataDir}-resources`);

  const desktop = { openFolder: () => target };
  const window = await launchSteadily({ dataDir, desktop, env: { ...network.env, ...resources.env } });
  const { steadily } = window;
  const histories = new Map<Photo, Map<Tool, History>>();
  /** When something was done to a photo. */
  const edits: number[] = [];
  /** What each photo looked like whenever it was sent back. */
  const looks = new Map<Photo, Seen[]>();
  /** Since the last look at what is there. */
  const touched = new Set<Photo>();

  await button(window.app, '打开照片').first().waitFor();
  await window.app.dropFiles([folder], { x: 640, y: 600 });
  await picture(window.app).waitFor();

  const press = (what: Locator) => what.click({ timeout: 1000 }).catch(() => {});

  /** After a start, the window may show the home page first, and then the project that was open. */
  async function openProject(project: string) {
    const { page } = window.app;
    for (let tries = 0; tries < 200; tries++) {
      const back = button(window.app, '返回主页面');
      const entry = page.getByText(project, { exact: true });
      const [title] = await page.getByRole('heading', { level: 1 }).allInnerTexts();
      // An export tells in a dialog that it has ended.
      if (await page.locator('dialog, [role=dialog], [role=alertdialog]').count())
        await page.keyboard.press('Escape');
      else if (title === project) return;
      // What is pressed may just go away.
      else await press((await back.count()) ? back : entry.first());
      await pause(100);
    }
    throw new Error(`The project ${project} can't be opened`);
  }

  async function open({ project, name }: Photo) {
    await openProject(project);
    const { app } = window;
    await tab(app, '精修').click();
    // It opens the next photo by itself.
    await app.page.getByText('回传中…').waitFor({ state: 'detached' });
    await cell(app, name).click();
    await picture(app).waitFor();
  }

  function historyOf(photo: Photo, tool: Tool): History {
    if (!histories.has(photo)) histories.set(photo, new Map());
    const tools = histories.get(photo)!;
    if (!tools.has(tool)) tools.set(tool, []);
    return tools.get(tool)!;
  }

  async function useTool() {
    const photo = pick([...LOCAL, ...SENT]);
    const tool = pick(photo.name === HOUSE && resources.hasSky ? [SKY] : TOOLS);
    const history = historyOf(photo, tool);
    const value = pick(tool.values.filter((one) => one !== history.at(-1)?.value));
    await open(photo);
    touched.add(photo);
    const attempt: History[number] = { value };
    history.push(attempt);
    note(`${photo.name}: ${tool.name} ${value}`);
    await tool.use(window.app, value);
    attempt.end = Date.now();
    edits.push(attempt.end);
  }

  /** In the background, from now on. */
  async function exportAll() {
    note('exports');
    const { app } = window;
    await open(pick(LOCAL));
    await app.page.keyboard.press('Control+a');
    await button(app, '批量导出').click();
    await button(app, '开始导出').click();
    const goOn = button(app, '继续导出');
    const begun = app.page.getByRole('dialog').getByRole('progressbar').or(button(app, '完成'));
    const refusal = app.page.getByText('请检查磁盘空间后再导出');
    await goOn.or(begun).or(refusal).first().waitFor();
    if (await goOn.count()) await goOn.click();
  }

  async function colour() {
    note('AI colour');
    await open(pick(LOCAL));
    await tab(window.app, '色彩调节').click();
    await button(window.app, '✦ AI 一键调色').click();
  }

  async function cull() {
    note('culls');
    await openProject(PROJECT);
    await tab(window.app, '图库').click();
    await tab(window.app, 'AI挑图').click();
    await button(window.app, '开始分析').click();
  }

  /** One that the album doesn't have yet. */
  async function sendBack() {
    const photo = pick(SENT.filter((each) => !finishedFile(each)));
    if (!photo) return;
    await open(photo);
    let look = await seen(window.app);
    for (let still = false; !still;) {
      await pause(1000);
      const next = await seen(window.app);
      still = apart(look, next) < 2;
      look = next;
    }
    note(`sends ${photo.name} back`);
    looks.set(photo, [...(looks.get(photo) ?? []), look]);
    await window.app.page.keyboard.press('Control+Enter');
  }

  const WORK = [...Array<() => Promise<void>>(12).fill(useTool), exportAll, colour, cull, sendBack, sendBack];

  /** Answers what broke it off. */
  async function work(moves: number): Promise<Error | null> {
    try {
      for (let move = 0; move < moves; move++) await pick(WORK)();
      return null;
    } catch (error) {
      return error as Error;
    }
  }

  /** What is not as it was at that time, or was made so since. */
  async function findLosses(photos: Iterable<Photo>, time: number): Promise<string[]> {
    const losses: string[] = [];
    for (const photo of photos) {
      for (const [tool, history] of histories.get(photo) ?? []) {
        const sure = history.findLastIndex(({ end }) => end !== undefined && end < time);
        const allowed = history.slice(Math.max(0, sure)).map(({ value }) => value);
        if (sure < 0) allowed.push(tool.none);
        const shown = await steadily(async () => {
          await open(photo);
          let found = await tool.read(window.app);
          for (let tries = 0; tries < 20 && !allowed.includes(found!); tries++) {
            await pause(250);
            found = await tool.read(window.app);
          }
          return found!;
        });
        if (!allowed.includes(shown))
          losses.push(`${photo.name} has ${tool.name} ${shown}, not ${allowed.join(' or ')}`);
        histories.get(photo)!.set(tool, [{ value: shown, end: 0 }]);
      }
    }
    return losses;
  }

  /** What the album has of the photo. */
  function finishedFile({ name }: Photo): string | null {
    const key = database
      .prepare<[number], string | null>('SELECT finished_key FROM records WHERE id = ?')
      .pluck()
      .get(recordIdOf(name)!);
    return key ? join(dataDir, 'album-service/files', key) : null;
  }

  async function findBrokenFiles(): Promise<string[]> {
    const broken: string[] = [];
    const exported = (await readdir(target)).filter((name) => name.endsWith('.jpg'));
    const finished = SENT.map(finishedFile).filter((file) => file !== null);
    for (const file of [...exported.map((name) => join(target, name)), ...finished]) {
      await sharp(file, { failOn: 'warning' })
        .stats()
        .catch((error: Error) => broken.push(`the file ${file} is broken: ${error.message}`));
    }
    return broken;
  }

  async function isOffFromScreen(photo: Photo, file: string): Promise<string[]> {
    let off = Infinity;
    await open(photo);
    for (let tries = 0; tries < 40 && off > ALIKE; tries++) {
      await pause(250);
      off = await offFromFile(window.app, file);
    }
    return off > ALIKE ? [`the file of ${photo.name} is ${off} steps from the screen`] : [];
  }

  async function isOffFromLooks(photo: Photo, file: string): Promise<string[]> {
    const off = await Promise.all(looks.get(photo)!.map((look) => offFrom(look, file)));
    const least = Math.min(...off);
    return least > ALIKE ? [`the album has ${photo.name} ${least} steps from what was sent`] : [];
  }

  return {
    dataDir,
    work,

    nextFault(): Fault {
      const ends = processEnds(window.app.process.pid!);
      const others = [network.faults, resources.faults, disk ? [fullDisk(disk)] : []];
      const kinds = [ends, ends, ends, ...others].map((kind) =>
        kind.filter(({ name }) => name.includes(word)),
      );
      // A process may not be running now.
      return pick(pick(kinds.filter(({ length }) => length > 0)) ?? [{ name: 'nothing', async strike() {} }]);
    },

    /** Answers what is wrong after the fault. */
    async survive({ strike, warning }: Fault, worked: ReturnType<typeof work>): Promise<string[]> {
      const { page } = window;
      const began = Date.now();
      const end = await strike();
      let failure: Error | null;
      let needsWarning = false;
      if (end) {
        // Until then, the work goes on.
        const more = worked.then((error) => error ?? work(6));
        await pause(3000 + 15_000 * random());
        needsWarning = edits.some((time) => time > began && time < Date.now() - 2 * MAY_BE_LOST_MS);
        await end();
        failure = await more;
      } else failure = await worked;
      await pause(1000);
      const warnings = await window.warnings();
      for (const text of warnings) note(`is told: ${text}`);
      if (warning && needsWarning && !warnings.some((text) => text.includes(warning)))
        return [`nobody was told: ${warning}`];
      // Nothing is sent from a full disk: as the window tells, it has to be done again.
      if (warning) for (const photo of looks.keys()) if (!finishedFile(photo)) looks.delete(photo);
      if (!window.isRunning()) await window.start();
      if (failure && window.page === page) return [`the work did not go on: ${failure.message}`];
      const losses = await findLosses(touched, window.page === page ? Infinity : began - MAY_BE_LOST_MS);
      touched.clear();
      return [...losses, ...(await findBrokenFiles())];
    },

    /** Looks at everything once more, exports it, and compares the files with the screen. */
    async deliver(): Promise<string[]> {
      const wrong = await findLosses(histories.keys(), Infinity);
      const last = join(dataDir, '交付');
      await mkdir(last);
      desktop.openFolder = () => last;
      await exportAll();
      await window.app.page.getByText(`完成：成功 ${PHOTOS.length} 张`).first().waitFor();
      for (const photo of LOCAL)
        wrong.push(...(await isOffFromScreen(photo, join(last, `${parse(photo.name).name}.jpg`))));
      for (const photo of looks.keys()) {
        const file = finishedFile(photo);
        wrong.push(...(file ? await isOffFromLooks(photo, file) : [`${photo.name} never came back`]));
      }
      return wrong;
    },

    /** If there is a window. */
    photograph: (path: string) => window.app.page.screenshot({ path }).catch(() => null),
    async end() {
      await window.app.quit();
      database.close();
      network.end();
      await rm(`${dataDir}-resources`, { recursive: true });
    },
    remove() {
      disk?.unmount();
      return rm(dataDir, { recursive: true, force: true });
    },
  };
}
