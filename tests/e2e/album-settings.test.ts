/*
 * Changes an album in the app's settings and asks the service, as the same user, what has arrived.
 * The form has no save button to press: the tests wait for the saved notice, or poll the service
 * where they leave the page at once. Both tests share one service and keep apart by their phone
 * numbers, so each has its own user and album. The service closes after the last of them.
 */
import { resolve } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { ALBUM_FORM } from '#shared/album-details';
import { startTestService } from '../support/album-service';
import { removeDataDir } from '../support/app';
import { drag } from '../support/drag';
import { machineOf } from '../support/machine';

const service = await startTestService();
afterAll(service.close);

test('what is typed is saved by itself, beside what somebody else has changed, and on leaving', async () => {
  const { user, dataDir, start } = await machineOf(service, '13800138000');
  // The start has seven seconds in it. Saving another field must not round it to the minute, which
  // the comparison with the first `detail` below would show.
  const times = {
    activityStartTime: '2026-05-01T02:00:07.000Z',
    activityEndTime: '2026-05-02T10:00:00.000Z',
  };
  const { data: album } = await user.ask('createAlbum', {
    args: { albumName: '婚礼', ...times, enableManualRetouch: true, enableAiRetouch: false },
  });
  const args = { albumId: album!.albumId };
  const detail = async () => (await user.ask('findAlbum', { args })).data!;
  const { activityStartTime, activityEndTime } = await detail();
  const app = await start();
  const { page } = app;
  await page.getByText('婚礼', { exact: true }).click();
  await page.getByRole('tab', { name: '相册设置' }).click();
  await page.getByLabel('相册地址').fill('杭州');
  // The service is asked after this notice, as before it the address may still be on its way.
  await page.getByText(/已保存 · /).waitFor();
  expect(await detail()).toMatchObject({ albumAddress: '杭州', activityStartTime, activityEndTime });

  // Eleven characters five times make 55; the Backspace further down leaves 54.
  const albumName = '林小满与陈知远的婚礼，'.repeat(5);
  // The later fields win over those of ALBUM_FORM. The address is given again, so that this update
  // doesn't undo what the page has just saved.
  const elsewhere = { ...ALBUM_FORM, albumName, albumAddress: '杭州', ...times };
  await user.ask('updateAlbumDetail', { args: { ...args, ...elsewhere } });
  await page.getByLabel('相册详情').fill('欢迎');
  // The page still had the old name while the description was typed. Pressing the notice must
  // bring in the new name and keep the description, so both are looked for at the service.
  await page.getByRole('button', { name: /其他人修改/ }).click();
  await page.getByText(/已保存 · /).waitFor();
  const name = page.getByLabel('相册名称');
  expect(await name.inputValue()).toBe(albumName);
  expect(await detail()).toMatchObject({ albumName, description: '欢迎' });
  await name.press('End');
  await name.press('Backspace');
  // Polled instead of waiting for the notice, which may still stand there from the save before.
  await expect.poll(detail).toMatchObject({ albumName: albumName.slice(0, -1) });

  await page.getByRole('button', { name: '相册主题' }).click();
  await page.getByRole('button', { name: '海边日落' }).click();
  await page.getByText('已切换为「海边日落」').waitFor();
  await page.getByRole('button', { name: '开启修图' }).click();
  await page.evaluate(`(() => {
    const { updateAlbumRetouch } = api.cloudLink;
    api.cloudLink.updateAlbumRetouch = async () => {
      Object.assign(api.cloudLink, { updateAlbumRetouch });
      return { ok: false, message: '请稍后再试' };
    };
  })()`);
  await page.getByLabel('暂不开启修图').click();
  // The message of the failure is itself a button, and pressing it sends the same choice again.
  // The album began with retouching on, so false at the service proves that the second try went
  // through.
  await page.getByRole('button', { name: '请稍后再试' }).click();
  await page.getByText(/已保存 · /).waitFor();
  expect(await detail()).toMatchObject({ enableManualRetouch: false });

  await page.getByRole('button', { name: '浏览设置' }).click();
  await page.getByLabel('手动设置浏览量').fill('120');
  await page.getByLabel('手动设置浏览量').press('Enter');
  await page.getByRole('button', { name: '相册详情设置' }).click();
  await page.getByLabel('相册地址').fill('上海');
  // Leaves the form right after typing, without waiting for the notice: the address has to be sent
  // on the way out.
  await page.getByRole('tab', { name: '照片管理' }).click();
  // The theme was chosen several saves ago, and none of them may have put it back.
  await expect.poll(detail).toMatchObject({ albumAddress: '上海', albumThemeId: 3 });
  await expect
    .poll(async () => (await user.ask('getAlbumViewSettings', { args })).data)
    .toMatchObject({ manualViewCount: 120 });

  await page.getByRole('tab', { name: '相册设置' }).click();
  await page.getByRole('button', { name: '照片分类' }).click();
  await page.getByPlaceholder('新分类名称').fill('仪式');
  await page.keyboard.press('Enter');
  // nth counts from 0, so this is the second row, the new category; the default one comes first.
  await page.getByRole('button', { name: '重命名' }).nth(1).click();
  // Nothing is cleared beforehand, so the old name must be selected when the field opens, or the
  // two would run together.
  await page.keyboard.type('外景');
  await page.keyboard.press('Enter');
  await page.getByText('外景').waitFor();
  await page.getByRole('button', { name: '重命名' }).nth(1).click();
  await page.getByRole('button', { name: '保存' }).dblclick();
  await page.getByRole('button', { name: '相册详情设置' }).click();
  await page.getByLabel('相册地址').fill('苏州');
  // Quits with the address just typed: it must be at the service once the app is gone.
  await app.quit();
  expect(await detail()).toMatchObject({ albumAddress: '苏州' });
  // Arrays must match in length too, so a category lost or added by the double press fails here.
  const { data: categories } = await user.ask('listAlbumCategories', { args });
  expect(categories, 'the second press reached a button that came under the pointer').toMatchObject([
    { isDefault: true },
    { categoryName: '外景', isDefault: false },
  ]);
  await removeDataDir(dataDir);
});

