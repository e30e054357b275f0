import type { ProcessParams } from '#shared/process-params';

let defaults: ProcessParams | null = null;

/** Null until a photo has been opened. */
export const knownDefaultParams = () => defaults;

/** They come from the engine and stay the same while the application runs. */
export async function loadDefaultParams(): Promise<ProcessParams> {
  return (defaults ??= await api.editor.defaultParams());
}

/** Edits made by an older version lack what was added since. */
export const completeParams = (params: ProcessParams | null): ProcessParams => ({
  lensDistortion: 0,
  ...defaults!,
  ...params,
});
