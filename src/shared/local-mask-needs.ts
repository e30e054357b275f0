/*
 * Works out what has to be found in a photo before the masks of its local layers can be made.
 * findingsForMasks gets its flags from maskNeedsFromLayers, which checks the layers' providers
 * against one table, then names a finding for each flag that is set.
 */
import type { FindingName } from './findings';
import type { LocalAdjustmentLayer, LocalMaskProviderId } from './local-adjustment';

export interface LocalMaskNeeds {
  needPerson: boolean;
  needSky: boolean;
  needSkin: boolean;
  needFaceParts: boolean;
}

/**
 * One provider may raise several needs: a single face-skin layer sets needPerson, needSkin and
 * needFaceParts.
 */
const NEEDS: { [Need in keyof LocalMaskNeeds]: readonly LocalMaskProviderId[] } = {
  // Skin is found on people.
  needPerson: ['subject', 'background', 'all-skin', 'face-skin'],
  needSky: ['sky'],
  needSkin: ['all-skin', 'face-skin'],
  needFaceParts: ['face-skin', 'lips', 'iris'],
};

const FINDINGS: Record<keyof LocalMaskNeeds, FindingName> = {
  needPerson: 'person',
  needSky: 'sky',
  needSkin: 'skin',
  needFaceParts: 'faces',
};

type Layers = readonly Pick<LocalAdjustmentLayer, 'providerId' | 'samPoints'>[];

/** What the masks of these layers are made from, whether or not the layers change anything yet. */
export function maskNeedsFromLayers(layers: Layers): LocalMaskNeeds {
  const needs = Object.entries(NEEDS).map(([need, providers]) => [
    need,
    layers.some(({ providerId }) => providers.includes(providerId)),
  ]);
  return Object.fromEntries(needs) as LocalMaskNeeds;
}

export function findingsForMasks(layers: Layers): FindingName[] {
  const needs = maskNeedsFromLayers(layers);
  const found = (Object.keys(FINDINGS) as (keyof LocalMaskNeeds)[]).filter((need) => needs[need]);
  // Clicks are told by samPoints, not by the provider, so they have no entry in either table.
  const clicked = layers.some(({ samPoints }) => samPoints);
  return [...found.map((need) => FINDINGS[need]), ...(clicked ? (['things'] as const) : [])];
}
