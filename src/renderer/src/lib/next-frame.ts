/** Lets the page paint what has just changed. A hidden window draws no frames, and work goes on there too. */
export function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => resolve());
    setTimeout(resolve, 100);
  });
}
