export interface AuthUser {
  id: number;
  nickname?: string;
  /** Unmasked. */
  phone?: string;
  regionId?: number;
  provinceId?: number;
  authorityId?: number;
  isVerified?: boolean;
}

/** Of the page's storage: the desktop shell keeps the session under it encrypted. */
export const AUTH_STORAGE_KEY = 'orvane.auth.v1';

export interface AuthSession {
  /** Never empty. */
  token: string;
  user: AuthUser | null;
  /** As the login answer gives it; never compared with the clock. */
  expiresAt?: number;
}

/** The answer of every operation that the album service serves. */
export interface AuthResult<Data = unknown> {
  ok: boolean;
  data?: Data;
  /** Shown to the user as it is. */
  message?: string;
  /** The service no longer accepts the session. */
  unauthorized?: boolean;
  /** A rotated session token: it replaces the held one, whatever else the answer says. */
  newToken?: string;
}

export interface LoginRequest {
  phone: string;
  /** The six digits sent by text message. */
  code: string;
}

export interface SentCode {
  /** The text message itself, where no mobile network carries it: the window shows it. */
  textMessage?: string;
}

/** Whether the user's cloud drive (Baidu Netdisk) is bound to the account. */
export interface PanBinding {
  bound: boolean;
}
