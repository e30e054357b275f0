/** The scenes that a set of real photographs must hold, and which photograph suits each. */
import type { PhotoFeatures } from './photo-features';

/**
 * A photograph that may fill a slot. The RAW slots read isRaw, brand, bytes and ext, the P3 slot
 * reads icc, and the others read features.
 */
export interface Candidate {
  file: string;
  ext: string;
  bytes: number;
  isRaw: boolean;
  brand?: string;
  width?: number;
  height?: number;
  icc?: string | null;
  /**
   * Null keeps the photograph out of every slot built with showing, though it can still fill a RAW
   * slot or the P3 one.
   */
  features: PhotoFeatures | null;
}

export interface Slot {
  id: string;
  label: string;
  /** The higher, the better; null if it doesn't suit. */
  score: (candidate: Candidate) => number | null;
  /** What it was chosen by. */
  reason: (candidate: Candidate) => string;
  /** What a person should look at before the photograph is used. */
  needsHumanCheck?: string;
}

/**
 * Divides by 1024 twice and rounds to a whole number, so 52,428,800 bytes reads 50MB.
 */
const megabytes = (bytes: number) => `${(bytes / 1024 ** 2).toFixed(0)}MB`;
const three = (value: number) => value.toFixed(3);

/**
 * Gives the score and reason of a slot for one maker, to be spread into the slot beside its id and
 * label. The brand must match exactly, letter case included.
 */
const rawOf = (brand: string): Pick<Slot, 'score' | 'reason'> => ({
  // The size only breaks ties between files of the same brand: 50,000,000 bytes scores 1.05 and
  // 30,000,000 scores 1.03, so the larger file is preferred.
  score: (photo) => (photo.isRaw && photo.brand === brand ? 1 + photo.bytes / 1e9 : null),
  reason: ({ ext, bytes }) => `${brand} ${ext} ${megabytes(bytes)}`,
});

/** Rules for what a decoded photograph shows. */
const showing = (
  suits: (features: PhotoFeatures) => boolean,
  score: (features: PhotoFeatures) => number,
  reason: (features: PhotoFeatures) => string,
): Pick<Slot, 'score' | 'reason'> => ({
  // The test runs before the score, so a score formula may count on the limits that suits has set,
  // such as a topTexture of at most 0.02.
  score: ({ features }) => (features && suits(features) ? score(features) : null),
  // The score of such a slot is null without features, so the empty text only satisfies the type
  // for a photograph that wouldn't be picked.
  reason: ({ features }) => (features ? reason(features) : ''),
});

/**
 * Scores rank photographs within one slot and are never weighed against another slot's, so each
 * formula may have its own scale. For big-sky, a sky of 0.5 with a topTexture of 0.01 gives 1.5 +
 * 0.2 = 1.7. The order here is the order of the result, and it also settles which of two equally
 * scarce slots chooses first.
 */
