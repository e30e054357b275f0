import type { IncomingMessage } from 'node:http';
import { request as httpsRequest, type RequestOptions as HttpsOptions } from 'node:https';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { JsonRequestName } from '#shared/album-service-requests';
import { startAlbumService, type RunningService } from '../../src/album-service/server';
import {
  createAlbumService,
  type AlbumService,
  type RequestOptions,
  type ServiceRequest,
  type UploadName,
  type UploadRequest,
} from '../../src/main/net/album-service';
import type { ServiceHost } from '../../src/main/net/service-hosts';
import { spkiPinFromPem } from '../../src/main/net/tls-pinning';

export interface TestService extends RunningService {
  folder: string;
  /** Moves the service's clock. */
  clock: { now: number };
  /** The text messages, newest last. */
  messages: { phone: string; text: string }[];
  lastCode(): string;
  host: ServiceHost;
  /** Lets the started application use this service in place of its own. */
  env: Record<string, string>;
  /** The application on a machine of its own. */
  device(id: string): AlbumService;
  /** Ends it, and starts it on the same folder. */
  restart(): Promise<void>;
}

/** The real album service in the test's own process, to be turned by its switches. */
export async function startTestService(): Promise<TestService> {
  const folder = await mkdtemp(join(tmpdir(), 'pellux-service-'));
  const clock = { now: Date.now() };
  const messages: TestService['messages'] = [];
  const switches = {};
  const start = () =>
    startAlbumService({
      folder,
      pictures: 'resources/album',
      now: () => clock.now,
      sendTextMessage: (phone, text) => messages.push({ phone, text }),
      switches,
    });
  let service = await start();
  const { address, certificate } = service;
  const host: ServiceHost = { address, certificate, pins: [spkiPinFromPem(certificate)!] };
  const authority = join(folder, 'authority.pem');
  await writeFile(authority, certificate);
  return {
    address,
    certificate,
    switches,
    addOriginal: (...photo) => service.addOriginal(...photo),
    folder,
    env: {
      PELLUX_SERVICE_URL: address,
      PELLUX_SERVICE_PINS: host.pins.join(),
      NODE_EXTRA_CA_CERTS: authority,
    },
    clock,
    messages,
    lastCode: () => messages.at(-1)!.text.match(/\d{6}/)![0],
    host,
    device: (id) => createAlbumService({ hosts: async () => [host], deviceId: async () => id }),
    async restart() {
      await service.close();
      service = await start();
    },
    async close() {
      await service.close();
      await rm(folder, { recursive: true });
    },
  };
}

export type SignedIn = Awaited<ReturnType<typeof signInTo>>;

/** A user at a machine of their own. */
export async function signInTo(service: TestService, deviceId: string, phone: string) {
  const device = service.device(deviceId);
  await device.ask('sendCode', { args: { phone } });
  const { data } = await device.ask('login', { args: { phone, code: service.lastCode() } });
  const { token, user } = data!;
  type Tokenless<Request> = Omit<Request, 'token'>;
  return {
    device,
    token,
    userId: user!.ID,
    ask: <Name extends JsonRequestName>(
      name: Name,
      ...[request]: RequestOptions<Tokenless<ServiceRequest<Name>>>
    ) => device.ask(name, { ...request, token } as ServiceRequest<Name>),
    upload: <Name extends UploadName>(name: Name, request: Tokenless<UploadRequest<Name>>) =>
      device.upload(name, { ...request, token } as UploadRequest<Name>),
  };
}

/** Answers the number of the first one's new album, to which the others belong as well. */
export async function shareAlbum(owner: SignedIn, ...others: SignedIn[]): Promise<number> {
  const times = { activityStartTime: '2026-05-01T10:00:00Z', activityEndTime: '2026-05-02T10:00:00Z' };
  const { data } = await owner.ask('createAlbum', {
    args: { albumName: '婚礼', ...times, enableManualRetouch: true, enableAiRetouch: false },
  });
  const { albumId, invitationCode: inviteCode } = data!;
  for (const other of others) await other.ask('joinAlbumByInviteCode', { args: { inviteCode } });
  return albumId;
}

/** As the user who agrees on the drive's page. */
export async function grantOnPage({ address, certificate }: ServiceHost, request: string): Promise<boolean> {
  const form = new URLSearchParams({ request, decision: 'grant' }).toString();
  const headers = { 'content-type': 'application/x-www-form-urlencoded' };
  const options = { method: 'POST', headers, ca: certificate };
  const answer = await visit(new URL('pan/authorize', address), options, form);
  answer.resume();
  return answer.headers.location?.startsWith('/pan/finished') ?? false;
}

export async function readPage(host: ServiceHost, address: string): Promise<string> {
  return (await readBytes(host, address)).toString();
}
export async function readBytes({ certificate }: ServiceHost, address: string): Promise<Buffer> {
  return buffer(await visit(new URL(address), { ca: certificate }));
}

function visit(address: URL, options: HttpsOptions, body?: string): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    httpsRequest(address, options, resolve).on('error', reject).end(body);
  });
}
