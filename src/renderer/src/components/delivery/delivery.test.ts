import { createPinia, setActivePinia } from 'pinia';
import { expect, onTestFinished, test, vi } from 'vitest';
import { effectScope, nextTick, ref } from 'vue';
import type { AlbumPackTask } from '#shared/cloud-link-types';
import { toasts } from '../../lib/toast';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { packBlockReason } from './checks';
import { isPackStuck, packPercent, usePackTask } from './pack-task';

vi.stubGlobal('localStorage', { getItem: () => null });

const MINUTE = 60_000;
const now = Date.UTC(2026, 4, 1);
const taskOf = (task: Partial<AlbumPackTask>): AlbumPackTask => ({
  status: 'running',
  total: 5,
  done: 0,
  failed: 0,
  createdAt: new Date(now).toISOString(),
  shareLink: '',
  sharePwd: '',
  errorMsg: '',
  ...task,
});
const ago = (ms: number) => new Date(now - ms).toISOString();

test.each([
  [{ createdAt: ago(180 * MINUTE) }, false],
  [{ createdAt: ago(180 * MINUTE + 1000) }, true],
  [{ createdAt: ago(41 * MINUTE) }, false],
  [{ createdAt: ago(41 * MINUTE), total: 0 }, true],
  [{ createdAt: ago(-MINUTE), total: 0 }, false],
  [{ createdAt: '刚才', total: 0 }, false],
  [{ createdAt: ago(999 * MINUTE), status: 'success' }, false],
] as [Partial<AlbumPackTask>, boolean][])('a pack like %j is stuck: %s', (task, isStuck) => {
  expect(isPackStuck(taskOf(task), now)).toBe(isStuck);
});

test('the first reason that applies blocks a pack', () => {
  const reason = (isDriveBound: boolean, retouchedPending: number, uploaded: number, packable = uploaded) =>
    packBlockReason(isDriveBound, { retouchedPending, uploaded, packable });
  expect([reason(false, 2, 0), reason(true, 2, 0), reason(true, 0, 0), reason(true, 0, 1)]).toEqual([
    '请先绑定百度网盘',
    '还有 2 张已修未回传，请先回传',
    '还没有已回传成片，请先完成修图回传',
    '',
  ]);
  expect(reason(true, 0, 3, 0), 'all are hidden').toBe('回传的成片都已隐藏或标为废片');
  expect(packPercent(taskOf({ done: 3, failed: 1, total: 8 }))).toBe(50);
});

test('a pack is followed until it is done, and another album never shows it', async () => {
  setActivePinia(createPinia());
  vi.useFakeTimers();
  const scope = effectScope();
  onTestFinished(() => {
    scope.stop();
    vi.useRealTimers();
  });
  const answers: Record<number, AlbumPackTask | null> = { 1: taskOf({}), 2: null };
  const waiting: (() => void)[] = [];
  const asked = vi.fn((albumId: number) => {
    const answer = { ok: true, message: 'ok', task: answers[albumId] };
    return new Promise<typeof answer>((resolve) => waiting.push(() => resolve(answer)));
  });
  useCloudLinkStore().getPackTask = asked;
  const answerAll = async () => {
    for (const answer of waiting.splice(0)) answer();
    await nextTick();
    await nextTick();
  };

  const album = ref(1);
  const pack = scope.run(() => usePackTask(album))!;
  await answerAll();
  expect(pack.task.value?.status).toBe('running');
  answers[1] = taskOf({ status: 'success', shareLink: 'https://drive.example/1' });
  vi.advanceTimersByTime(3000);
  expect(asked).toHaveBeenCalledTimes(2);

  album.value = 2;
  await nextTick();
  expect(pack.task.value).toBeNull();
  await answerAll();
  expect(pack.task.value).toBeNull();
  album.value = 1;
  await nextTick();
  await answerAll();
  expect(pack.task.value?.shareLink).toBe('https://drive.example/1');
  vi.advanceTimersByTime(60_000);
  expect(asked).toHaveBeenCalledTimes(4);
});

test('a refused pack is told, also to whoever has left its page', async () => {
  setActivePinia(createPinia());
  const link = useCloudLinkStore();
  link.getPackTask = async () => ({ ok: true, message: 'ok', task: null });
  let refuse = () => {};
  link.createPackTask = () =>
    new Promise((resolve) => {
      refuse = () => resolve({ ok: false, message: '网盘空间不足' });
    });
  const scope = effectScope();
  const pack = scope.run(() => usePackTask(1))!;
  const started = pack.start();
  await pack.refresh();
  expect(pack.isCreating.value).toBe(true);
  scope.stop();
  refuse();
  await started;
  expect(toasts.map(({ text }) => text)).toEqual(['网盘空间不足']);
});
