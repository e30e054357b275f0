import type { ServiceAlbum } from '#shared/album-service-wire';
import type { CloudAlbumDetail } from '#shared/cloud-album-types';
import { mediaAddress } from './media-address';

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
