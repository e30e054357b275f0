import { access, constants, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { installUpdate } from './install';

test('an AppImage is replaced at its place and started anew, or the user is shown what to do', async () => {
  const root = await mkdtemp(join(tmpdir(), 'pellux-install-'));
  const [folder, installer] = [join(root, 'apps'), join(root, 'new.AppImage')];
  const appImage = join(folder, 'Tavio.AppImage');
  await mkdir(folder);
  await writeFile(installer, 'new');
  await writeFile(appImage, 'old', { mode: 0o644 });
  const shell = {
    onExit: vi.fn(),
    openExternal: vi.fn(async () => {}),
    quit: vi.fn(async () => {}),
    restart: vi.fn(async () => {}),
    showItemInFolder: vi.fn(async () => {}),
  };
  expect(await installUpdate(shell, appImage, installer)).toEqual({ ok: true });
  expect(await readFile(appImage, 'utf8')).toBe('new');
  await access(appImage, constants.X_OK);
  expect(await readdir(folder)).toEqual(['Tavio.AppImage']);
  expect(shell.restart).toHaveBeenCalledOnce();

  const { ok, message } = await installUpdate(shell, join(installer, 'no folder'), installer);
  expect({ ok, message }).toEqual({ ok: false, message: expect.stringContaining(installer) });
  expect(shell.showItemInFolder).toHaveBeenCalledWith(installer);
  expect(shell.restart).toHaveBeenCalledOnce();
  expect(shell.quit).not.toHaveBeenCalled();
  await rm(root, { recursive: true });
});
