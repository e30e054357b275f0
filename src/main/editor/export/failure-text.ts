import { errorMessage } from '#shared/error-message';
import { systemErrorText } from '#shared/system-error-text';

/** What the user reads about a photo that failed. */
export function failureText(error: unknown): string {
  const message = errorMessage(error);
  if (message.startsWith('ENOENT: ')) return 'STALE_SOURCE: 找不到照片文件';
  return systemErrorText(message) ?? (/\p{Script=Han}/u.test(message) ? message : `导出失败：${message}`);
}
