import { ALBUM_DETAILS, OPENING_MEDIA, type AlbumDetails } from '#shared/album-details';

/** The column that keeps each of them: what is read, written and told follows from here. */
const COLUMNS = {
  albumName: 'name',
  activityStartTime: 'activity_start_time',
  activityEndTime: 'activity_end_time',
  albumAddress: 'address',
  description: 'description',
  hasPassword: 'has_password',
  password: 'password',
  enableManualRetouch: 'manual_retouch',
  enableAiRetouch: 'ai_retouch',
  isOpenScreen: 'is_open_screen',
  openScreenImage: 'open_screen_image',
  hasPrefaceImage: 'has_preface',
  prefaceMediaType: 'preface_media_type',
  prefaceImage: 'preface_image',
  prefaceVideo: 'preface_video',
  hasShareCover: 'has_share_cover',
  shareCoverImage: 'share_cover_image',
  invitationCode: 'invitation_code',
  albumThemeId: 'theme_id',
} as const satisfies Record<keyof AlbumDetails, string>;

type Name = keyof AlbumDetails;
const NAMES = Object.keys(COLUMNS) as Name[];

/** As the table `albums` holds it. */
export type AlbumRow = { id: number; owner_id: number; version: number } & {
  [Detail in Name as (typeof COLUMNS)[Detail]]: AlbumDetails[Detail] extends boolean
    ? number
    : AlbumDetails[Detail];
};
export const ALBUM_COLUMNS = ['id', 'owner_id', 'version', ...Object.values(COLUMNS)].join();

/** Those that name the album's files: any others are taken for forgotten ones. */
export const MEDIA_COLUMNS = (Object.keys(OPENING_MEDIA) as (keyof typeof OPENING_MEDIA)[])
  .filter((name) => OPENING_MEDIA[name] === '')
  .map((name) => COLUMNS[name]);

export function detailsOf(row: AlbumRow): AlbumDetails {
  const told = NAMES.map((name) => {
    const value = row[COLUMNS[name]];
    return [name, typeof ALBUM_DETAILS[name] === 'boolean' ? value === 1 : value];
  });
  return Object.fromEntries(told) as AlbumDetails;
}

/** Clients may send values of any kind. */
export function columnsOf(details: Partial<AlbumDetails>): Partial<AlbumRow> {
  const kept = NAMES.filter((name) => name in details).map((name) => {
    const value = details[name];
    const kind = typeof ALBUM_DETAILS[name];
    const stored =
      kind === 'boolean' ? Number(value === true) : kind === 'number' ? Number(value) : String(value);
    return [COLUMNS[name], stored];
  });
  return Object.fromEntries(kept) as Partial<AlbumRow>;
}
