/*
 * Follows an album from its creation to the shared page, with a local service in place of the real
 * one. The test prepares the album and its finished photos as the user, then does the packing in
 * the app. The app is started twice, before and after the network drive is bound.
 */
import { afterAll, expect, test } from 'vitest';
import { localOriginalName } from '#shared/album-photo-names';
import { grantOnPage, readPage, startTestService } from '../support/album-service';
import { removeDataDir } from '../support/app';
import { machineOf } from '../support/machine';

const service = await startTestService();
afterAll(service.close);

test('an album that lacks nothing is packed, and its link shows the photos', async () => {
  const { user, dataDir, start } = await machineOf(service, '13800138000');
  const times = { activityStartTime: '2026-05-01T10:00:00Z', activityEndTime: '2026-05-02T10:00:00Z' };
  const { data: album } = await user.ask('createAlbum', {
    args: { albumName: '婚礼', ...times, enableManualRetouch: true, enableAiRetouch: false },
  });
  const { albumId } = album!;
  const file = 'resources/icon.png';
  // The same name twice is intended. Both photos must survive the packing, and the page at the end
  // lists the second one as IMG_1-2.png.
  for (const name of ['IMG_1.png', 'IMG_1.png']) {
    const originalFileName = localOriginalName(await service.addOriginal(albumId, file, name), name);
    await user.upload('uploadFinished', { file, args: { albumId, originalFileName, fileName: name } });
  }

  const app = await start();
  const { page } = app;
  await page.getByText('婚礼', { exact: true }).click();
  await page.getByRole('tab', { name: '分享与打包' }).click();
  await page.getByText('已有 2 张回传成片可打包').waitFor();
  await page.getByText('百度网盘未绑定').waitFor();
  const pack = page.getByRole('button', { name: '开始打包' });
  // Two photos are ready at this point, yet packing stays closed while no drive is bound.
  expect(await pack.isDisabled()).toBe(true);
  await page.getByRole('button', { name: '去设置' }).last().click();
  await page.getByRole('heading', { name: '水印设置' }).waitFor();

  const { data } = await user.ask('authorizePan', { args: { phone: '13800138000' } });
  // Grants the request on the service's side, identified by the request parameter of the returned
  // address, without opening a browser.
  await grantOnPage(service.host, new URL(data!.authUrl).searchParams.get('request')!);
  await app.quit();
  const next = await start();
  await next.page.getByText('婚礼', { exact: true }).click();
  await next.page.getByRole('tab', { name: '分享与打包' }).click();
  await next.page.getByRole('button', { name: '开始打包' }).click();
  await next.page.getByText('打包成功').waitFor();
  const link = await next.page.getByText(`${service.address}share/`).innerText();
  const code = await next.page.getByText('提取码').locator('strong').innerText();
  const shown = await readPage(service.host, `${link}?code=${code}`);
  // Takes the text of each title attribute, without the attribute itself, so both the names and
  // their order are compared.
  expect(shown.match(/(?<=title=")[^"]+/g)).toEqual(['IMG_1.png', 'IMG_1-2.png']);
  await next.quit();
  await removeDataDir(dataDir);
});
