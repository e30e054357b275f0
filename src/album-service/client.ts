import type { VersionCheck } from '#shared/album-service-wire';
import { answer, type Service } from './service';

/** What the application asks before anybody has signed in. */
export function serveClient({ app, switches }: Service) {
  app.get('/client/config', (c) => answer(c, switches.clientConfig ?? {}));

  app.get('/apv/checkVersion', (c) => {
    const { release } = switches;
    const isNewer = (release?.buildNumber ?? 0) > Number(c.req.query('buildNumber'));
    const none: VersionCheck = { hasUpdate: false };
    return answer(c, isNewer ? release : none);
  });
}
