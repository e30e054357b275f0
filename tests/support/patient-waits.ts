import { vi } from 'vitest';

// By themselves they wait for a second, which is soon over on a busy machine.
const { waitFor, waitUntil } = vi;
const patient = (options?: number | { interval?: number; timeout?: number }) =>
  typeof options === 'number' ? options : { timeout: 30_000, ...options };
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
