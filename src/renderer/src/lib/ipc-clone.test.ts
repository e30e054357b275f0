/*
 * Shows why store values go through toIpcSafe before they cross the bridge, and what the JSON
 * round trip does to values that JSON cannot hold.
 */
import { expect, test } from 'vitest';
import { reactive } from 'vue';
import { createLocalApi } from '#shared/bridge/connection';
import { createBridgeRegistry } from '#shared/bridge/registry';
import type { ProcessParams } from '#shared/process-params';
import { toIpcSafe } from './ipc-clone';

test('a changed store value crosses the bridge as this copy, and only so', async () => {
  const received: ProcessParams[] = [];
  const registry = createBridgeRegistry();
  registry.serve({
    'editor:renderPreview': (params) => {
      received.push(params);
      return { width: 0, height: 0, pixels: new Uint8ClampedArray() };
    },
  });
  const api = createLocalApi(registry);

  const state = reactive({
    params: { exposure: 0, hslBandHue: [0, 0.3] as readonly number[] } as ProcessParams,
  });
  state.params = { ...state.params, exposure: 0.42 };
  // The spread unwraps only the outer object: hslBandHue is still a reactive proxy, which cannot
  // be cloned. The call fails before the handler runs, so nothing is received.
  await expect(api.editor.renderPreview({ ...state.params })).rejects.toThrow();
  expect(received).toEqual([]);

  await api.editor.renderPreview(toIpcSafe(state.params));
  expect(received).toEqual([{ exposure: 0.42, hslBandHue: [0, 0.3] }]);
});

test('what has no plain form is left out, emptied or refused', () => {
  const copy = toIpcSafe({
    absent: undefined,
    list: [undefined, NaN, -0],
    date: new Date(0),
    map: new Map([[1, 2]]),
    floats: new Float32Array([0.5, 1]),
  });
  // A field that is undefined disappears, but in a list it becomes null to keep the places of the
  // others.
  expect(copy).toStrictEqual({
    list: [null, null, 0],
    date: '1970-01-01T00:00:00.000Z',
    map: {},
    floats: { 0: 0.5, 1: 1 },
  });

  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  // The cycle and the bigint fail in stringify; undefined and the function yield no text, so parse
  // fails.
  for (const value of [cycle, 1n, undefined, () => 0]) expect(() => toIpcSafe(value)).toThrow();
});
