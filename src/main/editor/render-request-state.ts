/** Of all renders the one that started last is the only one that may answer, whichever photo it shows. */
let latest: string | null = null;

export function noteRenderRequestStarted(requestId: string) {
  latest = requestId;
}

export const isRenderRequestCurrent = (requestId: string) => requestId === latest;

export const getLatestRenderRequestId = () => latest;
