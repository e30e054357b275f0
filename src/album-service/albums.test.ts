import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterAll, expect, test, vi } from 'vitest';
import { ALBUM_CLOSED_CODE, SESSION_REFUSED_CODE } from '#shared/album-service-wire';
import { MIB } from '#shared/byte-units';
import type { AlbumRetouchMode, CloudAlbumDetail } from '#shared/cloud-album-types';
import { signInTo, startTestService } from '../../tests/support/album-service';
import { multipartFrame } from '../main/net/multipart-upload';

const service = await startTestService();
const folder = await mkdtemp(join(tmpdir(), 'pellux-albums-'));
afterAll(async () => {
  await service.close();
  await rm(folder, { recursive: true });
});

const owner = await signInTo(service, 'studio', '13800138000');
let helper = await signInTo(service, 'laptop', '13900139000');
const stranger = await signInTo(service, 'phone', '13700137000');

async function newAlbum(originals: string[] = []) {
  const times = {
    activityStartTime: '2026-05-01T10:00:00+08:00',
    activityEndTime: '2026-05-02T10:00:00+08:00',
  };
  const modes = { enableManualRetouch: true, enableAiRetouch: false };
  const { data } = await owner.ask('createAlbum', { args: { albumName: '婚礼', ...times, ...modes } });
  const { albumId, invitationCode } = data!;
  const ids = [];
  for (const [index, name] of originals.entries()) {
    const path = join(folder, `${index}`);
    await writeFile(path, `original ${index}`);
    ids.push(await service.addOriginal(albumId, path, name));
  }
  return { albumId, invitationCode, ids };
}
const waiting = async (who: typeof owner, albumId: number) =>
  (await who.ask('listPendingOriginals', { args: { albumId, limit: 100 } })).data?.items.map(
    (item) => item.recordId,
  );
const finish = (who: typeof owner, albumId: number, originalFileName: string, content: string) => {
  const file = join(folder, 'finished.jpg');
  return writeFile(file, content).then(() =>
    who.upload('uploadFinished', { file, args: { albumId, originalFileName, fileName: 'a.jpg' } }),
  );
};

test('an album is for its owner and those who know its code, until it is deleted', async () => {
  const { albumId, invitationCode } = await newAlbum();
  const closed = { ok: false, isAlbumClosed: true };
  expect(await stranger.ask('findAlbum', { args: { albumId } })).toMatchObject(closed);
  expect(await helper.ask('joinAlbumByInviteCode', { args: { inviteCode: 'NONE' } })).toMatchObject({
    ok: false,
  });
  const inviteCode = invitationCode.toLowerCase();
  expect(await helper.ask('joinAlbumByInviteCode', { args: { inviteCode } })).toMatchObject({ ok: true });
  expect(await helper.ask('findAlbum', { args: { albumId } })).toMatchObject({ data: { albumName: '婚礼' } });
  expect(await helper.ask('trashCloudAlbum', { args: { albumId } })).toMatchObject({ ok: false });
  const { updatedAt: _, ...detail } = (await owner.ask('findAlbum', { args: { albumId } })).data!;
  await owner.ask('updateAlbumDetail', {
    args: { ...(detail as CloudAlbumDetail), albumId, hasPassword: true, password: '1234' },
  });
  const passwordFor = async (who: typeof owner) =>
    (await who.ask('findAlbum', { args: { albumId } })).data?.password;
  expect([await passwordFor(owner), await passwordFor(helper)]).toEqual(['1234', '']);

  expect(await owner.ask('trashCloudAlbum', { args: { albumId } })).toEqual({ ok: true });
  expect(await helper.ask('findAlbum', { args: { albumId } })).toMatchObject(closed);
  expect((await owner.ask('listDeletedAlbums')).data).toMatchObject([{ albumId, retainDays: 30 }]);
  await owner.ask('restoreDeletedAlbum', { args: { albumId } });
  expect((await helper.ask('listAlbums', { args: { scope: 'all' } })).data).toMatchObject([
    { albumId, isOwner: false },
  ]);
});

