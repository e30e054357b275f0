/** Answered as an envelope; the text is for the user. */
export class Refusal extends Error {
  constructor(
    text: string,
    readonly code = 400,
  ) {
    super(text);
  }
}
