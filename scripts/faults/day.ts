import { copyFile, cp, mkdir, mkdtemp, readdir, readFile, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, parse } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Locator } from 'playwright-core';
import sharp from 'sharp';
import { localOriginalName, recordIdOf } from '#shared/album-photo-names';
import { openDatabase } from '../../src/album-service/database';
import { openFiles } from '../../src/album-service/files';
import { addOriginal } from '../../src/album-service/originals';
import type { Service } from '../../src/album-service/service';
import { ALBUM, fillAlbum } from '../../bench/album';
import { killChild, type LaunchedApp } from '../../tests/support/app';
import { mountDisk, mountDiskWithPower } from '../../tests/support/disk';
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
import { copyResources, fullDisk, powerCut, processEnds, startNetwork, type Fault, NO_FAULT } from './faults';
import { launchSteadily } from './steady-app';

const PROJECT = '婚礼';
const HOUSE = 'house.jpg';
const PHOTOS = ['IMG_2.jpg', '婚礼 "一".jpg', 'Свадьба.heic', 'عرس.dng', 'ảnh cưới.jpg', HOUSE];
const CARD_PHOTOS = [PHOTOS[0], PHOTOS[1], HOUSE];
const ALBUM_PHOTOS = Array.from({ length: 8 }, (_, index) => `${index + 1}_IMG_${index}.jpg`);

/** By the rule, the last second before a death may be lost. */
const MAY_BE_LOST_MS = 1000;
/** So far may a JPEG be from the screen, in eight-bit steps. */
const ALIKE = 14;

/** What can be done to a photo, and how the screen tells that it was. */
interface Tool {
  name: string;
  /** Answers `REFUSED` if the screen tells that its model is missing. */
  use(app: LaunchedApp, value: string): Promise<unknown>;
  read(app: LaunchedApp): Promise<string | null>;
  values: readonly string[];
  none: string;
}

const REFUSED = Symbol();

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
      const field = app.page.getByLabel(`${name} 数值`, { exact: true });
      for (let tries = 0; tries < 100 && (await field.isDisabled()); tries++) {
        if (await app.page.getByText('磨皮不可用').count()) return REFUSED;
        await pause(50);
      }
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
  sliderOf(['人像美化'], '衣物美化', '祛细褶皱'),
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

const hasSameBytes = async (one: string, other: string) =>
  (await readFile(one)).equals(await readFile(other));

/** What may just go away. */
const press = (what: Locator) => what.click({ timeout: 1000 }).catch(() => {});

/** So that a fault can be followed to its cause. */
const note = (text: string) => console.log(`   ${new Date().toISOString().slice(17, 23)} ${text}`);

interface Photo {
  project: string;
  name: string;
}
const LOCAL = PHOTOS.map((name): Photo => ({ project: PROJECT, name }));
const SENT = ALBUM_PHOTOS.map((name): Photo => ({ project: ALBUM, name }));

/** A memory card: a disk of its own, whose photos a project refers to. */
interface Card {
  name: string;
  folder: string;
  /** When it was told that they are imported. */
  end?: number;
  /** Has been looked at since. */
  isFound?: boolean;
}

/** Ends what has been begun, or takes it away. */
export type Ending = () => unknown;

