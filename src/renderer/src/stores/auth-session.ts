import { AUTH_STORAGE_KEY, type AuthSession, type AuthUser } from '#shared/auth-types';
import { isRecord } from '#shared/is-record';

export function loadPersistedSession(): AuthSession | null {
  try {
    const stored = JSON.parse(
      localStorage.getItem(AUTH_STORAGE_KEY) ?? 'null',
    ) as Partial<AuthSession> | null;
    if (!stored || typeof stored.token !== 'string' || !stored.token) return null;
    return {
      token: stored.token,
      user: isRecord(stored.user) ? stored.user : null,
      ...(typeof stored.expiresAt === 'number' && { expiresAt: stored.expiresAt }),
    };
  } catch (error) {
    // The parser's own text would quote the session.
    console.error('[auth] failed to load session:', (error as Error).name);
    return null;
  }
}

export function persistSession(token: string | null, user: AuthUser | null, expiresAt: number | null) {
  try {
    if (!token) localStorage.removeItem(AUTH_STORAGE_KEY);
    else
      localStorage.setItem(
        AUTH_STORAGE_KEY,
        JSON.stringify({ token, user, ...(expiresAt && { expiresAt }) }),
      );
  } catch (error) {
    console.error('[auth] failed to persist session:', error);
  }
}
