import { systemErrorText } from '#shared/system-error-text';

export const NO_CONNECTION = '连接不上相册服务，稍后自动重试';
/** Of what only the user does again. */
export const NOT_BOUND_OFFLINE = '连接不上相册服务，暂时无法绑定相册';

/** What the user reads about a transfer that broke off. */
export const transferFailureText = (error: unknown) => systemErrorText(error) ?? '传输中断，稍后自动重试';