/** Of the faults, only those come whose names have the word. The endings are there also when the start fails. */
export async function startDay(random: () => number, word: string, endings: Ending[]) {
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  const place = await mkdtemp(join(tmpdir(), 'pellux-faults-'));
  endings.push(() => rm(place, { recursive: true, force: true }));
  const [dataDir, serviceFolder, cardsFolder] = ['data', 'service', 'cards'].map((name) => join(place, name));
  for (const each of [dataDir, serviceFolder, cardsFolder]) await mkdir(each);
  const powered = mountDiskWithPower(dataDir, 400);
  const disk = powered ?? mountDisk(dataDir, 400);
  if (disk) endings.push(disk.unmount);
  else console.log('The disk is never full: only root can mount a small one.');
  if (!powered) console.log('The power is never cut: only root can, where there are loop devices.');
  const [folder, target] = [join(dataDir, PROJECT), join(dataDir, '成片')];
  await shoot(folder);
  await mkdir(target);
  // As if it were on another machine.
  await symlink(serviceFolder, join(dataDir, 'album-service'));
  await signIn(dataDir);
  const originals = ALBUM_PHOTOS.map((_, index) => join(folder, PHOTOS[index % 2]));
  const albumId = await fillAlbum(dataDir, originals);
  const database = openDatabase(serviceFolder);
  endings.push(() => database.close());
  const service = {
    database,
    files: await openFiles(join(serviceFolder, 'files')),
    now: Date.now,
  } as Service;
  const network = await startNetwork(serviceFolder);
  endings.push(network.end);
  const resources = await copyResources(join(place, 'resources'));

  /** Chosen for a new project; exports go to the target. */
  let cardToOpen: string | null = null;
  const desktop = {
    openFolder() {
      const chosen = cardToOpen ?? target;
      cardToOpen = null;
      return chosen;
    },
  };
  // Who works there has had these photos for long.
  powered?.flush();
  const window = await launchSteadily({ dataDir, desktop, env: { ...network.env, ...resources.env } });
  endings.push(() => window.app.quit());
  const { steadily } = window;
  /** The files of the album's photos, by the names that they get on this machine. */
  const inAlbum = new Map(ALBUM_PHOTOS.map((name, index) => [name, originals[index]]));
  const cards: Card[] = [];
  const histories = new Map<Photo, Map<Tool, History>>();
  /** What each photo looked like whenever it was sent back. */
  const looks = new Map<Photo, Seen[]>();
  /** When each was sent last. */
  const sendings = new Map<Photo, number>();
  /** Since the last look at what is there. */
  const touched = new Set<Photo>();

  await button(window.app, '打开照片').first().waitFor();
  await window.app.dropFiles([folder], { x: 640, y: 600 });
  await picture(window.app).waitFor();
  await openProject(ALBUM);
  await tab(window.app, '精修').click();
  for (const { name } of SENT) await cell(window.app, name).waitFor();

  /** After a start, the window may show the home page first, and then the project that was open. */
  async function openProject(project: string) {
    const { page } = window.app;
    for (let tries = 0; tries < 200; tries++) {
      const [title] = await page.getByRole('heading', { level: 1 }).allInnerTexts();
      if (await closeDialog()) continue;
      if (title === project) return;
      const back = button(window.app, '返回主页面');
      await press((await back.count()) ? back : await entryOf(project));
      await pause(100);
    }
    throw new Error(`The project ${project} can't be opened`);
  }

  /** On the home page, whose list shows only the newest until one scrolls or searches. */
  async function entryOf(project: string): Promise<Locator> {
    const { page } = window.app;
    const search = page.getByPlaceholder('搜索项目名称或关键词');
    await search.fill(project, { timeout: 1000 }).catch(() => {});
    return page.getByText(project, { exact: true }).first();
  }

  async function goHome() {
    for (let tries = 0; tries < 200; tries++) {
      if (await closeDialog()) continue;
      if (await button(window.app, '新建项目').count()) return;
      await press(button(window.app, '返回主页面'));
      await pause(100);
    }
    throw new Error("The home page can't be opened");
  }

  /** An export tells in one that it has ended. */
  async function closeDialog(): Promise<boolean> {
    const { page } = window.app;
    const isOpen = (await page.locator('dialog, [role=dialog], [role=alertdialog]').count()) > 0;
    if (isOpen) {
      await page.keyboard.press('Escape');
      await pause(100);
    }
    return isOpen;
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

  async function useTool(photo: Photo = pick([...LOCAL, ...SENT])) {
    const tool = pick(photo.name === HOUSE ? [SKY] : TOOLS);
    const history = historyOf(photo, tool);
    const value = pick(tool.values.filter((one) => one !== history.at(-1)?.value));
    await open(photo);
    touched.add(photo);
    const attempt: History[number] = { value };
    history.push(attempt);
    note(`${photo.name}: ${tool.name} ${value}`);
    if ((await tool.use(window.app, value)) === REFUSED) {
      note('is told that its model is missing');
      history.splice(history.indexOf(attempt), 1);
    } else attempt.end = Date.now();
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

  /** Once nothing moves any more. */
  async function stillPicture(): Promise<Seen> {
    let look = await seen(window.app);
    for (;;) {
      await pause(1000);
      const next = await seen(window.app);
      if (apart(look, next) < 2) return next;
      look = next;
    }
  }

  /** One that the album doesn't have yet. */
  async function sendBack() {
    const photo = pick(SENT.filter((each) => !finishedFile(each)));
    if (!photo) return;
    await open(photo);
    const look = await stillPicture();
    note(`sends ${photo.name} back`);
    looks.set(photo, [...(looks.get(photo) ?? []), look]);
    sendings.set(photo, Date.now());
    await window.app.page.keyboard.press('Control+Enter');
  }

  async function importCard(): Promise<Card> {
    const name = `卡 ${cards.length + 1}`;
    const card: Card = { name, folder: join(cardsFolder, name) };
    await mkdir(card.folder);
    for (const photo of CARD_PHOTOS) await copyFile(join(folder, photo), join(card.folder, photo));
    await goHome();
    note(`imports ${name}`);
    cards.push(card);
    cardToOpen = card.folder;
    await button(window.app, '新建项目').first().click();
    await window.app.page.getByRole('heading', { level: 1, name, exact: true }).waitFor();
    await picture(window.app).waitFor();
    card.end = Date.now();
    return card;
  }

  /** Which no model has looked for in this photo. */
  async function drawNewSky() {
    const { name } = await importCard();
    const photo = { project: name, name: HOUSE };
    await open(photo);
    const before = await stillPicture();
    await useTool(photo);
    for (let tries = 0; tries < 120; tries++) {
      await pause(500);
      if (apart(before, await seen(window.app)) > 50) return;
    }
    throw new Error('there is no new sky');
  }

  /** Another photographer's card comes into the album, and from there to this machine. */
  async function receiveOriginals() {
    await openProject(ALBUM);
    await tab(window.app, '协作与流程').click();
    const original = join(cardsFolder, `original-${inAlbum.size}.jpg`);
    await copyFile(join(folder, pick(PHOTOS.slice(0, 2))), original);
    const fileName = basename(original);
    const name = localOriginalName(await addOriginal(service, albumId, original, fileName), fileName);
    note(`receives ${name}`);
    inAlbum.set(name, original);
    await button(window.app, '立即同步').click();
    await pause(2000);
  }

  const WORK: (() => Promise<unknown>)[] = [
    ...Array<() => Promise<void>>(14).fill(() => useTool()),
    exportAll,
    colour,
    cull,
    sendBack,
    sendBack,
    importCard,
    receiveOriginals,
  ];

  /** Answers what broke it off. */
  const attempt = (job: () => Promise<unknown>): Promise<Error | null> =>
    job().then(
      () => null,
      (error: Error) => error,
    );
  const work = (moves: number) =>
    attempt(async () => {
      for (let move = 0; move < moves; move++) await pick(WORK)();
    });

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

  /** Whoever was told that a card is imported finds all of it. One that a fault broke off is there whole, or not at all. */
  async function findLostCards(time: number): Promise<string[]> {
    const losses: string[] = [];
    for (const card of cards.filter(({ isFound }) => !isFound)) {
      card.isFound = true;
      const { name, end = Infinity } = card;
      const names = await steadily(async () => {
        await goHome();
        const entry = await entryOf(name);
        // The list may still be on its way.
        for (let tries = 0; tries < 20 && !(await entry.count()); tries++) await pause(100);
        if (!(await entry.count())) return null;
        await openProject(name);
        await tab(window.app, '精修').click();
        const cells = window.app.page.getByRole('option');
        for (let tries = 0; tries < 50 && (await cells.count()) < CARD_PHOTOS.length; tries++)
          await pause(100);
        return cells.evaluateAll((all) => all.map((each) => each.ariaLabel));
      });
      if (!names && end < time) losses.push(`${name} is not imported any more`);
      if (names && CARD_PHOTOS.some((photo) => !names.includes(photo)))
        losses.push(`${name} has only ${names.join()}`);
      for (const photo of CARD_PHOTOS)
        if (!(await hasSameBytes(join(card.folder, photo), join(folder, photo))))
          losses.push(`${photo} on ${name} is not what it was`);
    }
    return losses;
  }

  /** Those that have come to this machine, and in the end those that have not. */
  async function findBrokenOriginals(isEnd: boolean): Promise<string[]> {
    const pictures = join(dataDir, 'Pictures');
    const files = (await readdir(pictures, { recursive: true })).filter((path) => !path.includes('修后图'));
    const broken: string[] = [];
    for (const [name, original] of inAlbum) {
      const file = files.find((path) => basename(path) === name);
      if (file && !(await hasSameBytes(join(pictures, file), original)))
        broken.push(`the original ${name} is not what the album has`);
      if (!file && isEnd) broken.push(`the original ${name} never came`);
    }
    return broken;
  }

  /** What the album has of the photo. */
  function finishedFile({ name }: Photo): string | null {
    const key = database
      .prepare<[number], string | null>('SELECT finished_key FROM records WHERE id = ?')
      .pluck()
      .get(recordIdOf(name)!);
    return key ? join(serviceFolder, 'files', key) : null;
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

  const skyEnds: Fault = {
    name: "the end of the sky's process at work",
    target: drawNewSky,
    async strike() {
      const progress = window.app.page.getByRole('progressbar', { name: '换天空' });
      // If it never comes, the work tells why.
      if (!(await attempt(() => progress.waitFor({ timeout: 100_000 })))) {
        await pause(500 * random());
        killChild(window.app, 'sky-matting-worker');
      }
    },
  };

  return {
    work,

    nextFault(): Fault {
      const ends = processEnds(window.app.process.pid!);
      const full = disk ? [fullDisk(disk)] : [];
      const onto = (name: string, target: () => Promise<unknown>) =>
        full.map((fault) => ({ ...fault, name: `${fault.name} under ${name}`, target }));
      const fills = [
        ...full,
        ...onto("a card's import", importCard),
        ...onto('new originals', receiveOriginals),
      ];
      const cuts = powered ? [powerCut(powered, () => window.app)] : [];
      const others = [network.faults, resources.faults, fills, cuts, resources.hasSkyModel ? [skyEnds] : []];
      const kinds = [ends, ends, ends, ...others].map((kind) =>
        kind.filter(({ name }) => name.includes(word)),
      );
      // A process may not be running now.
      return pick(pick(kinds.filter(({ length }) => length > 0)) ?? [NO_FAULT]);
    },

    /** Answers what is wrong after the fault. */
    async survive({ strike, warning, target }: Fault, worked: ReturnType<typeof work>): Promise<string[]> {
      const { page } = window;
      let going = worked;
      const goOn = (job: () => Promise<Error | null>) => (going = going.then((error) => error ?? job()));
      if (target) void goOn(() => attempt(target));
      const began = Date.now();
      const end = await strike();
      if (end) {
        // Until then, the work goes on.
        if (!target) void goOn(() => work(6));
        await pause(3000 + 15_000 * random());
        if (target) await going;
        await end();
      }
      const failure = await going;
      await pause(1000);
      const warnings = await window.warnings();
      for (const text of warnings) note(`is told: ${text}`);
      if (!window.isRunning()) await window.start();
      const isSame = window.page === page;
      for (const photo of looks.keys()) {
        if (finishedFile(photo)) continue;
        // Nothing is sent from a full disk: as the window tells, it has to be done again.
        const wasTooLate = !isSame && sendings.get(photo)! > began - MAY_BE_LOST_MS;
        if (warning || wasTooLate) looks.delete(photo);
      }
      const isTold = warning && warnings.some((text) => text.includes(warning));
      if (warning && (!isTold || random() < 0.5)) {
        // What nobody was told of has to lie on the disk.
        note(isTold ? 'is closed and started' : 'is told nothing, killed and started');
        await (isTold ? window.app.quit() : window.app.kill());
        await window.start();
      } else if (isTold) {
        // What it still tells as not saved would go with the next fault.
        await window.app.page.getByText('修图保存失败').first().waitFor({ state: 'detached' });
      }
      if (failure && isSame) return [`the work did not go on: ${failure.message}`];
      const time = isSame ? Infinity : began - MAY_BE_LOST_MS;
      const losses = [...(await findLosses(touched, time)), ...(await findLostCards(time))];
      touched.clear();
      return [...losses, ...(await findBrokenFiles()), ...(await findBrokenOriginals(false))];
    },

    /** Looks at everything once more, exports it, and compares the files with the screen. */
    async deliver(): Promise<string[]> {
      const wrong = await findLosses(histories.keys(), Infinity);
      wrong.push(...(await findBrokenOriginals(true)));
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
    /** Of the application and the service, to look for the cause of a fault. */
    async keepData(to: string) {
      await window.app.quit();
      await cp(dataDir, to, { recursive: true, dereference: true });
    },
  };
}