test('a name that no file can have is refused: it would keep the album from being packed', async () => {
  const { albumId } = await newAlbum();
  const refusal = { ok: false, message: '文件名无效' };
  expect(await finish(owner, albumId, 'a'.repeat(70_000), 'photo')).toEqual(refusal);
  const sticker = { file: 'resources/icon.png', args: { name: 'a'.repeat(MIB) } };
  const { data } = await owner.upload('uploadStickerToLibrary', sticker);
  expect(data!.name.length, 'no form fills the memory').toBeLessThan(5000);
});

test('an original waits for each machine until it has it, or until it came back finished', async () => {
  const { albumId, invitationCode, ids } = await newAlbum(['IMG_1.JPG', 'IMG_1.JPG', 'IMG_2.CR3']);
  await helper.ask('joinAlbumByInviteCode', { args: { inviteCode: invitationCode } });
  // Whichever machine a member claims to be at.
  const asOwner = { token: helper.token, args: { albumId, recordIds: ids } };
  await owner.device.ask('confirmOriginals', asOwner);
  expect([await waiting(owner, albumId), await waiting(helper, albumId)]).toEqual([ids, []]);
  await helper.ask('resetOriginals', { args: { albumId } });
  await owner.ask('confirmOriginals', { args: { albumId, recordIds: [ids[0]] } });
  expect([await waiting(owner, albumId), await waiting(helper, albumId)]).toEqual([ids.slice(1), ids]);

  expect(await finish(helper, albumId, `${ids[1]}_img_1.jpg`, 'first')).toEqual({ ok: true });
  expect(await waiting(owner, albumId)).toEqual([ids[2]]);
  const albums = (await owner.ask('listAlbums', { args: { scope: 'manual' } })).data!;
  expect(albums.find((album) => album.albumId === albumId)).toMatchObject({ pendingCount: 1, photoCount: 3 });
  const page = { albumId, page: 1, pageSize: 100, includeHidden: true };
  const meta = async (changedAfter?: number) =>
    (await owner.ask('listPhotoMeta', { args: { ...page, ...(changedAfter && { changedAfter }) } })).data!;
  const { list, lastChange } = await meta();
  expect(list.map(({ status }) => status)).toEqual([undefined, 'uploaded', 'cloudPending']);
  expect(list.map(({ isFromOther }) => isFromOther)).toEqual([undefined, true, undefined]);
  expect(await meta(lastChange)).toEqual({ list: [], total: 0, lastChange });

  await owner.ask('resetOriginals', { args: { albumId } });
  expect(await waiting(owner, albumId)).toEqual([ids[0], ids[2]]);
  const [first] = list;
  expect(await meta(lastChange)).toMatchObject({ list: [{ ...first, status: 'cloudPending' }], total: 1 });
  const marks = { albumId, fileNames: [first.fileName], rejected: true };
  await owner.ask('batchUpdatePhotoMeta', { args: marks });
  await service.addOriginal(albumId, join(folder, '0'), 'IMG_3.JPG');
  const changed = (await meta(lastChange)).list;
  expect(changed.map(({ fileName, rejected }) => [fileName.split('_').at(-1), rejected])).toEqual([
    ['1.JPG', true],
    ['3.JPG', false],
  ]);
});

test('a photo that is sent back again takes the place of its own earlier one, and of no other', async () => {
  const { albumId, ids } = await newAlbum(['IMG_1.JPG', 'IMG_1.JPG']);
  const names = ids.map((id) => `${id}_IMG_1.JPG`);
  // The album never had the last one, which only looks as if it had a number.
  for (const name of [names[0], names[0], names[1], '7_IMG_1.JPG', '7_IMG_1.JPG']) {
    await finish(owner, albumId, name, `new ${name}`);
  }
  expect((await owner.ask('listFinished', { args: { albumId } })).data).toEqual([...names, '7_IMG_1.JPG']);
  const stored = join(service.folder, 'files/albums', String(albumId));
  const contents = await Promise.all(
    (await readdir(stored)).map((name) => readFile(join(stored, name), 'utf8')),
  );
  expect(contents.filter((content) => content.startsWith('new')).sort()).toEqual(
    [...names, '7_IMG_1.JPG'].map((name) => `new ${name}`).sort(),
  );

  const marks = { albumId, fileNames: [names[0].toLowerCase(), 'unknown.jpg'], hidden: true };
  expect(await owner.ask('batchUpdatePhotoMeta', { args: marks })).toMatchObject({ data: { updated: 1 } });
});

