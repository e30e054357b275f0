/*
 * Runs the Linux desktop against small shell scripts that take the place of the system's programs.
 * Each script writes its arguments to a `.shown` file and ends with a chosen status, so a test can
 * make a program fail and see what runs next. The scripts share one folder and stay there from
 * test to test.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { linuxDesktop } from './linux';

const folder = mkdtempSync(join(tmpdir(), 'pellux-desktop-'));
afterEach(() => void vi.unstubAllEnvs());
afterAll(() => rmSync(folder, { recursive: true }));

/** A program of the desktop that does nothing but note what it was to show. */
function program(name: string, status: number) {
  const note = `printf '%s\\n' "$@" >'${folder}/${name}.shown'`;
  writeFileSync(join(folder, name), `#!/bin/sh\n${note}\nexit ${status}\n`, { mode: 0o755 });
}

const onLinux = test.runIf(process.platform === 'linux');

// The order matters: the second row leaves a `notify-send` behind, and the first needs there to be
// none.
onLinux.each([
  ['there is no program for notifications', undefined, 'zenity', '--text=窗口已重新打开。'],
  ['nobody shows the notification', 1, 'kdialog', '窗口已重新打开。'],
])('what must reach the user comes as a dialog when %s', async (_name, status, dialog, expected) => {
  vi.stubEnv('PATH', folder);
  vi.stubEnv('XDG_CURRENT_DESKTOP', '');
  // Without a desktop name zenity is preferred, so the first row's script would keep kdialog from
  // being picked.
  rmSync(join(folder, 'zenity'), { force: true });
  program(dialog, 0);
  if (status) program('notify-send', status);
  linuxDesktop().notify('Orvane Tavio', '窗口已重新打开。');
  const shown = () => readFileSync(join(folder, `${dialog}.shown`), 'utf8').split('\n');
  // `notify` returns before its programs end. Until the note exists, reading it throws, and
  // `waitFor` tries again.
  await vi.waitFor(() => expect(shown()).toContain(expected));
});

onLinux(
  'a folder is opened itself, and a file in its folder, also when no file manager answers',
  async () => {
    vi.stubEnv('PATH', folder);
    program('dbus-send', 1);
    program('xdg-open', 0);
    const opened = async (path: string) => {
      await linuxDesktop().showItemInFolder(path);
      return readFileSync(join(folder, 'xdg-open.shown'), 'utf8').trim();
    };
    expect(await opened(folder)).toBe(folder);
    expect(await opened(join(folder, 'xdg-open'))).toBe(folder);
    // Each run overwrites the note, so this is the call for the file, not the one for the folder.
    expect(readFileSync(join(folder, 'dbus-send.shown'), 'utf8')).toContain('ShowItems');
  },
);
