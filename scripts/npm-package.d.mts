export function fetchNpmPackage(name: string, within: string): Promise<string>;
