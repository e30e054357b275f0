import { activeSession } from './state';

/** Renders start from the decode again. */
export function clearAutoColor() {
  const session = activeSession();
  if (session) session.autoColorBase = null;
}
