/** Where the slider starts when a look is chosen. */
export const STYLE_LUT_DEFAULT_INTENSITY = 0.58;
