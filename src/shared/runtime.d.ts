/** What Node and the browser both offer. Nothing else of either may be used in this folder. */
declare class TextEncoder {
  encode(text: string): Uint8Array<ArrayBuffer>;
}
declare class TextDecoder {
  decode(bytes: ArrayBufferView | ArrayBuffer): string;
}
declare function structuredClone<T>(value: T): T;
declare function setTimeout(work: () => void, ms?: number): unknown;
declare function queueMicrotask(work: () => void): void;
declare const performance: { now(): number };
declare const crypto: { randomUUID(): string };
declare const console: { info(...items: unknown[]): void };
declare function btoa(bytes: string): string;
declare function atob(text: string): string;
