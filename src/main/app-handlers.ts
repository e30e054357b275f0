import type { RequestHandlers } from '#shared/bridge/channels';
import { APP_BUILD_NUMBER } from '#shared/build-info';
import type { DesktopShell } from '#shell/port';

export function appHandlers({ shell, version }: { shell: DesktopShell; version: string }) {
  return {
    'app:getVersion': () => version,
    'app:getBuildNumber': () => APP_BUILD_NUMBER,
    'app:showItemInFolder': (path) => shell.showItemInFolder(path),
  } satisfies Partial<RequestHandlers>;
}
