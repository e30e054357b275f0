/** What the shell gives the preload script; the page's own code never sees it. */
export interface ShellPage {
  readonly settings: Record<string, unknown>;
  readonly connection: {
    /** The parts arrive as one message. Messages sent before the connection stands are kept and follow in order. */
    send(parts: readonly Uint8Array[]): void;
    onMessage(listener: (message: ArrayBuffer) => void): void;
  };
  /** Answers at once for files that the user dropped or picked; "" for all others. */
  pathForFile(file: object): string;
}
