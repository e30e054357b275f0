import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type { AlbumMediaUpdate, CloudAlbumDetail } from '#shared/cloud-album-types';
import { emptyAlbumMediaSlots, officialDefaultAlbumMediaSlots } from '../../utils/album-media';
import { useAuthStore } from '../auth';
import { useCloudLinkStore } from '.';

vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} });

let registry: ReturnType<typeof createBridgeRegistry>;

beforeEach(() => {
  registry = createBridgeRegistry();
  registry.serve({ 'cloudLink:setToken': () => {} });
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
  useAuthStore().applySession({ token: 't', user: null });
});

const REFUSED = { ok: false };
const BROKEN = new Error('断线');

/** What a refusal without a reason and a broken bridge do: the answer, and the store's own message. */
test.each([
  ['read', 'listAlbumMembers', '加载成员失败', null, '断线', null],
  ['uncaught read', 'listWatermarkImages', '加载水印失败', null, undefined, null],
  ['write', 'deleteAlbumCategory', '删除分类失败', '删除分类失败', undefined, null],
  ['caught write', 'createPackTask', '创建打包任务失败', '创建打包任务失败', '断线', '断线'],
  ['quick write', 'deleteWatermarkImage', '删除水印失败', null, undefined, null],
] as const)('a failed %s (%s)', async (_, action, refused, message, broken, brokenMessage) => {
  let answer: () => typeof REFUSED = () => REFUSED;
  const link = useCloudLinkStore();
  const wasBusy: boolean[] = [];
  registry.serve({
    [`cloudLink:${action}`]: () => {
      wasBusy.push(link.busy);
      return answer();
    },
  });
  expect(await link[action](3)).toMatchObject({ ok: false, message: refused });
  expect(link.message).toBe(message);
  link.message = null;
  answer = () => {
    throw BROKEN;
  };
  const outcome = link[action](3);
  if (broken) expect(await outcome).toMatchObject({ ok: false, message: broken });
  else await expect(outcome).rejects.toThrow('断线');
  expect(link.message).toBe(brokenMessage);
  expect(wasBusy).toEqual(Array(2).fill(message !== null));
  expect(link.busy).toBe(false);

  useAuthStore().clearLocalSession();
  expect(await link[action](3)).toMatchObject({ ok: false, message: '请先登录与 App 相同的账号' });
  expect([wasBusy.length, link.message]).toEqual([2, brokenMessage]);
});

test('a claimed photo is no longer foreign, and one in conflict is named', async () => {
  const foreign = { fileName: '2_B.jpg', deviceName: '' };
  registry.serve({
    'cloudLink:listClaims': () => ({
      ok: true,
      data: {
        mine: [{ fileName: '3_C.jpg', deviceName: 'x' }],
        foreign: [{ fileName: '1_A.JPG', deviceName: 'y' }],
      },
    }),
    'cloudLink:claimPhotos': () => ({ ok: true, data: { claimed: ['1_a.jpg'], conflicts: [foreign] } }),
    'cloudLink:releaseClaims': () => REFUSED,
  });
  const link = useCloudLinkStore();
  expect(await link.refreshClaims(0)).toEqual({ ok: false, message: '相册无效' });
  await link.refreshClaims(3);
  expect(link.foreignClaimOfPhoto('C:\\x\\1_a.jpg')?.deviceName).toBe('y');
  expect(await link.claimPhotos(3, ['1_a.jpg', '2_b.jpg'])).toMatchObject({
    ok: true,
    message: '「2_B.jpg」已被 其他机器 认领',
  });
  expect([link.foreignClaimOf('1_a.jpg'), link.foreignClaimOf(' 2_b.JPG ')]).toEqual([null, foreign]);
  await link.releaseClaims(3, ['3_c.JPG']);
  expect(link.myClaimedNames).toEqual(['1_a.jpg']);
});

