import type { CullingGroup, CullingPhotoInput } from '#shared/culling-types';
import { cosineSimilarity } from './embedding';

export interface NearDuplicateItem {
  photo: CullingPhotoInput;
  dHash: bigint;
  /** Of unit length. */
  embedding?: Float32Array;
}

export interface NearDuplicateOptions {
  /** Photos further apart are never grouped. */
  timeWindowMs?: number;
  /** Hashes that differ in so many bits make a pair by themselves. */
  maxHamming: number;
  /** From this cosine on, hashes may differ in a few bits more. */
  embedMergeCosine?: number;
  /** Below it they don't, however alike the hashes are. */
  embedSplitCosine?: number;
}

const DEFAULT_WINDOW_MS = 4000;
const MERGE_BITS = 8;
/**
 * In the order of time, the frames of a burst follow each other, at most mixed with those of other cameras. Photos
 * that all have one time, such as copies without any data, need not each be compared with thousands.
 */
const NEIGHBOURS = 200;

/** Gathers the frames of each burst. */
export function clusterNearDuplicates(
  items: readonly NearDuplicateItem[],
  {
    timeWindowMs = DEFAULT_WINDOW_MS,
    maxHamming,
    embedMergeCosine = Infinity,
    embedSplitCosine = -Infinity,
  }: NearDuplicateOptions,
): CullingGroup[] {
  const order = items.map((_, index) => index).sort((a, b) => timeOf(a) - timeOf(b) || a - b);
  function timeOf(index: number) {
    return items[index].photo.mtimeMs;
  }
  // Halves that fit into a machine word: bits of a bigint are a hundred times as slow to count.
  const low = Int32Array.from(items, ({ dHash }) => Number(BigInt.asIntN(32, dHash)));
  const high = Int32Array.from(items, ({ dHash }) => Number(BigInt.asIntN(32, dHash >> 32n)));

  const isPair = (a: number, b: number) => {
    const distance = countBits(low[a] ^ low[b]) + countBits(high[a] ^ high[b]);
    if (distance > maxHamming + MERGE_BITS) return false;
    const cosine = likeness(items[a].embedding, items[b].embedding);
    return distance <= maxHamming
      ? cosine === undefined || cosine >= embedSplitCosine
      : cosine !== undefined && cosine >= embedMergeCosine;
  };

  const leads = items.map((_, index) => index);
  function leadOf(index: number): number {
    while (leads[index] !== index) index = leads[index] = leads[leads[index]];
    return index;
  }
  for (let at = 0; at < order.length; at++) {
    const index = order[at];
    for (let before = at - 1; before >= Math.max(0, at - NEIGHBOURS); before--) {
      const other = order[before];
      if (timeOf(index) - timeOf(other) > timeWindowMs) break;
      if (leadOf(index) !== leadOf(other) && isPair(index, other)) leads[leadOf(index)] = leadOf(other);
    }
  }

  const groups = new Map<number, number[]>();
  for (const index of order) {
    const lead = leadOf(index);
    const members = groups.get(lead);
    if (members) members.push(index);
    else groups.set(lead, [index]);
  }
  return [...groups.values()]
    .filter((members) => members.length > 1)
    .map((members, index) => {
      const photoIds = members.map((member) => items[member].photo.id);
      return {
        groupId: `group-${index + 1}`,
        photoIds,
        representativeId: photoIds[0],
        rankedPhotoIds: photoIds,
      };
    });
}

/** Undefined where one is missing, or another encoder made it. */
const likeness = (a: Float32Array | undefined, b: Float32Array | undefined) =>
  a && b && a.length === b.length ? cosineSimilarity(a, b) : undefined;

function countBits(word: number): number {
  word -= (word >>> 1) & 0x55555555;
  word = (word & 0x33333333) + ((word >>> 2) & 0x33333333);
  return Math.imul((word + (word >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24;
}