test('originals wait only while they are retouched by hand', async () => {
  const { albumId, ids } = await newAlbum(['a.jpg']);
  const stateAs = async (mode: AlbumRetouchMode) => {
    await owner.ask('updateAlbumRetouch', { args: { albumId, mode, albumName: '婚礼' } });
    const { data } = await owner.ask('presenceHeartbeat', { args: { albumId } });
    return [await waiting(owner, albumId), data!.oldestPendingCtime !== null];
  };
  expect([await stateAs('ai'), await stateAs('none')]).toEqual([
    [[], false],
    [[], false],
  ]);
  expect(await stateAs('manual')).toEqual([ids, true]);
});

test('a photo that had waited takes the place of none that came since, however long it is on its way', async () => {
  const { albumId, invitationCode, ids } = await newAlbum(['IMG_1.JPG']);
  await helper.ask('joinAlbumByInviteCode', { args: { inviteCode: invitationCode } });
  const originalFileName = `${ids[0]}_IMG_1.JPG`;
  const seenChange = (await owner.ask('presenceHeartbeat', { args: { albumId } })).data!.lastChange;
  await finish(helper, albumId, originalFileName, 'newer');
  // More than the connection holds: the service has begun to read it long before its end.
  const file = join(folder, 'large.jpg');
  await writeFile(file, '');
  await truncate(file, 32 * MIB);
  const args = { albumId, originalFileName, fileName: 'a.jpg', seenChange };
  const passTime = (done: number, total: number) => {
    if (done === total) service.clock.now += 60_000;
  };
  const { device, token } = owner;
  expect(
    await device.upload('uploadFinished', { token, file, args }, { onProgress: passTime }),
  ).toMatchObject({ ok: false, message: expect.stringContaining('其他机器已回传') as string });
});

test('a photo that is still on its way comes into no album that was closed to its sender meanwhile', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { albumId } = await newAlbum();
  const enter = async () => {
    const { invitationCode: inviteCode } = (await owner.ask('findAlbum', { args: { albumId } })).data!;
    await helper.ask('joinAlbumByInviteCode', { args: { inviteCode: inviteCode! } });
  };
  const onItsWay = () => readdir(join(service.folder, 'files/incoming'));
  /** Answers what sends the rest, once the service has begun to take the photo. */
  async function begin() {
    const fields = { albumId: String(albumId), originalFileName: 'a.jpg', fileName: 'a.jpg' };
    const { contentType, head, tail } = multipartFrame(
      Object.entries(fields).map(([name, value]) => ({ name, value })),
      { name: 'file', filename: 'a.jpg', contentType: 'image/jpeg' },
    );
    const sent = request(new URL('pc/retouch/uploadFinished', service.address), {
      method: 'POST',
      ca: service.certificate,
      headers: { 'content-type': contentType, 'x-token': helper.token },
    });
    const answered = once(sent, 'response').then(([answer]) => json(answer as IncomingMessage));
    sent.write(Buffer.concat([head, Buffer.alloc(100)]));
    await vi.waitFor(async () => expect(await onItsWay()).toHaveLength(1));
    return { answered, end: () => (sent.end(tail), answered) };
  }

  await enter();
  const ofRemoved = await begin();
  await owner.ask('removeAlbumMember', { args: { albumId, userId: helper.userId } });
  expect(await ofRemoved.end()).toMatchObject({ code: ALBUM_CLOSED_CODE });

  await enter();
  service.switches.standstillMs = 200;
  await expect((await begin()).answered).rejects.toThrow('socket hang up');
  delete service.switches.standstillMs;
  await vi.waitFor(async () => expect(await onItsWay()).toEqual([]));

  const ofSignedOut = await begin();
  await helper.ask('logout');
  expect(await ofSignedOut.end()).toMatchObject({ code: SESSION_REFUSED_CODE });
  expect((await owner.ask('listFinished', { args: { albumId } })).data).toEqual([]);
  expect(await onItsWay()).toEqual([]);
  service.clock.now += 60_000;
  helper = await signInTo(service, 'laptop', '13900139000');
});

