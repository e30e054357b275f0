export interface RgbImage {
  width: number;
  height: number;
  /** Three bytes a pixel. */
  rgb: Uint8Array;
}

/** Graded tile cores within a budget of bytes. A stored array belongs to the cache. */
export interface InspectTileCache<Core extends Uint8Array | Float32Array = Float32Array> {
  get(id: string): Core | undefined;
  set(id: string, core: Core): void;
  clear(): void;
  usedBytes(): number;
}
