import { join } from 'node:path';
import type { PanAuthorization, ServiceLogin, ServiceUser } from '#shared/album-service-wire';
import type { AuthResult, PanBinding } from '#shared/auth-types';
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

export interface AuthOptions {
  service: AlbumService;
  session: HeldSession;
  hosts(): Promise<readonly ServiceHost[]>;
  shell: Pick<DesktopShell, 'folders' | 'openExternal' | 'visitPage'>;
}

/** Turns the data of an accepted answer into what the page may know; without data, the answer is a failure. */
function mapData<From, To>(answer: AuthResult<From>, map: (data: From) => To): AuthResult<To> {
  const { data, ...rest } = answer;
  if (!rest.ok) return rest;
  return data == null ? { ...rest, ok: false } : { ...rest, data: map(data) };
}

export function authHandlers({ service, session, hosts, shell }: AuthOptions) {
  const authorizePan = createPanAuthorization({ service, session, hosts, visitPage: shell.visitPage });
  const openPage = createPageOpener({ hosts, shell });
  const post = <Data>(path: string, token?: string, body?: Record<string, unknown>) =>
    service.ask<Data>(path, { method: 'POST', token, body });

  return {
    'auth:getClientConfig': async () => ({
      config: await getClientConfig(service, join(shell.folders.cache, 'client-config.json')),
    }),
    'auth:sendCode': (phone) => post('account/sendCode', undefined, { phone }),
    async 'auth:login'({ phone, code }) {
      const answer = await post<ServiceLogin>('account/login', undefined, { phone, code });
      if (answer.ok && !answer.data?.token) return { ok: false };
      return mapData(answer, ({ token, user, expiresAt }) => ({
        token,
        user: user ? mapUser(user) : null,
        ...(expiresAt && { expiresAt }),
      }));
    },
    'auth:getUserInfo': async (token) =>
      mapData(await service.ask<ServiceUser>('account/info', { token }), mapUser),
    'auth:getPanBindStatus': async (token) =>
      mapData(await service.ask<PanBinding>('pan/status', { token }), (data) => ({
        bound: data.bound === true,
      })),
    'auth:getPanAuthUrl': async ({ token, phone }) =>
      mapData(await post<PanAuthorization>('pan/authorization', token, { phone }), ({ authUrl }) => ({
        authUrl,
      })),
    'auth:authorizePan': ({ token, phone }) => authorizePan(token, phone),
    'auth:unbindPan': (token) => post('pan/unbind', token),
    // The session on this machine ends anyway, so nobody waits long for the service.
    'auth:logout': (token) =>
      service.ask('account/logout', { method: 'POST', token, timeoutMs: LOGOUT_TIMEOUT_MS }),
    'auth:cancelAccount': (token) => post('account/cancel', token),
    'auth:openExternal': openPage,
    'auth:getPlatform': () => resolveUpdatePlatform(process.platform),
  } satisfies Partial<RequestHandlers>;
}
