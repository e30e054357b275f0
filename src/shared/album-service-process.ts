/** What the application's own album service tells the main process that started it. */
export type ServiceMessage =
  | { kind: 'ready'; address: string; certificate: string }
  /** A text message, which no mobile network carries here. */
  | { kind: 'text-message'; phone: string; text: string };
