import { clusterNearDuplicates, type NearDuplicateOptions } from './similarity';

/** Many photos for another process: what belongs to the same one has the same place in each list. */
export interface PackedPhotos {
  times: Float64Array;
  /** Two words for each. */
  hashes: Uint32Array;
  /** One after the other; those of other encoders have another length, and what is missing has none. */
  embeddings: Float32Array;
  lengths: Uint32Array;
}

export interface PhotoToGroup {
  time: number;
  dHash: bigint;
  embedding: readonly number[];
}

export function packPhotos(photos: readonly PhotoToGroup[]): PackedPhotos {
  const lengths = Uint32Array.from(photos, ({ embedding }) => embedding.length);
  const embeddings = new Float32Array(lengths.reduce((sum, length) => sum + length, 0));
  const hashes = new Uint32Array(2 * photos.length);
  let end = 0;
  photos.forEach(({ dHash, embedding }, index) => {
    hashes[2 * index] = Number(dHash & 0xffffffffn);
    hashes[2 * index + 1] = Number(dHash >> 32n);
    embeddings.set(embedding, end);
    end += embedding.length;
  });
  return { times: Float64Array.from(photos, ({ time }) => time), hashes, embeddings, lengths };
}

/** The bursts among them, by the photos' places in the lists. */
export async function groupPhotos(
  { times, hashes, embeddings, lengths }: PackedPhotos,
  options: NearDuplicateOptions,
): Promise<number[][]> {
  let end = 0;
  const items = Array.from(times, (mtimeMs, index) => {
    const start = end;
    end += lengths[index];
    return {
      photo: { id: String(index), path: '', name: '', mtimeMs },
      dHash: (BigInt(hashes[2 * index + 1]) << 32n) | BigInt(hashes[2 * index]),
      ...(end > start && { embedding: embeddings.subarray(start, end) }),
    };
  });
  return clusterNearDuplicates(items, options).map(({ photoIds }) => photoIds.map(Number));
}
