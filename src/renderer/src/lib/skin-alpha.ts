/*
 * Runs a portrait vision task on the photo with its turn, then turns the resulting plane back so
 * that it fits the photo as passed in.
 */
import type { Rotation } from '#shared/editor-types';
import type { MattePlane, SkinAlphaGridLike } from '#shared/matte-types';
import { turnBack } from '#shared/turned-place';
import { runPortraitVision } from './portrait-vision';
import { turnPlane } from './turned-photo';

/**
 * One object shared by all empty results: a caller that changed it would change the others.
 */
const NOBODY: MattePlane = { data: new Float32Array(), width: 0, height: 0 };

/** Without data and size where nobody is in the picture. */
export async function computeSkinAlpha(photo: ImageData, turn: Rotation = 0): Promise<SkinAlphaGridLike> {
  const skin = await runPortraitVision('skinAlpha', photo, turn);
  return skin ? turnPlane(skin, turnBack(turn)) : NOBODY;
}

export async function computePersonMask(photo: ImageData, turn: Rotation = 0): Promise<MattePlane> {
  const mask = await runPortraitVision('personMask', photo, turn);
  return mask ? turnPlane(mask, turnBack(turn)) : NOBODY;
}
