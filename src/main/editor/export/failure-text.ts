import { errorCode, errorMessage } from '#shared/error-message';
import { systemErrorText } from '#shared/system-error-text';

/** What the user reads about a photo that failed. */
export function failureText(error: unknown): string {
  if (errorCode(error) === 'ENOENT') return '找不到导出文件夹';
  return systemErrorText(error) ?? errorMessage(error);
}
