import type { DesktopShell } from '#shell/port';
import type { ServiceHost } from '../net/service-hosts';
import { isHttpsAddress } from '../net/external-url';

interface PageOpenerOptions {
  hosts(): Promise<readonly ServiceHost[]>;
  shell: Pick<DesktopShell, 'openExternal' | 'visitPage'>;
}

/** Opens an https address in the system's browser, and nothing else. */
export function createPageOpener({ hosts, shell }: PageOpenerOptions) {
  return async function openPage(text: string): Promise<void> {
    if (!isHttpsAddress(text)) return console.error('[auth] only https addresses are opened outside');
    const address = new URL(text).href;
    const known = await hosts().catch((): readonly ServiceHost[] => []);
    const own = known.find((host) => host.certificate && address.startsWith(host.address));
    if (!own) return shell.openExternal(address);
    // Nobody vouches for the application's own service, so a browser would warn of its pages.
    const isAlbum = address.startsWith(`${own.address}share/`);
    shell
      .visitPage({
        address,
        width: isAlbum ? 1120 : 640,
        height: isAlbum ? 800 : 720,
        trustedKeys: own.pins,
        mayShow: (target) => target.startsWith(own.address),
      })
      .catch((error) => console.error('[auth] the page could not be shown:', error));
  };
}
