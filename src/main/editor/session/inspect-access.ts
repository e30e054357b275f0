import type { FindingName } from '#shared/findings';
import type { InspectGlobalMasks } from '#shared/inspect-global-masks';
import { knownSelections } from '../findings/things';
import type { ProcessParams } from '#shared/process-params';
import { neededFindings } from '#shared/stages';
import { formsOfPhoto } from '../large-forms';
import { identityOf } from './identity';
import { activeSession, type Session } from './state';

// For the tiles of a zoomed photo: each answers null unless that photo is the open one.

const ofPhoto = <Part>(sourcePath: string, part: (session: Session) => Part): Part | null => {
  const session = activeSession();
  return session?.sourcePath === sourcePath ? part(session) : null;
};

/** What the preview is made with. */
export const inspectPhotoForSource = (sourcePath: string, params: Partial<ProcessParams>) =>
  ofPhoto(sourcePath, ({ sourceSize, findings, preview, autoColorBase }) => {
    const awaited = findings.missing(neededFindings(params));
    const others = neededFindings(params).filter((name) => !awaited.includes(name) && !TOLD.includes(name));
    const given = others.map((name) => [name, findings.known[name] ?? null] as const);
    return {
      sourceSize,
      /** What can't be found isn't there: the preview goes without it as well. */
      findings: { ...findings.known, ...Object.fromEntries(given) },
      autoColor: autoColorBase?.colour,
      aiAesthetic: autoColorBase?.aiAesthetic,
      forms: params.clarity
        ? formsOfPhoto({ ...preview, rgb: autoColorBase?.rgb ?? preview.rgb })
        : undefined,
    };
  });

/** By the page, which looks for them itself. */
const TOLD: readonly FindingName[] = ['faces', 'pose'];

/** The revision changes with every mask. */
export const inspectGlobalMasksForSource = (sourcePath: string) =>
  ofPhoto(sourcePath, ({ findings }): InspectGlobalMasks & { revision: string } => {
    const { person = null, sky = null, skin = null, things } = findings.known;
    const artifacts = knownSelections(things);
    const revision = [person, sky, skin, ...Object.values(artifacts)].map(identityOf).join(' ');
    return { personMask: person, skyMatte: sky, skinAlpha: skin, artifacts, revision };
  });

export const inspectReshapeFacesForSource = (sourcePath: string) =>
  ofPhoto(sourcePath, ({ findings }) => findings.known.faces ?? []);

export const inspectBodyPoseForSource = (sourcePath: string) =>
  ofPhoto(sourcePath, ({ findings }) => findings.known.pose ?? null);

export const inspectClothingMaskForSource = (sourcePath: string) =>
  ofPhoto(sourcePath, ({ findings }) => findings.known.clothing ?? null);
