/*
 * Turns an album record of the service into the complete detail that the page shows, with defaults
 * for missing fields and picture keys made into addresses.
 */
import { ALBUM_DETAILS, detailsIn } from '#shared/album-details';
import type { ServiceAlbum } from '#shared/album-service-wire';
import type { CloudAlbumDetail } from '#shared/cloud-album-types';
import { withMediaAddresses } from './media-address';

export function mapAlbumDetail(album: ServiceAlbum, askedId: number): CloudAlbumDetail {
  // The record's own details must be spread last, or the defaults would replace them.
  const details = { ...ALBUM_DETAILS, ...detailsIn(ALBUM_DETAILS, album) };
  return withMediaAddresses({
    ...details,
    albumId: album.ID ?? album.id ?? askedId,
    ownerUserId: album.userId ?? 0,
    invitationCode: details.invitationCode.toUpperCase(),
    prefaceMediaType: details.prefaceMediaType === 'video' ? 'video' : 'image',
    updatedAt: album.updatedAt,
  });
}
