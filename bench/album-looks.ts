/*
 * Times the album settings page in the real window: presses of its buttons, then the gaps between
 * frames while letters are typed and while a logo and a sticker are dragged. `openAlbum` comes
 * first, since the page has nothing to show or drag before an album with a logo and stickers is
 * open. The steps share one window and start from the state the step before left, so their order
 * matters. `press` reads its clock inside the page, which keeps the way to and from the window out
 * of its number.
 */
import { resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { medianRow, p95Row, type Benchmark } from './measure';
import { atPointerPace, openWindow, type Window } from './open-window';

/**
 * Gives 7 values for the page itself and 7 × 6 = 42 for the sections.
 */
const ROUNDS = 7;
const MOVES = 300;
const LETTERS = 120;
/**
 * `press` compares these with the start of a button's text and takes the first match, so they have
 * to agree with the captions on the page.
 */
const SECTIONS = ['浏览设置', '开场素材', '相册主题', '水印设置', '动态装饰水印', '照片分类'];

/** The album's settings page beside its service, in the real window. */
export const albumLooks: Benchmark = {
  name: 'album-looks',
  title: 'Album settings',
  async measure() {
    const window = await openWindow();
    try {
      await openAlbum(window);
      const pages = [];
      const sections = [];
      for (let round = 0; round < ROUNDS; round++) {
        // `press` looks for the selector from the first frame on, then waits one more, because a
        // requestAnimationFrame callback runs before its frame is painted. An instant answer thus
        // still costs two frames, some 17 to 33 ms at 60 Hz.
        pages.push(await press(window, '相册设置', '.section input'));
        for (const section of SECTIONS) sections.push(await press(window, section, '.section > *'));
        // The times of this press and the next are dropped. They lead away to `.retouch`, from
        // where the next round sets out.
        await press(window, '相册详情设置', '.section input');
        await press(window, '精修', '.retouch');
        await pause(300);
      }
      await press(window, '相册设置', '.section input');
      const { x, y } = await window.find('.section textarea');
      // The click puts the focus into the text area; without it the letters would not land there.
      await window.mouse('mousePressed', x + 20, y + 10);
      await window.mouse('mouseReleased', x + 20, y + 10);
      const typing = await window.measureFrames(() =>
        atPointerPace(LETTERS, () => window.type('a').then(() => pause(80))),
      );
      // Lost letters would make the frames look better than they are. The whole length is
      // compared, so the field has to be empty before the typing.
      const typed = await window.evaluate<number>(`document.querySelector('.section textarea').value.length`);
      if (typed !== LETTERS) throw new Error(`${typed} letters came`);
      await press(window, '水印设置', '.overlay');
      const logo = await dragAbout(window, '.overlay');
      await press(window, '动态装饰水印', '.sticker');
      const sticker = await dragAbout(window, '.sticker');
      return [
        medianRow('click: the page with its first section', pages, 150),
        medianRow('click: another section', sections, 150),
        p95Row('typing while it saves: time between frames', typing, 17),
        p95Row('dragging a logo: time between frames', logo, 17),
        p95Row('dragging a sticker: time between frames', sticker, 17),
      ];
    } finally {
      await window.close();
    }
  },
};

/** With a logo, and with as many stickers as it can have. */
async function openAlbum({ evaluate, until, find }: Window) {
  await find('.retouch');
  // The ten stickers share one library picture. Their posX runs from 0.05 to 0.05 + 9 / 11 ≈ 0.87
  // in steps of about 0.09, slightly more than the widthRatio of 0.08, so they lie side by side.
  await evaluate(`(async () => {
    const { token } = JSON.parse(localStorage.getItem('orvane.auth.v1'));
    const { cloudLink } = api;
    const times = { activityStartTime: '2026-05-01T00:00:00Z', activityEndTime: '2026-05-02T00:00:00Z' };
    const modes = { enableManualRetouch: true, enableAiRetouch: false };
    const { data: album } = await cloudLink.createAlbum(token, { albumName: '测速', ...times, ...modes });
    const { albumId } = album;
    const picture = ${JSON.stringify(resolve('resources/icon.png'))};
    await cloudLink.uploadWatermarkImage(token, albumId, picture, 'center');
    const { data: sticker } = await cloudLink.uploadStickerToLibrary(token, picture, 'icon.png');
    for (let i = 0; i < 10; i++) {
      const place = { posX: 0.05 + i / 11, posY: 0.1, widthRatio: 0.08, heightRatio: 0 };
      const look = { geometry: null, rotation: 0, opacity: 1, zIndex: i };
      await cloudLink.addDecorationToAlbum(token, { albumId, libraryId: sticker.id, ...place, ...look });
    }
    document.querySelector('header button').click();
  })()`);
  // Document order puts parents before children, so this takes the outermost element whose whole
  // text is the album's name.
  await until(`
    const name = [...document.querySelectorAll('.home *')].find((e) => e.textContent.trim() === '测速');
    name?.click();
    return Boolean(name);`);
  await find('.workspace');
}

/** From the press until what it asks for is drawn. */
const press = ({ evaluate }: Window, name: string, selector: string) =>
  evaluate<number>(`(async () => {
    const frame = () => new Promise(requestAnimationFrame);
    const named = [...document.querySelectorAll('button')].filter((b) => b.textContent.startsWith('${name}'));
    const start = performance.now();
    for (const type of ['mousedown', 'click']) {
      named[0].dispatchEvent(new MouseEvent(type, { bubbles: true }));
    }
    await frame();
    while (!document.querySelector('${selector}')) await frame();
    await frame();
    return performance.now() - start;
  })()`);

/**
 * Moves the element up to 80 px sideways and 40 px up or down around its centre. The two periods
 * differ, 2π × 20 ≈ 126 against 2π × 13 ≈ 82 counts of `move`, so the path is not one line run to
 * and fro.
 */
async function dragAbout(window: Window, selector: string): Promise<number[]> {
  const { x, y, width, height } = await window.find(selector);
  const centre = [x + width / 2, y + height / 2] as const;
  await window.mouse('mousePressed', ...centre);
  const frames = await window.measureFrames(() =>
    atPointerPace(MOVES, (move) =>
      window.mouse('mouseMoved', centre[0] + 80 * Math.sin(move / 20), centre[1] + 40 * Math.cos(move / 13)),
    ),
  );
  // Let go where it was taken, so the drag ends without an offset.
  await window.mouse('mouseReleased', ...centre);
  await pause(500);
  return frames;
}
