/**
 * Binary units in bytes: 1048576 and 1073741824.
 */
export const MIB = 1024 ** 2;
export const GIB = 1024 ** 3;
