/**
 * What an album's record holds, and what counts where it holds nothing. The types of the requests, the service's
 * columns and the page's drafts follow from here.
 */

const EVENT = {
  albumName: '',
  /** ISO 8601 with an offset, as the service gives it. */
  activityStartTime: '',
  activityEndTime: '',
  albumAddress: '',
  description: '',
};

const RETOUCH = { enableManualRetouch: false, enableAiRetouch: false };

export const NEW_ALBUM = { ...EVENT, ...RETOUCH };

/** What the form of the album's settings writes at once. */
export const ALBUM_FORM = { ...EVENT, hasPassword: false, password: '' };

/** With what the album opens. */
export const OPENING_MEDIA = {
  isOpenScreen: false,
  openScreenImage: '',
  /** Also for a video. */
  hasPrefaceImage: false,
  /** Which of the two below is in force; the other may hold an older value. */
  prefaceMediaType: 'image' as 'image' | 'video',
  prefaceImage: '',
  /** A storage key, not an address. */
  prefaceVideo: '',
  hasShareCover: false,
  shareCoverImage: '',
};

export const ALBUM_DETAILS = {
  ...ALBUM_FORM,
  ...RETOUCH,
  ...OPENING_MEDIA,
  /** Upper-case. */
  invitationCode: '',
  /** 0: no theme. */
  albumThemeId: 0,
};
export type AlbumDetails = typeof ALBUM_DETAILS;

type Told<Details> = { [Name in keyof Details]?: Details[Name] | null };

/** What the record tells of the details named, and nothing else that may be in it. */
export function detailsIn<Details extends object>(names: Details, record: NoInfer<Details>): Details;
export function detailsIn<Details extends object>(names: Details, record: Told<Details>): Partial<Details>;
export function detailsIn<Details extends object>(names: Details, record: Told<Details>): Partial<Details> {
  const told = (Object.keys(names) as (keyof Details)[]).filter((name) => record[name] != null);
  return Object.fromEntries(told.map((name) => [name, record[name]])) as Partial<Details>;
}
