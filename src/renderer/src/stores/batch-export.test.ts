import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import type { BatchExportRequest, BatchExportSummary } from '#shared/batch-export-types';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type { ExportProgressEvent } from '#shared/export-types';
import type { LibraryPhoto, ProjectRecord } from '#shared/library-types';
import { toasts } from '../lib/toast';
import { useBatchExportStore } from './batch-export';
import { useLibraryStore } from './library';
import { useWorkspaceStore } from './workspace';

const KEY = 'pellux-studio.export-history.v1';
const saved = new Map<string, string>();
let registry: ReturnType<typeof createBridgeRegistry>;
let request: BatchExportRequest;
let answer: (summary: BatchExportSummary | null) => void;
let refuse: (error: Error) => void;

beforeEach(() => {
  saved.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => saved.get(key) ?? null,
    setItem: (key: string, value: string) => void saved.set(key, value),
  });
  for (const method of ['info', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  registry = createBridgeRegistry();
  registry.serve({
    'editor:startBatchExport': (job) => {
      request = job;
      return new Promise((resolve, reject) => ([answer, refuse] = [resolve, reject]));
    },
  });
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
});

const startBatch = (...sourcePaths: string[]) =>
  useBatchExportStore().start(sourcePaths, 'perPhotoEdits', 'jpeg', 90);

const settle = () => new Promise((resolve) => setTimeout(resolve));
const photo = (id: string) => ({ id, path: `/${id}.jpg`, name: `${id}.jpg` }) as LibraryPhoto;
const tell = (completed: number, sourcePath: string, status: 'success' | 'error' = 'success') => {
  const { jobId, sourcePaths } = request;
  const progress = { jobId, completed, total: sourcePaths.length, sourcePath };
  const destPath = sourcePath.replace('.', '-2.');
  registry.push('editor:batchExportProgress', {
    ...progress,
    ...(status === 'success' ? { status, destPath } : { status, error: '' }),
  });
  return settle();
};
const tellSingle = (event: Omit<ExportProgressEvent, 'sourcePath'>, sourcePath = '/x.jpg') => {
  registry.push('editor:exportProgress', { sourcePath, ...event });
  return settle();
};
const summary = (more: Partial<BatchExportSummary>): BatchExportSummary => ({
  destDir: '/out',
  total: 3,
  succeeded: 1,
  failed: 1,
  warned: 0,
  cancelled: false,
  results: [],
  ...more,
});

test('a batch and a single export each keep their row, and mark their photos', async () => {
  const exports = useBatchExportStore();
  const library = useLibraryStore();
  library.photos = [photo('a'), photo('b'), photo('c')];
  const sourcePaths = ['/a.jpg', '/b.jpg', '/c.jpg'];
  const ended = exports.start(sourcePaths, 'perPhotoEdits', 'jpeg', 90, null, null, ' ');
  await settle();
  // The user has opened another project.
  library.photos = [];
  await tell(1, '/a.jpg');

  let save: (path: string) => void = () => {};
  const exported = exports.trackSingleExport('x.jpg', '/x.jpg', () => new Promise((done) => (save = done)));
  await tellSingle({ phase: 'progress', ratio: 0.9 });
  await tellSingle({ phase: 'started' }, '/goes to the album.jpg');
  expect(exports.single, 'nothing before it is known where the file goes').toBeNull();
  await tellSingle({ phase: 'started', ratio: 0.1 });
  await tell(2, '/b.jpg', 'error');
  expect(await startBatch('/d.jpg'), 'one batch at a time').toBeNull();
  expect(exports.runningJobs).toMatchObject([
    { name: 'x.jpg', total: 1 },
    { name: '批量导出_3张', succeeded: 1, failed: 1 },
  ]);
  expect(exports.liveExport(request.jobId)).toMatchObject({ completed: 2, currentSourcePath: '/c.jpg' });

  const warnings = ['美型未生效：没有找到人脸'];
  await tellSingle({ phase: 'progress', ratio: 1, warnings });
  save('C:\\out\\x.jpg');
  expect(await exported).toBe('C:\\out\\x.jpg');
  const failed = (sourcePath: string, error: string) => ({ sourcePath, status: 'error', error }) as const;
  const results = [failed('/b.jpg', '磁盘空间不足'), failed('/c.jpg', '磁盘空间不足')];
  answer(summary({ cancelled: true, warned: 1, results }));
  await ended;
  expect(exports.history).toMatchObject([
    { status: 'done', succeeded: 1, destDir: 'C:\\out', message: warnings[0] },
    {
      ...{ status: 'cancelled', succeeded: 1, failed: 1, total: 3, destDir: '/out' },
      message: '磁盘空间不足，1 张有未生效效果',
    },
  ]);
  expect(toasts.at(-1)?.text).toContain(warnings[0]);
  expect(library.exportedIds).toEqual(['a']);
});

