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
