import type { InspectGlobalMasks } from '#shared/inspect-global-masks';
import { identityOf } from './identity';
import { activeSession, type Session } from './state';

// For the tiles of a zoomed photo: each answers null unless that photo is the open one.

const ofPhoto = <Part>(sourcePath: string, part: (session: Session) => Part): Part | null => {
  const session = activeSession();
  return session?.sourcePath === sourcePath ? part(session) : null;
};

/** The revision changes with every mask. */
export const inspectGlobalMasksForSource = (sourcePath: string) =>
  ofPhoto(sourcePath, (session): InspectGlobalMasks & { revision: string } => {
    const { personMask, skyMatte, skinAlpha } = session;
    const revision = [personMask, skyMatte, skinAlpha].map(identityOf).join(' ');
    return { personMask, skyMatte, skinAlpha, revision };
  });

export const inspectReshapeFacesForSource = (sourcePath: string) =>
  ofPhoto(sourcePath, ({ faceGeoms }) => faceGeoms);

export const inspectBodyPoseForSource = (sourcePath: string) =>
  ofPhoto(sourcePath, ({ bodyPose }) => bodyPose);

export const inspectClothingMaskForSource = (sourcePath: string) =>
  ofPhoto(sourcePath, ({ clothingMatte }) => clothingMatte);
