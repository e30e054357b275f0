import { beforeEach, expect, test } from 'vitest';
import { startFakePage } from '../../../../../tests/support/library-stores';
import { cloudFileName, isCopyInAlbum } from '../album-progress';
import { useLibraryStore } from '../library';
import { useWorkspaceStore } from '.';

const album = { albumId: 10, albumName: '婚礼', coverImage: '', pendingCount: 0 };
const codes = { invitationCode: '', activityEndTime: '' };
const originals = ['7_IMG_1.JPG', '8_IMG_2.JPG', '9_IMG_3.JPG'];

let page: ReturnType<typeof startFakePage>;
let id: string;
/** Of the album's photos, by their names in it. */
let starred: string;

const settled = () => new Promise((resolve) => setTimeout(resolve, 60));
const list = () =>
  useLibraryStore().photos.map((photo) => ({
    path: photo.path,
    name: cloudFileName(photo),
    stars: useLibraryStore().markFor(photo.id).rating,
  }));
const whole = (folder: string) =>
  originals.map((name, index) => ({ path: `${folder}/${name}`, name, stars: index === 1 ? 5 : 0 }));

beforeEach(async () => {
  page = startFakePage();
  originals.forEach((name, index) => page.disk.set(`/albums/婚礼/${name}`, index));
  id = useWorkspaceStore().ensureCloudProject({ ...album, ...codes }, '/albums/婚礼', 1).id;
  await useWorkspaceStore().openProject(id);
  await settled();
  starred = useLibraryStore().photos[1].id;
  useLibraryStore().setRating(starred, 5);
});

async function reopen() {
  await settled();
  page.restart();
  await useWorkspaceStore().openProject(id);
  await settled();
}

test('originals that come again into another folder take the places of the photos that the project has', async () => {
  useLibraryStore().removePhotoFromProject(useLibraryStore().photos[2].id);
  // Downloaded anew, they have other times.
  originals.forEach((name) => page.disk.set(`/drive/${name}`, 50));
  useWorkspaceStore().followAlbumFolder(10, '/drive');
  await useLibraryStore().addDownloaded(originals.map((name) => `/drive/${name}`));
  await settled();
  expect(list(), 'what was taken out stays out').toEqual(whole('/drive').slice(0, 2));
  await reopen();
  expect(list()).toEqual(whole('/drive').slice(0, 2));

  // The album isn't open, and its photos are gone with their drive.
  await useWorkspaceStore().backToHome();
  originals.forEach((name) => page.disk.delete(`/drive/${name}`));
  originals.forEach((name) => page.disk.set(`/new/${name}`, 90));
  useWorkspaceStore().ensureCloudProject({ ...album, ...codes }, '/new', 1);
  await useWorkspaceStore().refreshProjects();
  await reopen();
  expect(list()).toEqual(whole('/new').slice(0, 2));
});

test('an original that was renamed goes back as itself, and takes its file back when that comes again', async () => {
  page.disk.delete('/albums/婚礼/8_IMG_2.JPG');
  page.disk.set('/albums/婚礼/新娘.JPG', 1);
  await reopen();
  const renamed = useLibraryStore().photosById.get(starred)!;
  expect(renamed.path).toBe('/albums/婚礼/新娘.JPG');
  expect(cloudFileName(renamed)).toBe('8_IMG_2.JPG');

  page.disk.set('/albums/婚礼/8_IMG_2.JPG', 70);
  await useLibraryStore().addDownloaded(['/albums/婚礼/8_IMG_2.JPG']);
  await reopen();
  expect(list()).toEqual(whole('/albums/婚礼'));
});

test('a copy of an original takes no place in the album while the project has the photo itself', async () => {
  const copies = () =>
    useLibraryStore()
      .photos.filter(isCopyInAlbum)
      .map(({ path }) => path);
  page.disk.set('/backup/8_IMG_2.JPG', 60);
  page.disk.set('/backup/2024_party.jpg', 60);
  page.disk.set('/phone/2024_party.jpg', 61);
  await useLibraryStore().addPathsFromDrop(['/backup', '/phone']);
  expect(copies()).toEqual(['/backup/8_IMG_2.JPG']);
  await reopen();
  expect(copies()).toEqual(['/backup/8_IMG_2.JPG']);
  useLibraryStore().removePhotoFromProject(starred);
  expect(copies()).toEqual([]);
});

test.each(['first', 'meanwhile', 'last'])(
  'whoever moves the album and adds a copy has both, when the copy is found %s',
  async (order) => {
    for (const name of originals) page.disk.delete(`/albums/婚礼/${name}`);
    originals.forEach((name, index) => page.disk.set(`/drive/${name}`, index));
    page.disk.set('/backup/8_IMG_2.JPG', 60);
    const library = useLibraryStore();
    await Promise.all(library.photos.map(({ id }) => library.confirmMissing(id)));
    const drop = () => library.addPathsFromDrop(['/backup']);
    if (order === 'first') await drop();
    const scan = page.library.scanFolder.getMockImplementation()!;
    page.library.scanFolder.mockImplementationOnce(async (folder) => {
      if (order === 'meanwhile') await drop();
      return scan(folder);
    });
    useWorkspaceStore().followAlbumFolder(10, '/drive');
    await settled();
    if (order === 'last') await drop();
    const [a, b, c] = whole('/drive');
    const copy = { path: '/backup/8_IMG_2.JPG', name: '8_IMG_2.JPG', stars: 0 };
    expect(list()).toEqual([a, b, copy, c]);
    await reopen();
    expect(list()).toEqual([a, b, copy, c]);
  },
);

test('an original that came into the folder of before is not a second photo beside the one in the new folder', async () => {
  page.disk.set('/albums/婚礼/10_IMG_4.JPG', 3);
  const late = useLibraryStore().addDownloaded(['/albums/婚礼/10_IMG_4.JPG']);
  [...originals, '10_IMG_4.JPG'].forEach((name) => page.disk.set(`/drive/${name}`, 50));
  useWorkspaceStore().followAlbumFolder(10, '/drive');
  await late;
  await settled();
  expect(list().map(({ path }) => path)).toEqual(
    [...originals, '10_IMG_4.JPG'].map((name) => `/drive/${name}`),
  );
});
