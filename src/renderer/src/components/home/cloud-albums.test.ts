/*
 * Renames a cloud album from its card against a local bridge whose handlers answer in place of the
 * real service. The first half signs in as the owner and follows the new name into the update, the
 * card and the opened project. The second half signs in as someone else and expects the card to
 * get its old name back without an update being sent.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type { CloudAlbumDetail } from '#shared/cloud-album-types';
import type { CloudAlbumSummary } from '#shared/cloud-link-types';
import type { ProjectRecord } from '#shared/library-types';
import { useAuthStore } from '../../stores/auth';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useWorkspaceStore } from '../../stores/workspace';
import { useCloudAlbums } from './cloud-albums';

// Reads give null, so no stored state can leak into the test.
vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} });

test('an album gets the name that its card is given, and keeps all else; a refused name goes from the card', async () => {
  // These fields must come back unchanged in the update, although the rename touches only the
  // name.
  const kept = { albumId: 3, hasPassword: true, password: '1234' };
  const detail = { ...kept, albumName: '婚礼', ownerUserId: 1, updatedAt: 7 };
  const updates: unknown[] = [];
  const registry = createBridgeRegistry();
  registry.serve({
    'cloudLink:setToken': () => {},
    'cloudLink:defaultDownloadDir': () => '/album',
    'library:scanFolder': (folderPath) => ({ folderPath, photos: [], scannedDirs: 1, elapsedMs: 0 }),
    'library:findReplacedPhotos': () => [],
    'library:writePhotoIndex': () => {},
    'cloudLink:findAlbum': () => ({ ok: true, data: detail as CloudAlbumDetail }),
    'cloudLink:updateAlbumDetail': (update) => {
      updates.push(update);
      return { ok: true, data: { updatedAt: 8 } };
    },
  });
  // The api and the fresh Pinia are in place before the first store is created.
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
  const auth = useAuthStore();
  // User 1 matches `ownerUserId` in the detail, which makes the album the user's own.
  auth.applySession({ token: 't', user: { id: 1, phone: '' } });
  const workspace = useWorkspaceStore();
  workspace.projects = [
    { id: 'cloud-album-3', name: '婚礼', kind: 'cloud', cloudAlbumId: 3, photoCount: 0 } as ProjectRecord,
  ];
  const tell = vi.fn();
  useCloudLinkStore().albums = [
    { albumId: 3, albumName: '婚礼', enableManualRetouch: false } as CloudAlbumSummary,
  ];
  const { rename, open } = useCloudAlbums(tell);

  // The spaces around the name are trimmed before it reaches the card or the update.
  await rename(workspace.projects[0], ' 小美的婚礼 ');
  expect(updates).toEqual([
    expect.objectContaining({ ...kept, albumName: '小美的婚礼', expectedUpdatedAt: 7 }),
  ]);
  expect(workspace.projects[0].name).toBe('小美的婚礼');
  // The summary above was listed under the old name, so opening would bring that back if the
  // rename had not reached the list too.
  await open(workspace.projects[0]);
  expect(workspace.activeProject?.name, 'as the list of albums has it now').toBe('小美的婚礼');

  auth.applySession({ token: 't', user: { id: 2, phone: '' } });
  await rename(workspace.projects[0], '我的');
  // Still the one update from before: the ownership check comes ahead of the request.
  expect(updates).toHaveLength(1);
  expect(workspace.projects[0].name).toBe('小美的婚礼');
  expect(tell).toHaveBeenCalledWith('只有相册主人可以重命名相册');
});
