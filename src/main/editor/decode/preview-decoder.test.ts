import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { closeSync, mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { forkProgram } from '../../fork-program';
import { startPreviewDecoder } from './preview-decoder';

vi.mock('../../fork-program');

test('an answer that arrives after the end of its child touches no other file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-late-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const child = Object.assign(new EventEmitter(), { send() {}, kill: () => true });
  vi.mocked(forkProgram).mockReturnValue(child as unknown as ChildProcess);
  const decoder = startPreviewDecoder('program');
  const answered = vi.fn();
  decoder.on('message', answered);
  decoder.postMessage({ id: 1, sourcePath: 'a.jpg', longEdge: 1024 });
  child.emit('exit', null, 'SIGKILL');

  // The system gives the number of the closed file to the next one.
  const file = join(folder, 'edit.json');
  writeFileSync(file, 'mine');
  const opened = openSync(file, 'r+');
  child.emit('message', { id: 1, ok: false, error: 'no picture' });
  expect(readFileSync(file, 'utf8')).toBe('mine');
  expect(answered).not.toHaveBeenCalled();
  closeSync(opened);
});
