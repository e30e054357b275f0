/**
 * One message of the bridge: a length, JSON text, then the bytes of its typed arrays, each at a multiple
 * of eight. Arrays are neither turned into text nor copied here: the sender hands over the parts as they
 * are, and the receiver gets views on the message. What JSON would drop or change (typed arrays, absent
 * values, NaN and the infinities) is listed beside the value with its path.
 */

const arrayTypes = {
  Uint8Array,
  Uint8ClampedArray,
  Int8Array,
  Uint16Array,
  Int16Array,
  Uint32Array,
  Int32Array,
  Float32Array,
  Float64Array,
} as const;
type ArrayName = keyof typeof arrayTypes;

class JsonText {
  constructor(readonly bytes: Uint8Array) {}
}
/** For a long value that is JSON text already, such as a file's: it is read only where it arrives. */
export const fromJson = <Value>(bytes: Uint8Array) => new JsonText(bytes) as Value;

type Path = (string | number)[];
type Special =
  | [Path, 'absent' | 'NaN' | 'Infinity' | '-Infinity']
  | [Path, ArrayName, offset: number, length: number]
  | [Path, 'ArrayBuffer' | 'json', offset: number, length: number];

const HEADER_BYTES = 4;
const padding = new Uint8Array(8);
const encoder = new TextEncoder();
const decoder = new TextDecoder();
const padTo8 = (length: number) => (8 - (length % 8)) % 8;

export function encodeMessage(message: unknown): Uint8Array[] {
  const specials: Special[] = [];
  const blocks: Uint8Array[] = [];
  const path: Path = [];
  let offset = 0;

  const refuse = (kind: string) => new TypeError(`a ${kind} can't cross the bridge (at "${path.join('.')}")`);

  /** Where those lie that have come already: an edit's steps share their painted masks. */
  const sent = new Map<object, number>();

  const addBytes = (name: ArrayName | 'ArrayBuffer' | 'json', bytes: Uint8Array, length: number) => {
    specials.push([[...path], name, offset, length]);
    const gap = padTo8(bytes.byteLength);
    blocks.push(bytes);
    if (gap > 0) blocks.push(padding.subarray(0, gap));
    offset += bytes.byteLength + gap;
    return null;
  };

  /** Answers the value itself wherever nothing in it needs replacing. */
  const plain = (value: unknown): unknown => {
    switch (typeof value) {
      case 'string':
      case 'boolean':
        return value;
      case 'number':
        if (Number.isFinite(value)) return value;
        specials.push([[...path], String(value) as 'NaN' | 'Infinity' | '-Infinity']);
        return null;
      case 'undefined':
        specials.push([[...path], 'absent']);
        return null;
      case 'object':
        return value === null ? null : plainObject(value as Record<string | number, unknown>);
      default:
        throw refuse(typeof value);
    }
  };

  const plainObject = (value: Record<string | number, unknown>): unknown => {
    if (ArrayBuffer.isView(value)) {
      const name = Object.prototype.toString.call(value).slice(8, -1) as ArrayName;
      if (!(name in arrayTypes)) throw refuse(name);
      const length = value.byteLength / arrayTypes[name].BYTES_PER_ELEMENT;
      const place = sent.get(value);
      if (place !== undefined) {
        specials.push([[...path], name, place, length]);
        return null;
      }
      sent.set(value, offset);
      const bytes = new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength);
      return addBytes(name, bytes, length);
    }
    if (value instanceof JsonText) return addBytes('json', value.bytes, value.bytes.byteLength);
    if (value instanceof ArrayBuffer) return addBytes('ArrayBuffer', new Uint8Array(value), value.byteLength);
    if (!Array.isArray(value) && !isPlainObject(value)) throw refuse(value.constructor?.name ?? 'value');

    let copy: Record<string | number, unknown> | null = null;
    for (const key of Array.isArray(value) ? value.keys() : Object.keys(value)) {
      path.push(key);
      const kept = plain(value[key]);
      path.pop();
      if (kept === value[key]) continue;
      copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string | number, unknown>;
      copy[key] = kept;
    }
    return copy ?? value;
  };

  const text = encoder.encode(JSON.stringify([isPlain(message) ? message : plain(message), specials]));
  const header = new Uint8Array(HEADER_BYTES + text.byteLength + padTo8(HEADER_BYTES + text.byteLength));
  new DataView(header.buffer).setUint32(0, text.byteLength, true);
  header.set(text, HEADER_BYTES);
  return [header, ...blocks];
}

/** Long lists of records have nothing to replace, and this finds it out much faster than `plain`. */
function isPlain(value: unknown): boolean {
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value !== 'object') return typeof value === 'string' || typeof value === 'boolean';
  if (value === null) return true;
  if (Array.isArray(value)) {
    for (const entry of value) if (!isPlain(entry)) return false;
    return true;
  }
  if (ArrayBuffer.isView(value) || !isPlainObject(value)) return false;
  for (const key in value) if (!isPlain((value as Record<string, unknown>)[key])) return false;
  return true;
}

function isPlainObject(value: object): boolean {
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

export function decodeMessage(message: ArrayBuffer): unknown {
  const textLength = new DataView(message).getUint32(0, true);
  const [value, specials] = JSON.parse(decoder.decode(new Uint8Array(message, HEADER_BYTES, textLength))) as [
    unknown,
    Special[],
  ];
  const start = HEADER_BYTES + textLength + padTo8(HEADER_BYTES + textLength);

  const root = { value };
  for (const [path, kind, offset = 0, length = 0] of specials) {
    const full = ['value', ...path];
    const last = full.pop()!;
    const parent = full.reduce<unknown>((at, key) => (at as Record<string | number, unknown>)[key], root);
    (parent as Record<string | number, unknown>)[last] = revive(message, kind, start + offset, length);
  }
  return root.value;
}

function revive(message: ArrayBuffer, kind: Special[1], offset: number, length: number): unknown {
  if (kind === 'absent') return undefined;
  if (kind === 'NaN' || kind === 'Infinity' || kind === '-Infinity') return Number(kind);
  if (kind === 'ArrayBuffer') return message.slice(offset, offset + length);
  if (kind === 'json') return readJson(new Uint8Array(message, offset, length));
  return new arrayTypes[kind](message, offset, length);
}

/** A damaged text is nobody's answer: null. */
function readJson(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(decoder.decode(bytes));
  } catch {
    return null;
  }
}
