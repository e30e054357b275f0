/*
 * Answers the page's requests about the application itself: its version and build number, whether
 * the page is stored, and the opening of folders and notices through the shell. The two that open
 * something fail in different ways: showing a folder rejects, while the notices come back as a
 * value with `ok` and a message.
 */
import { existsSync } from 'node:fs';
import { access } from 'node:fs/promises';
import { join } from 'node:path';
import type { RequestHandlers } from '#shared/bridge/channels';
import { APP_BUILD_NUMBER } from '#shared/build-info';
import type { DesktopShell } from '#shell/port';

export interface AppOptions {
  shell: Pick<DesktopShell, 'openExternal' | 'showItemInFolder' | 'isPageStored'>;
  version: string;
  /** The folder of the third-party notices. */
  installationResources: string;
}

export function appHandlers({ shell, version, installationResources }: AppOptions) {
  return {
    'app:getVersion': () => version,
    'app:getBuildNumber': () => APP_BUILD_NUMBER,
    'app:isStored': () => shell.isPageStored(),
    async 'app:showItemInFolder'(path) {
      // File managers would open some other folder, or nothing.
      await access(path).catch((error) => {
        // The file system's own error stays reachable as the cause.
        throw new Error(`找不到「${path}」，可能已被移动或删除`, { cause: error });
      });
      await shell.showItemInFolder(path);
    },
    async 'app:openThirdPartyNotices'() {
      const file = join(installationResources, 'THIRD-PARTY-NOTICES.md');
      if (!existsSync(file)) return { ok: false, message: '找不到第三方组件声明文件' };
      try {
        await shell.openExternal(file);
        return { ok: true };
      } catch (error) {
        return { ok: false, message: (error as Error).message };
      }
    },
  } satisfies Partial<RequestHandlers>;
}
