import { createReadStream, type ReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import type { Context } from 'hono';
import { compress } from 'hono/compress';
import { html } from 'hono/html';
import { ZipFile } from 'yazl';
import { cleanName } from '#shared/album-photo-names';
import { compareNames } from '#shared/photo-files';
import { createQueues } from '#shared/queues';
import {
  codePage,
  overviewPage,
  photosPage,
  wordsPage,
  type ShownAlbum,
  type ShownPhoto,
} from './client-pages';
import { isSame } from './is-same';
import type { PackRow } from './packing';
import { makeCopies, type PhotoCopies } from './photo-copies';
import { createCodeTries, typedCode } from './readable-code';
import type { Service } from './service';
import { BLOCK_BYTES, sendFile } from './transfers';

interface PackedPhoto extends ShownPhoto {
  pack_id: number;
  file_key: string;
  small_key: string | null;
  large_key: string | null;
}

interface ListedPhoto extends PackedPhoto {
  has_original: number;
}

type OpenPack = PackRow & ShownAlbum;

/** What a pack's link shows to whoever knows its extraction code. */
export function servePackPages({ app, database, files, sessions, switches, ticks }: Service) {
  const find = database.prepare<[string], OpenPack>(
    `SELECT packs.*, albums.name AS album_name, activity_start_time, activity_end_time, address, description
     FROM packs JOIN albums ON albums.id = album_id
     WHERE link_token = ? AND status IN ('success', 'partial') AND deleted_at IS NULL`,
  );
  // What was hidden or rejected since is gone from the client at once, not with the next pack.
  const SHOWN = `FROM pack_files JOIN records ON records.id = record_id
    WHERE pack_id = ? AND file_key IS NOT NULL AND hidden = 0 AND rejected = 0`;
  const listPhotos = database.prepare<[number], ListedPhoto>(
    `SELECT pack_files.*, original_key IS NOT NULL AS has_original ${SHOWN}`,
  );
  const photosOf = (packId: number) => listPhotos.all(packId).sort(inOrder);
  // A page of thousands of pictures asks as many times.
  const photoOf = database.prepare<[number, number], PackedPhoto>(
    `SELECT pack_files.* ${SHOWN} AND record_id = ?`,
  );

  const tries = createCodeTries(ticks);
  /**
   * Goes with each address, since the window keeps nothing. Who has it is in, however many others try wrong codes
   * meanwhile.
   */
  const passOf = ({ link_token: token, password }: OpenPack) => sessions.sign(`share ${token} ${password}`);
  /** To the parts of a pack. The number keeps the pictures of an earlier pack from standing in for those of this one. */
  const linksOf = (pack: OpenPack) => {
    const rest = `?pass=${passOf(pack)}&pack=${pack.id}`;
    return (path: string) => `/share/${pack.link_token}${path && `/${path}`}${rest}`;
  };
  /** Empty when the code opens the pack. */
  function complaintAbout(code: string, pack: OpenPack): string {
    if (!tries.mayGoOn(pack.link_token)) return '提取码错误次数过多，请一分钟后再试。';
    if (isSame(typedCode(code), pack.password)) return '';
    tries.countWrong(pack.link_token);
    return '提取码不正确，请重新输入。';
  }

  // The pages name each photo several times.
  app.use('/share/*', compress());
  const show = (path: string, answer: (pack: OpenPack, c: Context) => Response | Promise<Response>) =>
    app.get(`/share/:token${path}`, (c) => {
      const pack = find.get(c.req.param('token'));
      if (!pack) return c.html(wordsPage('分享已失效', html`<p>该分享不存在，或相册已被删除。</p>`), 404);
      const { pass = '', code = '' } = c.req.query();
      if (isSame(pass, passOf(pack))) return answer(pack, c);
      const complaint = code && complaintAbout(code, pack);
      return code && !complaint ? answer(pack, c) : c.html(codePage(pack.album_name, code, complaint));
    });
  const showPhoto = (
    path: string,
    answer: (photo: PackedPhoto, pack: OpenPack, c: Context) => Response | Promise<Response>,
  ) =>
    show(`/${path}/:id`, (pack, c) => {
      const photo = photoOf.get(pack.id, Number(c.req.param('id')));
      if (photo) return answer(photo, pack, c);
      // The client may have opened the overview before it was hidden.
      const back = html`<a class="button" href="${linksOf(pack)('')}">查看全部照片</a>`;
      return c.html(wordsPage('照片已不在相册中', back), 404);
    });

  show('', (pack, c) => c.html(overviewPage(pack, photosOf(pack.id), linksOf(pack))));
  show('/photos', (pack, c) => c.html(photosPage(pack, photosOf(pack.id), linksOf(pack))));
  // Clients may have kept the address that a photo had.
  show('/photo/:id', (pack, c) => c.redirect(`${linksOf(pack)('photos')}#p${Number(c.req.param('id'))}`));

  const keepCopies = database.prepare<PhotoCopies & Pick<PackedPhoto, 'pack_id' | 'record_id'>>(
    `UPDATE pack_files SET small_key = @small_key, large_key = @large_key, ratio = @ratio, tint = @tint
     WHERE pack_id = @pack_id AND record_id = @record_id`,
  );
  const making = createQueues<number>();
  /** Packs of earlier versions have none. Several visitors may wait for the same ones. */
  const copiesOf = (photo: PackedPhoto) =>
    making.inTurn(photo.record_id, async (): Promise<Pick<PhotoCopies, 'small_key' | 'large_key'>> => {
      const { pack_id, record_id, file_key } = photo;
      const { small_key, large_key } = photoOf.get(pack_id, record_id) ?? photo;
      if (small_key && large_key) return { small_key, large_key };
      const copies = await makeCopies(files, file_key);
      keepCopies.run({ ...copies, pack_id, record_id });
      return copies;
    });
  for (const copy of ['small', 'large'] as const) {
    showPhoto(copy, async (photo, _, c) => {
      const key = photo[`${copy}_key`] ?? (await copiesOf(photo))[`${copy}_key`];
      return c.body((await readFile(files.pathOf(key)!)) as Uint8Array<ArrayBuffer>, 200, {
        'content-type': 'image/jpeg',
        // Its address is its own: another pack has others.
        'cache-control': 'private, max-age=2592000, immutable',
      });
    });
  }

  showPhoto('file', async ({ file_name: name, file_key: key }, _, c) => {
    const exchange = { ...(c.env as HttpBindings), headers: { 'content-disposition': asDownload(name) } };
    await sendFile({ path: files.pathOf(key)!, name }, exchange, switches);
    return RESPONSE_ALREADY_SENT;
  });

  /** Of whole packs. They may go on for hours. */
  const downloads = new Set<{ packId: number; end: Promise<void> }>();
  show('/all', async (pack, c) => {
    const download = { packId: pack.id, end: sendAll(pack, c.env as HttpBindings) };
    downloads.add(download);
    try {
      await download.end;
    } finally {
      downloads.delete(download);
    }
    return RESPONSE_ALREADY_SENT;
  });

  async function sendAll({ id: packId, album_name: albumName }: OpenPack, { outgoing }: HttpBindings) {
    const zip = new ZipFile();
    let reading: ReadStream | undefined;
    const breakOff = (error: Error) => outgoing.destroy(error);
    for (const { file_name: name, file_key: key } of photosOf(packId)) {
      const path = files.pathOf(key)!;
      const { size, mtime } = await stat(path);
      // Photos are as small as they can be.
      zip.addReadStreamLazy(name, { size, mtime, compress: false }, (give) => {
        reading = createReadStream(path, { highWaterMark: BLOCK_BYTES });
        // The album may have been deleted for good.
        give(null, reading.on('error', breakOff));
      });
    }
    zip.on('error', breakOff);
    // Its types leave out the argument.
    const bytes = await new Promise<number>((resolve) => zip.end(undefined, resolve as () => void));
    outgoing.writeHead(200, {
      'content-type': 'application/zip',
      'content-length': bytes,
      'content-disposition': asDownload(`${cleanName(albumName) || '照片'}.zip`),
    });
    // Whoever leaves needs no answer.
    await pipeline(zip.outputStream, outgoing).catch(() => {});
    reading?.destroy();
  }

  return {
    /** Settles when none of these packs is being downloaded any more. */
    async downloaded(packIds: readonly number[]) {
      const ends = [...downloads].filter(({ packId }) => packIds.includes(packId)).map(({ end }) => end);
      await Promise.allSettled(ends);
    },
  };
}

/** Originals as they came. Photos without one were sent several at once: only their names tell how they follow. */
const inOrder = (a: ListedPhoto, b: ListedPhoto) =>
  b.has_original - a.has_original ||
  (a.has_original ? 0 : compareNames(a.file_name, b.file_name)) ||
  a.record_id - b.record_id;

/** An apostrophe is part of the header's own form: with one in the name, browsers name the file after its address. */
export function asDownload(name: string): string {
  const escape = (mark: string) => `%${mark.charCodeAt(0).toString(16)}`;
  return `attachment; filename*=UTF-8''${encodeURIComponent(name).replace(/['()*]/g, escape)}`;
}