test('photos of other users and machines that were never in the album take no places of each other', async () => {
  const { albumId, invitationCode } = await newAlbum();
  await helper.ask('joinAlbumByInviteCode', { args: { inviteCode: invitationCode } });
  for (const who of [owner, helper, owner]) await finish(who, albumId, 'IMG_1.JPG', 'new');
  const finishedFor = async (who: typeof owner) =>
    (await who.ask('listFinished', { args: { albumId } })).data!.toSorted();
  const other = expect.stringMatching(/^\d+_IMG_1\.JPG$/) as string;
  expect([await finishedFor(owner), await finishedFor(helper)]).toEqual([
    [other, 'IMG_1.JPG'],
    [other, 'IMG_1.JPG'],
  ]);

  service.clock.now += 60_000;
  const helperAtHome = await signInTo(service, 'home', '13900139000');
  expect(await finishedFor(helperAtHome)).toEqual([other, other]);
  await finish(helperAtHome, albumId, 'IMG_1.JPG', 'of another memory card');
  expect(await finishedFor(helperAtHome)).toEqual([other, other, 'IMG_1.JPG']);
  service.clock.now += 60_000;
  helper = await signInTo(service, 'laptop', '13900139000');
  expect(await finishedFor(helper)).toEqual([other, other, 'IMG_1.JPG']);

  const [ofHelper] = await finishedFor(owner);
  const marks = { albumId, fileNames: [ofHelper], hidden: true };
  expect(await owner.ask('batchUpdatePhotoMeta', { args: marks })).toMatchObject({ data: { updated: 1 } });
});

test('pictures are for those to whom an album of theirs is open', async () => {
  const { albumId, invitationCode } = await newAlbum();
  const picture = 'resources/icon.png';
  await service.addOriginal(albumId, picture, 'a.png');
  const { data } = await owner.upload('uploadOssFile', { file: picture });
  const openScreenImage = data!.url!;
  await owner.ask('updateAlbumMedia', { args: { albumId, albumName: '', openScreenImage } });
  const { coverImage } = (await owner.ask('listAlbums', { args: { scope: 'all' } })).data!.find(
    (album) => album.albumId === albumId,
  )!;
  const read = (who: typeof owner) =>
    Promise.all(
      [coverImage, openScreenImage, 'official/theme-classic.jpg'].map(
        async (key) => (await who.device.readMedia({ token: who.token, key, edge: 100 })).ok,
      ),
    );
  expect([await read(owner), await read(helper)]).toEqual([
    [true, true, true],
    [false, false, true],
  ]);
  await helper.ask('joinAlbumByInviteCode', { args: { inviteCode: invitationCode } });
  expect(await read(helper)).toEqual([true, true, true]);
  // The trash shows the cover, to the owner alone.
  await owner.ask('trashCloudAlbum', { args: { albumId } });
  expect([await read(owner), await read(helper)]).toEqual([
    [true, true, true],
    [false, false, true],
  ]);
});

test('an album is either restored or deleted, never both', async () => {
  const { albumId } = await newAlbum(['a.jpg', 'b.jpg', 'c.jpg']);
  await owner.ask('trashCloudAlbum', { args: { albumId } });
  const [, restored] = await Promise.all([
    owner.ask('purgeDeletedAlbum', { args: { albumId } }),
    owner.ask('restoreDeletedAlbum', { args: { albumId } }),
  ]);
  expect((await owner.ask('findAlbum', { args: { albumId } })).ok).toBe(restored.ok);
});

test('files go with their album and their account', async () => {
  const { albumId } = await newAlbum(['a.jpg']);
  const places = () => readdir(join(service.folder, 'files/albums'));
  expect(await places()).toContain(String(albumId));
  await owner.ask('trashCloudAlbum', { args: { albumId } });
  service.clock.now += 31 * 24 * 3600 * 1000;
  expect((await owner.ask('listDeletedAlbums')).data).toEqual([]);
  expect(await places()).not.toContain(String(albumId));
  await newAlbum(['a.jpg']);
  await owner.ask('cancelAccount');
  expect(await places()).toEqual([]);
});
