/** Other programs show a photo with stray bytes, too. */
export const READ_OPTIONS = { failOn: 'error' } as const;

/** Not for the start: it is large. One thread for each picture, since the photographer works on the same machine. */
export async function loadSharp() {
  const { default: sharp } = await import('sharp');
  sharp.concurrency(1);
  // Nothing is asked for twice, and it would keep whole photos.
  sharp.cache(false);
  return sharp;
}
