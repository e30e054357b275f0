import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, parse } from 'node:path';
import { createTurns } from './turns';

/** A drive may be plugged in at any time. */
const LOOK_AGAIN_MS = 1000;
let mounts: { places: readonly string[]; readAt: number } | undefined;

/** Linux has them anywhere, and tells without asking a drive; a space stands there as "\040". */
function mountPlaces(): readonly string[] {
  if (mounts && performance.now() - mounts.readAt < LOOK_AGAIN_MS) return mounts.places;
  const lines = readFileSync('/proc/self/mountinfo', 'utf8').split('\n');
  const places = lines
    .map((line) => line.split(' ')[4] ?? '')
    .map((place) => place.replace(/\\(\d{3})/g, (_, code: string) => String.fromCharCode(parseInt(code, 8))));
  mounts = { places, readAt: performance.now() };
  return places;
}

function placeOfDrive(path: string): string {
  if (process.platform !== 'linux')
    return /^\/Volumes\/[^/]+/.exec(path)?.[0] ?? parse(path).root.toLowerCase();
  const holds = (place: string) => place !== '/' && (path === place || path.startsWith(`${place}/`));
  return mountPlaces()
    .filter(holds)
    .reduce((longest, place) => (place.length > longest.length ? place : longest), '/');
}

/**
 * On which drive the path lies, as far as can be told without asking the drive. On the user's own one, links may lead
 * elsewhere: there, each folder counts for itself.
 */
export function driveOf(path: string): string {
  const place = placeOfDrive(path);
  return place === placeOfDrive(homedir()) ? dirname(path) : place;
}

/** Each question to a drive that sleeps or is away holds a thread for minutes: every drive gets so many at once. */
export function createDriveTurns(atOnce: number) {
  const drives = new Map<string, { inTurn: ReturnType<typeof createTurns>; questions: number }>();
  return async function ask<Answer>(path: string, question: () => Promise<Answer>): Promise<Answer> {
    const name = driveOf(path);
    const drive = drives.get(name) ?? { inTurn: createTurns(atOnce), questions: 0 };
    drives.set(name, drive);
    drive.questions++;
    try {
      return await drive.inTurn(question);
    } finally {
      if (--drive.questions === 0) drives.delete(name);
    }
  };
}
