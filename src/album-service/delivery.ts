import { notYet, type RequestWork } from './requests';

/** Which machine works on which photo, and the pack that the client gets in the end. */
export const deliveryWork = {
  claimPhotos: notYet,
  renewClaims: notYet,
  releaseClaims: notYet,
  listClaims: notYet,

  createPackTask: notYet,
  getPackTask: notYet,
} satisfies Partial<RequestWork>;
