import type { PanAuthorization } from '#shared/album-service-wire';
import type { AuthResult, PanBinding } from '#shared/auth-types';
import type { DesktopShell } from '#shell/port';
import type { AlbumService } from '../net/album-service';
import type { ServiceHost } from '../net/service-hosts';
import { isAllowedExternalUrl } from '../net/external-url';
import type { HeldSession } from './held-session';

interface PanAuthorizationOptions {
  service: AlbumService;
  session: HeldSession;
  hosts(): Promise<readonly ServiceHost[]>;
  visitPage: DesktopShell['visitPage'];
}

export function createPanAuthorization({ service, session, hosts, visitPage }: PanAuthorizationOptions) {
  let isOpen = false;

  /** The user grants access in a window of the drive's own; closing it leaves the drive unbound. */
  async function visit({ authUrl, finishedUrl }: PanAuthorization): Promise<boolean> {
    // The service may carry the drive's pages itself.
    const own = await hosts();
    const isFinished = await visitPage({
      address: authUrl,
      finishedAddress: finishedUrl,
      width: 760,
      height: 720,
      trustedKeys: own.filter(({ certificate }) => certificate).flatMap(({ pins }) => pins),
      mayShow: (address) =>
        isAllowedExternalUrl(address) || own.some((host) => address.startsWith(host.address)),
    });
    // The token that came with the call may be an old one by now.
    return isFinished && (await session.ask('getPanBindStatus'))?.data?.bound === true;
  }

  return async function authorizePan(token: string, phone: string): Promise<AuthResult<PanBinding>> {
    if (isOpen) return { ok: false, message: '请在已打开的授权窗口中完成授权' };
    isOpen = true;
    try {
      const { data, ...answer } = await service.ask('authorizePan', { token, args: { phone } });
      if (!answer.ok || !data) return { ...answer, ok: false };
      return { ...answer, data: { bound: await visit(data) } };
    } finally {
      isOpen = false;
    }
  };
}
