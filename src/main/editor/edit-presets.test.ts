/*
 * Takes the preset handlers through saving, listing, reading and deleting in a temporary folder,
 * then through ids and files they have to turn away. The steps build on one another: later lists
 * expect what the earlier ones left.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { NewEditPreset } from '#shared/edit-preset-types';
import { editPresetHandlers } from './edit-presets';

const preset = (name: string): NewEditPreset => ({
  name,
  categories: ['color'],
  params: { exposure: 0.3 } as never,
  includeGeometry: false,
});

test('presets are kept one by one, in the order of their making', async () => {
  const root = await mkdtemp(join(tmpdir(), 'pellux-presets-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const folder = join(root, 'edit-presets');
  const presets = editPresetHandlers(folder);
  const names = async () => (await presets['editor:listEditPresets']()).map(({ name }) => name);
  // The folder does not exist yet, which counts as an empty list.
  expect(await names()).toEqual([]);

  let now = 1_800_000_000_000;
  // The clock moves on with each call. Presets saved within one millisecond would otherwise be
  // sorted by the random part of their ids.
  vi.spyOn(Date, 'now').mockImplementation(() => now++);
  for (const name of ['暖', ' ', '../../冷/', 'a', 'b', 'c'])
    await presets['editor:saveEditPreset'](preset(name));
  vi.restoreAllMocks();
  // A blank name is replaced. One that looks like a path is kept as it is, since the file is named
  // after the id.
  expect(await names()).toEqual(['暖', '未命名预设', '../../冷/', 'a', 'b', 'c']);

  const [first, second] = await presets['editor:listEditPresets']();
  expect(await presets['editor:readEditPreset'](first.id)).toEqual({ ...preset('暖'), id: first.id });
  await presets['editor:deleteEditPreset'](second.id);
  // Deleting the same preset again is no error.
  await presets['editor:deleteEditPreset'](second.id);
  expect(await presets['editor:readEditPreset'](second.id)).toBeNull();

  // No id leads out of the folder, and a damaged file hides no other one.
  await writeFile(join(root, 'secret.json'), JSON.stringify(preset('secret')));
  expect(await presets['editor:readEditPreset']('../secret')).toBeNull();
  await presets['editor:deleteEditPreset']('../secret');
  expect(await readdir(root)).toContain('secret.json');
  vi.spyOn(console, 'warn').mockReturnValue();
  // JSON that breaks off makes the parser throw; the list warns and goes on with the others.
  await writeFile(join(folder, 'damaged.json'), '{"name":');
  expect(await names()).toEqual(['暖', '../../冷/', 'a', 'b', 'c']);
  // It has a name, but neither categories nor params.
  await expect(presets['editor:saveEditPreset']({ name: 'x' } as never)).rejects.toThrow('unusable');
});
