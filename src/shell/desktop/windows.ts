import { spawn } from 'node:child_process';
import { basename, dirname } from 'node:path';
import type { FileFilter } from '../port';
import type { Desktop } from './index';
import { windowsProgram } from '../windows-program';
import { runDialog, runQuietly, runWell } from './run';

const POWERSHELL = windowsProgram('System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');

const preamble = `$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
`;

const chooseFolder = `$dialog = New-Object Windows.Forms.FolderBrowserDialog
$dialog.Description = $env:PELLUX_TITLE
$dialog.SelectedPath = $env:PELLUX_FOLDER
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Write($dialog.SelectedPath) }`;

const chooseFiles = `$dialog = New-Object Windows.Forms.OpenFileDialog
$dialog.Title = $env:PELLUX_TITLE
$dialog.Filter = $env:PELLUX_FILTER
$dialog.InitialDirectory = $env:PELLUX_FOLDER
$dialog.Multiselect = $env:PELLUX_MULTIPLE -eq '1'
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Write($dialog.FileNames -join '|') }`;

const chooseFileName = `$dialog = New-Object Windows.Forms.SaveFileDialog
$dialog.Title = $env:PELLUX_TITLE
$dialog.Filter = $env:PELLUX_FILTER
$dialog.InitialDirectory = $env:PELLUX_FOLDER
$dialog.FileName = $env:PELLUX_NAME
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Write($dialog.FileName) }`;

const showMessage = `[void][Windows.Forms.MessageBox]::Show($owner, $env:PELLUX_TEXT, $env:PELLUX_TITLE, 'OK', $env:PELLUX_ICON)`;

const showNotification = `Add-Type -AssemblyName System.Drawing
$icon = New-Object Windows.Forms.NotifyIcon
$icon.Icon = [Drawing.SystemIcons]::Information
$icon.Visible = $true
$icon.ShowBalloonTip(5000, $env:PELLUX_TITLE, $env:PELLUX_TEXT, 'Info')
Start-Sleep 6
$icon.Dispose()`;

/** The script is fixed; what the user sees or chose reaches it as environment values. */
function powershell(script: string): [program: string, args: string[]] {
  const encoded = Buffer.from(preamble + script, 'utf16le').toString('base64');
  return [POWERSHELL, ['-NoProfile', '-STA', '-EncodedCommand', encoded]];
}

function filterText(filters: readonly FileFilter[] = []): string {
  return filters
    .map(({ name, extensions }) => `${name}|${extensions.map((end) => `*.${end}`).join(';')}`)
    .join('|');
}

/** Null when the user cancels. */
async function ask(script: string, env: Record<string, string>): Promise<string | null> {
  const { status, output, complaint } = await runDialog(...powershell(script), env);
  if (status !== 0) throw new Error(complaint.trim());
  return output || null;
}

export const windowsDesktop: Desktop = {
  dialogs: {
    openFolder: ({ title, startIn = '' }) =>
      ask(chooseFolder, { PELLUX_TITLE: title, PELLUX_FOLDER: startIn }),
    async openFiles({ title, filters, multiple, startIn = '' }) {
      const answer = await ask(chooseFiles, {
        PELLUX_TITLE: title,
        PELLUX_FOLDER: startIn,
        PELLUX_FILTER: filterText(filters),
        PELLUX_MULTIPLE: multiple ? '1' : '0',
      });
      return answer ? answer.split('|') : [];
    },
    saveFile: ({ title, suggestedPath, filters }) =>
      ask(chooseFileName, {
        PELLUX_TITLE: title,
        PELLUX_FOLDER: dirname(suggestedPath),
        PELLUX_NAME: basename(suggestedPath),
        PELLUX_FILTER: filterText(filters),
      }),
    async message({ title, text, kind }) {
      const icon = kind === 'error' ? 'Error' : 'Information';
      await ask(showMessage, {
        PELLUX_TITLE: title,
        PELLUX_TEXT: text,
        PELLUX_ICON: icon,
      });
    },
  },
  async openExternal(target) {
    await runWell(windowsProgram('System32', 'rundll32.exe'), ['url.dll,FileProtocolHandler', target]);
  },
  async showItemInFolder(path) {
    // The file manager reads its command line in a way of its own, and always ends with status 1.
    spawn(windowsProgram('explorer.exe'), [`/select,"${path}"`], { windowsVerbatimArguments: true }).unref();
  },
  notify: (title, text) =>
    runQuietly(...powershell(showNotification), { PELLUX_TITLE: title, PELLUX_TEXT: text }),
};
