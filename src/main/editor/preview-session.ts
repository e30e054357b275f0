import { defaultProcessParams } from '#pellux-native';
import type { ProcessParams } from '#shared/process-params';

/** The photo that the editor shows: opening it, rendering it, and what is known about it. */
export * from './session/auto-color';
export * from './session/export-photo';
export * from './session/inspect-access';
export * from './session/local-masks';
export * from './session/mattes';
export * from './session/memory';
export * from './session/open-preview';
export * from './session/portrait';
export * from './session/render-preview';
export { getPreviewSessionId } from './session/state';

/** A new record each time. */
export const getDefaultParams = (): ProcessParams => defaultProcessParams();
