// Only callers from outside the application use this module.

/** A tenth of a 30 ms frame. */
const MINOR_COPY_MS = 3;

/** What an 8-bit RGBA frame weighs on its way to the page. */
export const previewRgbaPayloadBytes = (width: number, height: number): number => width * height * 4;

export function measureStructuredCloneMs(buffer: ArrayBuffer | ArrayBufferView): number {
  const startedAt = performance.now();
  structuredClone(buffer);
  return performance.now() - startedAt;
}

export const ipcCloneIsMinorBottleneck = (copyMs: number): boolean => copyMs < MINOR_COPY_MS;
