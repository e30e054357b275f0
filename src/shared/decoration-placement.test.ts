import { expect, test } from 'vitest';
import type { AlbumDecorationItem } from './album-decoration-types';
import { createAnchoredGeometry } from './decoration-geometry-v2';
import {
  buildDecorationUpdatePayload,
  copyLandscapePlacement,
  decorationEditorMode,
  hasDecorationVariantOverride,
  resolveDecorationEditorRect,
  resolveDecorationPlacement,
} from './decoration-placement';

const root = { posX: 0.5, posY: 0.4, widthRatio: 0.2, heightRatio: 0 };
const portrait = { posX: 0.2, posY: 0.8, widthRatio: 0.3, heightRatio: 0 };
const free: AlbumDecorationItem = {
  id: 7,
  albumId: 1,
  libraryId: 2,
  imageUrl: '',
  imageKey: '',
  ...root,
  rotation: 30,
  opacity: 0.5,
  zIndex: 3,
};
const withPortrait: AlbumDecorationItem = { ...free, variants: { portrait } };
const geometry = createAnchoredGeometry('top-left', 0.1, 0.05);
const anchored: AlbumDecorationItem = { ...withPortrait, rotation: 0, geometry };
const sizes = { photoWidth: 1000, photoHeight: 500, stickerWidth: 200, stickerHeight: 100 };

test('a variant has the placement for landscape photos until it has its own', () => {
  expect(resolveDecorationPlacement(free, 'portrait')).toEqual(root);
  expect(hasDecorationVariantOverride(free, 'portrait')).toBe(false);
  expect(resolveDecorationPlacement(withPortrait, 'portrait')).toEqual(portrait);
  expect(hasDecorationVariantOverride(withPortrait, 'portrait')).toBe(true);
  expect(resolveDecorationPlacement(withPortrait)).toEqual(root);
  expect(copyLandscapePlacement(withPortrait, 'square').variants).toEqual({ portrait, square: root });
  expect(copyLandscapePlacement(free, 'landscape')).toBe(free);
  expect(free.variants).toBeUndefined();
});

test.each([
  ['free', free, { x: 400, y: 150, width: 200, height: 100, mode: 'free', wasFitted: false }],
  [
    'anchored',
    anchored,
    { x: 50, y: 50, width: 100, height: 50, inset: 50, mode: 'anchored', wasFitted: false },
  ],
  // A rotation needs the free placement.
  ['free', { ...anchored, rotation: 30 }, { x: 400, mode: 'free' }],
  ['free', { ...anchored, geometry: { ...geometry, widthLongEdgeRatio: 2 } }, { x: 400, mode: 'free' }],
])('%s: where the editor shows the sticker', (mode, decoration, rect) => {
  expect(decorationEditorMode(decoration)).toBe(mode);
  expect(resolveDecorationEditorRect(decoration, sizes)).toMatchObject(rect);
});

test('a free sticker takes the height that it was given', () => {
  const tall = { ...free, heightRatio: 0.5 };
  expect(resolveDecorationEditorRect(tall, sizes)).toMatchObject({ y: 75, height: 250 });
  const onPortrait = resolveDecorationEditorRect(withPortrait, { ...sizes, variantKey: 'portrait' });
  expect(onPortrait).toMatchObject({ x: 50, y: 325, width: 300, height: 150 });
});

test('an update carries one placement and all that the variants share', () => {
  const shared = { decorationId: 7, opacity: 0.5, zIndex: 3, variantKey: 'portrait' };
  expect(buildDecorationUpdatePayload(withPortrait, 'portrait')).toEqual({
    ...shared,
    ...portrait,
    rotation: 30,
    clearVariant: false,
    geometry: null,
  });
  expect(buildDecorationUpdatePayload(withPortrait, 'portrait', { clearVariant: true })).toMatchObject({
    ...shared,
    ...root,
    clearVariant: true,
  });
  expect(buildDecorationUpdatePayload({ ...anchored, rotation: 30 }, 'portrait')).toMatchObject({
    rotation: 0,
    geometry,
  });
});
