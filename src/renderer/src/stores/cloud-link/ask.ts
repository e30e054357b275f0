import type { AuthResult } from '#shared/auth-types';
import { failureText } from '../../lib/failure-text';
import { useAuthStore } from '../auth';
import { runningWrites, state } from './state';

// The actions differ in what they hold and tell: each is put together from these, the innermost first.

type Refused = { ok: false; message: string };
/** What the service answered. Where it failed, `message` is for the user. */
export type Outcome<Data> = { ok: true; message?: string; data: Data } | Refused;
/** What the screens get. */
export type Told<Fields = unknown> = ({ ok: true; message: string } & Fields) | Refused;

type Call<Data> = (token: string) => Promise<AuthResult<Data>>;

/** Also stands for the answer of a session that has ended: it changes nothing, and nobody needs to read it. */
export const NO_SESSION: Refused = { ok: false, message: '请先登录与 App 相同的账号' };

/** `failed` is for a refusal without a reason. A bridge call that fails passes on to the caller. */
export async function ask<Data>(call: Call<Data>, failed: string): Promise<Outcome<Data | undefined>> {
  const answer = await useAuthStore().ask(call);
  if (!answer) return NO_SESSION;
  const { ok, message, data } = answer;
  return ok ? { ok, message, data } : { ok, message: message || failed };
}

/** For operations whose answer means nothing without its data. */
export async function askForData<Data>(call: Call<Data>, failed: string): Promise<Outcome<Data>> {
  const answer = await ask(call, failed);
  if (!answer.ok) return answer;
  if (answer.data != null) return { ...answer, data: answer.data };
  return { ok: false, message: answer.message || failed };
}

/** A bridge call that fails becomes an answer like any other. */
export const caught = <Data>(outcome: Promise<Outcome<Data>>, failed: string): Promise<Outcome<Data>> =>
  outcome.catch((error) => ({ ok: false, message: failureText(error, failed) }));

export const read = <Data>(call: Call<Data>, failed: string) => caught(askForData(call, failed), failed);

export async function whileBusy<Result>(work: () => Promise<Result>): Promise<Result> {
  runningWrites.value++;
  try {
    return await work();
  } finally {
    runningWrites.value--;
  }
}

/** Tells a failure in the store's `message` too. */
export async function telling<Data>(outcome: Promise<Outcome<Data>>): Promise<Outcome<Data>> {
  const answer = await outcome;
  if (!answer.ok && answer !== NO_SESSION) state.message = answer.message;
  return answer;
}

export const write = <Data>(call: Call<Data>, failed: string) => whileBusy(() => telling(ask(call, failed)));

export const writeForData = <Data>(call: Call<Data>, failed: string) =>
  whileBusy(() => telling(askForData(call, failed)));

export function told<Data>(outcome: Outcome<Data>, message: string): Told;
export function told<Data, Fields>(
  outcome: Outcome<Data>,
  message: string,
  fields: (data: Data) => Fields,
): Told<Fields>;
export function told<Data, Fields>(
  outcome: Outcome<Data>,
  message: string,
  fields?: (data: Data) => Fields,
): Told<Partial<Fields>> {
  return outcome.ok ? { ...fields?.(outcome.data), ok: true, message } : outcome;
}

/** A list that screens show as it is: empty after a failure. */
export const toldList = <Name extends string, Item>(outcome: Outcome<Item[] | undefined>, name: Name) =>
  ({
    ok: outcome.ok,
    message: outcome.ok ? 'ok' : outcome.message,
    [name]: (outcome.ok && outcome.data) || [],
  }) as { ok: boolean; message: string } & Record<Name, Item[]>;
