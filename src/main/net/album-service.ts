import type { IncomingMessage } from 'node:http';
import { request as httpsRequest, type Agent } from 'node:https';
import { text } from 'node:stream/consumers';
import {
  albumServiceRequests,
  requestAddress,
  type AnswerOf,
  type ArgsOf,
  type JsonRequestName,
} from '#shared/album-service-requests';
import { NEW_TOKEN_HEADER, SESSION_REFUSED_CODE, type Envelope } from '#shared/album-service-wire';
import type { AuthResult } from '#shared/auth-types';
import { resolveUpdatePlatform } from '#shared/update-platform';
import type { ServiceHost } from './service-hosts';
import { pinnedAgent } from './tls-pinning';

/** A screen has its answer or its failure text within 15 seconds, also when it asks for the configuration first. */
const TIMEOUT_MS = 10_000;
/** Far above any answer; one without an end would fill the memory. */
const MAX_ANSWER_BYTES = 16 * 1024 * 1024;

export type ServiceRequest<Name extends JsonRequestName> = {
  token?: string;
  timeoutMs?: number;
} & (ArgsOf<Name> extends Record<string, never> ? { args?: undefined } : { args: ArgsOf<Name> });

/** Left out where nothing in it is required. */
export type RequestOptions<Request> = Partial<Request> extends Request ? [Request?] : [Request];

/** The main process's one road to the album service. */
export interface AlbumService {
  /** Never rejects. An answer that didn't come, or can't be read, is not ok and has no message. */
  ask<Name extends JsonRequestName>(
    name: Name,
    ...request: RequestOptions<ServiceRequest<Name>>
  ): Promise<AuthResult<AnswerOf<Name>>>;
}

export interface AlbumServiceOptions {
  hosts(): Promise<readonly ServiceHost[]>;
  /** Stays the same across runs. */
  deviceId(): Promise<string>;
}

export function createAlbumService({ hosts, deviceId }: AlbumServiceOptions): AlbumService {
  const agents = new Map<string, Agent>();

  function agentFor({ address, pins, certificate }: ServiceHost): Agent {
    const key = `${address} ${pins.join()}`;
    const agent = agents.get(key) ?? pinnedAgent(new Set(pins), certificate);
    agents.set(key, agent);
    return agent;
  }

  async function send(
    name: JsonRequestName,
    token: string | undefined,
    args: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<IncomingMessage> {
    const { method } = albumServiceRequests[name];
    const isGet = method === 'GET';
    const headers = {
      ...(token && { 'x-token': token }),
      'X-Client-Platform': 'desktop',
      'X-Platform': 'desktop',
      'X-OS-Platform': resolveUpdatePlatform(process.platform),
      'X-Device-ID': await deviceId(),
      ...(!isGet && { 'Content-Type': 'application/json' }),
    };
    let failure: unknown;
    for (const host of await hosts()) {
      const url = requestAddress(name, args, host.address);
      try {
        return await new Promise<IncomingMessage>((resolve, reject) => {
          httpsRequest(url, { method, headers, signal, agent: agentFor(host) }, resolve)
            .on('error', reject)
            .end(isGet ? undefined : JSON.stringify(args));
        });
      } catch (error) {
        failure = error;
        if (!wasNotReached(error)) break;
      }
    }
    throw failure;
  }

  return {
    async ask<Name extends JsonRequestName>(name: Name, request?: ServiceRequest<Name>) {
      const { token, args = {}, timeoutMs = TIMEOUT_MS } = request ?? {};
      const signal = AbortSignal.timeout(timeoutMs);
      try {
        const answer = await Promise.race([send(name, token, args, signal), aborted(signal)]);
        const envelope = readEnvelope<AnswerOf<Name>>(await text(limited(answer)));
        if (!envelope) throw new Error(`not an envelope, status ${answer.statusCode}`);
        const newToken = answer.headers[NEW_TOKEN_HEADER];
        return {
          ok: envelope.code === 0,
          ...(envelope.data != null && { data: envelope.data }),
          ...(envelope.msg && { message: envelope.msg }),
          ...(envelope.code === SESSION_REFUSED_CODE && { unauthorized: true }),
          ...(typeof newToken === 'string' && newToken && { newToken }),
        };
      } catch (error) {
        console.error(`[album-service] ${albumServiceRequests[name].path}:`, (error as Error).message);
        return { ok: false };
      }
    },
  };
}

/** Leaving the loop ends the connection. */
async function* limited(answer: AsyncIterable<Buffer>) {
  let bytes = 0;
  for await (const chunk of answer) {
    bytes += chunk.length;
    if (bytes > MAX_ANSWER_BYTES) throw new Error('the answer is too long');
    yield chunk;
  }
}

/** Only then is another address tried: never after a certificate was refused. */
function wasNotReached(error: unknown): boolean {
  return ['connect', 'getaddrinfo'].includes((error as NodeJS.ErrnoException).syscall ?? '');
}

function aborted(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(new Error('no answer in time')), { once: true });
  });
}

/** The parser's own complaint would quote the answer. */
function readEnvelope<Data>(body: string): Envelope<Data> | null {
  try {
    const envelope = JSON.parse(body) as Envelope<Data> | null;
    return typeof envelope?.code === 'number' ? envelope : null;
  } catch {
    return null;
  }
}
