import { clamp } from '#shared/clamp';

// Plain loops: a typed array's own `from` takes twenty times as long, and this runs on the event loop.

/** Of values from 0 to 1. */
export function quantizeUnitIntervalToU8(values: Float32Array): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(values.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = Math.round(clamp(values[at], 0, 1) * 255);
  return bytes;
}

export function dequantizeU8ToUnitInterval(bytes: Uint8Array): Float32Array<ArrayBuffer> {
  const values = new Float32Array(bytes.length);
  for (let at = 0; at < values.length; at++) values[at] = bytes[at] / 255;
  return values;
}
