import { GIB, MIB } from './byte-units';
import { PHOTO_SWITCH_STABLE_MS } from './photo-switch-stable';
import { PHOTO_SWITCH_TRACE_TAG } from './photo-switch-trace';
import { summarizeDurations } from './preview-perf-metrics';

/** One line of the "[photo-switch]" trace. */
export interface PhotoSwitchTraceEvent {
  event: string;
  fields: Record<string, string>;
  atMs?: number;
}

/** Whether a quick run through several photos did heavy work for the last one only. */
export interface PhotoSwitchBurstVerdict {
  ok: boolean;
  failures: string[];
  selectCount: number;
  lastGeneration: number;
}

/** By the machine's memory. */
export interface PhotoSwitchCacheBudgets {
  /** Frames that the page remembers. */
  recentFrameBytes: number;
  /** Mattes in the main process's memory. */
  matteMemoryBytes: number;
  /** Photos whose decode the main process keeps. */
  decodedPreviewEntries: number;
}

/** What photo switching is held to. */
export const PHOTO_SWITCH_PERF_GATES = {
  selectionFeedbackP95Ms: 50,
  cachedFrameP95Ms: 150,
  jpegColdQuickFrameP95Ms: 500,
  rawEmbeddedQuickFrameP95Ms: 800,
  heavyModelsBeforeQuickFrame: 0,
  intermediateHeavyOnBurst: 0,
  maxOpenInFlight: 1,
  maxOpenPending: 1,
  stableWindowMs: PHOTO_SWITCH_STABLE_MS,
  recentFrameCacheBytes: 48 * MIB,
  matteMemoryCacheBytes: 96 * MIB,
} as const;

/** An unknown memory counts as a large one. */
export function photoSwitchCacheBudgets(
  totalMemoryBytes: number | null | undefined,
): PhotoSwitchCacheBudgets {
  const gib = (totalMemoryBytes ?? 0) / GIB;
  if (gib > 0 && gib < 12) {
    return { recentFrameBytes: 32 * MIB, matteMemoryBytes: 64 * MIB, decodedPreviewEntries: 1 };
  }
  return {
    recentFrameBytes: PHOTO_SWITCH_PERF_GATES.recentFrameCacheBytes,
    matteMemoryBytes: PHOTO_SWITCH_PERF_GATES.matteMemoryCacheBytes,
    decodedPreviewEntries: 2,
  };
}

/** The events of heavy work. */
export const HEAVY_EVENTS: readonly string[] = ['heavy-start', 'refine-start', 'sky-deferred', 'sky-applied'];
/** The events that only the last photo of a burst may show. */
export const SETTLE_OR_HEAVY_EVENTS: readonly string[] = [...HEAVY_EVENTS, 'settle-paint'];

export function parsePhotoSwitchTraceLine(line: string): PhotoSwitchTraceEvent | null {
  const at = line.indexOf(PHOTO_SWITCH_TRACE_TAG);
  if (at < 0) return null;
  const [event = '', ...words] = line
    .slice(at + PHOTO_SWITCH_TRACE_TAG.length)
    .trim()
    .split(' ');
  const fields: Record<string, string> = {};
  let key: string | null = null;
  for (const word of words) {
    const equals = word.indexOf('=');
    if (equals > 0) {
      key = word.slice(0, equals);
      fields[key] = word.slice(equals + 1);
    } else if (key !== null) {
      // Values are written as they are: a file name may hold blanks.
      fields[key] += ` ${word}`;
    }
  }
  return { event, fields };
}

/** Judges a trace in the order it was written. */
export function evaluatePhotoSwitchBurst(events: readonly PhotoSwitchTraceEvent[]): PhotoSwitchBurstVerdict {
  const selects = events.filter(({ event }) => event === 'select').map(generationOf);
  const lastGeneration = Math.max(0, ...selects);
  const failures = selects.length === 0 ? ['the trace holds no select'] : [];
  const quickPainted = new Set<number>();
  let selected = 0;
  for (const entry of events) {
    const { event } = entry;
    // An event that names no generation belongs to the photo selected last.
    const generation = entry.fields.gen === undefined ? selected : generationOf(entry);
    if (event === 'select') selected = generation;
    if (event === 'quick-paint') quickPainted.add(generation);
    if (SETTLE_OR_HEAVY_EVENTS.includes(event) && generation < lastGeneration) {
      failures.push(`intermediate generation ${generation}: ${event}`);
    }
    if (HEAVY_EVENTS.includes(event) && !quickPainted.has(generation)) {
      failures.push(`generation ${generation}: ${event} before quick-paint`);
    }
  }
  return { ok: failures.length === 0, failures, selectCount: selects.length, lastGeneration };
}

const generationOf = ({ fields }: PhotoSwitchTraceEvent) => Number(fields.gen);

/** From each start to the first end after it; a start that is followed by another one has none. */
export function durationsBetween(
  events: readonly PhotoSwitchTraceEvent[],
  startEvent: string,
  endEvent: string,
): number[] {
  const durations: number[] = [];
  let startedAt: number | undefined;
  for (const { event, atMs } of events) {
    if (event === startEvent) {
      startedAt = atMs;
    } else if (event === endEvent && startedAt !== undefined && atMs !== undefined) {
      durations.push(atMs - startedAt);
      startedAt = undefined;
    }
  }
  return durations;
}

export const p95WithinBudget = (durations: readonly number[], budgetMs: number): boolean =>
  summarizeDurations(durations).p95 <= budgetMs;
