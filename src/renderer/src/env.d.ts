import type { Api } from '#shared/bridge/channels';

declare global {
  /** The bridge to the main process. */
  const api: Api;
}
