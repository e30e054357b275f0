// Nothing looks for people yet: until then, nothing is found.

export async function ensureSkinAlpha() {}

export async function ensureFaceGeoms(_options?: { force?: boolean }) {}

export async function ensureBodyPose() {}

/** Gives the session what is known of the people in the photo. */
export async function syncPortraitCachesToMain() {}

/** Ends in any case. */
export async function prefetchSkyMatteBestEffort() {}
