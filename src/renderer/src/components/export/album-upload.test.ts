import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type { CloudLinkSnapshot } from '#shared/cloud-link-types';
import type { LibraryPhoto, ProjectRecord } from '#shared/library-types';
import { useAuthStore } from '../../stores/auth';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useWorkspaceStore } from '../../stores/workspace';
import { toasts } from '../../lib/toast';
import { question } from '../../ui/confirm';
import { useAlbumUpload } from './album-upload';

vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} });

const boundTo = (albumId: number): CloudLinkSnapshot => ({
  binding: { albumId, albumName: '婚礼', downloadDir: '/a' },
  enabled: true,
  transferItems: [],
  uploadedFileNames: [],
  retouchedDir: '/a/修后图',
  boundMachineCount: null,
  oldestPendingCtime: null,
});

test('the album gets the copies without a watermark, and never those of another client', async () => {
  const uploads: unknown[] = [];
  const registry = createBridgeRegistry();
  registry.serve({
    'cloudLink:getSnapshot': () => boundTo(3),
    'cloudLink:setToken': () => {},
    'cloudLink:upload': (upload) => {
      uploads.push(upload);
      return { ok: true, data: { succeeded: 2, failed: 0 } };
    },
  });
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
  useAuthStore().applySession({ token: 't', user: null });
  const cloudLink = useCloudLinkStore();
  const workspace = useWorkspaceStore();
  cloudLink.snapshot = boundTo(3);
  const { album, plan } = useAlbumUpload();
  const photos = [
    {
      sourcePath: 'D:\\in\\17_IMG_1.CR3',
      destPath: '/out/17_IMG_1.jpg',
      cleanPath: '/out/17_IMG_1_无水印.jpg',
    },
    { sourcePath: '/in/2.jpg', destPath: '/out/2.jpg' },
  ];

  expect(plan().destDir, 'not asked for').toBeUndefined();
  cloudLink.setExportAndUpload(true);
  const { destDir, upload } = plan();
  expect(destDir).toBe('/a/修后图');
  await upload(photos);
  expect(uploads).toMatchObject([
    {
      albumId: 3,
      jobs: [
        { localPath: '/out/17_IMG_1_无水印.jpg', originalFileName: '17_IMG_1.CR3' },
        { localPath: '/out/2.jpg', originalFileName: '2.jpg' },
      ],
    },
  ]);

  cloudLink.snapshot = boundTo(4);
  await upload(photos);
  expect(uploads).toHaveLength(1);
  expect(toasts.at(-1)?.text).toContain('没有回传');

  workspace.projects = [{ id: 'p', name: 'p', kind: 'cloud', cloudAlbumId: 3 } as ProjectRecord];
  workspace.activeProjectId = 'p';
  expect(album.value).toBeNull();
  expect(plan().destDir).toBeUndefined();
});

test('finished pictures of other machines are replaced only if the user agrees', async () => {
  const registry = createBridgeRegistry();
  const marks = { status: 'uploaded', rejected: false, hidden: false };
  registry.serve({
    'cloudLink:setToken': () => {},
    'cloudLink:listPhotoMeta': () => ({
      ok: true,
      data: {
        list: [
          { fileName: '1_a.jpg', ...marks, isFromOther: true },
          { fileName: '2_b.jpg', ...marks },
        ],
        total: 2,
      },
    }),
  });
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
  useAuthStore().applySession({ token: 't', user: null });
  const cloudLink = useCloudLinkStore();
  cloudLink.snapshot = boundTo(3);
  const { lookForOthers, agreesToReplace } = useAlbumUpload();
  await lookForOthers();
  const [others, own] = ['/a/1_A.jpg', '/a/2_b.jpg'].map((path) => ({ id: path, path }) as LibraryPhoto);

  cloudLink.setExportAndUpload(false);
  expect(await agreesToReplace([others]), 'nothing goes up').toBe(true);
  cloudLink.setExportAndUpload(true);
  expect(await agreesToReplace([own])).toBe(true);
  for (const answer of [false, true]) {
    const agrees = agreesToReplace([others, own]);
    expect(question.value?.text).toContain('1 张');
    question.value!.answer(answer);
    expect(await agrees).toBe(answer);
  }
});
