export function needSystemPackages(packages: [name: string, isPresent: () => boolean][]): Promise<void>;
