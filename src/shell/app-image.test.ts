import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runningAppImage } from './app-image';

test.runIf(process.platform === 'linux')(
  "an application that an AppImage has started never takes that one's file for its own",
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'pellux-app-image-'));
    const mount = join(folder, 'mount');
    mkdirSync(mount);
    symlinkSync(folder, join(folder, 'link'));
    const node = join(mount, 'resources/node/bin/node');
    const APPIMAGE = '/home/a/Tavio.AppImage';
    const seen = [
      [{ APPIMAGE, APPDIR: mount }, node],
      [{ APPIMAGE, APPDIR: join(folder, 'link/mount') }, node],
      [{ APPIMAGE, APPDIR: mount }, `${mount}-of-another/node`],
      [{ APPIMAGE, APPDIR: join(folder, 'gone') }, node],
      [{}, node],
    ].map(([env, program]) => runningAppImage(env as NodeJS.ProcessEnv, program as string));
    expect(seen).toEqual([APPIMAGE, APPIMAGE, null, null, null]);
    rmSync(folder, { recursive: true });
  },
);
