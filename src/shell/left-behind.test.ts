/*
 * Both tests lay out temporary files of different age, kind and owner in a real folder, run the
 * clean-up and compare what remains. Age is set through file times: 0 lies long before this
 * process started, while an untouched file is newer than it. Owners and a locked file can't be had
 * without other users, so lstat and rm are wrapped and answer for them.
 */
import * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { removeAbandoned, removeAbandonedBelow } from './left-behind';

// The wrapped functions do the real work until a test gives them another answer.
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof fs>();
  return { ...real, lstat: vi.fn(real.lstat), rm: vi.fn(real.rm) };
});

/** Windows tells of no file whose it is. */
test.skipIf(process.platform === 'win32')(
  'in a folder that others share, only half-written files of the user go, however the drive numbers its users',
  async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const root = await fs.mkdtemp(join(tmpdir(), 'pellux-left-'));
    const [folder, pictures] = [join(root, 'shared'), join(root, 'Pictures')];
    const left = (name: string) => join(folder, `.pellux-${name}.tmp`);
    await fs.mkdir(folder);
    // Moved there by a colleague, or led to.
    await fs.mkdir(left('wedding'));
    await fs.mkdir(pictures);
    for (const photo of [join(left('wedding'), 'a.jpg'), join(pictures, 'a.jpg')])
      await fs.writeFile(photo, '');
    await fs.symlink(pictures, left('link'));
    // Ages the link itself, not its target, so that its kind alone is what keeps it.
    await fs.lutimes(left('link'), 0, 0);
    for (const name of ['own', 'colleague', 'locked', 'new']) await fs.writeFile(left(name), '');
    for (const name of ['own', 'colleague', 'locked', 'wedding']) await fs.utimes(left(name), 0, 0);

    const { lstat, rm } = await vi.importActual<typeof fs>('node:fs/promises');
    // The probe file that removeAbandoned makes gets 65534 too. Comparing with the user number of
    // the process instead would leave the user's own file behind.
    vi.mocked(fs.lstat).mockImplementation(async (path) =>
      Object.assign(await lstat(path), { uid: path === left('colleague') ? 7 : 65534 }),
    );
    vi.mocked(fs.rm).mockImplementation((path, options) =>
      path === left('locked') ? Promise.reject(new Error('EBUSY')) : rm(path, options),
    );
    await removeAbandoned(folder);
    // Of the five old entries just "own" goes: the others have a wrong owner, are no plain file or
    // can't be removed, and "new" is too young.
    const kept = ['colleague', 'link', 'locked', 'new', 'wedding'];
    expect((await fs.readdir(folder)).sort()).toEqual(kept.map((name) => `.pellux-${name}.tmp`));
    expect(await fs.readdir(pictures)).toEqual(['a.jpg']);
    await rm(root, { recursive: true });
  },
);

test('writes that were killed leave nothing below the data folder, and those of this run go on', async () => {
  const root = await fs.mkdtemp(join(tmpdir(), 'pellux-left-'));
  const edits = join(root, 'photo-edits');
  await fs.mkdir(edits);
  for (const folder of [root, edits]) {
    for (const name of ['.pellux-old.tmp', '.pellux-new.tmp', 'edit.json'])
      await fs.writeFile(join(folder, name), '');
    await fs.utimes(join(folder, '.pellux-old.tmp'), 0, 0);
  }
  await removeAbandonedBelow(root);
  expect((await fs.readdir(edits)).sort()).toEqual(['.pellux-new.tmp', 'edit.json']);
  // The new temporary file, edit.json and the folder photo-edits.
  expect(await fs.readdir(root)).toHaveLength(3);
  await fs.rm(root, { recursive: true });
});
