/*
 * Shows dialogs, notifications, folders and links on Linux by running command-line programs.
 * `linuxDesktop` looks for zenity and kdialog once, when it is called, and its dialogs then all
 * come from the one it picked. Both sets of dialogs go through `ask`, which turns an exit status
 * into an answer, null or an error. Where a notification or the file manager fails, another
 * program takes over.
 */
import { accessSync, constants } from 'node:fs';
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { FileFilter, NativeDialogs } from '../port';
import type { Desktop } from './index';
import { runDialog, runWell } from './run';

export function linuxDesktop(): Desktop {
  const isKde = /kde/i.test(process.env.XDG_CURRENT_DESKTOP ?? '');
  // The first one installed wins, so a KDE desktop with zenity alone gets zenity. With neither,
  // the zenity dialogs are taken, and their first use fails with the advice to install one.
  const helper = (isKde ? ['kdialog', 'zenity'] : ['zenity', 'kdialog']).find(isInstalled);
  const dialogs = helper === 'kdialog' ? kdialogDialogs : zenityDialogs;
  return {
    dialogs,
    async openExternal(target) {
      await runWell('xdg-open', [target]);
    },
    async showItemInFolder(path) {
      // The bus tool splits its lists at commas.
      const address = pathToFileURL(path).href.replaceAll(',', '%2C');
      const target = ['--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1'];
      // A path that doesn't exist rejects here, before any program runs, and the caller gets that
      // error.
      const isFolder = (await stat(path)).isDirectory();
      const method = isFolder ? 'ShowFolders' : 'ShowItems';
      const call = [`org.freedesktop.FileManager1.${method}`, `array:string:${address}`, 'string:'];
      await runWell('dbus-send', ['--session', '--print-reply', ...target, ...call]).catch(() =>
        runWell('xdg-open', [isFolder ? path : dirname(path)]),
      );
    },
    notify(title, text) {
      // Not every desktop shows notifications.
      runWell('notify-send', ['--', title, text])
        .catch(() => dialogs.message({ title, text, kind: 'info' }))
        .catch((error: Error) => console.error('[shell]', error.message));
    },
  };
}

function isInstalled(command: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, command), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/** Null when the user cancels. */
async function ask(program: string, args: string[]): Promise<string | null> {
  // Keeps the first error as the cause, since the new text is meant for the user.
  const { status, output, complaint } = await runDialog(program, args).catch((error) => {
    throw new Error('找不到系统对话框程序，请安装 zenity 或 kdialog。', { cause: error });
  });
  // Status 1 is a cancelled dialog and not a failure; only a higher one throws, with what the
  // program wrote to its error output.
  if (status > 1) throw new Error(`${program}: ${complaint.trim()}`);
  // Just the line break that the program adds at the end goes: `/a/b\n` becomes `/a/b`. Empty
  // output, as from a dialog that another one replaced, becomes null as well.
  return status === 0 ? output.replace(/\n$/, '') || null : null;
}

/** Zenity compares names letter by letter. */
function bothCases({ extensions }: FileFilter): string {
  // `jpg` becomes `*.jpg *.JPG`.
  return extensions.flatMap((end) => [`*.${end.toLowerCase()}`, `*.${end.toUpperCase()}`]).join(' ');
}

const zenityDialogs: NativeDialogs = {
  // The slash after `startIn` makes zenity open that folder instead of selecting it in its parent.
  openFolder: ({ title, startIn }) =>
    ask('zenity', [
      '--file-selection',
      '--directory',
      `--title=${title}`,
      ...(startIn ? [`--filename=${startIn}/`] : []),
    ]),
  async openFiles({ title, filters = [], multiple, startIn }) {
    const answer = await ask('zenity', [
      '--file-selection',
      `--title=${title}`,
      // No path holds two slashes in a row, whatever else its names hold.
      ...(multiple ? ['--multiple', '--separator=//'] : []),
      ...filters.map((filter) => `--file-filter=${filter.name} | ${bothCases(filter)}`),
      ...(startIn ? [`--filename=${startIn}/`] : []),
    ]);
    return splitPaths(answer);
  },
  saveFile: ({ title, suggestedPath, filters = [] }) =>
    ask('zenity', [
      '--file-selection',
      '--save',
      '--confirm-overwrite',
      `--title=${title}`,
      `--filename=${suggestedPath}`,
      ...filters.map((filter) => `--file-filter=${filter.name} | ${bothCases(filter)}`),
    ]),
  // Settles once the dialog is closed. Closing it without the button gives status 1, which `ask`
  // answers with null, so that is no failure either.
  async message({ title, text, kind }) {
    // Zenity reads a backslash as the beginning of a special character.
    const plainText = text.replaceAll('\\', '\\\\');
    await ask('zenity', [
      `--${kind}`,
      `--title=${title}`,
      `--text=${plainText}`,
      '--no-markup',
      '--ok-label=确定',
      '--width=420',
    ]);
  },
};

/** `/a/b///c/d` holds two paths. */
export function splitPaths(answer: string | null): string[] {
  // Splits at two slashes only where a third follows, and leaves the third as the start of the
  // next path: `/a/b` and `/c/d` in the example. A single path stays whole.
  return answer ? answer.split(/\/\/(?=\/)/) : [];
}

function kdialogFilter(filters: readonly FileFilter[]): string {
  return filters.map((filter) => `${filter.name} (${bothCases(filter)})`).join(' | ');
}

const kdialogDialogs: NativeDialogs = {
  openFolder: ({ title, startIn = homedir() }) =>
    ask('kdialog', ['--title', title, '--getexistingdirectory', startIn]),
  async openFiles({ title, filters = [], multiple, startIn = homedir() }) {
    // With `--separate-output` each path has a line of its own, which the split below relies on;
    // names may hold spaces.
    const many = multiple ? ['--multiple', '--separate-output'] : [];
    // kdialog tells the start folder and the filter apart by their position, so `startIn` must
    // have a value for the filter to land in its place.
    const args = ['--title', title, ...many, '--getopenfilename', startIn, kdialogFilter(filters)];
    const answer = await ask('kdialog', args);
    return answer ? answer.split('\n') : [];
  },
  saveFile: ({ title, suggestedPath, filters = [] }) =>
    ask('kdialog', ['--title', title, '--getsavefilename', suggestedPath, kdialogFilter(filters)]),
  async message({ title, text, kind }) {
    await ask('kdialog', ['--title', title, kind === 'error' ? '--error' : '--msgbox', text]);
  },
};
