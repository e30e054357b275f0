import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import type { AuthResult, AuthSession, AuthUser, PanBinding } from '#shared/auth-types';
import { DEFAULT_CLIENT_CONFIG, type ClientConfig } from '#shared/client-config';
import { failureText } from '../lib/failure-text';
import { loadPersistedSession, persistSession } from './auth-session';

export type LoadStatus = 'idle' | 'loading' | 'ready' | 'error';

const EVICTED_TEXT = '已在其他设备登录，本机已下线，请重新登录';

export const useAuthStore = defineStore('auth', () => {
  const stored = loadPersistedSession();
  const token = ref<string | null>(stored?.token ?? null);
  const user = shallowRef<AuthUser | null>(stored?.user ?? null);
  const expiresAt = ref<number | null>(stored?.expiresAt ?? null);
  /** Grows with each sign-in and sign-out, not with a rotated token: an answer belongs to one session. */
  const sessionNumber = ref(0);

  /** Null: not known. */
  const panBound = ref<boolean | null>(null);
  const profileStatus = ref<LoadStatus>('idle');
  const panStatus = ref<LoadStatus>('idle');
  const configStatus = ref<LoadStatus>('idle');
  const clientConfig = shallowRef<ClientConfig>(structuredClone(DEFAULT_CLIENT_CONFIG));
  const error = ref<string | null>(null);
  /** Why the session ended, kept until the login page has shown it. */
  const sessionNotice = ref<string | null>(null);

  const isLoggedIn = computed(() => Boolean(token.value));
  const nickname = computed(() => user.value?.nickname?.trim() ?? '');
  const maskedPhone = computed(() => phoneMasked(user.value?.phone));
  const displayName = computed(() => nickname.value || maskedPhone.value);
  const avatarLetter = computed(
    () => [...nickname.value][0]?.toUpperCase() || user.value?.phone?.slice(-2) || 'O',
  );

  function holdToken(next: string | null) {
    token.value = next;
    persistSession(next, user.value, expiresAt.value);
    api.cloudLink
      .setToken?.(next)
      .catch((failure) => console.error('[auth] token not handed over:', failure));
  }

  function applySession(session: AuthSession) {
    sessionNumber.value++;
    user.value = session.user ?? null;
    expiresAt.value = session.expiresAt ?? null;
    holdToken(session.token);
  }

  function applyNewToken(next: string | undefined) {
    if (next && token.value) holdToken(next);
  }

  function clearLocalSession() {
    sessionNumber.value++;
    user.value = null;
    expiresAt.value = null;
    panBound.value = null;
    profileStatus.value = 'idle';
    panStatus.value = 'idle';
    error.value = null;
    holdToken(null);
  }

  function handleSessionEvicted(message?: string) {
    const notice = message?.trim() || EVICTED_TEXT;
    clearLocalSession();
    sessionNotice.value = notice;
    error.value = notice;
  }

  function clearSessionNotice() {
    sessionNotice.value = null;
  }

  /** For an answer of the current session; `ask` makes sure of that. */
  function consumeResult(result: AuthResult): boolean {
    applyNewToken(result.newToken);
    if (result.unauthorized) handleSessionEvicted(result.message);
    return result.ok && !result.unauthorized;
  }

  /**
   * Every call that carries the session's token goes through here. Null: there is no session, or it ended
   * before the answer came, which then means nothing any more.
   */
  async function ask<Data>(
    call: (token: string) => Promise<AuthResult<Data>>,
  ): Promise<AuthResult<Data> | null> {
    const sent = token.value;
    if (!sent) return null;
    const session = sessionNumber.value;
    try {
      const answer = await call(sent);
      if (session !== sessionNumber.value) return null;
      // The token was rotated while the request was on its way.
      if (answer.unauthorized && sent !== token.value) return await ask(call);
      return { ...answer, ok: consumeResult(answer) };
    } catch (failure) {
      if (session !== sessionNumber.value) return null;
      throw failure;
    }
  }

  /** The accepted answer of an account action, or null with its status and `error` set. */
  async function askForAccount<Data>(
    status: typeof profileStatus,
    failedText: string,
    call: (token: string) => Promise<AuthResult<Data>>,
    isComplete: (answer: AuthResult<Data>) => boolean = (answer) => answer.data !== undefined,
  ): Promise<AuthResult<Data> | null> {
    if (!token.value) return null;
    status.value = 'loading';
    try {
      const answer = await ask(call);
      if (!answer) return null;
      if (answer.ok && isComplete(answer)) return answer;
      status.value = answer.unauthorized ? 'idle' : 'error';
      error.value = answer.message || failedText;
    } catch (failure) {
      status.value = 'error';
      error.value = failureText(failure, failedText);
    }
    return null;
  }

  async function refreshClientConfig(): Promise<boolean> {
    if (configStatus.value === 'loading') return false;
    configStatus.value = 'loading';
    try {
      clientConfig.value = (await api.auth.getClientConfig()).config;
      configStatus.value = 'ready';
      return true;
    } catch (failure) {
      configStatus.value = 'error';
      console.error('[config] refresh failed:', failure);
      return false;
    }
  }

  async function refreshProfile(): Promise<boolean> {
    if (token.value) error.value = null;
    const answer = await askForAccount(profileStatus, '获取用户信息失败', (held) =>
      api.auth.getUserInfo(held),
    );
    if (!answer) return false;
    user.value = answer.data!;
    profileStatus.value = 'ready';
    persistSession(token.value, user.value, expiresAt.value);
    return true;
  }

  async function refreshPanStatus(): Promise<boolean> {
    const answer = await askForAccount(panStatus, '获取网盘状态失败', (held) =>
      api.auth.getPanBindStatus(held),
    );
    if (!answer) return false;
    panBound.value = answer.data!.bound;
    panStatus.value = 'ready';
    return true;
  }

  async function loadProfileOverview(): Promise<void> {
    error.value = null;
    const reads = [refreshProfile()];
    if (clientConfig.value.featureFlags.showPanBinding) reads.push(refreshPanStatus());
    else {
      panBound.value = null;
      panStatus.value = 'idle';
    }
    await Promise.all(reads);
  }

  async function startPanAuthorization(): Promise<{ authUrl: string } | null> {
    const phone = user.value?.phone;
    if (!phone) return null;
    const answer = await askForAccount(panStatus, '获取授权地址失败', (held) =>
      api.auth.getPanAuthUrl(held, phone),
    );
    if (!answer) return null;
    try {
      await api.auth.openExternal(answer.data!.authUrl);
    } catch (failure) {
      panStatus.value = 'error';
      error.value = failureText(failure, '获取授权地址失败');
      return null;
    }
    panStatus.value = 'ready';
    return answer.data!;
  }

  /** Ends when the user is done with the drive's page. */
  async function authorizePan(): Promise<boolean> {
    const phone = user.value?.phone;
    if (!token.value || !phone) return false;
    error.value = null;
    const answer = await askForAccount<PanBinding>(
      panStatus,
      '百度网盘授权失败',
      (held) => api.auth.authorizePan(held, phone),
      () => true,
    );
    if (!answer) return false;
    panBound.value = answer.data?.bound === true;
    if (panBound.value) panStatus.value = 'ready';
    else await refreshPanStatus();
    if (panBound.value) return true;
    if (token.value) error.value = '授权未完成，请重试';
    return false;
  }

  async function unbindPan(): Promise<boolean> {
    const answer = await askForAccount(
      panStatus,
      '解除授权失败',
      (held) => api.auth.unbindPan(held),
      () => true,
    );
    if (!answer) return false;
    panBound.value = false;
    panStatus.value = 'ready';
    return true;
  }

  /** The session on this machine ends whatever the service says. */
  async function logout(): Promise<AuthResult> {
    const session = sessionNumber.value;
    let answer: AuthResult = { ok: true };
    try {
      if (token.value) answer = await api.auth.logout(token.value);
    } catch (failure) {
      answer = { ok: false, message: failureText(failure, '退出请求失败') };
    }
    if (session === sessionNumber.value) clearLocalSession();
    return answer;
  }

  async function cancelAccount(): Promise<AuthResult> {
    if (!token.value) return { ok: false, unauthorized: true, message: '登录状态已失效' };
    const session = sessionNumber.value;
    try {
      const answer = await api.auth.cancelAccount(token.value);
      if (session !== sessionNumber.value) return answer;
      if (answer.ok || answer.unauthorized) clearLocalSession();
      else consumeResult(answer);
      return answer;
    } catch (failure) {
      return { ok: false, message: failureText(failure, '注销请求失败') };
    }
  }

  return {
    token,
    user,
    expiresAt,
    sessionNumber,
    panBound,
    profileStatus,
    panStatus,
    configStatus,
    clientConfig,
    error,
    sessionNotice,
    isLoggedIn,
    displayName,
    maskedPhone,
    avatarLetter,
    applySession,
    applyNewToken,
    ask,
    consumeResult,
    handleSessionEvicted,
    clearSessionNotice,
    clearLocalSession,
    refreshClientConfig,
    refreshProfile,
    refreshPanStatus,
    loadProfileOverview,
    startPanAuthorization,
    authorizePan,
    unbindPan,
    logout,
    cancelAccount,
  };
});

function phoneMasked(phone: string | undefined): string {
  if (!phone) return '未绑定手机号';
  return phone.length < 7 ? phone : `${phone.slice(0, 3)}****${phone.slice(-4)}`;
}
