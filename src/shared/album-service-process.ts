/** What the application's own album service tells the main process that started it. */
export type ServiceMessage =
  | { kind: 'ready'; address: string; certificate: string }
  /** In the place of a mobile network. */
  | { kind: 'text-message'; phone: string; text: string };
