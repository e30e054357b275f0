import { createReadStream, type ReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import type { Context } from 'hono';
import { html } from 'hono/html';
import { ZipFile } from 'yazl';
import { cleanName } from '#shared/album-photo-names';
import { compareNames } from '#shared/photo-files';
import { isSame } from './is-same';
import { loadSharp, READ_OPTIONS } from './load-sharp';
import type { PackRow } from './packing';
import { page } from './page';
import { createCodeTries, typedCode } from './readable-code';
import type { Service } from './service';
import { BLOCK_BYTES, sendFile } from './transfers';

const THUMBNAIL_EDGE = 400;
const SCREEN_EDGE = 2048;

interface PackedPhoto {
  record_id: number;
  file_name: string;
  file_key: string;
}

interface ListedPhoto extends PackedPhoto {
  has_original: number;
}

interface OpenPack extends PackRow {
  album_name: string;
}

/** What a pack's link shows to whoever knows its extraction code. */
export function servePackPages({ app, database, files, sessions, switches, ticks }: Service) {
  const find = database.prepare<[string], OpenPack>(
    `SELECT packs.*, albums.name AS album_name FROM packs JOIN albums ON albums.id = album_id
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
  /** Null when the address opens the pack. */
  function complaintAbout({ pass = '', code = '' }: Record<string, string>, pack: OpenPack): string | null {
    if (isSame(pass, passOf(pack))) return null;
    if (!code) return '请输入提取码查看照片。';
    if (!tries.mayGoOn(pack.link_token)) return '提取码错误次数过多，请一分钟后再试。';
    if (isSame(typedCode(code), pack.password)) return null;
    tries.countWrong(pack.link_token);
    return '提取码不正确，请重新输入。';
  }

  const show = (path: string, answer: (pack: OpenPack, c: Context) => Response | Promise<Response>) =>
    app.get(`/share/:token${path}`, (c) => {
      const pack = find.get(c.req.param('token'));
      if (!pack) return c.html(page('分享已失效', html`<p>该分享不存在，或相册已被删除。</p>`), 404);
      const complaint = complaintAbout(c.req.query(), pack);
      return complaint ? c.html(codePage(pack.album_name, complaint)) : answer(pack, c);
    });
  const showPhoto = (
    path: string,
    answer: (photo: PackedPhoto, pack: OpenPack, c: Context) => Response | Promise<Response>,
  ) =>
    show(`/${path}/:id`, (pack, c) => {
      const photo = photoOf.get(pack.id, Number(c.req.param('id')));
      if (photo) return answer(photo, pack, c);
      // The client may have opened the overview before it was hidden.
      const back = html`<a href="${linksOf(pack)('')}">查看全部照片</a>`;
      return c.html(page('照片已不在相册中', back), 404);
    });

  show('', (pack, c) => {
    const name = pack.album_name;
    const photos = photosOf(pack.id);
    const to = linksOf(pack);
    return c.html(
      page(
        name,
        html`<nav>
            <span>共 ${photos.length} 张照片</span>
            ${photos.length > 0 ? html`<a href="${to('all')}">全部下载</a>` : ''}
          </nav>
          <div class="photos">
            ${photos.map(
              (photo) =>
                html`<a href="${to(`photo/${photo.record_id}`)}" title="${photo.file_name}"
                  ><img loading="lazy" alt="${photo.file_name}" src="${to(`small/${photo.record_id}`)}"
                /></a>`,
            )}
          </div>`,
      ),
    );
  });

  showPhoto('photo', ({ record_id: id, file_name: name }, pack, c) => {
    const to = linksOf(pack);
    const photos = photosOf(pack.id);
    const index = photos.findIndex((photo) => photo.record_id === id);
    const step = (other: PackedPhoto | undefined, text: string) =>
      other
        ? html`<a href="${to(`photo/${other.record_id}`)}">${text}</a>`
        : html`<span class="none">${text}</span>`;
    return c.html(
      page(
        name,
        html`<div class="photo"><img alt="${name}" src="${to(`large/${id}`)}" /></div>
          <nav>
            <a href="${to('')}">全部照片</a>
            ${step(photos[index - 1], '上一张')} ${step(photos[index + 1], '下一张')}
            <a href="${to(`file/${id}`)}">下载原片</a>
          </nav>`,
      ),
    );
  });

  for (const [path, edge] of [
    ['small', THUMBNAIL_EDGE],
    ['large', SCREEN_EDGE],
  ] as const) {
    showPhoto(path, async ({ file_key: key }, _, c) => {
      const sharp = await loadSharp();
      const picture = await sharp(files.pathOf(key)!, READ_OPTIONS)
        .autoOrient()
        .resize(edge, edge, { fit: 'inside', withoutEnlargement: true })
        .jpeg()
        .toBuffer();
      return c.body(picture as Uint8Array<ArrayBuffer>, 200, {
        'content-type': 'image/jpeg',
        // Each way back to the overview would have them made again.
        'cache-control': 'private, max-age=86400',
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

const codePage = (albumName: string, text: string) =>
  page(
    albumName,
    html`<p>${text}</p>
      <form>
        <input name="code" aria-label="提取码" autocomplete="off" autofocus />
        <button class="main">提取照片</button>
      </form>`,
  );

/** An apostrophe is part of the header's own form: with one in the name, browsers name the file after its address. */
export function asDownload(name: string): string {
  const escape = (mark: string) => `%${mark.charCodeAt(0).toString(16)}`;
  return `attachment; filename*=UTF-8''${encodeURIComponent(name).replace(/['()*]/g, escape)}`;
}
