/** Other programs show a photo with stray bytes, too. */
export const READ_OPTIONS = { failOn: 'error' } as const;

/** All that albums show, and all that is exported. */
const READABLE = ['Jpeg', 'Png', 'Webp', 'Tiff'];

let loaded: ReturnType<typeof load> | undefined;
/** Not for the start: it is large. */
export const loadSharp = () => (loaded ??= load());

/** Once: pictures that are being read meanwhile would be refused. */
async function load() {
  const { default: sharp } = await import('sharp');
  // Whatever a file is called: drawings, as in SVG, are programs that may take hours and gigabytes.
  sharp.block({ operation: ['VipsForeignLoad'] });
  sharp.unblock({ operation: READABLE.map((format) => `VipsForeignLoad${format}`) });
  // For each picture, since the photographer works on the same machine.
  sharp.concurrency(1);
  // Nothing is asked for twice, and it would keep whole photos.
  sharp.cache(false);
  return sharp;
}
