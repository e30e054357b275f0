export const IMPORT_WARM_THUMB_COUNT = 24;
const PARALLEL_LOADS = 4;

/** Has the first thumbnails made, so that a new project does not open on empty cells. */
export async function warmThumbnailUrls(
  photoIds: readonly string[],
  onProgress: (done: number, total: number) => void,
  isCancelled: () => boolean,
): Promise<void> {
  const ids = photoIds.slice(0, IMPORT_WARM_THUMB_COUNT);
  let next = 0;
  let done = 0;
  const work = async () => {
    while (next < ids.length && !isCancelled()) {
      const mine = next++;
      await loadImage(`pellux-thumb://thumb/${ids[mine]}/t.jpg?pri=${Date.now() + mine}`);
      onProgress(++done, ids.length);
    }
  };
  await Promise.all(Array.from({ length: PARALLEL_LOADS }, work));
}

/** A photo without a thumbnail holds nothing up. */
function loadImage(url: string): Promise<void> {
  return new Promise((resolve) => {
    const image = new Image();
    image.onload = image.onerror = () => resolve();
    image.src = url;
  });
}
