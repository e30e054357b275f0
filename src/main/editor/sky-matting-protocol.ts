/** The frame's floats, or the matte's, go as bytes. */
export interface WorkerRequestMessage {
  id: number;
  onnxPath: string;
  width: number;
  height: number;
  rgb: Uint8Array;
}

export type WorkerReplyMessage = { id: number } & (
  { ok: true; width: number; height: number; data: Uint8Array } | { ok: false; error: string }
);

export const bytesOf = ({ buffer, byteOffset, byteLength }: Float32Array) =>
  new Uint8Array(buffer, byteOffset, byteLength);

/** What comes from another process may lie where floats can't. */
export const floatsOf = (bytes: Uint8Array) => new Float32Array(Uint8Array.from(bytes).buffer);
