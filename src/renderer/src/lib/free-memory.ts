// What is sent to a port that nobody holds is gone at once, its memory included.
const { port1: nowhere, port2: other } = new MessageChannel();
other.close();

/**
 * For large memory that comes often: the browser would free it together with much else, and hold the page up for
 * several frames.
 */
export const freeMemory = (memory: ArrayBuffer) => nowhere.postMessage(null, [memory]);
