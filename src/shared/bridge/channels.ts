import type { EyeBlinkRequest } from '../culling-types';
import { app } from './app';
import { auth } from './auth';
import { batchExport } from './batch-export';
import { cloudLink } from './cloud-link';
import { culling } from './culling';
import { editor } from './editor';
import type { LocalEntry, PushEntry, RequestEntry } from './entry';
import { library } from './library';

/**
 * Every road between the two processes. The page's `api`, the main process's handlers and the
 * transport for tests are derived from this table alone.
 */
export const channels = { library, editor, batchExport, culling, app, auth, cloudLink };

type Channels = typeof channels;
type Namespace = keyof Channels;

type ChannelOf<N extends Namespace, K extends PropertyKey, E> = E extends { channel: infer C extends string }
  ? C
  : `${N}:${K & string}`;

type Optional<E> = E extends { optional: true } ? true : false;

type Member<E> =
  E extends RequestEntry<infer Args, infer _Wire, infer Result>
    ? (...args: Args) => Promise<Result>
    : E extends PushEntry<infer Payload>
      ? (listener: (payload: Payload) => void) => () => void
      : E extends LocalEntry<infer Call>
        ? Call
        : never;

type Members<Table> = {
  [K in keyof Table as Optional<Table[K]> extends true ? never : K]: Member<Table[K]>;
} & {
  [K in keyof Table as Optional<Table[K]> extends true ? K : never]?: Member<Table[K]>;
};

/** The page's one interface object. Members that it must look for first are optional here. */
export type Api = { [N in Namespace]: Members<Channels[N]> };

type RequestsOf<N extends Namespace> = {
  [
    K in keyof Channels[N] as Channels[N][K] extends { kind: 'request' }
      ? ChannelOf<N, K, Channels[N][K]>
      : never
  ]: Channels[N][K] extends RequestEntry<infer _Args, infer Wire, infer Result>
    ? (...args: Wire) => Result | Promise<Result>
    : never;
};

type PushesOf<N extends Namespace> = {
  [
    K in keyof Channels[N] as Channels[N][K] extends { kind: 'push'; channel: infer C extends string }
      ? C
      : never
  ]: Channels[N][K] extends PushEntry<infer Payload> ? Payload : never;
};

type Merged<T> = (T extends unknown ? (part: T) => void : never) extends (all: infer All) => void
  ? All
  : never;

/** The main process's handlers, by channel. */
export type RequestHandlers = Merged<{ [N in Namespace]: RequestsOf<N> }[Namespace]>;
/** What the main process sends on its own, by channel. */
export type PushPayloads = Merged<{ [N in Namespace]: PushesOf<N> }[Namespace]> & {
  /** Its subscription is a local member, since the page answers it. */
  'culling:eyeBlinkRequest': EyeBlinkRequest;
};

export type RequestChannel = keyof RequestHandlers & string;
export type PushChannel = keyof PushPayloads & string;

export interface ChannelEntry {
  namespace: Namespace;
  member: string;
  channel: string;
  entry: RequestEntry<unknown[]> | PushEntry | LocalEntry;
}

/** The table as a flat list, in its own order. */
export function channelEntries(): ChannelEntry[] {
  return Object.entries(channels).flatMap(([namespace, table]) =>
    Object.entries(table).map(([member, entry]) => ({
      namespace: namespace as Namespace,
      member,
      channel: ('channel' in entry && entry.channel) || `${namespace}:${member}`,
      entry: entry as ChannelEntry['entry'],
    })),
  );
}
