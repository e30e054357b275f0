import type { AnswerOf, JsonRequestName } from '#shared/album-service-requests';
import type { BridgeRegistry } from '#shared/bridge/registry';
import type { AlbumService, RequestOptions, ServiceAnswer, ServiceRequest } from '../net/album-service';

/** The session under which the main process makes requests of its own. */
export interface HeldSession {
  /** What the page holds; null after a sign-out. */
  setToken(token: string | null): void;
  /** Null: there is no session, or it ended before the answer came. */
  ask<Name extends JsonRequestName>(
    name: Name,
    ...request: RequestOptions<Omit<ServiceRequest<Name>, 'token'>>
  ): Promise<ServiceAnswer<AnswerOf<Name>> | null>;
  /** For the other members of the service, which may take long: they get the newest token. As `ask` else. */
  run<Data>(call: (token: string) => Promise<ServiceAnswer<Data>>): Promise<ServiceAnswer<Data> | null>;
  /** Told of each sign-in and sign-out, not of a rotated token. */
  onChange(listener: (isSignedIn: boolean) => void): void;
}

/** The page learns at once of a rotated or refused token. */
export function createHeldSession(service: AlbumService, push: BridgeRegistry['push']): HeldSession {
  let held: string | null = null;
  /** Grows with each sign-in and sign-out. */
  let number = 0;
  const listeners: ((isSignedIn: boolean) => void)[] = [];

  /** Between two sessions there is always none. */
  function hold(token: string | null) {
    const isOther = (held === null) !== (token === null);
    held = token;
    if (!isOther) return;
    number++;
    listeners.forEach((listener) => listener(token !== null));
  }

  const session: HeldSession = {
    setToken: (token) => hold(token || null),
    onChange: (listener) => void listeners.push(listener),

    async run<Data>(call: (token: string) => Promise<ServiceAnswer<Data>>) {
      const token = held;
      const began = number;
      if (!token) return null;
      const { newToken, ...answer } = await call(token);
      if (began !== number) return null;
      if (answer.unauthorized) {
        // It was rotated while the request was on its way.
        if (token !== held) return session.run(call);
        hold(null);
        push('cloudLink:unauthorized', answer.message ?? '');
      } else if (newToken && newToken !== held) {
        hold(newToken);
        push('cloudLink:newToken', newToken);
      }
      return answer;
    },

    ask: <Name extends JsonRequestName>(name: Name, request?: Omit<ServiceRequest<Name>, 'token'>) =>
      session.run((token) => service.ask(name, { ...request, token } as ServiceRequest<Name>)),
  };
  return session;
}
