import { spawn } from 'node:child_process';
import { basename, dirname } from 'node:path';
import type { FileFilter } from '../port';
import { windowsProgram } from '../windows-program';
import type { Desktop } from './index';
import { runDialog, runQuietly, runWell } from './run';

const filterWords = (filters: readonly FileFilter[] = []) =>
  filters.flatMap(({ name, extensions }) => [name, extensions.map((end) => `*.${end}`).join(';')]);

/** With a program of the application's own: scripts that do the same are what virus scanners take for attacks. */
export function windowsDesktop(program: string): Desktop {
  /** Answers the paths that the user chose: none when they cancel. */
  async function ask(...words: string[]): Promise<string[]> {
    const { status, output, complaint } = await runDialog(program, words);
    if (status !== 0) throw new Error(`${basename(program)}: ${complaint.trim()}`);
    return output.split(/\r?\n/).filter(Boolean);
  }

  return {
    dialogs: {
      openFolder: async ({ title, startIn = '' }) => (await ask('open-folder', title, startIn))[0] ?? null,
      openFiles: ({ title, filters, multiple, startIn = '' }) =>
        ask('open-files', title, startIn, multiple ? 'many' : 'one', ...filterWords(filters)),
      async saveFile({ title, suggestedPath, filters }) {
        const place = [dirname(suggestedPath), basename(suggestedPath)];
        return (await ask('save-file', title, ...place, ...filterWords(filters)))[0] ?? null;
      },
      async message({ title, text, kind }) {
        await ask('message', kind, title, text);
      },
    },
    async openExternal(target) {
      await runWell(windowsProgram('System32', 'rundll32.exe'), ['url.dll,FileProtocolHandler', target]);
    },
    async showItemInFolder(path) {
      // The file manager reads its command line in a way of its own, and always ends with status 1.
      spawn(windowsProgram('explorer.exe'), [`/select,"${path}"`], {
        windowsVerbatimArguments: true,
      }).unref();
    },
    notify: (title, text) => runQuietly(program, ['notify', title, text]),
    adoptWindow(browser) {
      const start = [process.execPath, process.argv[1]].map((path) => `"${path}"`).join(' ');
      runQuietly(program, ['adopt-window', String(browser), start]);
    },
  };
}
