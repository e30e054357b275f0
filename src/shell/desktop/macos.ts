/*
 * Does the desktop's work on a Mac with `open` and with short AppleScripts run by `osascript`.
 * Titles, paths and texts travel as arguments to a script's `on run`, so quotes in them can't
 * change the script. `ask` turns the end of a dialog script into a path, null or an error. Several
 * paths come back joined by `//`, the form that `splitPaths` takes apart.
 */
import { basename, dirname } from 'node:path';
import type { Desktop } from './index';
import { runDialog, runQuietly, runWell } from './run';
import { splitPaths } from './linux';

/**
 * An empty `startIn` stands for none given, and the dialog then chooses where it opens.
 */
const chooseFolder = `on run {promptText, startIn}
  if startIn is "" then return POSIX path of (choose folder with prompt promptText)
  return POSIX path of (choose folder with prompt promptText default location (POSIX file startIn))
end run`;

/**
 * From the third argument on come the file extensions. POSIX paths begin with a slash, so joining
 * `/a/b` and `/c/d` with `//` gives `/a/b///c/d`.
 */
const chooseFiles = `on run argv
  set {promptText, startIn} to {item 1 of argv, item 2 of argv}
  set kinds to {}
  if (count of argv) > 2 then set kinds to items 3 thru -1 of argv
  if startIn is "" then set startIn to POSIX path of (path to pictures folder)
  set chosen to choose file with prompt promptText of type kinds default location (POSIX file startIn) ¬
    with multiple selections allowed
  set paths to {}
  repeat with one in chosen
    set end of paths to POSIX path of one
  end repeat
  set AppleScript's text item delimiters to "//"
  return paths as text
end run`;

const chooseFileName = `on run {promptText, suggestedName, folderPath}
  return POSIX path of (choose file name with prompt promptText default name suggestedName ¬
    default location (POSIX file folderPath))
end run`;

const showMessage = `on run {titleText, messageText, kind}
  if kind is "error" then
    display alert titleText message messageText as critical
  else
    display alert titleText message messageText
  end if
end run`;

const showNotification = `on run {titleText, messageText}
  display notification messageText with title titleText
end run`;

/** The script's arguments never become part of its text. Null when the user cancels. */
async function ask(script: string, args: string[]): Promise<string | null> {
  const { status, output, complaint } = await runDialog('osascript', ['-e', script, ...args]);
  // AppleScript ends a folder's path with a slash, which goes: `/Users/a/` becomes `/Users/a`. The
  // pattern wants a character before it, so the root `/` stays as it is.
  if (status === 0) return output.replace(/\n$/, '').replace(/(.)\/$/, '$1') || null;
  // AppleScript reports a cancelled dialog as error -128, and `osascript` then ends with a status
  // other than 0.
  if (complaint.includes('-128')) return null;
  throw new Error(complaint.trim());
}

export const macDesktop: Desktop = {
  dialogs: {
    openFolder: ({ title, message = title, startIn = '' }) => ask(chooseFolder, [message, startIn]),
    async openFiles({ title, filters = [], multiple, startIn = '' }) {
      const kinds = filters.flatMap(({ extensions }) => extensions);
      const paths = splitPaths(await ask(chooseFiles, [title, startIn, ...kinds]));
      // The script allows several files whatever was asked for, so a request for one keeps the
      // first. A cancelled dialog gives an empty list in both cases.
      return multiple ? paths : paths.slice(0, 1);
    },
    saveFile: ({ title, suggestedPath }) =>
      ask(chooseFileName, [title, basename(suggestedPath), dirname(suggestedPath)]),
    async message({ title, text, kind }) {
      await ask(showMessage, [title, text, kind]);
    },
  },
  async openExternal(target) {
    await runWell('open', [target]);
  },
  async showItemInFolder(path) {
    await runWell('open', ['-R', path]);
  },
  notify: (title, text) => runQuietly('osascript', ['-e', showNotification, title, text]),
};
