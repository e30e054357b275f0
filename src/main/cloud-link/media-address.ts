import { isRecord } from '#shared/is-record';

/** Before the storage keys that the service hands out. The page loads what lies below it through this process. */
const ALBUM_MEDIA_ADDRESS = 'pellux-album://media/';

/** Addresses elsewhere stay as they are, and so does an empty text. */
export const mediaAddress = (key: string) =>
  !key || /^[a-z][a-z\d+.-]*:/i.test(key) ? key : ALBUM_MEDIA_ADDRESS + key.replace(/^\/+/, '');

/** Where records of albums, themes, logos and stickers tell their pictures. */
const PICTURE_FIELDS: ReadonlySet<string> = new Set([
  'coverImage',
  'openScreenImage',
  'prefaceImage',
  'shareCoverImage',
  'themePreviewImage',
  'imageUrl',
  'url',
]);

/** An answer of the service as the page can show it. */
export function withMediaAddresses<Data>(data: Data): Data {
  if (Array.isArray(data)) return data.map(withMediaAddresses) as Data;
  if (!isRecord(data)) return data;
  const shown = Object.entries(data).map(([name, value]) => [
    name,
    PICTURE_FIELDS.has(name) && typeof value === 'string' ? mediaAddress(value) : value,
  ]);
  return Object.fromEntries(shown) as Data;
}

/** What the page sends: the album's viewers don't know this application's own addresses. */
export function withMediaKeys<Data>(data: Data): Data {
  if (typeof data === 'string' && data.startsWith(ALBUM_MEDIA_ADDRESS)) {
    return data.slice(ALBUM_MEDIA_ADDRESS.length) as Data;
  }
  if (Array.isArray(data)) return data.map(withMediaKeys) as Data;
  if (!isRecord(data)) return data;
  return Object.fromEntries(
    Object.entries(data).map(([name, value]) => [name, withMediaKeys(value)]),
  ) as Data;
}
