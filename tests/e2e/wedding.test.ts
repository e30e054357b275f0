/*
 * Takes a photographer's work from start to finish: choosing frames, retouching, exporting,
 * replacing a sky, and sending a shared album back to a client. One service and one running app
 * serve the whole group, and its tests build on each other, so they must run in order; the
 * enlarged view, for one, is compared with a file exported before it. Results are judged by how
 * far the picture on the screen is from the file: a small distance means they agree, and a large
 * one proves that an edit was made.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, parse, resolve } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { localOriginalName, recordIdOf } from '#shared/album-photo-names';
import {
  grantOnPage,
  readBytes,
  readPage,
  shareAlbum,
  startTestService,
  type TestService,
} from '../support/album-service';
import { removeDataDir, type LaunchedApp } from '../support/app';
import { drag } from '../support/drag';
import { machineOf } from '../support/machine';
import {
  apart,
  button,
  cell,
  offFrom,
  offFromFile,
  picture,
  scrollTo,
  seen,
  slider,
  tab,
  type,
  topOf,
  type Seen,
} from '../support/screen';
import { hasSamples, isGood, photoName, shootWedding, SKY_MODEL, WEDDING_PHOTOS } from '../support/wedding';

/** The file is larger than the picture on the screen, and a JPEG. */
const ALIKE = 14;

