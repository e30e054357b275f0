import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { DesktopShell } from '#shell/port';

/** The installer's own numbers: a restart of the system is still due; a newer version is there already. */
const DONE = [0, 3010, 1638];
/** The user reads the answer before the window goes. */
const RESTART_DELAY_MS = 2000;

/** Microsoft's own, for packages that were made without it. */
const DOWNLOAD = 'https://aka.ms/vc14/vc_redist.x64.exe';

/** Installs the system's components that the inference runtime needs, which come with the package. */
export async function repairAiRuntime(
  installer: string,
  shell: Pick<DesktopShell, 'openExternal' | 'restart'>,
  system = process.platform,
): Promise<{ message: string }> {
  if (!existsSync(installer)) {
    if (system !== 'win32') return { message: '未找到运行库安装程序，请重新安装应用' };
    await shell.openExternal(DOWNLOAD);
    return { message: '浏览器正在下载微软的运行库。请运行下载的安装程序，然后重新启动应用' };
  }
  const status = await new Promise<unknown>((resolve) => {
    execFile(installer, ['/install', '/passive', '/norestart'], (error) => resolve(error ? error.code : 0));
  });
  if (!DONE.includes(status as number)) {
    console.error('[ai] the runtime installer ended with', status);
    return { message: '运行库安装未完成' };
  }
  setTimeout(() => void shell.restart(), RESTART_DELAY_MS);
  return { message: '运行库已安装，应用即将重启' };
}
