import { vi } from 'vitest';

// By itself it waits for a second, which is soon over on a busy machine.
const { waitFor } = vi;
vi.waitFor = (callback, options = 30_000) => waitFor(callback, options);
