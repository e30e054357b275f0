/** The text of whatever was thrown. */
export const errorMessage = (error: unknown): string =>
  (error instanceof Error && error.message) || String(error);

/** What crosses to another process of an error: the text is for people, the code tells programs which it is. */
export interface Failure {
  message: string;
  code?: string;
}

/** The system's errors have a code too, such as ENOENT. */
export function errorCode(error: unknown): string | undefined {
  const code = error instanceof Error && (error as { code?: unknown }).code;
  return typeof code === 'string' ? code : undefined;
}

export function failureOf(error: unknown): Failure {
  const code = errorCode(error);
  return { message: errorMessage(error), ...(code && { code }) };
}

export const errorOf = ({ message, code }: Failure): Error =>
  Object.assign(new Error(message), code && { code });
