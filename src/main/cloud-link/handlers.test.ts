import { expect, test } from 'vitest';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import { cloudLinkHandlers, type CloudLinkOptions } from './handlers';

/** The service's next data. */
let data: unknown;
const registry = createBridgeRegistry();
registry.serve(
  cloudLinkHandlers({
    service: { ask: async () => ({ ok: true, data }) },
    shell: { folders: { pictures: '/pictures' } },
  } as unknown as CloudLinkOptions),
);
const { cloudLink } = createLocalApi(registry);

test('a record that is damaged hides none of the others', async () => {
  const album = { albumId: 3, albumName: '婚礼' };
  data = [null, album, { ...album, albumId: '../../..' }, { albumId: 4 }];
  expect(await cloudLink.listAlbums('t', 'all')).toEqual({ ok: true, data: [album] });
  expect(await cloudLink.listDeletedAlbums('t')).toEqual({ ok: true, data: [album] });
  data = [null, { id: 1 }];
  expect(await cloudLink.listAlbumCategories('t', 3)).toEqual({ ok: true, data: [{ id: 1 }] });
  const photo = { fileName: 'a.jpg' };
  data = { list: [null, photo, {}], total: 3 };
  const page = { page: 1, pageSize: 100, includeHidden: true };
  expect(await cloudLink.listPhotoMeta('t', 3, page)).toMatchObject({ data: { list: [photo], total: 3 } });
  // As an empty list, it would take the albums off the home page.
  data = {};
  expect(await cloudLink.listAlbums('t', 'all')).toEqual({ ok: true });
});

test.each([
  ['婚礼', 3, '婚礼 (3)'],
  ['婚礼/..', undefined, '婚礼'],
  ['婚礼', '/../../../.ssh' as never, '婚礼'],
  ['婚礼', 1.5, '婚礼'],
])('the album %s with the id %s lies in the folder %s', async (name, id, folder) => {
  expect(await cloudLink.defaultDownloadDir(name, id)).toBe(`/pictures/Orvane Tavio/${folder}`);
});