test('the live figures tell of the job begun last, and none of another one’s end', async () => {
  const exports = useBatchExportStore();
  const live = () => {
    const { isRunning, status, total, completed, liveProgressPercent, liveMessage, error } = exports;
    return [isRunning, status, total, completed, liveProgressPercent, liveMessage, error];
  };
  expect(live()).toEqual([false, 'idle', 0, 0, 0, null, null]);
  void startBatch('/a.jpg', '/b.jpg', '/c.jpg');
  await settle();
  await tell(1, '/a.jpg');
  expect(live()).toEqual([true, 'running', 3, 1, 33, null, null]);

  const [first, second] = ['x', 'y'].map((name) => exports.beginSingleExport(name, `/${name}.jpg`));
  expect(live()).toEqual([true, 'running', 1, 0, 8, '准备导出…', null]);
  exports.finishSingleExport(first, '/out/x.jpg');
  exports.setSingleExportProgress(1.7, '正在写入文件…');
  expect(live()).toEqual([true, 'running', 1, 0, 100, '正在写入文件…', null]);
  exports.failSingleExport(second, '磁盘已满');
  expect(live()).toEqual([true, 'error', 1, 0, 0, '磁盘已满', '磁盘已满']);
  expect(exports.history.map(({ status }) => status)).toEqual(['error', 'done', 'running']);
  answer(summary({}));
  await settle();
  exports.reset();
  expect(live()).toEqual([false, 'idle', 0, 0, 0, null, null]);
});

test('a dismissed dialog leaves no row, a failure tells its reason and counts every photo', async () => {
  const exports = useBatchExportStore();
  const dismissed = startBatch('/a.jpg');
  await settle();
  answer(null);
  await dismissed;
  await exports.trackSingleExport('a', '/a.jpg', async () => {
    await tellSingle({ phase: 'started' }, '/a.jpg');
    return null;
  });
  expect(exports).toMatchObject({ history: [], batch: null, single: null });

  const failed = startBatch('/a.jpg', '/b.jpg', '/c.jpg');
  await settle();
  await tell(1, '/a.jpg');
  refuse(new Error('无法写入文件夹'));
  await failed;
  const broken = exports.trackSingleExport('a', '/a.jpg', () => Promise.reject(new Error('磁盘已满')));
  await expect(broken).rejects.toThrow('磁盘已满');
  expect(exports.history).toMatchObject([
    { status: 'error', failed: 1, message: '磁盘已满' },
    { status: 'error', succeeded: 1, failed: 2, message: '无法写入文件夹' },
  ]);
  expect(exports.batch).toMatchObject({ status: 'error', message: '无法写入文件夹' });
});

test('a batch that outlived its page is followed to its end by the next one', async () => {
  useLibraryStore().photos = [photo('a'), photo('b')];
  void startBatch('/a.jpg', '/b.jpg');
  await settle();
  await tell(1, '/a.jpg');
  const { jobId, sourcePaths, photoIds } = request;
  registry = createBridgeRegistry();
  registry.serve({
    'editor:runningBatchExport': () => ({ jobId, sourcePaths, photoIds }),
    'editor:runningBatchExportEnded': () => new Promise((resolve) => (answer = resolve)),
  });
  vi.stubGlobal('api', createLocalApi(registry));
  setActivePinia(createPinia());
  const exports = useBatchExportStore();
  void exports.resume();
  await settle();
  expect(exports.liveExport(jobId)).toMatchObject({ completed: 1, total: 2 });
  await tell(2, '/b.jpg');
  answer(summary({ total: 2, succeeded: 2, failed: 0 }));
  await settle();
  expect(exports.history).toMatchObject([{ status: 'done', succeeded: 2, destDir: '/out' }]);
  expect(useLibraryStore().exportedIds).toContain('b');
});

test('after a killed application the list tells how far the batch came, and its files are no new photos', async () => {
  const rows = Array.from({ length: 60 }, (_, index) => ({ id: `batch-${index}`, status: 'done' }));
  saved.set(KEY, JSON.stringify([...rows, null]));
  useWorkspaceStore().projects = [{ id: 'p', path: '/shoot', sourceMode: 'folder' } as ProjectRecord];
  void startBatch('/shoot/a.jpg', '/shoot/b.jpg');
  await settle();
  await tell(1, '/shoot/a.jpg');

  setActivePinia(createPinia());
  expect(useWorkspaceStore().projects[0].exportedPaths).toEqual(['/shoot/a-2.jpg']);
  const { history, runningJobs } = useBatchExportStore();
  expect(history).toHaveLength(50);
  expect(history[0]).toMatchObject({ status: 'cancelled', succeeded: 1, total: 2 });
  expect(history[0].finishedAt).toBeGreaterThan(0);
  expect(runningJobs).toEqual([]);
});
