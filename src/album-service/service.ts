import type { Context, Hono } from 'hono';
import { NEW_TOKEN_HEADER, type Envelope, type VersionCheck } from '#shared/album-service-wire';
import { isRecord } from '#shared/is-record';
import type { ServiceDatabase } from './database';
import type { CheckedSession, Sessions } from './sessions';

/** What tests turn while the service runs. */
export interface ServiceSwitches {
  /** Waits before each answer. */
  delayMs?: number;
  /** Ends the connection in place of an answer. */
  cut?: boolean;
  /** Gives each answer a new session token. */
  rotate?: boolean;
  /** Takes no session. */
  refuseSessions?: boolean;
  /** Answered in place of everything, as a broken server or a captive network would. */
  instead?: { status: number; type: string; body: string };
  /** What the version check tells. */
  release?: VersionCheck;
}

/** What the modules of the service share. */
export interface Service {
  app: Hono;
  database: ServiceDatabase;
  sessions: Sessions;
  switches: ServiceSwitches;
  now(): number;
  /** Milliseconds that go on evenly, whatever becomes of the system's clock. */
  ticks(): number;
  /** Where clients reach it, with "/" at the end. */
  address(): string;
  sendTextMessage(phone: string, text: string): void;
}

export const answer = (c: Context, data?: unknown, msg = '') =>
  c.json({ code: 0, data, msg } satisfies Envelope);

/** A route for signed-in users alone. */
export function forUser(
  { sessions, switches }: Service,
  work: (session: CheckedSession, c: Context) => unknown | Promise<unknown>,
) {
  return async (c: Context) => {
    const token = switches.refuseSessions ? '' : (c.req.header('x-token') ?? '');
    const session = sessions.check(token, switches.rotate);
    if (session.newToken) c.header(NEW_TOKEN_HEADER, session.newToken);
    return answer(c, await work(session, c));
  };
}

export async function readBody(c: Context): Promise<Record<string, unknown>> {
  const body: unknown = await c.req.json().catch(() => null);
  return isRecord(body) ? body : {};
}
