import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'pellux-models-'));
afterAll(() => rmSync(folder, { recursive: true }));
vi.mock('../resources-dir', () => ({ resourcesDir: folder }));

test('why skin can not be retouched is told', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { skinRetouchAvailability } = await import('./skin-retouch-model');
  expect(await skinRetouchAvailability()).toEqual({ available: false, reason: 'MODEL_MISSING' });
  mkdirSync(join(folder, 'skin-retouch'));
  writeFileSync(join(folder, 'skin-retouch/skin_retouch_v1.onnx'), 'another file');
  expect(await skinRetouchAvailability()).toEqual({ available: false, reason: 'MODEL_LOAD_FAILED' });
});
