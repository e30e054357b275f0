import { AI_USER_COPY } from './ai-runtime';
import { errorCode } from './error-message';

/** By the codes of the system's errors, and of the AI tools'. */
const TEXTS: Record<string, string> = {
  ...Object.fromEntries(Object.entries(AI_USER_COPY).map(([code, { body }]) => [code, body])),
  EACCES: '没有读写权限',
  EPERM: '没有读写权限',
  EROFS: '目标磁盘是只读的',
  ENOSPC: '磁盘空间不足',
  EDQUOT: '磁盘空间不足',
  ENAMETOOLONG: '文件名太长',
  EIO: '磁盘读写出错',
};

/** What the user reads in place of the system's own words. */
export const systemErrorText = (error: unknown): string | undefined => TEXTS[errorCode(error) ?? ''];
