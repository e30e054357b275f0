import type { Target } from './target';

/** One kind of package, made from the staged application. */
export interface PackageKind {
  /** As the command line chooses it. */
  name: string;
  /** Debian packages with the programs that make it, and one of their files each. */
  tools: [name: string, file: string][];
  /** Whether installed ones replace themselves by a newer one from the feed. */
  updatesItself?: true;
  /**
   * Lays the package out in the given folder, makes its file there as well, under the name that it is to have, and
   * answers it. The folder is empty, and lies beside the staged application: its files can be links to that one's.
   */
  make(appRoot: string, target: Target, folder: string): string;
}
