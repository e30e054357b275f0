/*
 * Goes through the album wizard from its first step to the finished album, then asks the service
 * what was made. The drive is left unbound at first, so that the wizard has to stop the user and
 * let them go on after the grant. What the steps have set is checked after the app has quit.
 */
import { resolve } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { grantOnPage, startTestService } from '../support/album-service';
import { removeDataDir } from '../support/app';
import { machineOf } from '../support/machine';

const service = await startTestService();
afterAll(service.close);

test('an impatient user gets one album, with an opening, a logo and a way in for others', async () => {
  const phone = '13800138000';
  const { user, dataDir, start } = await machineOf(service, phone);
  // Asks for the grant early but leaves it open, so the first attempt at the next step is refused.
  const { data: grant } = await user.ask('authorizePan', { args: { phone } });
  const app = await start();
  const { page, desktop } = app;
  const button = (name: string) => page.getByRole('button', { name });
  await button('云空间').first().click();
  await button('创建相册').first().click();
  await page.getByLabel('相册名称').fill('婚礼');
  await button('下一步').click();
  await page.getByText('请先在用户中心绑定百度网盘，再建相册').waitFor();
  // Grants it outside the app, by the request id in the address; the wizard must notice when the
  // step is tried again.
  await grantOnPage(service.host, new URL(grant!.authUrl).searchParams.get('request')!);
  // Slow answers let the second press of the double click fall while the first is still at work.
  // One album in the list below shows that it made no other.
  service.switches.delayMs = 100;
  await button('下一步').dblclick();
  await page.getByText('开场素材已就绪').waitFor();
  service.switches.delayMs = 0;
  await button('下一步').click();

  desktop.openFiles = () => [resolve('resources/icon.png')];
  await page.getByRole('button', { name: '上传', exact: true }).click();
  await button('调整 icon').click();
  await page.getByRole('button', { name: 'icon', exact: true }).first().focus();
  // Three steps left and, below, three up must bring the logo to what the service calls top-left.
  for (let press = 0; press < 3; press++) await page.keyboard.press('Shift+ArrowLeft');
  for (let press = 0; press < 3; press++) await page.keyboard.press('Shift+ArrowUp');
  await button('确认').click();
  await button('下一步').click();
  await button('下一步').click();
  await button('复制邀请码').waitFor();
  await button('下一步').click();
  await page.getByText('水印：已配置 1 个').waitFor();
  await button('确定创建').click();
  await page.getByRole('tab', { name: '协作与流程', selected: true }).waitFor();
  await app.quit();

  const { data: albums } = await user.ask('listAlbums', { args: { scope: 'all' } });
  expect(albums).toMatchObject([{ albumName: '婚礼', enableManualRetouch: true }]);
  const args = { albumId: albums![0].albumId };
  expect((await user.ask('findAlbum', { args })).data).toMatchObject({
    isOpenScreen: true,
    openScreenImage: 'official/open-screen.jpg',
  });
  expect((await user.ask('listWatermarkImages', { args })).data).toMatchObject([{ position: 'top-left' }]);
  await removeDataDir(dataDir);
});
