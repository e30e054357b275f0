/**
 * What the application needs of the desktop around it. Product code knows the desktop through these
 * records alone; `openDesktopShell` in `./index` is the one implementation.
 */
export interface DesktopShell {
  readonly folders: ShellFolders;
  readonly dialogs: NativeDialogs;
  /** Serves a URL scheme to the page. Register before the window opens. */
  serveScheme(scheme: string, answer: SchemeHandler): void;
  /** Lets the page in. When the window can't open, the user is told why and the process ends. */
  openWindow(options: WindowOptions): Promise<ShellWindow>;
  /**
   * Shows an outside page in a window of its own, apart from the application's page. Settles when the window
   * is gone: true when it came to `finishedAddress`, false when the user closed it.
   */
  visitPage(visit: PageVisit): Promise<boolean>;
  /** A key of this application alone, for what must not lie readable on the disk. */
  secretKey(): Promise<Buffer>;
  /** Opens an address or a file with the system's own application for it. */
  openExternal(target: string): Promise<void>;
  showItemInFolder(path: string): Promise<void>;
  /**
   * Without taking the user from their work, where the desktop can do that. Nothing secret: other users of the machine
   * may read it.
   */
  notify(title: string, text: string): void;
  graphics(): Promise<GraphicsDevice[]>;
  /** Whether all that the page has stored lies on the disk. What the disk has refused is tried once more. */
  isPageStored(): Promise<boolean>;
  /**
   * Runs once, in reverse order of registration, before the process ends or starts anew. The signal comes a moment
   * before the time is up: what is half done has to be undone then.
   */
  onExit(work: ExitWork): void;
  /** Both let the page finish its writes first, as closing the window does. */
  quit(): Promise<void>;
  restart(): Promise<void>;
}

export type ExitWork = (signal: AbortSignal, restarts: boolean) => void | Promise<void>;

export interface ShellOptions {
  /** Names the application's folders. */
  name: string;
  /** What the user knows the application by. */
  title: string;
  /** The built page: the HTML file; everything beside it is served with it. */
  page: string;
  /** The application's own program for the desktop of Windows. */
  windowsProgram: string;
  /** Of the window, until its user has chosen another size. */
  width: number;
  height: number;
}

export interface ShellFolders {
  /** The user's own data: edits, indexes, settings. */
  data: string;
  /** What can be computed again. */
  cache: string;
  temp: string;
  pictures: string;
  downloads: string;
}

export interface WindowOptions {
  /** The script that runs in the page before the page's own. */
  preload: string;
  /** What the page's local storage keeps, and which of its keys must not lie readable on the disk. */
  storage: PageStorageOptions;
  /** Plain data that the preload script finds as `shellPage.settings`. */
  settings: Record<string, unknown>;
  /** The time that the page has for its last writes when the window closes. */
  closeTimeoutMs?: number;
}

export interface PageStorageOptions {
  file: string;
  /** Of older versions; it is taken over once and removed. */
  formerFile: string;
  secretKeys: readonly string[];
  encrypt(value: string): string;
  decrypt(stored: string): string;
}

export interface PageVisit {
  address: string;
  /** The visit ends at any address that begins so. */
  finishedAddress?: string;
  width: number;
  height: number;
  /** Hashes of the keys of servers for which no authority vouches. */
  trustedKeys?: readonly string[];
  /** Other addresses open in the system's browser. */
  mayShow(address: string): boolean;
}

export interface ShellWindow {
  /** The binary road between the two processes: whole messages, in order but for those that may be overtaken. */
  readonly connection: ShellConnection;
  raise(): Promise<void>;
  /** Settles when the page and all that it begins with are there: what can wait leaves it the machine until then. */
  readonly loaded: Promise<void>;
  /** Settles once the window is gone, however it went. */
  readonly closed: Promise<void>;
}

export interface ShellConnection {
  /**
   * The parts arrive as one message. They are not copied: the caller leaves them alone until they are there. What may be
   * overtaken doesn't hold up the messages after it while it is on its way.
   */
  send(parts: readonly Uint8Array[], mayBeOvertaken?: boolean): void;
  onMessage(listener: (message: ArrayBuffer) => void): void;
}

interface SchemeRequest {
  url: URL;
}

export interface SchemeAnswer {
  status: number;
  /** The content type follows from the address's ending unless it is given. */
  headers?: Record<string, string>;
  body?: Uint8Array | string;
}

export type SchemeHandler = (request: SchemeRequest) => Promise<SchemeAnswer>;

export interface GraphicsDevice {
  /** The vendor's number on the PCI bus. */
  vendorId: number;
  active: boolean;
}

export interface FileFilter {
  name: string;
  /** Without the point. */
  extensions: readonly string[];
}

/** Each answers null or an empty list when the user cancels. */
export interface NativeDialogs {
  /** Some systems show the title alone. */
  openFolder(options: { title: string; message?: string; startIn?: string }): Promise<string | null>;
  openFiles(options: {
    title: string;
    filters?: readonly FileFilter[];
    multiple?: boolean;
    startIn?: string;
  }): Promise<string[]>;
  saveFile(options: {
    title: string;
    suggestedPath: string;
    filters?: readonly FileFilter[];
  }): Promise<string | null>;
  message(options: { title: string; text: string; kind: 'info' | 'error' }): Promise<void>;
}
