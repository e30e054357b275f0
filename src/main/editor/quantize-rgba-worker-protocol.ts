/** Both buffers are handed over, not copied. */
export interface QuantizeRgbaWorkerRequest {
  id: number;
  rgb: ArrayBuffer;
  width: number;
  height: number;
}

/** With the input, by which the next one needs no copy. A worker may also keep it. */
export type QuantizeRgbaWorkerResponse = { id: number; rgb?: ArrayBuffer } & (
  { ok: true; rgba: ArrayBuffer } | { ok: false; error: string }
);
