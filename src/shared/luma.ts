/** How light a colour looks, in the range of its channels. */
export const luma = (red: number, green: number, blue: number): number =>
  0.2126 * red + 0.7152 * green + 0.0722 * blue;

/** By the weights of JPEG and of older television, which some rules and models were made with. */
export const jpegLuma = (red: number, green: number, blue: number): number =>
  0.299 * red + 0.587 * green + 0.114 * blue;
