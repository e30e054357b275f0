import { OPENING_MEDIA } from '#shared/album-details';
import type { AlbumMediaSlots, CloudAlbumDetail } from '#shared/cloud-album-types';
import { PRODUCT_SETTINGS } from '#shared/product-settings';

export function emptyAlbumMediaSlots(): AlbumMediaSlots {
  const { prefaceVideo: prefaceVideoKey, ...slots } = OPENING_MEDIA;
  return { ...slots, prefaceVideoKey };
}

export const officialDefaultAlbumMediaSlots = (): AlbumMediaSlots => ({
  ...emptyAlbumMediaSlots(),
  ...PRODUCT_SETTINGS.officialAlbumMedia,
  isOpenScreen: true,
  hasPrefaceImage: true,
  hasShareCover: true,
});

/** Media that are there are shown, whatever the album's flags say. */
export function albumMediaDetailToSlots(detail: CloudAlbumDetail): AlbumMediaSlots {
  const openScreenImage = detail.openScreenImage.trim();
  const prefaceImage = detail.prefaceImage.trim();
  const prefaceVideoKey = detail.prefaceVideo.trim();
  const shareCoverImage = detail.shareCoverImage.trim();
  const isVideo = detail.prefaceMediaType === 'video' || (prefaceVideoKey !== '' && prefaceImage === '');
  return {
    isOpenScreen: detail.isOpenScreen || openScreenImage !== '',
    openScreenImage,
    hasPrefaceImage: detail.hasPrefaceImage || prefaceImage !== '' || prefaceVideoKey !== '',
    prefaceMediaType: isVideo ? 'video' : 'image',
    prefaceImage,
    prefaceVideoKey,
    hasShareCover: detail.hasShareCover || shareCoverImage !== '',
    shareCoverImage,
    updatedAt: detail.updatedAt,
  };
}

/** The share cover is not part of an album's face. */
export function albumMediaHasFace(slots: AlbumMediaSlots): boolean {
  const preface = slots.prefaceMediaType === 'video' ? slots.prefaceVideoKey : slots.prefaceImage;
  return (
    (slots.isOpenScreen && slots.openScreenImage.trim() !== '') ||
    (slots.hasPrefaceImage && preface.trim() !== '')
  );
}

/** Also where one of them is percent-encoded. */
export function isOfficialUrl(address: string, official: string): boolean {
  const [a, b] = [address.trim(), official.trim()];
  return a !== '' && b !== '' && (a === b || decoded(a) === decoded(b));
}

function decoded(address: string): string {
  try {
    return decodeURI(address);
  } catch {
    return address;
  }
}
