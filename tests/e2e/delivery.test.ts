import { afterAll, expect, test } from 'vitest';
import { localOriginalName } from '#shared/album-photo-names';
import { shareAlbum, startTestService } from '../support/album-service';
import { removeDataDir } from '../support/app';
import { machineOf } from '../support/machine';
import { button } from '../support/screen';

const service = await startTestService();
afterAll(service.close);

const PHOTOS = 40;

test('two photographers retouch one album, and never the same photo', async () => {
  const studio = await machineOf(service, '13800138000');
  const laptop = await machineOf(service, '13900139000');
  const albumId = await shareAlbum(studio.user, laptop.user);
  const names: string[] = [];
  for (let number = 1; number <= PHOTOS; number++) {
    // Two cameras have called theirs alike.
    const name = `IMG_${Math.max(2, number)}.jpg`;
    names.push(
      localOriginalName(await service.addOriginal(albumId, 'tests/fixtures/astronaut.jpg', name), name),
    );
  }
  const finished = async () => (await studio.user.ask('listFinished', { args: { albumId } })).data;
  const claims = async () => {
    const { data } = await studio.user.ask('listClaims', { args: { albumId } });
    return data!.map(({ fileName }) => fileName).sort();
  };

  async function startRetouching(machine: typeof studio, photos: number) {
    const app = await machine.start();
    const { page } = app;
    await page.getByText('婚礼', { exact: true }).click();
    await page.getByRole('tab', { name: '照片管理' }).click();
    await page.getByText(`全部本地${photos}`).waitFor();
    await page.getByRole('tab', { name: '精修' }).click();
    return {
      ...app,
      bar: page.locator('.task-bar'),
      photo: (name: string) => page.getByRole('option', { name }),
    };
  }
  /** Nothing is sent before the photo has opened. */
  async function sendBack(app: typeof first) {
    await expect.poll(() => button(app, '预设').isEnabled()).toBe(true);
    await app.page.keyboard.press('Control+Enter');
  }
  const first = await startRetouching(studio, PHOTOS);
  await first.bar.getByText(`第 1 / ${PHOTOS} 张`).waitFor();
  await expect.poll(claims).toEqual([names[0]]);
  await sendBack(first);
  await first.bar.getByText(`第 1 / ${PHOTOS - 1} 张`).waitFor();
  expect(await finished()).toEqual([names[0]]);
  await expect.poll(claims).toEqual([names[1]]);

  const second = await startRetouching(laptop, PHOTOS - 1);
  await second.page.getByRole('tab', { name: '协作与流程' }).click();
  await second.page.getByText('1 张照片正被其他机器修').waitFor();
  await second.page.getByText('当前有 2 台机器绑定本相册（可能重复修同一张）').waitFor();
  await second.page.getByRole('button', { name: '开始精修' }).click();
  await second.photo(names[1]).click();
  await second.bar.getByText(`「${names[1]}」已被`).waitFor();
  await sendBack(second);
  await second.bar.getByText('跳过').click();
  await expect.poll(claims).toEqual([names[1], names[2]]);
  await sendBack(second);
  await second.bar.getByText(`第 2 / ${PHOTOS - 2} 张`).waitFor();
  expect(await finished()).toEqual([names[0], names[2]]);

  // The first machine dies with its claim.
  await first.kill();
  await second.photo(names[1]).click();
  await second.bar.getByText(`「${names[1]}」已被`).waitFor();
  await second.photo(names[5]).click();
  service.clock.now += 120_000;
  await second.photo(names[1]).click();
  await expect.poll(claims).toEqual([names[1]]);
  await sendBack(second);
  await second.bar.getByText(`第 1 / ${PHOTOS - 3} 张`).waitFor();
  expect(await finished()).toEqual([names[0], names[2], names[1]]);

  await second.page.getByRole('button', { name: '云空间联动' }).click();
  const link = second.page.getByRole('dialog', { name: '云空间联动' });
  await link.getByText(`回传${names[1]}成功`).waitFor();
  await link.getByRole('button', { name: '解除绑定' }).click();
  await second.page.getByRole('alertdialog').getByRole('button', { name: '解除绑定' }).click();
  await link.getByText('选择已开启「人工修图」的相册并绑定').waitFor();
  await expect.poll(claims).toEqual([]);
  await second.quit();
  for (const { dataDir } of [studio, laptop]) await removeDataDir(dataDir);
});