describe.skipIf(!hasSamples)('a wedding, from the card to the client’s link', () => {
  let service: TestService;
  let studio: Awaited<ReturnType<typeof machineOf>>;
  let laptop: typeof studio;
  let app: LaunchedApp;
  let folder: string;
  let files: string;
  // Filled before the first start and read again later, when a model is linked into its folder.
  const env: Record<string, string> = {};

  beforeAll(async () => {
    service = await startTestService();
    studio = await machineOf(service, '13800138000');
    laptop = await machineOf(service, '13900139000');
    folder = join(studio.dataDir, '婚礼 6-6');
    files = join(studio.dataDir, '成片');
    await mkdir(files);
    await shootWedding(folder);
    // Starts out empty, apart from the machine's data, so that a test can decide when the sky
    // model is there.
    env.PELLUX_MODELS_DIR = await mkdtemp(join(tmpdir(), 'pellux-models-'));
    app = await studio.start(env);
  });

  afterAll(async () => {
    await app.quit();
    await service.close();
    for (const left of [studio.dataDir, laptop.dataDir]) await removeDataDir(left);
    await removeDataDir(env.PELLUX_MODELS_DIR);
  });

  // A frame without marks has no such attribute; it gives an empty text here.
  const marksOf = async (name: string) =>
    (await scrollTo(app, name)).getAttribute('aria-description').then((marks) => marks ?? '');

  test('the run puts a good frame of each burst on top, and the photographer has the last word', async () => {
    const { page } = app;
    // Answers in place of the folder dialog, which a script could not operate.
    app.desktop.openFolder = () => folder;
    await button(app, '新建项目').first().click();
    await tab(app, '图库').click();
    await page.getByText(`共 ${WEDDING_PHOTOS} 张`).waitFor();
    await tab(app, 'AI挑图').click();
    const run = async () => {
      await button(app, '开始分析').click();
      await page.getByText(`分析完成 · ${WEDDING_PHOTOS}/${WEDDING_PHOTOS}`).waitFor({ timeout: 200_000 });
    };
    await run();
    const best = await page
      .locator('.bursts .is-best')
      .getByRole('img')
      .evaluateAll((frames) => frames.map((frame) => (frame as HTMLImageElement).alt));
    // Without a minimum, the next check would pass on an empty list of frames.
    expect(best.length).toBeGreaterThan(20);
    expect(best.filter((name) => !isGood(name))).toEqual([]);

    const write = async () => {
      await button(app, '写入标记').click();
      // Either message ends the wait, as a run may leave nothing new to write.
      await page.getByText(/^已写入 \d+ 张标记|^无需写入/).waitFor();
    };
    await write();
    const [picked, rejected] = [photoName('IMG_'), photoName('IMG_', 'far too dark')];
    expect([await marksOf(picked), await marksOf(rejected)]).toEqual([
      expect.stringContaining('精选'),
      '排除',
    ]);
    await (await scrollTo(app, picked)).click();
    // Turns the verdict of the run round: the picked frame is rejected with x and gets one star,
    // "1 星，排除". The rejected one is picked with p and gets four.
    for (const key of ['x', '1']) await page.keyboard.press(key);
    await (await scrollTo(app, rejected)).click();
    for (const key of ['p', '4', '9']) await page.keyboard.press(key);
    const corrected = [await marksOf(picked), await marksOf(rejected)];
    expect(corrected).toEqual(['1 星，排除', expect.stringMatching(/^4 星，精选，/)]);
    // The same analysis and writing once more; the marks set by hand must come out of it
    // unchanged.
    await run();
    await write();
    expect([await marksOf(picked), await marksOf(rejected)]).toEqual(corrected);
  });

  // Changes the geometry before other tools are used, so that an edit placed by the uncropped
  // photo would show as a difference between screen and file.
  const turnLevelAndCrop = async () => {
    await tab(app, '裁剪旋转').click();
    await button(app, '↻ 90°').click();
    const level = app.page.getByRole('slider', { name: '水平旋转', exact: true });
    for (let press = 0; press < 4; press++) await level.press('Shift+ArrowRight');
    await button(app, '4:3').click();
    await button(app, '完成裁剪').click();
  };

  const open = async (name: string) => {
    await tab(app, '图库').click();
    await (await scrollTo(app, name)).click();
    await tab(app, '精修').click();
    // The tools work on the shown picture, so it has to be there before a test goes on.
    await picture(app).waitFor();
  };

  test('what every tool shows on a turned, levelled and cropped photo is in the files', async () => {
    const { page } = app;
    const edited = photoName('IMG_', 'good', 4);
    const others = [photoName('IMG_', 'blink', 4), photoName('IMG_', 'good', 5)];
    await open(edited);
    await turnLevelAndCrop();
    await tab(app, '色彩调节').click();
    await button(app, '✦ AI 一键调色').click();
    await button(app, '风格').click();
    await button(app, '暖调胶片').click();
    await button(app, '影调').click();
    await type(app, '曝光', 10);
    await button(app, '细节').click();
    await type(app, '清晰度', 30);
    await button(app, '分离色调').click();
    // End takes the slider to its last value.
    await slider(app, '畸变').press('End');
    await tab(app, '人像美化').click();
    // The key is the section to open, the value the slider within it that is set.
    const portrait = {
      磨皮: '磨皮强度',
      修瑕: '去黑眼圈',
      '全身美白 / 红润': '全身美白',
      脸型: '瘦脸',
      瘦身: '瘦身',
      衣物美化: '祛细褶皱',
    };
    for (const [section, name] of Object.entries(portrait)) {
      await button(app, section).click();
      await type(app, name, 60);
    }
    await tab(app, '图像美化').click();
    await type(app, '光影均匀', 60);

    await tab(app, '局部调色').click();
    await page.keyboard.press('k');
    await button(app, '完成绘制').waitFor();
    // Measured after the drawing tool has opened, because the drag needs the picture's place at
    // that moment.
    const { x, y, width, height } = (await picture(app).boundingBox())!;
    // Turns shares of the picture into points on the screen: 0.2 across a picture that starts at
    // 100 and is 800 wide gives 260.
    const at = (across: number, down: number) => ({ x: x + across * width, y: y + down * height });
    await drag(page, at(0.2, 0.25), at(0.45, 0.45));
    await page.keyboard.press('Escape');
    await page.keyboard.press('m');
    await type(app, '曝光', 90);

    for (const name of others) await cell(app, name).click({ modifiers: ['Control'] });
    // Each of these clicks has opened its photo.
    await cell(app, edited).click();
    await page.keyboard.press('Control+Shift+c');
    // The dialog must name the edited photo as the source before its settings go to the others.
    await page.getByRole('dialog').getByText(edited).waitFor();
    await page.getByRole('dialog').getByText('裁剪旋转').click();
    await page.getByRole('dialog').getByRole('button', { name: '同步到选中' }).click();
    await page
      .getByText(/^已同步/)
      .nth(others.length - 1)
      .waitFor();
    // The edited photo is to be exported with its two others, three in all, as the final message
    // counts.
    await cell(app, edited).click({ modifiers: ['Control'] });
    app.desktop.openFolder = () => files;
    await button(app, '批量导出').click();
    await button(app, '开始导出').click();
    const done = page.getByText('完成：成功 3 张').first();
    // Of the others, the faces may not be found yet.
    const goOn = button(app, '继续导出');
    // The export either finishes or stops with an offer to go on, and whichever comes first ends
    // the wait. After going on, the finished message is awaited again.
    await goOn.or(done).first().waitFor({ timeout: 100_000 });
    if (await goOn.isVisible()) await goOn.click();
    await done.waitFor({ timeout: 100_000 });
    await button(app, '完成').click();
    for (const name of [...others, edited]) {
      await cell(app, name).click();
      const file = join(files, `${parse(name).name}.jpg`);
      // Polled, because the screen may still be drawing the photo that the click opened.
      await expect.poll(() => offFromFile(app, file), { message: name }).toBeLessThan(ALIKE);
    }
  });

  test('what is enlarged has the pixels of the file', async () => {
    await app.page.getByRole('combobox', { name: '缩放' }).click();
    await app.page.getByRole('option', { name: '200%' }).click();
    const file = join(files, `${parse(photoName('IMG_', 'good', 4)).name}.jpg`);
    await expect.poll(() => offFromFile(app, file)).toBeLessThan(ALIKE);
    // Puts the zoom and the selection back for the tests that follow.
    await button(app, '合适').click();
    await button(app, '清除').click();
  });

  test.each([
    { finder: 'the model for selections', hour: 0 },
    ...(existsSync(SKY_MODEL) ? [{ finder: 'a model of its own', hour: 1 }] : []),
  ])('$finder puts a new sky where the old one was, on the screen as in the file', async ({ hour }) => {
    // Linked before this case asks for a sky, so the first case has run without it.
    if (hour === 1) await symlink(SKY_MODEL, join(env.PELLUX_MODELS_DIR, 'sky-matting'));
    const { page } = app;
    await open(photoName('Grüße & Küsse ', 'good', hour));
    await turnLevelAndCrop();
    // Taken after turning and cropping, so that the new sky accounts for the later difference from
    // the file.
    const before = await seen(app);
    await tab(app, '图像美化').click();
    await tab(app, '换天空').click();
    const progress = page.getByRole('progressbar', { name: '换天空' });
    // The wait begins before the click, since a short-lived bar could come and go unseen
    // otherwise.
    const began = progress.waitFor();
    await button(app, '夜空').click();
    await began;
    await progress.waitFor({ state: 'detached', timeout: 100_000 });

    const file = join(files, `夜空 ${hour}.jpg`);
    app.desktop.saveFile = () => file;
    await button(app, '导出').click();
    await page.getByRole('dialog').getByRole('button', { name: '导出', exact: true }).click();
    await expect.poll(() => existsSync(file)).toBe(true);
    await page.keyboard.press('Escape');
    await expect.poll(() => offFromFile(app, file)).toBeLessThan(ALIKE);
    // Screen and file would agree as well if the sky had not changed; the large distance from the
    // earlier picture rules that out.
    expect(await offFrom(before, file)).toBeGreaterThan(100);
  });

  test('two machines send an album back, and its client gets what they saw', async () => {
    const albumId = await shareAlbum(studio.user, laptop.user);
    const { data } = await studio.user.ask('authorizePan', { args: { phone: '13800138000' } });
    // The request's id is taken from the address that a user would visit, and the consent is given
    // on that page.
    await grantOnPage(service.host, new URL(data!.authUrl).searchParams.get('request')!);
    const originals: string[] = [];
    // Names with blanks, quotes and Cyrillic or Arabic letters have to survive the way through the
    // service, both machines and the client's page.
    for (const scene of ['IMG_', '新娘 "小美" ', 'Жених №', 'صورة '] as const) {
      const name = photoName(scene);
      // Both machines list an original under this name, made of what the service returned and the
      // photo's own name, so it serves to find the cell later.
      originals.push(localOriginalName(await service.addOriginal(albumId, join(folder, name), name), name));
    }

    const { page } = app;
    await button(app, '返回主页面').click();
    await button(app, '云空间').click();
    await page.getByText('婚礼', { exact: true }).click();
    await tab(app, '相册设置').click();
    await button(app, '相册主题').click();
    await button(app, '海边日落').click();
    await button(app, '动态装饰水印').click();
    app.desktop.openFiles = () => [resolve('resources/icon.png')];
    await button(app, '上传 PNG').press('Enter');
    await page.getByRole('button', { name: 'icon 点击添加到相册' }).click();
    await page.getByText(/已添加「icon」/).waitFor();

    const sent = new Map<string, Seen>();
    // Brightens the named photos on one machine and sends them back one by one, keeping what the
    // screen showed for the comparison with the client's files.
    const sendBack = async (machine: LaunchedApp, names: string[]) => {
      await tab(machine, '精修').click();
      await button(machine, '影调').click();
      for (const name of names) {
        await cell(machine, name).click();
        await machine.page.locator('.task-bar').getByText('跳过').waitFor();
        const before = await seen(machine);
        await type(machine, '曝光', 60);
        // Waits until the brighter picture is really drawn; otherwise the old one could be kept as
        // what was sent.
        await expect.poll(async () => apart(before, await seen(machine))).toBeGreaterThan(20);
        sent.set(name, await seen(machine));
        await machine.page.keyboard.press('Control+Enter');
        // The service has to list the photo as finished before the next is opened, or before the
        // machine quits.
        await expect
          .poll(async () => (await studio.user.ask('listFinished', { args: { albumId } })).data)
          .toContain(name);
      }
    };
    // The laptop sends the first two originals and the studio the other two, so the package joins
    // the work of both.
    const second = await laptop.start();
    await second.page.getByText('婚礼', { exact: true }).click();
    await sendBack(second, originals.slice(0, 2));
    await second.quit();
    await sendBack(app, originals.slice(2));

    await tab(app, '分享与打包').click();
    await button(app, '开始打包').click();
    await page.getByText('打包成功').waitFor();
    const link = await page.getByText(`${service.address}share/`).innerText();
    const code = await page.getByText('提取码').locator('strong').innerText();
    const shown = await readPage(service.host, `${link}?code=${code}`);
    // Counts the title attributes on the client's page, one for each of the four photos.
    expect(shown.match(/(?<=title=")[^"]+/g)).toHaveLength(originals.length);
    for (const [name, picture] of sent) {
      const file = await readBytes(service.host, `${link}/file/${recordIdOf(name)}?code=${code}`);
      // The sticker lies in the middle.
      expect(await offFrom(topOf(picture), file), name).toBeLessThan(ALIKE);
      // The whole picture must differ clearly, for the sticker is in the client's file but was not
      // on the screen.
      expect(await offFrom(picture, file), name).toBeGreaterThan(50);
    }
  });
});
