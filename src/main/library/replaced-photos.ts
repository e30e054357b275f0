import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import type { LibraryPhoto, PhotoIdRemap } from '#shared/library-types';
import { readIfThere } from '#shell/read-if-there';
import { replaceFile } from '#shell/replace-file';
import { readCaptureData, type CaptureData } from '../editor/decode/capture-data';
import { plainValue } from '../editor/decode/exif-directories';
import { mapAtOnce } from '../map-at-once';
import { parsePhotoIndex } from './photo-index-cache';

/**
 * When the photo was taken, to the second, and what else its file tells of the moment and the camera. Programs that
 * write into photos leave all of it alone; who sets a camera's wrong clock right changes the time and nothing else.
 */
type Shot = [takenAt: string | null, ...more: (string | null)[]];

/** By path: the version of the file that was looked at last, and all photos that have lain there, by their ids. */
type Notes = Record<string, { version: string; shots: Record<string, Shot> }>;

export interface ReplacedPhoto extends PhotoIdRemap {
  /**
   * When the photo was taken that lay there before. Every project that has it knows it by an id of its own. Null when
   * it is the same photo, which the project has not had in the meantime.
   */
  takenAt: string | null;
}

/** Few, since nobody waits: a memory card or a network drive has other things to read meanwhile. */
const AT_ONCE = 4;

/**
 * Cameras give their names again, such as on a formatted card. Answers the photos of the index in whose place now
 * lies another one, with the id for that one: its own if it has lain there before. The notes tell what lay there. Also
 * a photo that had left the list, such as with its memory card, gets its id back.
 */
export async function findReplacedPhotos(notesFile: string, indexFile: string): Promise<ReplacedPhoto[]> {
  const index = await readIfThere(indexFile);
  const photos = (index && parsePhotoIndex(index)) ?? [];
  const notes = await readNotes(notesFile);
  const changed = photos.filter((photo) => {
    const note = notes[photo.path];
    return !photo.missing && !(note?.version === versionOf(photo) && note.shots[photo.id]);
  });
  if (changed.length === 0) return [];
  const shots = await mapAtOnce(changed, AT_ONCE, readShot);

  const replaced: ReplacedPhoto[] = [];
  const listed = new Set(photos.map(({ id }) => id));
  for (const [i, photo] of changed.entries()) {
    const { id, path } = photo;
    const now = shots[i];
    // Gone again: what lies there next is compared with what is known.
    if (!now) continue;
    const note = (notes[path] ??= { version: '', shots: {} });
    const before = note.shots[id];
    const former =
      !before &&
      Object.keys(note.shots).findLast((other) => !listed.has(other) && isSame(note.shots[other], now));
    if (former) replaced.push({ from: id, to: former, path, takenAt: null });
    else if (before && isAnother(before, now)) {
      const known = Object.keys(note.shots).findLast((other) => isSame(note.shots[other], now));
      const to = known ?? randomUUID();
      note.shots[to] = now;
      // The list has not followed yet: it is asked about again until it has.
      replaced.push({ from: id, to, path, takenAt: before[0]! });
    } else {
      note.version = versionOf(photo);
      if (!before || now[0] !== null) note.shots[id] = now;
    }
  }
  await replaceFile(notesFile, JSON.stringify(notes));
  return replaced;
}

async function readNotes(file: string): Promise<Notes> {
  const text = await readIfThere(file);
  try {
    return text ? (JSON.parse(text.toString()) as Notes) : {};
  } catch {
    console.error('[library] the notes of what lay at the paths are damaged');
    return {};
  }
}

const versionOf = ({ size, mtimeMs }: LibraryPhoto) => `${size} ${mtimeMs}`;

/** Null when the file is gone. */
async function readShot({ path }: LibraryPhoto): Promise<Shot | null> {
  try {
    return shotOf(await readCaptureData(path));
  } catch {
    return stat(path).then(
      () => [null],
      () => null,
    );
  }
}

const TAKEN_AT = 0x9003;
/** The fraction of the second, ExposureTime, FNumber, the sensitivity, FocalLength, the camera's serial number. */
const MORE = [0x9291, 0x829a, 0x829d, 0x8827, 0x920a, 0xa431];

function shotOf(data: CaptureData | null): Shot {
  const told = (tag: number) => {
    const entry = data?.exif.find((other) => other.tag === tag);
    const value = entry && plainValue(entry);
    // Roughly, since each program rounds in its own way.
    const text = typeof value === 'number' ? value.toPrecision(2) : value;
    // What the camera didn't know is left blank, or stands there as zero or as a fraction of zero.
    return text && /[1-9]/.test(text) ? text : null;
  };
  return [told(TAKEN_AT), ...MORE.map(told)];
}

const isAnother = (before: Shot, now: Shot) =>
  before[0] !== null && now[0] !== null && before[0] !== now[0] && !isAlike(before, now);

const isSame = (before: Shot, now: Shot) =>
  before[0] !== null && before[0] === now[0] && isAlike(before, now);

/** As far as both are known. */
const isAlike = ([, ...before]: Shot, [, ...now]: Shot) =>
  before.every((value, i) => value === null || now[i] == null || value === now[i]);
