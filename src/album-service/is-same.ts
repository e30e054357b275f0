import { createHash, timingSafeEqual } from 'node:crypto';

/** However much of it is right, the answer takes as long. */
export function isSame(given: string, secret: string): boolean {
  const [first, second] = [given, secret].map((text) => createHash('sha256').update(text).digest());
  return timingSafeEqual(first, second);
}
