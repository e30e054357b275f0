import { parentPort, workerData } from 'node:worker_threads';
import { loadStyleLutFromFile } from './style-lut';

// A table of 64 nodes a side would hold up the main process for a third of a second.
const lut = await loadStyleLutFromFile(workerData as string);
parentPort!.postMessage(lut, [lut.encodedRgb.buffer, lut.data.buffer] as ArrayBuffer[]);
