export const root: string;
export function needSystemPackages(packages: [name: string, isPresent: () => boolean][]): Promise<void>;
export function packagesToAskFor(packages: [name: string, isPresent: () => boolean][]): string[];
export function step(name: string, stamp: string, sources: string[], make: () => void): void;
export function pinnedPackages(name: string, folder: string): string;
export function addRuntimeForIntelMac(target: { platform: string; arch: string }, folder: string): void;
export function buildAddon(folder: string, env?: Record<string, string>): void;
export function run(
  command: string,
  args: string[],
  options?: { env?: Record<string, string>; quiet?: boolean },
): void;