export const SLOTS: readonly Slot[] = [
  { id: 'raw-arw', label: 'RAW · Sony ARW', ...rawOf('sony') },
  { id: 'raw-cr3', label: 'RAW · Canon CR3', ...rawOf('canon') },
  { id: 'raw-nef', label: 'RAW · Nikon NEF', ...rawOf('nikon') },
  {
    id: 'p3-phone',
    label: 'P3 ICC 手机 JPEG（验 W11 colorPath）',
    // The profile name must be one of these two exactly. All matches score 1, so the first among
    // the candidates wins.
    score: ({ icc }) => (icc === 'Display P3' || icc === 'DCI-P3' ? 1 : null),
    reason: ({ icc }) => `ICC=${icc}`,
  },
  {
    id: 'big-sky',
    label: '大面积天空（换天空必需）',
    // A wall of lights is blue and bright as well, but not smooth.
    ...showing(
      ({ sky, topTexture }) => sky >= 0.25 && topTexture <= 0.02,
      ({ sky, topTexture }) => 3 * sky + 20 * (0.02 - topTexture),
      ({ sky, topTexture }) => `上部天空占比 ${three(sky)} / 上部平坦度 ${three(topTexture)}`,
    ),
  },
  {
    id: 'night-led',
    label: '夜景 LED 混光',
    ...showing(
      ({ lumaP50 }) => lumaP50 <= 0.45,
      ({ colorfulness, lumaP50, clipHi }) => 3 * colorfulness + 2 * (0.45 - lumaP50) + 2 * clipHi,
      ({ lumaP50, colorfulness }) => `亮度中位 ${three(lumaP50)} / 色彩丰富度 ${three(colorfulness)}`,
    ),
  },
  {
    id: 'highkey-white',
    label: '白墙高调',
    ...showing(
      ({ lumaP50, clipLo }) => lumaP50 >= 0.55 && clipLo <= 0.02,
      ({ lumaP50, clipLo, colorfulness }) => 2 * lumaP50 + (1 - clipLo) - colorfulness,
      ({ lumaP50, clipLo }) => `亮度中位 ${three(lumaP50)} / 暗部溢出 ${three(clipLo)}`,
    ),
  },
  {
    id: 'lowkey-gown',
    label: '深色礼服低调',
    ...showing(
      ({ lumaP50, faceCount }) => lumaP50 <= 0.4 && faceCount >= 1,
      ({ lumaP50, clipLo, skin }) => 3 * (0.4 - lumaP50) + 2 * clipLo + skin,
      ({ lumaP50, clipLo, faceCount }) =>
        `亮度中位 ${three(lumaP50)} / 暗部溢出 ${three(clipLo)} / 人脸 ${faceCount}`,
    ),
  },
  {
    id: 'outdoor-backlit',
    label: '户外逆光（高光与暗部同时存在）',
    ...showing(
      ({ clipHi, faceCount, lumaP01 }) => clipHi >= 0.015 && faceCount >= 1 && lumaP01 <= 0.15,
      ({ clipHi, lumaP01 }) => 4 * clipHi + 2 * (0.15 - lumaP01),
      ({ clipHi, lumaP01, faceCount }) =>
        `高光溢出 ${three(clipHi)} / 暗部 P1 ${three(lumaP01)} / 人脸 ${faceCount}`,
    ),
  },
  {
    id: 'indoor-warm',
    label: '室内暖光人像',
    ...showing(
      ({ faceCount, warmth }) => faceCount >= 1 && warmth > 0,
      ({ warmth, skin, lumaP50 }) => 4 * warmth + 2 * skin - Math.abs(lumaP50 - 0.45),
      ({ warmth, skin, faceCount }) => `暖偏 ${three(warmth)} / 肤色 ${three(skin)} / 人脸 ${faceCount}`,
    ),
  },
  {
    id: 'high-iso',
    label: '高 ISO 噪点（婚礼追焦）',
    ...showing(
      () => true,
      ({ noise }) => 4 * noise,
      ({ noise }) => `中间调高频能量 ${three(noise)}`,
    ),
  },
  {
    id: 'group-faces',
    label: '多人合影（多脸）',
    ...showing(
      ({ faceCount }) => faceCount >= 3,
      ({ faceCount }) => faceCount,
      ({ faceCount }) => `人脸数 ${faceCount}`,
    ),
  },
];

/**
 * The outcome for one slot; photo is null when nothing that was still free suited it.
 */
export interface SlotPick {
  slot: Slot;
  photo: Candidate | null;
}

/** The slot with the fewest options chooses first: a loose one could take the only photograph that suits it. */
export function assignSlots(candidates: readonly Candidate[]): SlotPick[] {
  // Keyed by the slot object. A slot is present once it has had its turn, even if it got nothing.
  const picks = new Map<Slot, Candidate | null>();
  // Holds what no slot has taken yet, which keeps one photograph from filling two slots.
  const free = new Set(candidates);
  while (picks.size < SLOTS.length) {
    // The options are counted afresh in each round, because a photograph taken in the last one may
    // have been an option here too. The loop condition guarantees that at least one slot is left.
    const [scarcest] = SLOTS.filter((slot) => !picks.has(slot))
      .map((slot) => {
        const scored = [...free].flatMap((photo) => {
          const score = slot.score(photo);
          // Zero and negative scores still count as options. NaN is dropped as well as null, since
          // a comparison with it would leave the sort without a proper order.
          return score === null || Number.isNaN(score) ? [] : [{ photo, score }];
        });
        return { slot, options: scored.sort((a, b) => b.score - a.score) };
      })
      .sort((a, b) => a.options.length - b.options.length);
    const best = scarcest.options[0]?.photo ?? null;
    // Null is recorded too: without it the map would never reach the size of SLOTS and the loop
    // wouldn't end.
    picks.set(scarcest.slot, best);
    if (best) free.delete(best);
  }
  // Goes back from the order of choosing to the order of SLOTS. Each slot has an entry by now, so
  // the assertion only hides the undefined that a map lookup allows.
  return SLOTS.map((slot) => ({ slot, photo: picks.get(slot)! }));
}
