/** `npm run parity:l2:pack`: packs the real photographs for another machine. */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { sha256File } from '../models/manifest.mjs';
import { inFolder, photosFolder, root } from './files';
import { PHOTOS_MANIFEST, type PhotosManifest } from './select-l2-photos';

const ARCHIVE = join(root, 'dist-l2/pellux-parity-l2-photos.tgz');

async function problemOf({ file, sha256 }: PhotosManifest['photos'][number]): Promise<string | null> {
  const path = inFolder(photosFolder, file);
  if (!existsSync(path)) return `${file}: 文件不存在`;
  // With no hash recorded, actual takes the same empty value as sha256 and the two agree: such a
  // photograph only has to exist.
  const actual = sha256 && (await sha256File(path));
  return actual === sha256 ? null : `${file}: sha256 不符\n  expected ${sha256}\n  got      ${actual}`;
}

/**
 * Checks each photograph against the manifest before tar starts, so a mismatch leaves an earlier
 * archive as it was.
 */
export async function run() {
  const manifest = join(photosFolder, PHOTOS_MANIFEST);
  if (!existsSync(manifest)) throw new Error('缺少 photos-manifest.json —— 先 npm run parity:l2 -- --apply');
  const { photos = [] } = JSON.parse(await readFile(manifest, 'utf8')) as Partial<PhotosManifest>;
  if (photos.length === 0) throw new Error('manifest 里没有照片');
  const problems = (await Promise.all(photos.map(problemOf))).filter((problem) => problem !== null);
  if (problems.length > 0)
    throw new Error(`L2 照片与 manifest 不一致：\n${problems.map((problem) => `  - ${problem}`).join('\n')}`);

  await mkdir(dirname(ARCHIVE), { recursive: true });
  // Takes whatever lies in the folder, the manifest included, apart from names with a leading dot.
  const members = (await readdir(photosFolder)).filter((name) => !name.startsWith('.'));
  // The -- keeps a name that starts with a dash from being read as an option.
  const { error, status } = spawnSync('tar', ['-czf', ARCHIVE, '-C', photosFolder, '--', ...members], {
    stdio: 'inherit',
  });
  // error is set when tar couldn't be started at all. A tar ended by a signal has a null status,
  // which becomes exit code 1.
  if (error) throw error;
  if (status !== 0) {
    process.exitCode = status ?? 1;
    return;
  }
  const megabytes = ((await stat(ARCHIVE)).size / 1024 ** 2).toFixed(1);
  console.log(`Packed ${photos.length} photos → ${ARCHIVE} (${megabytes} MB)`);
  console.log(
    'Upload the archive to a private location and store its address in the CI secret PELLUX_L2_PHOTOS_ARCHIVE_URL.',
  );
  console.log('Then run the Windows packaging workflow again with with_l2_ml set to true.');
}
