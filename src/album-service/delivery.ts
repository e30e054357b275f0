import { notYet, type RequestWork } from './requests';

/** Which machine works on which photo. */
export const deliveryWork = {
  claimPhotos: notYet,
  renewClaims: notYet,
  releaseClaims: notYet,
  listClaims: notYet,
} satisfies Partial<RequestWork>;
