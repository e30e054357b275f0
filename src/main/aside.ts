/** Where a JSON file that can't be read is kept: the next write would be its end. */
export const asideOf = (file: string) => file.replace(/\.json$/, `.unreadable-${Date.now()}.json`);
