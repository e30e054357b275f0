/*
 * Uses a stubbed shell to check that the file manager is asked only about a path that exists: a
 * missing one rejects with the message meant for the user, and the stub stays uncalled.
 */
import { expect, test, vi } from 'vitest';
import { appHandlers } from './app-handlers';

test('a folder that is gone is told, and not left to the file manager', async () => {
  const shell = { openExternal: vi.fn(), isPageStored: vi.fn(), showItemInFolder: vi.fn(async () => {}) };
  const handlers = appHandlers({ shell, version: '1', installationResources: '' });
  await expect(handlers['app:showItemInFolder'](`${import.meta.dirname}/gone`)).rejects.toThrow('找不到');
  expect(shell.showItemInFolder).not.toHaveBeenCalled();
  await handlers['app:showItemInFolder'](import.meta.dirname);
  expect(shell.showItemInFolder).toHaveBeenCalledWith(import.meta.dirname);
});
