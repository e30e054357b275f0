import type { Context } from 'hono';
import {
  albumServiceRequests,
  type AnswerOf,
  type ArgsOf,
  type IsOpen,
  type JsonRequestName,
  type RequestName,
} from '#shared/album-service-requests';
import { NEW_TOKEN_HEADER, type Envelope } from '#shared/album-service-wire';
import { isRecord } from '#shared/is-record';
import { Refusal } from './refusal';
import type { Service } from './service';
import type { CheckedSession } from './sessions';

/** What a request brings beside its arguments. */
export interface Call {
  deviceId: string;
  /** Goes with an accepted answer, for the user. */
  say(text: string): void;
}
type UserCall = Call & Pick<CheckedSession, 'userId' | 'sessionId'>;

/** Files answer themselves. */
type Result<Name extends RequestName> = Name extends JsonRequestName
  ? AnswerOf<Name>
  : AnswerOf<Name> extends never
    ? Response
    : AnswerOf<Name>;

/** Who answers each request of the table. */
export type RequestWork = {
  [Name in RequestName]: (
    args: ArgsOf<Name>,
    call: IsOpen<Name> extends true ? Call : UserCall,
  ) => Result<Name> | Promise<Result<Name>>;
};

/** For a request that nobody answers yet: a refusal without a text, for which the screens have their own. */
export function notYet(): never {
  throw new Refusal('', 501);
}

export function serveRequests({ app, sessions, switches }: Service, work: RequestWork) {
  function checkSession(c: Context) {
    const token = switches.refuseSessions ? '' : (c.req.header('x-token') ?? '');
    const { newToken, ...session } = sessions.check(token, switches.rotate);
    if (newToken) c.header(NEW_TOKEN_HEADER, newToken);
    return session;
  }

  for (const [name, { kind, method, path, isOpen }] of Object.entries(albumServiceRequests)) {
    const answer = work[name as RequestName] as (args: unknown, call: Call) => unknown;
    app.on(method, `/${path}`, async (c) => {
      let msg = '';
      const call: Call = {
        ...(!isOpen && checkSession(c)),
        deviceId: c.req.header('x-device-id') ?? '',
        say: (text) => (msg = text),
      };
      const args = method === 'GET' ? readQuery(c) : kind === 'json' ? await readBody(c) : {};
      const data = await answer(args, call);
      return data instanceof Response ? data : c.json({ code: 0, data, msg } satisfies Envelope);
    });
  }
}

const readQuery = (c: Context) =>
  Object.fromEntries(
    Object.entries(c.req.query()).map(([name, value]) => [
      name,
      /^(-?\d{1,15}|true|false)$/.test(value) ? (JSON.parse(value) as unknown) : value,
    ]),
  );

async function readBody(c: Context): Promise<Record<string, unknown>> {
  const body: unknown = await c.req.json().catch(() => null);
  return isRecord(body) ? body : {};
}
