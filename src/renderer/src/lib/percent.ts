/**
 * Rounds to a whole number: 0.426 becomes 43%.
 */
export const wholePercent = (share: number) => `${Math.round(share * 100)}%`;
