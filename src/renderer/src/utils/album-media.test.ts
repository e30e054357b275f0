import { expect, test } from 'vitest';
import type { CloudAlbumDetail } from '#shared/cloud-album-types';
import { albumMediaDetailToSlots, albumMediaHasFace } from './album-media';

const nothing = {
  openScreenImage: '',
  prefaceMediaType: 'image',
  prefaceImage: '',
  prefaceVideo: '',
  shareCoverImage: '',
} as CloudAlbumDetail;

test.each<[Partial<CloudAlbumDetail>, object, boolean]>([
  [
    { prefaceVideo: ' a.mp4 ' },
    { hasPrefaceImage: true, prefaceMediaType: 'video', prefaceVideoKey: 'a.mp4' },
    true,
  ],
  [{ isOpenScreen: false, openScreenImage: 'a.jpg' }, { isOpenScreen: true }, true],
  [{ prefaceImage: 'a.jpg', prefaceVideo: 'a.mp4' }, { prefaceMediaType: 'image' }, true],
  [
    { hasPrefaceImage: true, prefaceMediaType: 'video', prefaceImage: 'a.jpg' },
    { prefaceMediaType: 'video' },
    false,
  ],
  [{ shareCoverImage: 'a.jpg' }, { hasShareCover: true }, false],
])('an album with %j opens with %j', (detail, slots, hasFace) => {
  const found = albumMediaDetailToSlots({ ...nothing, ...detail });
  expect(found).toMatchObject(slots);
  expect(albumMediaHasFace(found)).toBe(hasFace);
});
