/*
 * Drives the upload handlers through a local bridge against a service started for these tests,
 * with files made in a temporary folder. All tests share one signed-in session, whose token the
 * handlers use for their transfers. Between them they cover a stored picture read back by its
 * address, the checks made before anything is sent, and the progress, cancelling and refusal of a
 * video.
 */
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, test, vi } from 'vitest';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import { signInTo, startTestService } from '../../../tests/support/album-service';
import { createHeldSession } from '../auth/held-session';
import { albumFileHandlers } from './album-files';
import { serveAlbumMedia } from './media-scheme';

// The handlers log a transfer that throws; this keeps such lines out of the test output.
vi.spyOn(console, 'error').mockImplementation(() => {});

const service = await startTestService();
const folder = await mkdtemp(join(tmpdir(), 'pellux-media-'));
afterAll(async () => {
  await service.close();
  await rm(folder, { recursive: true });
});

const { device, token, ask } = await signInTo(service, 'studio', '13800138000');
const registry = createBridgeRegistry();
const session = createHeldSession(device, registry.push);
session.setToken(token);
registry.serve(albumFileHandlers({ service: device, session, push: registry.push, dialogs: {} as never }));
const { cloudLink } = createLocalApi(registry);

/**
 * Growing an empty file with `truncate` gives it any size without building its bytes in memory.
 * Empty content is enough where only the extension and the size are checked.
 */
async function fileOf(name: string, bytes: number) {
  const path = join(folder, name);
  await writeFile(path, '');
  await truncate(path, bytes);
  return path;
}

test('an uploaded picture has an address under which the page gets a small copy', async () => {
  // Windows has no quotes in names.
  const picture = join(folder, process.platform === 'win32' ? '封面 1.PNG' : '封面 "1".PNG');
  // Wider than the 1280 pixels expected below, so a copy that was never scaled down would fail the
  // test.
  await sharp({ create: { width: 3000, height: 2000, channels: 3, background: '#369' } })
    .png()
    .toFile(picture);
  const { data } = await cloudLink.uploadOssFile(token, picture);
  const show = serveAlbumMedia(device, session);
  const { status, body } = await show({ url: new URL(data!.url!) });
  expect(status).toBe(200);
  expect(await sharp(body as Uint8Array).metadata()).toMatchObject({ format: 'png', width: 1280 });
  // The URL parser folds plain `..` segments itself but leaves `..%2F` as it stands, so both
  // spellings are tried beside a key that doesn't exist.
  for (const key of ['users/1/none.png', '..%2F..%2Fservice.sqlite', 'albums/../../service.sqlite']) {
    expect(await show({ url: new URL(`pellux-album://media/${key}`) })).toEqual({ status: 404 });
  }
});

test('what an album would refuse is not sent', async () => {
  const upload = (path: string) => cloudLink.uploadOssFile(token, path);
  expect(await upload(await fileOf('a.gif', 1))).toEqual({ ok: false, message: '请选择 JPG 或 PNG 图片' });
  // One byte over: a file of exactly 10 MiB would still pass.
  const large = await fileOf('a.jpg', 10 * 1024 * 1024 + 1);
  expect(await upload(large)).toEqual({ ok: false, message: '图片不能超过 10 MB' });
});

test('a video tells its progress, can be cancelled, and a refusal comes before its end', async () => {
  const times = { activityStartTime: '', activityEndTime: '' };
  const modes = { enableManualRetouch: true, enableAiRetouch: false };
  const { albumId } = (await ask('createAlbum', { args: { albumName: '婚礼', ...times, ...modes } })).data!;
  const video = await fileOf('a.mp4', 30_000_000);
  const told: number[] = [];
  const stop = cloudLink.onPrefaceVideoProgress(({ uploadId, bytesDone, bytesTotal }) => {
    told.push(bytesDone / bytesTotal);
    // Cancelling from within the progress callback makes the abort arrive while the transfer is
    // under way.
    if (uploadId === 'second') void cloudLink.cancelPrefaceVideoUpload(uploadId);
  });
  const upload = (id: string, album = albumId) => cloudLink.uploadPrefaceVideo(token, album, video, id);
  expect(await upload('first')).toMatchObject({ ok: true, data: { key: expect.stringMatching(/\.mp4$/) } });
  // The last step is pushed however soon it follows the one before, so the page ends on exactly 1.
  expect(told.at(-1)).toBe(1);
  expect(await upload('second')).toEqual({ ok: false, message: '已取消' });
  // An upload that has ended is no longer known by its id.
  expect(await cloudLink.cancelPrefaceVideoUpload('second')).toEqual({ ok: false });
  stop();
  // The file passes the local checks, so this refusal is the service's own answer.
  expect(await upload('third', albumId + 1)).toMatchObject({ ok: false, isAlbumClosed: true });
  expect(await ask('getUserInfo')).toMatchObject({ ok: true });
});
