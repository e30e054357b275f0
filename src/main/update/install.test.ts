import { renameSync } from 'node:fs';
import {
  access,
  constants,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createInstallation, removeBrokenOffCopies, runningApplication } from './install';

vi.mock(import('node:fs'), async (original) => {
  const fs = await original();
  return { ...fs, renameSync: vi.fn(fs.renameSync) };
});

const startShell = () => ({
  openExternal: vi.fn(async () => {}),
  quit: vi.fn(async () => {}),
  restart: vi.fn(async () => {}),
  showItemInFolder: vi.fn(async () => {}),
});
const { signal } = new AbortController();

test('an AppImage is replaced at its place and started anew, or the user is shown what to do', async ({
  skip,
}) => {
  skip(process.platform === 'win32', 'Windows has no such packages');
  const root = await mkdtemp(join(tmpdir(), 'pellux-install-'));
  const [folder, installer] = [join(root, 'apps'), join(root, 'new.AppImage')];
  const appImage = join(folder, 'Tavio.AppImage');
  await mkdir(folder);
  await writeFile(installer, 'new');
  await writeFile(appImage, 'old', { mode: 0o644 });
  const shell = startShell();
  const installation = createInstallation(shell, appImage);
  expect(await installation.install(installer)).toEqual({ ok: true });
  expect(await readFile(appImage, 'utf8')).toBe('new');
  await access(appImage, constants.X_OK);
  expect(await readdir(folder)).toEqual(['Tavio.AppImage']);
  expect(shell.restart).toHaveBeenCalledOnce();

  await writeFile(installer, 'newer');
  const misplaced = createInstallation(shell, join(installer, 'no folder'));
  const { ok, message } = await misplaced.install(installer);
  expect({ ok, message }).toEqual({ ok: false, message: expect.stringContaining(installer) });
  expect(shell.showItemInFolder).toHaveBeenCalledWith(installer);
  expect(shell.restart).toHaveBeenCalledOnce();
  expect(shell.quit).not.toHaveBeenCalled();

  // Time is up before the copy is whole.
  const late = createInstallation(shell, appImage).finish(installer, AbortSignal.abort(), false);
  await expect(late).rejects.toThrow('abort');
  expect(await readFile(appImage, 'utf8')).toBe('new');
  expect(await readdir(folder)).toEqual(['Tavio.AppImage']);
  await rm(root, { recursive: true });
});

test('a bundle on a Mac gives way to the one in the archive, and stays when that is damaged', async ({
  skip,
}) => {
  skip(process.platform === 'win32', 'Windows has no such packages');
  const root = await mkdtemp(join(tmpdir(), 'pellux-install-'));
  const [bundle, archive] = [join(root, 'Tavio.app'), join(root, 'new.zip')];
  const program = join(bundle, 'Contents/Resources/node/bin/node');
  expect(runningApplication(program)).toBe(bundle);
  await mkdir(dirname(program), { recursive: true });
  await writeFile(program, 'old');
  await writeFile(archive, '');
  // Unpacks as the system's own program does, and leaves what a killed run would.
  const ditto = `
    cp -r "$4" "$(echo "$4" | sed 's/[.]pellux-/.pellux-killed-/')"
    mkdir -p "$4/Orvane Tavio.app/Contents" && echo new >"$4/Orvane Tavio.app/Contents/program"`;
  const give = (script: string) => writeFile(join(root, 'ditto'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${root}:${process.env.PATH}`);

  const shell = startShell();
  const installation = createInstallation(shell, bundle);
  await give('exit 1');
  await expect(installation.finish(archive, signal, false)).rejects.toThrow('ditto');
  expect(await installation.install(archive)).toMatchObject({ ok: false });
  expect(shell.restart).not.toHaveBeenCalled();
  await give(ditto);
  expect(await installation.install(archive)).toEqual({ ok: true });
  expect(shell.restart).toHaveBeenCalledOnce();
  expect(await readFile(program, 'utf8'), 'the page still writes its last edits').toBe('old');

  const move = vi.mocked(renameSync).getMockImplementation()!;
  const refuse = () => {
    throw new Error('refused');
  };
  vi.mocked(renameSync)
    .mockImplementationOnce(move)
    .mockImplementationOnce(refuse)
    .mockImplementationOnce(refuse);
  await expect(installation.finish(null, signal, true)).rejects.toThrow('refused');
  const former = String(vi.mocked(renameSync).mock.lastCall![0]);
  expect(await readFile(program.replace(bundle, former), 'utf8'), 'the only copy').toBe('old');
  move(former, bundle);

  await installation.finish(null, signal, true);
  expect(await readdir(join(bundle, 'Contents'))).toEqual(['program']);

  const [left] = (await readdir(root)).filter((name) => name.includes('killed'));
  await utimes(join(root, left), 0, 0);
  removeBrokenOffCopies(bundle);
  await vi.waitFor(async () => expect((await readdir(root)).sort()).toEqual(['Tavio.app', 'ditto']));
  vi.unstubAllEnvs();
  await rm(root, { recursive: true });
});

test.each([
  ['asked for, at the end', true, false, 1],
  ['loaded alone, as the application starts anew', false, true, 0],
  ['asked for, as the application starts anew', true, true, 0],
])('an installer that was %s', async (_how, isWanted, restarts, runs) => {
  const shell = startShell();
  const installation = createInstallation(shell, null);
  if (isWanted) expect(await installation.install('new.exe')).toEqual({ ok: true });
  expect(shell.openExternal, 'not before the last edits are written').not.toHaveBeenCalled();
  await installation.finish(isWanted ? null : 'new.exe', signal, restarts);
  expect(shell.openExternal).toHaveBeenCalledTimes(runs);
});
