import { computed, shallowReactive, shallowRef } from 'vue';
import { useCloudLinkStore } from './cloud-link';

/** A photo that is merely passed costs no request. */
const REST_MS = 500;
/** Well within the time after which the album service gives up on a machine. */
const CLAIM_RENEW_MS = 45_000;

export interface AlbumPhoto {
  albumId: number;
  /** Whole. */
  fileName: string;
}

interface Claim extends AlbumPhoto {
  /** For the user. */
  warning: string | null;
  /** Another machine has the photo. */
  isBlocked: boolean;
  /** Runs once the service has been asked. */
  renewal: ReturnType<typeof setInterval> | undefined;
}

/**
 * Tells the album service on which photos this machine works: the open one, and those that are being sent back, whatever
 * is open by then.
 */
export function usePhotoClaims() {
  const cloudLink = useCloudLinkStore();
  const open = shallowRef<Claim | null>(null);
  const sending = new Set<Claim>();
  let rest: ReturnType<typeof setTimeout> | undefined;

  /** A release must not overtake its claim. */
  let last: Promise<unknown> = Promise.resolve();
  function inOrder<Answer>(request: () => Promise<Answer>): Promise<Answer> {
    const answer = last.then(request);
    last = answer.catch(() => {});
    return answer;
  }

  const isSame = (claim: Claim | null, photo: AlbumPhoto | null) =>
    claim?.albumId === photo?.albumId && claim?.fileName === photo?.fileName;
  const isWanted = (claim: Claim) => open.value === claim || sending.has(claim);
  const claimOf = (photo: AlbumPhoto): Claim =>
    [open.value, ...sending].find((claim) => isSame(claim, photo)) ??
    shallowReactive({ ...photo, warning: null, isBlocked: false, renewal: undefined });

  const ask = (claim: Claim) =>
    inOrder(async () => {
      if (!isWanted(claim)) return;
      claim.renewal ??= setInterval(() => void renew(claim), CLAIM_RENEW_MS);
      const answer = await cloudLink.claimPhotos(claim.albumId, [claim.fileName]);
      if (!answer.ok) {
        // What is known of another machine still holds.
        if (!claim.isBlocked) claim.warning = answer.message;
        return;
      }
      const [conflict] = answer.result.conflicts;
      claim.isBlocked = conflict !== undefined;
      claim.warning = conflict
        ? `「${conflict.fileName}」已被 ${conflict.deviceName || '其他机器'} 认领，回传已锁定`
        : null;
    });

  /** A machine that has slept may have lost its claim; a photo of another one may be free by now. */
  async function renew(claim: Claim) {
    const { albumId, fileName, isBlocked } = claim;
    const isHeld = !isBlocked && (await inOrder(() => cloudLink.renewClaims(albumId, [fileName])));
    if (!isHeld) await ask(claim);
    void cloudLink.refreshClaims(albumId);
  }

  function letGo(claim: Claim | null) {
    if (!claim?.renewal || isWanted(claim)) return;
    clearInterval(claim.renewal);
    void inOrder(() => cloudLink.releaseClaims(claim.albumId, [claim.fileName]));
  }

  return {
    claimWarning: computed(() => open.value?.warning ?? null),
    claimBlocked: computed(() => open.value?.isBlocked ?? false),

    /** The photo that is open now; null for none that belongs to the album. */
    follow(photo: AlbumPhoto | null) {
      const left = open.value;
      if (isSame(left, photo)) return;
      clearTimeout(rest);
      const claim = photo && claimOf(photo);
      open.value = claim;
      letGo(left);
      if (claim && !claim.renewal) rest = setTimeout(() => void ask(claim), REST_MS);
    },

    /** The open photo, without waiting whether it stays open. Settles with the service's answer. */
    async claimOpen() {
      clearTimeout(rest);
      if (open.value) await ask(open.value);
    },

    /**
     * Keeps the photo for this machine until `work` has ended. It gets the service's newest answer: why the photo must not
     * be sent back, or null.
     */
    async whileSending<Result>(
      photo: AlbumPhoto,
      work: (conflict: Promise<string | null>) => Promise<Result>,
    ): Promise<Result> {
      const claim = claimOf(photo);
      sending.add(claim);
      try {
        return await work(ask(claim).then(() => (claim.isBlocked ? claim.warning : null)));
      } finally {
        sending.delete(claim);
        letGo(claim);
      }
    },
  };
}
