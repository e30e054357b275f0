import type { ServiceAlbum } from '#shared/album-service-wire';
import type { AlbumMediaUpdate, CloudAlbumDetail } from '#shared/cloud-album-types';

/** Before the storage keys that the service hands out. The page loads what lies below it through this process. */
export const ALBUM_MEDIA_ADDRESS = 'pellux-album://media/';

/** Addresses elsewhere stay as they are, and so does an empty text. */
export const mediaAddress = (key: string) =>
  !key || /^[a-z][a-z\d+.-]*:/i.test(key) ? key : ALBUM_MEDIA_ADDRESS + key.replace(/^\/+/, '');

const mediaKey = (address: string) =>
  address.startsWith(ALBUM_MEDIA_ADDRESS) ? address.slice(ALBUM_MEDIA_ADDRESS.length) : address;

export function mapAlbumDetail(album: ServiceAlbum, askedId: number): CloudAlbumDetail {
  return {
    albumId: album.ID ?? album.id ?? askedId,
    ownerUserId: album.userId ?? 0,
    albumName: album.albumName ?? '',
    activityStartTime: album.activityStartTime ?? '',
    activityEndTime: album.activityEndTime ?? '',
    invitationCode: (album.invitationCode ?? '').toUpperCase(),
    albumAddress: album.albumAddress ?? '',
    description: album.description ?? '',
    hasPassword: album.hasPassword ?? false,
    password: album.password ?? '',
    enableManualRetouch: album.enableManualRetouch ?? false,
    enableAiRetouch: album.enableAiRetouch ?? false,
    albumThemeId: album.albumThemeId ?? 0,
    isOpenScreen: album.isOpenScreen ?? false,
    openScreenImage: mediaAddress(album.openScreenImage ?? ''),
    hasPrefaceImage: album.hasPrefaceImage ?? false,
    prefaceMediaType: album.prefaceMediaType === 'video' ? 'video' : 'image',
    prefaceImage: mediaAddress(album.prefaceImage ?? ''),
    prefaceVideo: album.prefaceVideo ?? '',
    hasShareCover: album.hasShareCover ?? false,
    shareCoverImage: mediaAddress(album.shareCoverImage ?? ''),
    updatedAt: album.updatedAt,
  };
}

/** The album's viewers don't know this application's own addresses. */
export function withMediaKeys(update: AlbumMediaUpdate): AlbumMediaUpdate {
  const { openScreenImage, prefaceImage, shareCoverImage } = update;
  return {
    ...update,
    ...(openScreenImage && { openScreenImage: mediaKey(openScreenImage) }),
    ...(prefaceImage && { prefaceImage: mediaKey(prefaceImage) }),
    ...(shareCoverImage && { shareCoverImage: mediaKey(shareCoverImage) }),
  };
}
