import { expect, test } from 'vitest';
import {
  durationsBetween,
  evaluatePhotoSwitchBurst,
  p95WithinBudget,
  parsePhotoSwitchTraceLine,
  photoSwitchCacheBudgets,
} from './photo-switch-perf-gates';
import { formatPhotoSwitchTrace } from './photo-switch-trace';
import { summarizeDurations } from './preview-perf-metrics';

/** "1 select" is the event "select" of generation 1. */
const trace = (...steps: string[]) =>
  steps.map((step) => {
    const [gen, event] = step.split(' ');
    return parsePhotoSwitchTraceLine(formatPhotoSwitchTrace(event, { photoId: 'a', gen }))!;
  });

test('a trace line is read back, blanks in names included', () => {
  const line = formatPhotoSwitchTrace('select', {
    photoId: 'b',
    name: 'my photo.jpg',
    raw: undefined,
    gen: 3,
  });
  expect(line).toBe('[photo-switch] select photoId=b name=my photo.jpg gen=3');
  expect(parsePhotoSwitchTraceLine(`12:00 ${line}`)).toEqual({
    event: 'select',
    fields: { photoId: 'b', name: 'my photo.jpg', gen: '3' },
  });
  expect(formatPhotoSwitchTrace('select')).toBe('[photo-switch] select');
  expect(parsePhotoSwitchTraceLine('not a switch log')).toBeNull();
});

test('a burst may do heavy work for its last photo alone, and after its quick frame', () => {
  const passedOver = Array.from({ length: 19 }, (_, n) =>
    trace(`${n + 1} select`, `${n + 1} quick-paint`, `${n + 1} cancel`),
  ).flat();
  const last = trace('20 select', '20 quick-paint', '20 settle-paint', '20 refine-start');
  expect(evaluatePhotoSwitchBurst([...passedOver, ...last])).toEqual({
    ok: true,
    failures: [],
    selectCount: 20,
    lastGeneration: 20,
  });
  const failures = (...steps: string[]) => evaluatePhotoSwitchBurst(trace(...steps)).failures;
  expect(failures('1 select', '1 quick-paint', '1 heavy-start', '2 select')).toEqual([
    'intermediate generation 1: heavy-start',
  ]);
  expect(failures('1 select', '1 heavy-start', '1 quick-paint')).toEqual([
    'generation 1: heavy-start before quick-paint',
  ]);
  expect(failures('1 quick-paint')).toHaveLength(1);
});

test('durations pair each start with its own end', () => {
  const steps = trace('1 select', '1 quick-paint', '2 select', '3 select', '3 quick-paint');
  const timed = steps.map((step, n) => ({ ...step, atMs: [0, 120, 200, 300, 410][n] }));
  const durations = durationsBetween(timed, 'select', 'quick-paint');
  expect(durations).toEqual([120, 110]);
  expect([p95WithinBudget(durations, 120), p95WithinBudget(durations, 119)]).toEqual([true, false]);
  expect(summarizeDurations([10, 12, 11, 40, 13])).toEqual({ count: 5, p50: 12, p95: 40, max: 40 });
  expect(summarizeDurations([])).toEqual({ count: 0, p50: 0, p95: 0, max: 0 });
});

test('small machines keep less', () => {
  const entries = [8, 11.9, 12, 32, 0, NaN].map(
    (gib) => photoSwitchCacheBudgets(gib * 1024 ** 3).decodedPreviewEntries,
  );
  expect(entries).toEqual([1, 1, 2, 2, 2, 2]);
});
