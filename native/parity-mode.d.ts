/** Read once, when the module loads. */
export const isParityMode: boolean;
