import { vi } from 'vitest';
import { PATIENCE_MS } from './patience';

// By themselves they wait for a second, which is soon over on a busy machine.
vi.setConfig({ expect: { poll: { timeout: PATIENCE_MS } } });
const { waitFor, waitUntil } = vi;
const patient = (options?: number | { interval?: number; timeout?: number }) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
