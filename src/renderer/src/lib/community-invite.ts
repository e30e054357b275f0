/**
 * Decides whether the community invite is shown: to a logged-in user, until it is dismissed in
 * this session. Reading and dismissing must be given the same storage, as the mark "1" under this
 * key is their only link.
 */
export const COMMUNITY_INVITE_SESSION_KEY = 'pellux-studio.community-invite.session';

/** The window's session storage is one. */
export type InviteStorage = Pick<Storage, 'getItem' | 'setItem'>;

export function createMemoryInviteStorage(entries: Record<string, string> = {}): InviteStorage {
  const texts = new Map(Object.entries(entries));
  return { getItem: (key) => texts.get(key) ?? null, setItem: (key, text) => void texts.set(key, text) };
}

/**
 * One for the whole module, so a dismissal is still found by later calls.
 */
const fallback = createMemoryInviteStorage();

export function getCommunityInviteSessionStorage(): InviteStorage {
  try {
    // Merely reading this property can throw when storage is blocked.
    return globalThis.sessionStorage ?? fallback;
  } catch {
    return fallback;
  }
}

export function shouldShowCommunityInvite({
  isLoggedIn,
  storage,
}: {
  isLoggedIn: boolean;
  storage: InviteStorage;
}): boolean {
  return isLoggedIn && storage.getItem(COMMUNITY_INVITE_SESSION_KEY) !== '1';
}

export function dismissCommunityInvite(storage: InviteStorage): void {
  storage.setItem(COMMUNITY_INVITE_SESSION_KEY, '1');
}
