import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

/**
 * The browser and the dialogs tell paths in the letters of the locale; without UTF-8, or with a locale that the
 * system has only by name, Chinese ones are lost. Every program that is started later has this one.
 */
export async function ensureUtf8Locale() {
  if (process.platform !== 'linux') return;
  const { stdout } = await promisify(execFile)('locale', ['charmap']).catch(() => ({ stdout: 'UTF-8' }));
  if (stdout.trim() === 'UTF-8') return;
  process.env.LC_ALL = 'C.UTF-8';
  process.env.LANGUAGE ||= 'zh_CN';
}
