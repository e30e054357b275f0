// Nothing looks for people yet: until then, nothing is found.

export async function ensureSkinAlpha() {}

export async function ensureFaceGeoms(_options?: { force?: boolean }) {}

export async function ensureBodyPose() {}
