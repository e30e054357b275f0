import { existsSync } from 'node:fs';
import { readFile, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { ALBUM_FORM } from '#shared/album-details';
import type { AlbumViewSettings } from '#shared/cloud-album-types';
import { signInTo, startTestService } from '../../tests/support/album-service';

const service = await startTestService();
afterAll(service.close);
const owner = await signInTo(service, 'studio', '13800138000');
const helper = await signInTo(service, 'laptop', '13900139000');
const picture = 'resources/icon.png';
const times = {
  activityStartTime: '2026-05-01T10:00:00+08:00',
  activityEndTime: '2026-05-02T10:00:00+08:00',
};
const fileOf = (key: string) => join(service.folder, 'files', key);

let albumId: number;
beforeEach(async () => {
  const modes = { enableManualRetouch: true, enableAiRetouch: false };
  const { data } = await owner.ask('createAlbum', { args: { albumName: '婚礼', ...times, ...modes } });
  albumId = data!.albumId;
  await helper.ask('joinAlbumByInviteCode', { args: { inviteCode: data!.invitationCode } });
});
const detail = async () => (await owner.ask('findAlbum', { args: { albumId } })).data!;

test('a change counts on the state that it was made on, and only the owner makes one', async () => {
  const { updatedAt: expectedUpdatedAt } = await detail();
  const args = { ...ALBUM_FORM, albumId, albumName: '新名', ...times, albumAddress: '杭州' };
  const locked = { ...args, hasPassword: true, password: '1234', expectedUpdatedAt };
  const { data } = await owner.ask('updateAlbumDetail', { args: locked });
  expect(await detail()).toMatchObject({ albumName: '新名', password: '1234', updatedAt: data!.updatedAt });
  const late = await owner.ask('updateAlbumRetouch', {
    args: { albumId, mode: 'ai', albumName: '', expectedUpdatedAt },
  });
  expect(late).toMatchObject({ ok: false, message: expect.stringContaining('其他人修改') as string });
  const open = { ...args, hasPassword: false, password: '1234' };
  expect(await helper.ask('updateAlbumDetail', { args: open })).toMatchObject({ ok: false });
  await owner.ask('updateAlbumDetail', { args: open });
  expect(await detail()).toMatchObject({ hasPassword: false, password: '', enableManualRetouch: true });
});

test('a replaced picture goes, unless it is used elsewhere or belongs to somebody else', async () => {
  const upload = async (who: typeof owner) =>
    (await who.upload('uploadOssFile', { file: picture })).data!.url!;
  const [first, second, foreign] = [await upload(owner), await upload(owner), await upload(helper)];
  const write = (fields: object) =>
    owner.ask('updateAlbumMedia', { args: { albumId, albumName: '', ...fields } });
  await write({ openScreenImage: first, isOpenScreen: true, shareCoverImage: first, prefaceImage: foreign });
  await write({ openScreenImage: second, prefaceImage: '' });
  expect([first, second, foreign].map((key) => existsSync(fileOf(key)))).toEqual([true, true, true]);
  await write({ shareCoverImage: '../../service.db' });
  await write({ shareCoverImage: '' });
  expect([existsSync(fileOf(first)), existsSync(fileOf(second))]).toEqual([false, true]);
  expect(await detail()).toMatchObject({ isOpenScreen: true, openScreenImage: second, prefaceImage: '' });
});

test('what only has the name of a picture, or is cut off, is refused and not kept', async () => {
  const photo = await readFile('resources/album/official/preface.jpg');
  const file = join(service.folder, 'cover.jpg');
  const kept = () => readdir(join(service.folder, 'files/users', String(owner.userId)));
  const before = await kept();
  for (const content of ['<html>', photo.subarray(0, photo.length / 2)]) {
    await writeFile(file, content);
    const position = 'center' as const;
    const answers = [
      await owner.upload('uploadOssFile', { file }),
      await owner.upload('uploadWatermarkImage', { file, args: { albumId, position } }),
    ];
    expect(answers).toMatchObject([{ ok: false }, { ok: false }]);
  }
  expect(await kept()).toEqual(before);
});

test('a photo with stray bytes, which every browser shows, is taken and shown', async () => {
  const photo = await readFile('resources/album/official/preface.jpg');
  const frame = photo.findIndex((byte, at) => byte === 0xff && [0xc0, 0xc2].includes(photo[at + 1]));
  const file = join(service.folder, 'stray.jpg');
  await writeFile(file, Buffer.concat([photo.subarray(0, frame), Buffer.alloc(3), photo.subarray(frame)]));
  const { data } = await owner.upload('uploadOssFile', { file });
  const { device, token } = owner;
  expect(await device.readMedia({ token, key: data!.url!, edge: 100 })).toMatchObject({ ok: true });
});

test('view settings begin with their defaults, and hold whole numbers', async () => {
  const read = async () => (await helper.ask('getAlbumViewSettings', { args: { albumId } })).data!;
  const before = await read();
  expect(before).toMatchObject({ id: 0, displayEnabled: true, manualViewCount: 0 });
  const args: AlbumViewSettings = {
    ...{ id: 0, albumId, estimatedIncrease: 0 },
    displayEnabled: false,
    manualViewCount: 12,
    autoIncreaseEnabled: true,
    increaseHours: 2.7,
    hourlyIncreaseRate: 10,
  };
  const { data } = await owner.ask('updateAlbumViewSettings', { args });
  expect(data).toEqual({ ...args, id: data!.id, increaseHours: 2, estimatedIncrease: 20 });
  expect(data!.id).toBeGreaterThan(0);
  expect(await read()).toEqual(data);
  await owner.ask('updateAlbumViewSettings', { args: { ...data!, manualViewCount: -3 } });
  expect(await read()).toEqual({ ...data, manualViewCount: 0 });
});

test('a logo comes into the library, and from there onto other albums', async () => {
  const args = { albumId, position: 'center' as const };
  const { data: logo } = await owner.upload('uploadWatermarkImage', { file: picture, args });
  const { data: library } = await owner.ask('listUserWatermarkImages');
  expect(library).toMatchObject([{ name: 'icon', ossKey: logo!.ossKey }]);
  await owner.ask('updateWatermarkImage', {
    args: { id: logo!.id, position: 'top-left', opacity: 0.5, scale: 0.2 },
  });
  await owner.ask('reuseWatermarkImage', { args: { albumId, source: library![0] } });
  const ofAlbum = async () => (await helper.ask('listWatermarkImages', { args: { albumId } })).data!;
  expect(await ofAlbum()).toMatchObject([
    { position: 'top-left', opacity: 0.5, scale: 0.2 },
    { position: 'center', opacity: 1, scale: 0.1 },
  ]);
  expect(await helper.ask('deleteWatermarkImage', { args: { id: logo!.id } })).toMatchObject({ ok: false });
  expect(await helper.ask('reuseWatermarkImage', { args: { albumId, source: library![0] } })).toMatchObject({
    ok: false,
  });
  await owner.ask('deleteWatermarkImage', { args: { id: logo!.id } });
  expect([(await ofAlbum()).length, existsSync(fileOf(logo!.ossKey!))]).toEqual([1, true]);
  expect((await owner.ask('listUserWatermarkImages')).data).toHaveLength(1);
});

test('photos keep their category when another one becomes the default, and outlive a deleted one', async () => {
  const recordId = await service.addOriginal(albumId, picture, 'a.png');
  const list = async () => (await owner.ask('listAlbumCategories', { args: { albumId } })).data!;
  const create = async (categoryName: string) =>
    (await owner.ask('createAlbumCategory', { args: { albumId, categoryName } })).ok;
  expect([await create('外景'), await create(' 外景 '), await create(' ')]).toEqual([true, false, false]);
  const [first, second] = await list();
  await owner.ask('setDefaultAlbumCategory', { args: { ...second, albumId } });
  expect((await list()).find(({ isDefault }) => isDefault)?.categoryName).toBe('外景');
  const move = (categoryId: number) =>
    owner.ask('moveToCategory', { args: { albumId, categoryId, fileNames: [`${recordId}_a.png`] } });
  expect((await move(first.id)).data).toMatchObject({ moved: 0 });

  const remove = async (categoryId: number) =>
    (await owner.ask('deleteAlbumCategory', { args: { categoryId } })).ok;
  expect([await remove(second.id), await remove(first.id)]).toEqual([false, true]);
  expect((await move(second.id)).data).toMatchObject({ moved: 1 });
});

test('members see each other without their numbers, until the owner removes them', async () => {
  const members = async (who: typeof owner) =>
    (await who.ask('listAlbumMembers', { args: { albumId } })).data;
  expect(await members(owner)).toMatchObject([{ isOwner: true }, { isOwner: false, phone: '13900139000' }]);
  expect(await members(helper)).toMatchObject([
    { nickName: '138****8000', phone: '138****8000' },
    { nickName: '139****9000', phone: '139****9000' },
  ]);
  const args = { albumId, userId: helper.userId };
  const codeOf = async (who: typeof owner) =>
    (await who.ask('findAlbum', { args: { albumId } })).data?.invitationCode ?? '';
  const known = await codeOf(helper);
  expect((await helper.ask('removeAlbumMember', { args })).ok).toBe(false);
  expect((await owner.ask('removeAlbumMember', { args })).ok).toBe(true);
  expect(await codeOf(helper)).toBe('');
  const join = async (inviteCode: string) =>
    (await helper.ask('joinAlbumByInviteCode', { args: { inviteCode } })).ok;
  expect([await join(known), await join(await codeOf(owner))]).toEqual([false, true]);
});
