import {
  chmodSync,
  chownSync,
  existsSync,
  lchownSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { plainPath } from './plain-path';

const [USER, OTHER] = [65534, 65533];

/** Only root can make another user's link. */
test.runIf(process.getuid?.() === 0)("another user's link leads no packing elsewhere", () => {
  // Node heeds no other folder for temporary files while it acts for another user.
  vi.stubEnv('TMPDIR', '');
  const root = mkdtempSync('/tmp/pellux-plain-');
  chmodSync(root, 0o755);
  const [folder, photos] = ['my checkout', 'photos'].map((name) => join(root, name));
  const photo = join(photos, 'photo.jpg');
  for (const place of [folder, photos]) mkdirSync(place);
  writeFileSync(photo, '');
  for (const path of [photos, photo]) chownSync(path, USER, USER);
  const pathFor = (user: number) => {
    process.seteuid!(user);
    try {
      return plainPath(folder);
    } finally {
      process.seteuid!(0);
    }
  };

  const link = pathFor(0);
  expect(link).not.toContain(' ');
  expect(readlinkSync(link)).toBe(folder);
  expect(pathFor(USER)).toBe(link);

  unlinkSync(link);
  symlinkSync(photos, link);
  lchownSync(link, OTHER, OTHER);
  expect(() => pathFor(USER)).toThrow(link);
  expect(existsSync(photo)).toBe(true);
  expect(pathFor(0)).toBe(link);
  expect(readlinkSync(link)).toBe(folder);
  expect(lstatSync(link).uid).toBe(0);

  vi.unstubAllEnvs();
  unlinkSync(link);
  rmSync(root, { recursive: true });
});
