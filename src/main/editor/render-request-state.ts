/** Of all renders the one that started last is the only one that may answer, whichever photo it shows. */
let latest: string | null = null;

export function noteRenderRequestStarted(requestId: string) {
  latest = requestId;
}

export const isRenderRequestCurrent = (requestId: string) => requestId === latest;

export const getLatestRenderRequestId = () => latest;

let lastDrag = -Infinity;
/** From one frame of a slider to the next, when the hand rests on it. */
const HAND_RESTS_MS = 1000;

export const noteDrag = () => void (lastDrag = performance.now());

/** Whether a slider moves, whose frames come before all else. */
export const isHandAtWork = () => performance.now() - lastDrag < HAND_RESTS_MS;
