import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import {
  DEFAULT_CALIBRATION,
  deriveCalibration,
  preferenceBoostMap,
  type PreferenceEvent,
} from '#shared/culling-preference';
import { isRecord } from '#shared/is-record';

const STORAGE_KEY = 'pellux-studio.culling-preferences.v1';
const VERSION = 1;
const MAX_EVENTS = 2000;

/** What the photographer thinks of culling results, and what later runs learn from it. */
export const useCullingPreferenceStore = defineStore('cullingPreference', () => {
  const stored = loadState();
  const version = ref(stored.version);
  /** Oldest first. */
  const events = shallowRef(stored.events);
  const calibration = shallowRef(stored.calibration);

  function change(changed: readonly PreferenceEvent[]) {
    events.value = changed.slice(-MAX_EVENTS);
    calibration.value = deriveCalibration(events.value);
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify({ version: VERSION, events: events.value }));
    } catch (error) {
      console.error('[culling-preference] persist failed:', error);
    }
  }

  return {
    version,
    events,
    calibration,
    eventCount: computed(() => events.value.length),
    boosts: computed(() => preferenceBoostMap(events.value)),
    record(judgement: Omit<PreferenceEvent, 'id' | 'at'>) {
      const at = Date.now();
      const id = `pref-${at.toString(36)}-${Math.random().toString(36).slice(2, 7)}`;
      change([...events.value, { id, at, ...judgement }]);
    },
    clear: () => change([]),
    exportJson: () =>
      JSON.stringify(
        {
          version: VERSION,
          exportedAt: Date.now(),
          events: events.value,
          calibration: calibration.value,
        },
        null,
        2,
      ),
  };
});

function loadState() {
  try {
    const value: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? 'null');
    if (isRecord(value) && value.version === VERSION && Array.isArray(value.events)) {
      const events = value.events as PreferenceEvent[];
      return { version: VERSION, events, calibration: deriveCalibration(events) };
    }
  } catch {
    // What can't be read teaches nothing.
  }
  return { version: VERSION, events: [] as PreferenceEvent[], calibration: { ...DEFAULT_CALIBRATION } };
}
