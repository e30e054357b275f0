import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type { AlbumDetailUpdate } from '#shared/cloud-album-types';
import { createAlbumFolders } from './album-folder';
import { cloudLinkHandlers, type CloudLinkOptions } from './handlers';

/** The service's next data. */
let data: unknown;
/**
 * Holds the arguments of the latest request only: the request's name first, then its token and
 * arguments.
 */
let asked: unknown[];
/** What the link has heard of the albums' names. */
const names: unknown[] = [];
const registry = createBridgeRegistry();
// Only the parts that these tests reach are given, hence the cast. Anything that needs the session
// or the dialogs would fail here.
registry.serve(
  cloudLinkHandlers({
    service: {
      // Each request succeeds with the current `data`, whatever its name, so one value can be
      // tried on several handlers.
      async ask(...request: unknown[]) {
        asked = request;
        return { ok: true, data };
      },
    },
    deviceId: async () => 'this',
    link: {
      defaultFolder: createAlbumFolders('/pictures', {}).usual,
      noteName: (...name: unknown[]) => names.push(name),
    },
    shell: { folders: { pictures: '/pictures' } },
  } as unknown as CloudLinkOptions),
);
const { cloudLink } = createLocalApi(registry);

test('a record that is damaged hides none of the others', async () => {
  const album = { albumId: 3, albumName: '婚礼' };
  // Of these four only the second is whole: the others are no record, have an id that is no
  // integer, or lack a name.
  data = [null, album, { ...album, albumId: '../../..' }, { albumId: 4 }];
  expect(await cloudLink.listAlbums('t', 'all')).toEqual({ ok: true, data: [album] });
  expect(await cloudLink.listDeletedAlbums('t')).toEqual({ ok: true, data: [album] });
  // Categories need only be records, so one with nothing but an id stays.
  data = [null, { id: 1 }];
  expect(await cloudLink.listAlbumCategories('t', 3)).toEqual({ ok: true, data: [{ id: 1 }] });
  const photo = { fileName: 'a.jpg' };
  // Damaged entries leave the list, while the total stays as the service gave it.
  data = { list: [null, photo, {}], total: 3 };
  const page = { page: 1, pageSize: 100, includeHidden: true };
  expect(await cloudLink.listPhotoMeta('t', 3, page)).toMatchObject({ data: { list: [photo], total: 3 } });
  // As an empty list, it would take the albums off the home page.
  data = {};
  expect(await cloudLink.listAlbums('t', 'all')).toEqual({ ok: true });
});

test('most members hand their record on; what names this machine stays here', async () => {
  data = { updatedAt: 8 };
  const theme = { albumId: 3, albumName: '婚礼', albumThemeId: 2, expectedUpdatedAt: 7 };
  expect(await cloudLink.updateAlbumTheme('t', 3, '婚礼', 2, 7)).toEqual({ ok: true, data });
  // The token travels beside the arguments, not among them.
  expect(asked).toEqual(['updateAlbumTheme', { token: 't', args: theme }]);

  // The page names only the photos; the machine's name is added by the handler.
  await cloudLink.claimPhotos('t', 3, ['1_a.jpg']);
  expect(asked).toMatchObject([
    'claimPhotos',
    { args: { fileNames: ['1_a.jpg'], deviceName: expect.stringMatching(/./) } },
  ]);
  const mine = { fileName: '1_a.jpg', deviceName: 'A', deviceId: 'this' };
  const foreign = { fileName: '2_a.jpg', deviceName: 'B', deviceId: 'other' };
  // The empty entry has to go before the claims are split by device, since reading its `deviceId`
  // would throw.
  data = [mine, null, foreign];
  expect(await cloudLink.listClaims('t', 3)).toEqual({
    ok: true,
    data: { mine: [mine], foreign: [foreign] },
  });
});

test('the link hears what its album is called now, whoever asks for it', async () => {
  // Earlier tests list and find albums too, and so have left names here.
  names.length = 0;
  data = [{ albumId: 3, albumName: 'a' }];
  await cloudLink.listAlbums('t', 'all');
  data = { ID: 3, albumName: 'b' };
  await cloudLink.findAlbum('t', 3);
  // The name comes from the request this time: `data` still says 'b', yet the link hears 'c'.
  await cloudLink.updateAlbumDetail('t', { albumId: 3, albumName: 'c' } as AlbumDetailUpdate);
  expect(names).toEqual([
    [3, 'a'],
    [3, 'b'],
    [3, 'c'],
  ]);
});

test('an album has all its fields, and pictures that the page can load', async () => {
  // Without an `ID`, the lower-case `id` counts, so the album is 4 although 3 was asked for.
  // Fields that the record lacks are expected with their defaults.
  data = {
    id: 4,
    invitationCode: 'ab12',
    albumThemeId: 7,
    openScreenImage: 'uploads/open.png',
    updatedAt: 5,
  };
  const { data: album } = await cloudLink.findAlbum('t', 3);
  expect(album).toMatchObject({
    albumId: 4,
    ownerUserId: 0,
    invitationCode: 'AB12',
    albumAddress: '',
    hasPassword: false,
    albumThemeId: 7,
    openScreenImage: 'pellux-album://media/uploads/open.png',
    prefaceImage: '',
    updatedAt: 5,
  });
  const shareCoverImage = 'https://x.example/cover.png';
  // With both spellings present, `ID` wins.
  data = { ID: 9, id: 4, shareCoverImage };
  expect((await cloudLink.findAlbum('t', 3)).data).toMatchObject({ albumId: 9, shareCoverImage });
  // A record without any id takes the one that was asked for.
  data = {};
  expect((await cloudLink.findAlbum('t', 3)).data).toMatchObject({ albumId: 3 });

  const { openScreenImage } = album!;
  // The page sends back the address it was shown, and the service must get its own key again. An
  // address elsewhere passes through both ways unchanged.
  await cloudLink.updateAlbumMedia('t', { albumId: 3, albumName: '', openScreenImage, shareCoverImage });
  expect(asked[1]).toMatchObject({ args: { openScreenImage: 'uploads/open.png', shareCoverImage } });
});

// Only a safe integer is put behind the name. A text that climbs out of the folder, or a fraction
// such as 1.5, is left out, and the name stands alone.
test.each([
  ['婚礼', 3, '婚礼 (3)'],
  ['婚礼/..', undefined, '婚礼'],
  ['婚礼', '/../../../.ssh' as never, '婚礼'],
  ['婚礼', 1.5, '婚礼'],
])('the album %s with the id %s lies in the folder %s', async (name, id, folder) => {
  expect(await cloudLink.defaultDownloadDir(name, id)).toBe(join('/pictures/Orvane Tavio', folder));
});
