import type { AnswerOf, JsonRequestName } from '#shared/album-service-requests';
import type { AuthResult } from '#shared/auth-types';
import type { BridgeRegistry } from '#shared/bridge/registry';
import type { AlbumService, RequestOptions, ServiceRequest } from '../net/album-service';

/** The session under which the main process makes requests of its own. */
export interface HeldSession {
  /** What the page holds; null after a sign-out. */
  setToken(token: string | null): void;
  /** Null: there is no session, or the page holds another one by now. */
  ask<Name extends JsonRequestName>(
    name: Name,
    ...request: RequestOptions<Omit<ServiceRequest<Name>, 'token'>>
  ): Promise<AuthResult<AnswerOf<Name>> | null>;
}

/** The page learns at once of a rotated or refused token, unless it no longer holds that token. */
export function createHeldSession(service: AlbumService, push: BridgeRegistry['push']): HeldSession {
  let held: string | null = null;
  return {
    setToken: (token) => void (held = token || null),
    async ask<Name extends JsonRequestName>(name: Name, request?: Omit<ServiceRequest<Name>, 'token'>) {
      const token = held;
      if (!token) return null;
      const { newToken, ...answer } = await service.ask(name, { ...request, token } as ServiceRequest<Name>);
      if (token !== held) return null;
      if (answer.unauthorized) {
        held = null;
        push('cloudLink:unauthorized', undefined);
      } else if (newToken) {
        held = newToken;
        push('cloudLink:newToken', newToken);
      }
      return answer;
    },
  };
}
