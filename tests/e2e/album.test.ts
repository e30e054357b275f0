/*
 * Follows guests' photos from the service to the disks of the users' machines and back. Photos are
 * known by their local names, which localOriginalName makes from the service's record id and the
 * file's name. The first test has two machines share an album, one after the other; the second has
 * one machine whose folder is moved while the app runs. Both end by checking that the right photos
 * count as finished.
 */
import { copyFile, mkdir, readdir, rename, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { localOriginalName } from '#shared/album-photo-names';
import { shareAlbum, startTestService } from '../support/album-service';
import { removeDataDir } from '../support/app';
import { machineOf } from '../support/machine';
import { closed } from '../support/screen';

const service = await startTestService();
afterAll(service.close);

test('guests’ photos come to two machines; one that is sent back is finished at both', async () => {
  const studio = await machineOf(service, '13800138000');
  const laptop = await machineOf(service, '13900139000');
  const albumId = await shareAlbum(studio.user, laptop.user);
  const names = [];
  // Three guests send the same file name, and the record id alone keeps their photos apart on
  // disk.
  for (let guest = 0; guest < 3; guest++) {
    const recordId = await service.addOriginal(albumId, 'resources/icon.png', 'IMG_1.png');
    names.push(localOriginalName(recordId, 'IMG_1.png'));
  }
  // The folder isn't there before the first photo comes. An empty list in its place lets a poll go
  // on instead of failing.
  const originals = ({ dataDir }: typeof studio) =>
    readdir(join(dataDir, 'Pictures/Orvane Tavio', `婚礼 (${albumId})`)).catch(() => []);

  const first = await studio.start();
  await first.page.getByText('婚礼', { exact: true }).click();
  await first.page.getByRole('tab', { name: '照片管理' }).click();
  const photo = (name: string) => first.page.getByRole('option', { name, exact: true });
  for (const name of names) await photo(name).getByText('待修').waitFor();
  expect((await originals(studio)).sort()).toEqual(names);

  // The pointer goes over the photo first, as the check mark belongs to its cell.
  await photo(names[1]).hover();
  await photo(names[1]).locator('.cell-check').click();
  await first.page.getByRole('button', { name: '导出并回传' }).click();
  await first.page.getByRole('button', { name: '开始导出' }).click();
  await first.page.getByRole('button', { name: '完成' }).click();
  await photo(names[1]).getByText('已回传').waitFor();
  // A photo that wasn't checked must still wait for its retouching.
  expect(await photo(names[0]).getByText('待修').count()).toBe(1);
  await first.quit();

  const second = await laptop.start();
  await second.page.getByText('婚礼', { exact: true }).click();
  // The one finished at the studio is not fetched here: of three originals, the first and third
  // arrive.
  await expect.poll(() => originals(laptop)).toEqual([names[0], names[2]]);
  await second.quit();
  for (const { dataDir } of [studio, laptop]) await removeDataDir(dataDir);
});

test('photos whose folder was moved stay the same ones, and no copy of them goes up in their place', async () => {
  const studio = await machineOf(service, '13700137000');
  // The user shares the album with themselves, as this test needs just one machine.
  const albumId = await shareAlbum(studio.user, studio.user);
  const names: string[] = [];
  for (const name of ['a.png', 'b.png']) {
    names.push(localOriginalName(await service.addOriginal(albumId, 'resources/icon.png', name), name));
  }
  const home = join(studio.dataDir, 'Pictures/Orvane Tavio', `婚礼 (${albumId})`);
  const app = await studio.start();
  const { page } = app;
  const photo = (name: string) => page.getByRole('option', { name, exact: true });
  await page.getByText('婚礼', { exact: true }).click();
  await page.getByRole('tab', { name: '照片管理' }).click();
  for (const name of names) await photo(name).getByText('待修').waitFor();
  await photo(names[0]).click();
  await page.keyboard.press('4');

  const drive = join(studio.dataDir, 'drive');
  await mkdir(drive);
  // The folder changes both its place and its name, so neither can lead the app to the photos.
  await rename(home, join(drive, '原图'));
  const backup = join(studio.dataDir, 'backup');
  await mkdir(backup);
  // A copy with the name of an original and the same picture, in another folder.
  await copyFile('resources/icon.png', join(backup, names[0]));
  // Sets its times to one second after the start of 1970, so that the date tells it from the
  // original.
  await utimes(join(backup, names[0]), 1, 1);

  // The folder above the moved one is chosen; the app has to find the photos one level down, as
  // the path shown afterwards proves.
  app.desktop.openFolder = () => drive;
  await page.getByRole('button', { name: '云空间联动' }).click();
  await page.getByRole('dialog').getByRole('button', { name: /婚礼/ }).click();
  await page.getByText(`相册目录：${join(drive, '原图')}`).waitFor();
  await page.getByRole('dialog').getByRole('button', { name: '关闭' }).click();
  // It would take the drop.
  await closed(app);
  await app.dropFiles([backup], { x: 600, y: 400 });
  // Two originals and the copy: the dropped file gets an entry of its own and replaces neither.
  await expect.poll(() => page.getByRole('option').count()).toBe(3);
  await photo(names[1]).hover();
  await photo(names[1]).locator('.cell-check').click();
  // Takes in the copy as well. Three are exported, but two go back, and the export list must say
  // why the third did not.
  await page.getByRole('button', { name: '全选' }).click();
  await page.getByRole('button', { name: '导出并回传' }).click();
  await page.getByRole('button', { name: '开始导出' }).click();
  await page.getByRole('button', { name: '完成' }).waitFor();
  await page.getByRole('button', { name: '完成' }).click();
  await page.getByRole('button', { name: '导出列表' }).click();
  await page.getByRole('tab', { name: '导出完成' }).click();
  await page.getByRole('dialog').getByText('1 张是相册原图的副本，没有回传').waitFor();
  const finished = async () => (await studio.user.ask('listFinished', { args: { albumId } })).data;
  // Sorted, so that the order in which the two were finished doesn't matter.
  await expect.poll(async () => (await finished())?.toSorted()).toEqual(names);
  await app.quit();
  await removeDataDir(studio.dataDir);
});
