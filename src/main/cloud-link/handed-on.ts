/*
 * Builds bridge handlers that pass the page's requests to the service unchanged, except that media
 * addresses become storage keys on the way out and keys become addresses on the way back.
 */
import {
  albumServiceRequests,
  type AnswerOf,
  type ArgsOf,
  type JsonRequestName,
} from '#shared/album-service-requests';
import type { AuthResult } from '#shared/auth-types';
import type { RequestChannel } from '#shared/bridge/channels';
import { cloudLink } from '#shared/bridge/cloud-link';
import type { AlbumService } from '../net/album-service';
import { withMediaAddresses, withMediaKeys } from './media-address';

/**
 * The intersection with `RequestChannel` drops requests of the service for which the bridge has no
 * channel.
 */
type HandedOn = {
  [Name in JsonRequestName as `cloudLink:${Name}` & RequestChannel]: (
    request: { token: string } & ArgsOf<Name>,
  ) => Promise<AuthResult<AnswerOf<Name>>>;
};

/** Most members of the page's `cloudLink` are named like a request of the service, and bring its arguments. */
export function handedOn(service: AlbumService): HandedOn {
  const names = Object.keys(albumServiceRequests) as JsonRequestName[];
  const handlers: Record<string, unknown> = {};
  for (const name of names) {
    // Requests that the page doesn't offer, and those that aren't plain JSON such as uploads, get
    // no handler here.
    if (!(name in cloudLink) || albumServiceRequests[name].kind !== 'json') continue;
    handlers[`cloudLink:${name}`] = async ({ token, ...args }: { token: string }) => {
      const { data, ...answer } = await service.ask(name, { token, args: withMediaKeys(args) });
      return data === undefined ? answer : { ...answer, data: withMediaAddresses(data) };
    };
  }
  // The loop builds the names at run time, so the compiler can't check them against the type.
  return handlers as HandedOn;
}
