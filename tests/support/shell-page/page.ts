/** What the page's own scripts found in the storage when they began. */
document.title = `ready ${localStorage.length}`;

/** For the tests to start. */
Object.assign(globalThis, {
  startWorker: () => new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' }),
});
