import type { LocalMaskSources } from './local-mask-types';
import type { MattePlane } from './matte-types';

export type InspectGlobalMaskPlane = MattePlane;

/** The open photo's masks over the whole displayed frame, never over one tile. */
export type InspectGlobalMasks = Omit<LocalMaskSources, 'faceGeoms'>;