describe("an album's own record", () => {
  /** As the service holds it; only a write that knows the last change is taken. */
  let album: Partial<CloudAlbumDetail>;
  let writes: Partial<AlbumMediaUpdate>[];
  let nextStamp: (stamp: number) => number;
  const official = officialDefaultAlbumMediaSlots();

  beforeEach(() => {
    album = { updatedAt: 1 };
    writes = [];
    nextStamp = (stamp) => stamp + 1;
    const texts = { openScreenImage: '', prefaceImage: '', prefaceVideo: '', shareCoverImage: '' };
    async function change({ expectedUpdatedAt, ...fields }: Partial<AlbumMediaUpdate>) {
      const before = album.updatedAt as number;
      await new Promise((resolve) => setTimeout(resolve, 5));
      if (expectedUpdatedAt !== before) return { ok: false, message: '相册已被其他人修改，请刷新' };
      writes.push(fields);
      const updatedAt = nextStamp(before);
      album = { ...album, ...fields, updatedAt };
      return { ok: true, data: { updatedAt } };
    }
    registry.serve({
      'cloudLink:findAlbum': () => ({ ok: true, data: { ...texts, ...album } as CloudAlbumDetail }),
      'cloudLink:updateAlbumMedia': ({ token: _, ...update }) => change(update),
      'cloudLink:updateAlbumTheme': ({ token: _, ...update }) => change(update),
      'cloudLink:uploadOssFile': () => ({ ok: true, data: { url: 'https://x.example/new.jpg' } }),
    });
  });

  test('writes wait for one another and know of each other, but not of what others have changed', async () => {
    const link = useCloudLinkStore();
    const theme = (id: number) => link.updateAlbumTheme(3, '婚礼', id, 1);
    const answers = await Promise.all([theme(1), theme(2), theme(3)]);
    expect(answers).toMatchObject([{ updatedAt: 2 }, { updatedAt: 3 }, { updatedAt: 4 }]);

    album.updatedAt = 9;
    await link.findAlbumMedia(3);
    expect(await theme(4)).toMatchObject({ ok: false, message: expect.stringContaining('其他人修改') });
    expect(await link.updateAlbumTheme(3, '婚礼', 5, 9)).toMatchObject({ ok: true, updatedAt: 10 });
  });

  test('writes go on after the clock of the service was set back', async () => {
    const link = useCloudLinkStore();
    nextStamp = (stamp) => (stamp === 3 ? 1 : stamp + 1);
    const answers = [];
    for (const readAt of [1, 1, 1, 2]) answers.push(await link.updateAlbumTheme(5, '婚礼', 1, readAt));
    expect(answers).toMatchObject([2, 3, 1, 2].map((updatedAt) => ({ updatedAt })));
  });

  test('an album gets the official opening once, and loses nothing by it', async () => {
    const link = useCloudLinkStore();
    album.shareCoverImage = 'own.jpg';
    const of = { albumId: 4, albumName: '婚礼' };
    const loaded = await link.loadAlbumMediaSlots(of);
    expect(loaded).toMatchObject({
      ok: true,
      message: '已应用官方默认物料',
      slots: { openScreenImage: official.openScreenImage, shareCoverImage: 'own.jpg', updatedAt: 2 },
    });
    expect(await link.loadAlbumMediaSlots(of)).toMatchObject({ message: '已加载官方物料' });
    expect(writes).toHaveLength(1);

    const upload = { ...of, filePath: '/new.jpg', slot: 'preface' } as const;
    expect(await link.uploadAndBindAlbumImage({ ...upload, current: loaded.slots })).toMatchObject({
      slots: { prefaceImage: 'https://x.example/new.jpg', updatedAt: 3 },
    });
    expect(writes[1]).not.toHaveProperty('openScreenImage');
    // As after a failed read.
    const answer = await link.uploadAndBindAlbumImage({ ...upload, current: emptyAlbumMediaSlots() });
    expect(answer.ok).toBe(false);
  });
});
