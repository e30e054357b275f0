import { counters } from './counters';

// Nothing looks for people yet: until then, nothing is found.

export async function ensureSkinAlpha() {}

export async function ensureFaceGeoms(_options?: { force?: boolean }) {}

export async function ensureBodyPose() {}

/** Gives the session what is known of the people in the photo. */
export async function syncPortraitCachesToMain() {}

/** The session looks for people, or for the sky, before a render needs them. Both end in any case. */
export const prefetchHairMatteBestEffort = () => prefetch('prefetchHairMatte');
export const prefetchSkyMatteBestEffort = () => prefetch('prefetchSkyMatte');

async function prefetch(channel: 'prefetchHairMatte' | 'prefetchSkyMatte') {
  if (!counters.previewSessionId) return;
  await api.editor[channel](counters.previewSessionId).catch((error) => {
    console.error(`[editor] ${channel} failed:`, error);
  });
}
