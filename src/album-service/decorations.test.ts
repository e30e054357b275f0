import { afterAll, expect, test } from 'vitest';
import { createAnchoredGeometry } from '#shared/decoration-geometry-v2';
import { signInTo, startTestService } from '../../tests/support/album-service';

const service = await startTestService();
afterAll(service.close);
const owner = await signInTo(service, 'studio', '13800138000');
const helper = await signInTo(service, 'laptop', '13900139000');
const modes = { enableManualRetouch: true, enableAiRetouch: false };
const times = { activityStartTime: '', activityEndTime: '' };
const { data: album } = await owner.ask('createAlbum', { args: { albumName: '婚礼', ...times, ...modes } });
const { albumId, invitationCode } = album!;
await helper.ask('joinAlbumByInviteCode', { args: { inviteCode: invitationCode } });

const centre = { posX: 0.5, posY: 0.4, widthRatio: 0.2, heightRatio: 0 };
const look = { rotation: 0, opacity: 1, zIndex: 0, geometry: null };
const list = async () => (await helper.ask('listAlbumDecorations', { args: { albumId } })).data!;

test('a sticker lies on each kind of photo where its owner has put it', async () => {
  const upload = (file: string) =>
    owner.upload('uploadStickerToLibrary', { file, args: { name: 'heart.png' } });
  expect(await upload('resources/album/official/preface.jpg')).toMatchObject({ ok: false });
  const { data: sticker } = await upload('resources/icon.png');
  expect((await owner.ask('listDecorationLibrary')).data).toEqual([sticker]);
  expect(sticker).toMatchObject({ name: 'heart', origWidth: 512, origHeight: 512 });

  const libraryId = sticker!.id;
  const add = () => owner.ask('addDecorationToAlbum', { args: { albumId, libraryId, ...centre, ...look } });
  const { data: item } = await add();
  const decorationId = item!.id;
  const update = (change: object, who = owner) =>
    who.ask('updateAlbumDecoration', {
      args: { decorationId, ...centre, ...look, variantKey: 'landscape', clearVariant: false, ...change },
    });
  await update({ variantKey: 'portrait', posX: 0.2, opacity: 0.5 });
  await update({ variantKey: 'square', posX: 0.3, opacity: 0.5 });
  const geometry = createAnchoredGeometry('top-left');
  await update({ variantKey: 'square', clearVariant: true, geometry });
  const placed = { ...item, opacity: 1, geometry, variants: { portrait: { ...centre, posX: 0.2 } } };
  expect(await list()).toEqual([placed]);

  const refused = [
    await update({ geometry: { ...geometry, anchor: 'left' } }),
    await update({ widthRatio: 0 }),
    await update({ variantKey: 'round' }),
    await update({}, helper),
    await helper.ask('deleteAlbumDecoration', { args: { decorationId } }),
  ];
  expect(refused.map(({ ok }) => ok)).toEqual(refused.map(() => false));
  expect(await list()).toEqual([placed]);

  for (let count = 1; count < 10; count++) expect((await add()).ok).toBe(true);
  expect((await add()).ok).toBe(false);
  await owner.ask('deleteAlbumDecoration', { args: { decorationId } });
  expect(await list()).toHaveLength(9);
});
