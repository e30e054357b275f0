/*
 * Serves the page's account channels. Requests with a phone number, code or token go on to the
 * service, and `mapData` cuts several of the answers down to named fields. A refusal travels back
 * as a value with `ok: false`. The page passes its token with each call that needs one; the held
 * session is used here only for binding the drive.
 */
import { join } from 'node:path';
import type { AuthResult } from '#shared/auth-types';
import type { RequestHandlers } from '#shared/bridge/channels';
import { resolveUpdatePlatform } from '#shared/update-platform';
import type { DesktopShell } from '#shell/port';
import type { AlbumService } from '../net/album-service';
import type { ServiceHost } from '../net/service-hosts';
import { getClientConfig } from './client-config';
import type { HeldSession } from './held-session';
import { createPageOpener } from './open-page';
import { createPanAuthorization } from './pan-authorization';
import { mapUser } from './user';

const LOGOUT_TIMEOUT_MS = 3000;

/**
 * `hosts` is a function, so the list is asked for when needed: the page opener calls it for each
 * https address.
 */
export interface AuthOptions {
  service: AlbumService;
  session: HeldSession;
  hosts(): Promise<readonly ServiceHost[]>;
  shell: Pick<DesktopShell, 'folders' | 'openExternal' | 'visitPage'>;
}

/** Turns the data of an accepted answer into what the page may know; without data, the answer is a failure. */
function mapData<From, To>(answer: AuthResult<From>, map: (data: From) => To): AuthResult<To> {
  // Taking the data out first means that a refused answer goes back without it, whatever it
  // carried.
  const { data, ...rest } = answer;
  if (!rest.ok) return rest;
  // The loose comparison covers null and undefined alone; other empty values such as 0 or `''`
  // still reach `map`.
  return data == null ? { ...rest, ok: false } : { ...rest, data: map(data) };
}

export function authHandlers({ service, session, hosts, shell }: AuthOptions) {
  const authorizePan = createPanAuthorization({ service, session, hosts, visitPage: shell.visitPage });
  const openPage = createPageOpener({ hosts, shell });

  return {
    'auth:getClientConfig': async () => ({
      config: await getClientConfig(service, join(shell.folders.cache, 'client-config.json')),
    }),
    'auth:sendCode': (phone) => service.ask('sendCode', { args: { phone } }),
    // Leaves the held session as it is; the page hands the token over through a channel of its
    // own.
    async 'auth:login'({ phone, code }) {
      const answer = await service.ask('login', { args: { phone, code } });
      // `mapData` only notices missing data. Data without a token would pass it as a success, so
      // that case becomes a plain failure first.
      if (answer.ok && !answer.data?.token) return { ok: false };
      return mapData(answer, ({ token, user, expiresAt }) => ({
        token,
        user: user ? mapUser(user) : null,
        ...(expiresAt && { expiresAt }),
      }));
    },
    'auth:getUserInfo': async (token) => mapData(await service.ask('getUserInfo', { token }), mapUser),
    'auth:getPanBindStatus': async (token) =>
      mapData(await service.ask('getPanBindStatus', { token }), (data) => ({
        bound: data.bound === true,
      })),
    'auth:getPanAuthUrl': async ({ token, phone }) =>
      mapData(await service.ask('authorizePan', { token, args: { phone } }), ({ authUrl }) => ({
        authUrl,
      })),
    'auth:authorizePan': ({ token, phone }) => authorizePan(token, phone),
    'auth:unbindPan': (token) => service.ask('unbindPan', { token }),
    // The session on this machine ends anyway, so nobody waits long for the service.
    'auth:logout': (token) => service.ask('logout', { token, timeoutMs: LOGOUT_TIMEOUT_MS }),
    'auth:cancelAccount': (token) => service.ask('cancelAccount', { token }),
    'auth:openExternal': openPage,
    'auth:getPlatform': () => resolveUpdatePlatform(process.platform),
  } satisfies Partial<RequestHandlers>;
}
