import type { Target } from './target';

/** One kind of package, made from the staged application. */
export interface PackageKind {
  /** As the command line chooses it. */
  name: string;
  /** Debian packages with the programs that make it, and one of their files each. */
  tools: [name: string, file: string][];
  /** Lays the package out in a folder of its own below `dist`, and answers its file. */
  make(appRoot: string, target: Target, folder: string): string;
}
