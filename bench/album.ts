/*
 * Measures how long 100 originals take to arrive from the album service, first alone and then
 * while a slider is dragged. `fillAlbum` writes the album straight into the service's database and
 * files; the delivery benchmark fills its album with it too. `download` clears what an earlier
 * round fetched before it starts its clock, so it can be repeated on the same album.
 */
import { readdir, rm, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { addAlbum } from '../src/album-service/albums';
import { openDatabase } from '../src/album-service/database';
import { openFiles } from '../src/album-service/files';
import { addOriginal } from '../src/album-service/originals';
import type { Service } from '../src/album-service/service';
import { dragExposure } from './drag';
import { medianRow, p95Row, type Benchmark } from './measure';
import { openWindow, type Window } from './open-window';

const ORIGINALS = 100;
/**
 * One round moves 100 × 10 MB = 1 GB, so the goal of 4000 ms asks for 250 MB a second.
 */
const ORIGINAL_BYTES = 10_000_000;
const ROUNDS = 3;
export const ALBUM = '测速';

/** The real application downloads from its album service while a photo is retouched. */
export const album: Benchmark = {
  name: 'album',
  title: 'Album: 100 originals of 10 MB come in',
  async measure() {
    const window = await openWindow();
    try {
      const original = join(window.dataDir, 'original');
      // The bytes just repeat the word, so this is no picture that could be decoded. All hundred
      // entries name this one file.
      await writeFile(original, Buffer.alloc(ORIGINAL_BYTES, 'photo'));
      const albumId = await fillAlbum(window.dataDir, Array(ORIGINALS).fill(original));
      const downloaded = [];
      for (let round = 0; round < ROUNDS; round++) downloaded.push(await download(window, albumId));
      // This download is there as load and its time is dropped. Waiting for both keeps the window
      // open until the last file is in.
      const [drags] = await Promise.all([dragExposure(window), download(window, albumId)]);
      return [
        medianRow('all of them', downloaded, 4000),
        p95Row('a slider meanwhile, input to paint', drags, 20),
      ];
    } finally {
      await window.close();
    }
  },
};

/** As guests would, beside the running service. */
export async function fillAlbum(dataDir: string, originals: readonly string[]): Promise<number> {
  const folder = join(dataDir, 'album-service');
  const database = openDatabase(folder);
  // The cast passes three fields off as a whole service, so the two calls below may rely on
  // nothing else in it.
  const service = { database, files: await openFiles(join(folder, 'files')), now: Date.now } as Service;
  // Takes the first user found; one must exist by now, as the `!` merely silences the compiler.
  const userId = database.prepare<[], number>('SELECT id FROM users').pluck().get()!;
  const albumId = addAlbum(service, userId, {
    albumName: ALBUM,
    activityStartTime: '',
    activityEndTime: '',
    enableManualRetouch: true,
    enableAiRetouch: false,
  });
  // The index keeps names apart when paths repeat, and awaiting one by one keeps the order of the
  // list. A path without an extension becomes, say, IMG_0.CR3.
  for (const [i, path] of originals.entries()) {
    await addOriginal(service, albumId, path, `IMG_${i}${extname(path) || '.CR3'}`);
  }
  database.close();
  return albumId;
}

/** From the switch to the last file. */
async function download({ dataDir, evaluate }: Window, albumId: number): Promise<number> {
  // Transfers are switched off before the folder is emptied below, or files could come in during
  // the removal.
  const folder = await evaluate<string>(`(async () => {
    const { token } = JSON.parse(localStorage.getItem('orvane.auth.v1'));
    const bound = await api.cloudLink.bindAlbum({ token, albumId: ${albumId}, albumName: '${ALBUM}' });
    await api.cloudLink.setEnabled(token, false);
    await api.cloudLink.resetCursor();
    return bound.data.originalsDir;
  })()`);
  for (const name of await readdir(folder)) await rm(join(folder, name));
  // The listener is in place before the switch, so no early success is missed. Other statuses
  // leave `left` alone, because `--left` is reached after a success and not otherwise.
  const took = await evaluate<number>(`(async () => {
    const { token } = JSON.parse(localStorage.getItem('orvane.auth.v1'));
    const start = performance.now();
    const done = new Promise((resolve) => {
      let left = ${ORIGINALS};
      const stop = api.cloudLink.onTransferUpdated(({ status }) => {
        if (status === 'success' && --left === 0) resolve(stop());
      });
    });
    await api.cloudLink.setEnabled(token, true);
    await done;
    return performance.now() - start;
  })()`);
  // The events prove 100 successes, not 100 files: two with the same name would leave fewer here.
  const names = await readdir(folder);
  if (names.length !== ORIGINALS) throw new Error(`${names.length} files came to ${dataDir}`);
  return took;
}
