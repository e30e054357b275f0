/*
 * Checks what the Windows dialogs ask of the application's program and how they read its answer,
 * with a shell script in the program's place. The script notes its arguments one per line and
 * prints a fixed answer.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { windowsDesktop } from './windows';

const folder = mkdtempSync(join(tmpdir(), 'pellux-desktop-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** Stands for the application's program: it notes what it was asked, and answers as told. */
function desktop(answer: string) {
  const program = join(folder, 'desktop');
  // The answer is the format of the shell's `printf`, which resolves escapes once more: `D:\\\\`
  // in a test is `D:\\` in the script and `D:\` in the output.
  const script = `#!/bin/sh\nprintf '%s\\n' "$@" >'${folder}/asked'\nprintf '${answer}'\n`;
  writeFileSync(program, script, { mode: 0o755 });
  return windowsDesktop(program).dialogs;
}
const asked = () => readFileSync(join(folder, 'asked'), 'utf8').trimEnd().split('\n');

const photos = [{ name: '照片', extensions: ['jpg', 'png'] }];

test.skipIf(process.platform === 'win32')(
  'dialogs answer what the user chose, whatever is in its name',
  async () => {
    const options = { title: '选择 "照片"', filters: photos, multiple: true, startIn: 'D:\\婚礼' };
    expect(await desktop('D:\\\\a | b.jpg\\r\\nD:\\\\二.jpg\\r\\n').openFiles(options)).toEqual([
      'D:\\a | b.jpg',
      'D:\\二.jpg',
    ]);
    expect(asked()).toEqual(['open-files', '选择 "照片"', 'D:\\婚礼', 'many', '照片', '*.jpg;*.png']);
    // No output means no path, which is how a cancelled dialog looks.
    expect(await desktop('').openFolder({ title: '选择' })).toBeNull();
    // The folder is a real one of this system, because `dirname` and `basename` split by the rules
    // of the system they run on.
    const suggested = { title: '另存为', suggestedPath: join(folder, '一.jpg'), filters: photos };
    expect(await desktop('E:\\\\x.jpg\\r\\n').saveFile(suggested)).toBe('E:\\x.jpg');
    expect(asked()).toEqual(['save-file', '另存为', folder, '一.jpg', '照片', '*.jpg;*.png']);
  },
);