test('a sticker stays where the hand has put it, though the page is left at once', async () => {
  const { user, dataDir, start } = await machineOf(service, '13800138001');
  const times = { activityStartTime: '', activityEndTime: '' };
  const { data: album } = await user.ask('createAlbum', {
    args: { albumName: '婚礼', ...times, enableManualRetouch: true, enableAiRetouch: false },
  });
  const args = { albumId: album!.albumId };
  const app = await start();
  const { page, desktop } = app;
  const button = (name: string) => page.getByRole('button', { name });
  await page.getByText('婚礼', { exact: true }).click();
  await page.getByRole('tab', { name: '相册设置' }).click();
  await button('动态装饰水印').click();
  // Answers the file dialog with the picture, by its whole path.
  desktop.openFiles = () => [resolve('resources/icon.png')];
  // Pressed by key and not clicked, to see below that the focus is still on this button after the
  // upload.
  await button('上传 PNG').press('Enter');
  await page.getByText('已上传「icon」').waitFor();
  // Whoever works by keyboard keeps their place.
  const focused = () => page.evaluate<string>('document.activeElement.textContent');
  await expect.poll(focused).toContain('上传 PNG');
  await button('icon 点击添加到相册').click();
  await page.getByText(/已添加「icon」/).waitFor();
  await button('自由（兼容）').click();
  await page.getByRole('alertdialog').getByRole('button', { name: '切换' }).click();
  await page.getByText('已切换为自由（兼容）模式').waitFor();
  await page.getByRole('tab', { name: '竖图' }).click();

  // It is a fifth as wide as the photo.
  const { x, y, width, height } = (await button('icon #').boundingBox())!;
  // Taken by its middle and moved left by its own width, the sticker goes from 0.5 to 0.5 − 0.2 =
  // 0.3 of the photo's width.
  const from = { x: x + width / 2, y: y + height / 2 };
  await drag(page, from, { x: from.x - width, y: from.y });
  await page.getByRole('tab', { name: '照片管理' }).click();
  const placed = async () => (await user.ask('listAlbumDecorations', { args })).data![0];
  // One digit of precision allows less than 0.05 either way, which the old 0.5 is well outside of.
  await expect.poll(async () => (await placed()).variants?.portrait?.posX).toBeCloseTo(0.3, 1);
  // The move was made on the portrait tab, so the common position stays in the middle.
  expect(await placed()).toMatchObject({ posX: 0.5, geometry: null });
  await app.quit();
  await removeDataDir(dataDir);
});
