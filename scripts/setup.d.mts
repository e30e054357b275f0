interface System {
  platform: string;
  arch: string;
}

export const root: string;
export function needSystemPackages(packages: [name: string, isPresent: () => boolean][]): Promise<void>;
export function packagesToAskFor(packages: [name: string, isPresent: () => boolean][]): string[];
export function step(name: string, stamp: string, sources: string[], make: () => void): void;
export function pinnedPackages(name: string, folder: string): string;
export function assertAllFetched(
  target: System,
  folder?: string,
  isWanted?: (locked: { dev?: boolean }) => boolean,
): void;
export function addRuntimeForIntelMac(target: System, folder: string): void;
export function buildAddon(folder: string, env?: Record<string, string>): void;
export function run(
  command: string,
  args: string[],
  options?: { env?: Record<string, string>; quiet?: boolean },
): void;
