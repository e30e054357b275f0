/** `npm run parity:l2 [-- --src DIR ... --apply]`: chooses real photographs for the golden run. */
import { existsSync } from 'node:fs';
import { copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { errorMessage } from '#shared/error-message';
import { sha256File } from '../models/manifest.mjs';
import { photosFolder, readArguments, writeJson } from './files';
import { measurePhoto } from './photo-features';
import { assignSlots, type Candidate, type SlotPick } from './photo-slots';

export { SLOTS } from './photo-slots';

const RAW_EXTS = ['.cr2', '.cr3', '.arw', '.nef', '.raf', '.dng', '.orf', '.rw2'];
const JPEG_EXTS = ['.jpg', '.jpeg', '.png', '.heic'];
const BRANDS: Record<string, string> = {
  '.arw': 'sony',
  '.cr2': 'canon',
  '.cr3': 'canon',
  '.nef': 'nikon',
  '.raf': 'fuji',
};
/** What was retouched already would be graded twice. */
const EXCLUDE_PATH = /修后图|修后|已修|pellux_effect|_edited|_retouch/i;

/** Holds many originals, sorted by scene. */
const EXTERNAL_ORIGINALS = '/Volumes/未命名/大模型/原图1';
const USUAL_SOURCES = [join(homedir(), 'Pictures', 'Orvane Tavio云空间'), EXTERNAL_ORIGINALS];

export const PHOTOS_MANIFEST = 'photos-manifest.json';

export interface PhotosManifest {
  generatedAt: string;
  photos: {
    slot: string;
    label: string;
    file: string;
    source: string;
    sha256?: string;
    bytes: number;
    icc: string | null;
    features: Candidate['features'];
    needsHumanCheck: string | null;
  }[];
}

async function photosUnder(folder: string): Promise<string[]> {
  const found: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.name.startsWith('.') || EXCLUDE_PATH.test(entry.name)) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) found.push(...(await photosUnder(path)));
    else if ([...RAW_EXTS, ...JPEG_EXTS].includes(extname(entry.name).toLowerCase())) found.push(path);
  }
  return found;
}

async function measure(file: string): Promise<Candidate> {
  const ext = extname(file).toLowerCase();
  const { size: bytes } = await stat(file);
  if (RAW_EXTS.includes(ext))
    return { file, ext, bytes, isRaw: true, brand: BRANDS[ext] ?? 'other', features: null };
  return { file, ext, bytes, isRaw: false, ...(await measurePhoto(file)) };
}

function printPlan(picks: readonly SlotPick[]) {
  const missing = picks.filter(({ photo }) => !photo);
  console.log(`分配结果：${picks.length - missing.length}/${picks.length} 格有候选\n`);
  for (const { slot, photo } of picks) {
    console.log(slot.label);
    console.log(`    ${photo ? `${basename(dirname(photo.file))}/${basename(photo.file)}` : '—— 缺 ——'}`);
    console.log(`    ${photo ? slot.reason(photo) : '无合适候选'}`);
    if (photo && slot.needsHumanCheck) console.log(`    ⚠ ${slot.needsHumanCheck}`);
    console.log();
  }
  if (missing.length === 0) return;
  console.log(`还缺 ${missing.length} 格：${missing.map(({ slot }) => slot.label).join('、')}`);
  console.log('挂上外置盘或用 --src 指向别的原图目录后重跑。\n');
}

async function apply(picks: readonly SlotPick[]) {
  await mkdir(photosFolder, { recursive: true });
  const photos: PhotosManifest['photos'] = [];
  for (const { slot, photo } of picks) {
    if (!photo) continue;
    const number = String(photos.length + 1).padStart(2, '0');
    const file = `L2-${number}-${slot.id}${extname(photo.file)}`;
    // A copy of a protected original is protected too.
    await rm(join(photosFolder, file), { force: true });
    await copyFile(photo.file, join(photosFolder, file));
    photos.push({
      ...{ slot: slot.id, label: slot.label, file, source: photo.file },
      ...{ sha256: await sha256File(photo.file), bytes: photo.bytes },
      ...{ icc: photo.icc ?? null, features: photo.features },
      needsHumanCheck: slot.needsHumanCheck ?? null,
    });
  }
  const path = join(photosFolder, PHOTOS_MANIFEST);
  const manifest: PhotosManifest = { generatedAt: new Date().toISOString(), photos };
  await writeJson(path, manifest);
  console.log(`已落盘 ${photos.length} 张 → ${photosFolder}`);
  console.log(`清单（含 sha256，两端校验用）→ ${path}`);
  console.log('\n下一步：PELLUX_PARITY_MODE=1 npm run parity:golden -- --with-photos');
}

export async function run(...args: string[]) {
  const { all, others } = readArguments(args, ['--src']);
  const given = all('--src').map((folder) => resolve(folder));
  const sources = given.length > 0 ? given : USUAL_SOURCES.filter((folder) => existsSync(folder));
  console.log('L2 选片器');
  for (const source of sources) console.log(`  候选来源  ${source}`);
  if (!existsSync(EXTERNAL_ORIGINALS))
    console.log(`  提示      外置盘「未命名」未挂载
            其中有大量原图，已按 outdoor_sky、person_event、
            stage_led_mixed、difficult 分好类；
            挂载后重跑即可补齐剩余的格。`);

  const files: string[] = [];
  for (const source of sources) if (existsSync(source)) files.push(...(await photosUnder(source)));
  console.log(`  候选数量  ${files.length}\n`);
  const candidates: Candidate[] = [];
  for (const file of files) {
    const candidate = await measure(file).catch((error: unknown) => {
      console.log(`  跳过 ${basename(file)}：${errorMessage(error)}`);
      return null;
    });
    if (candidate) candidates.push(candidate);
  }
  const picks = assignSlots(candidates);
  printPlan(picks);
  if (others.includes('--apply')) await apply(picks);
  else console.log('以上只是方案。核对无误后加 --apply 落盘到 eval/parity/photos/。');
}
