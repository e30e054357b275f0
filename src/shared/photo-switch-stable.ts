import { clamp } from './clamp';

/** How long a photo must stay selected before its heavier work starts. */
export const PHOTO_SWITCH_STABLE_MS = 300;

/** How late a wait notices that it has become pointless. */
const POLL_MS = 25;

export const photoSwitchSettleDelayMs = (): number => PHOTO_SWITCH_STABLE_MS;

/** Both times are `performance.now()`, which never jumps when the machine's clock is set. */
export function remainingStableWindowMs(now: number, startedAt: number): number {
  return clamp(PHOTO_SWITCH_STABLE_MS - (now - startedAt), 0, PHOTO_SWITCH_STABLE_MS);
}

/** Whether the condition held all the time; false as soon as it fails. */
export async function waitIfCurrent(
  durationMs: number,
  isCurrent: () => boolean,
  sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms)),
): Promise<boolean> {
  const deadline = performance.now() + durationMs;
  for (let left = durationMs; left > 0; left = deadline - performance.now()) {
    if (!isCurrent()) return false;
    await sleep(Math.min(POLL_MS, left));
  }
  return isCurrent();
}
