/** Both buffers are handed over, not copied; the input comes back with the answer. */
export interface QuantizeRgbaWorkerRequest {
  id: number;
  rgb: ArrayBuffer;
  width: number;
  height: number;
}

export type QuantizeRgbaWorkerResponse = { id: number; rgb: ArrayBuffer } & (
  { ok: true; rgba: ArrayBuffer } | { ok: false; error: string }
);
