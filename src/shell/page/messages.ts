/** The talk between the shell's two halves. Both processes compile this file: types alone. */

/** What the injected script finds as `shellSetup`. */
export interface ShellSetup {
  /** Proves to the page server that it talks to this page. */
  secret: string;
  settings: Record<string, unknown>;
  schemes: readonly string[];
  mac: boolean;
}

export type StorageArea = 'local' | 'session';

/** Text messages are the shell's own; binary ones are the application's. */
export type PageWish =
  | { wish: 'paths'; id: number }
  | { wish: 'open'; address: string }
  | { wish: 'forget'; area: StorageArea; key: string }
  /** After a line break follows the value as it is: it may have megabytes. */
  | { wish: 'store'; area: StorageArea; key: string };
export type ShellReply = { id: number; paths: string[] };
