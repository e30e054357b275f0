/** How one member of the page's `api` crosses to the main process. */
export type Entry = RequestEntry | PushEntry | LocalEntry;

export interface RequestEntry<
  Args extends unknown[] = never,
  Wire extends unknown[] = unknown[],
  Result = unknown,
> {
  kind: 'request';
  /** Turns the member's arguments into those that the handler receives. */
  pack: (...args: Args) => Wire;
  /** Undoes, before the handler gets them, what has only made them shorter for the way. */
  unpack?(...wire: Wire): Wire;
  /** Never set: carries the answer's type. */
  result?: Result;
  channel?: string;
  optional?: true;
  picture?: true;
}

export interface PushEntry<Payload = unknown> {
  kind: 'push';
  channel: string;
  payload?: Payload;
  optional?: true;
}

/** A member that `buildApi` makes itself, without a channel of its own. */
export interface LocalEntry<Call = unknown> {
  kind: 'local';
  call?: Call;
}

/** `request<Answer>()((first: A, second: B) => [first, second])`: the function is the packing. */
export function request<Result>() {
  return <Args extends unknown[], Wire extends unknown[] | []>(
    pack: (...args: Args) => [...Wire],
    unpack?: (...wire: Wire) => [...Wire],
  ): RequestEntry<Args, Wire, Result> => ({ kind: 'request', pack, ...(unpack && { unpack }) });
}

/** `push<Payload>()('editor:exportProgress')` */
export function push<Payload = void>() {
  return <Channel extends string>(channel: Channel): PushEntry<Payload> & { channel: Channel } => ({
    kind: 'push',
    channel,
  });
}

export function local<Call>(): LocalEntry<Call> {
  return { kind: 'local' };
}

/** The member is missing from `api` while no handler serves it, and the page copes without. */
export function optional<E extends RequestEntry<never> | PushEntry>(entry: E): E & { optional: true } {
  return { ...entry, optional: true };
}

/** Its answer is one, and large: whatever else the page is sent may be there before it. */
export const picture = <E extends RequestEntry<never>>(entry: E): E => ({ ...entry, picture: true });

/** For a request whose channel is not its namespace and its own name. */
export function via<Channel extends string, E extends RequestEntry<never>>(
  channel: Channel,
  entry: E,
): E & { channel: Channel } {
  return { ...entry, channel };
}
