// Only callers from outside the application use this module.

/** The app bundle, when it runs from a mounted disk image or a translocated copy instead of its installed place. */
export function mountedMacAppBundlePath(executable: string, platform: string): string | null {
  if (platform !== 'darwin') return null;
  const bundle = /^(.+\.app)\/Contents\/MacOS\/[^/]+$/.exec(executable)?.[1];
  if (!bundle) return null;
  return bundle.startsWith('/Volumes/') || bundle.includes('/AppTranslocation/') ? bundle : null;
}
