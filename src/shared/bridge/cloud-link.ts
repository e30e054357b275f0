export const cloudLink = {};
