/** By the codes of the system's errors. */
const TEXTS: Record<string, string> = {
  ENOENT: 'STALE_SOURCE: 找不到照片文件',
  EACCES: '没有读写权限',
  EPERM: '没有读写权限',
  EROFS: '目标磁盘是只读的',
  ENOSPC: '磁盘空间不足',
  EDQUOT: '磁盘空间不足',
  ENAMETOOLONG: '文件名太长',
  EIO: '磁盘读写出错',
};

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** What the user reads about an error of the system; nothing for any other one. */
export function systemFailureText(error: unknown): string | undefined {
  // Other processes pass on the message alone.
  const code = /^(E[A-Z]+): /.exec(messageOf(error))?.[1];
  return code && TEXTS[code];
}

/** What the user reads about a photo that failed. */
export function failureText(error: unknown): string {
  const message = messageOf(error);
  const systemText = systemFailureText(error);
  if (systemText) return systemText;
  return /\p{Script=Han}/u.test(message) ? message : `导出失败：${message}`;
}
