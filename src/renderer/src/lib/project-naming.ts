/*
 * Works out a project's name and a common parent folder from path strings alone, with either kind
 * of separator. It doesn't touch the disk: the caller tells which paths are folders, and which
 * names are in use.
 */
import { PHOTO_EXTENSIONS } from '#shared/photo-files';

const UNNAMED = '未命名项目';
const imageExtension = new RegExp(`\\.(${PHOTO_EXTENSIONS.join('|')})$`, 'i');

export const withoutTrailingSeparators = (path: string) => path.replace(/[\\/]+$/, '');
const partsOf = (path: string) => path.split(/[\\/]/).filter(Boolean);

/** Paths of either kind of system. */
export function pathBasename(path: string): string {
  const text = withoutTrailingSeparators(path);
  return partsOf(text).at(-1) ?? text;
}

export const stripImageExtension = (name: string) => name.replace(imageExtension, '');

/** After the first folder among them, or else the first file; numbered when the name is taken. */
export function projectNameFromPaths(
  paths: readonly string[],
  isDirectory: (path: string) => boolean,
  usedNames: readonly string[],
): string {
  if (paths.length === 0) return UNNAMED;
  const folder = paths.find(isDirectory);
  // A root such as "/" leaves an empty basename, so the first path itself becomes the name.
  const base =
    (folder ? pathBasename(folder) : stripImageExtension(pathBasename(paths[0]))).trim() || paths[0];
  const used = new Set(usedNames.map((name) => name.trim()).filter(Boolean));
  let name = base;
  // With "Trip" and "Trip (2)" taken, the result is "Trip (3)".
  for (let number = 2; used.has(name); number++) name = `${base} (${number})`;
  return name;
}

export function commonParentDir(paths: readonly string[]): string {
  if (paths.length === 0) return '';
  const [first] = paths;
  if (paths.length === 1) {
    const end = Math.max(first.lastIndexOf('/'), first.lastIndexOf('\\'));
    return end > 0 ? first.slice(0, end) : first;
  }
  const isShare = first.startsWith('\\\\');
  const isWindows = isShare || /^[a-z]:\\/i.test(first);
  const [parts, ...others] = paths.map(partsOf);
  let shared = 0;
  // "/a/b/1.jpg" and "/a/c/2.jpg" share one part, which gives "/a". A shorter path ends the count
  // too, as its absent part is undefined.
  while (shared < parts.length && others.every((other) => other[shared] === parts[shared])) shared++;
  const start = isShare ? '\\\\' : '';
  if (shared === 0) return isWindows ? `${start}${parts[0]}\\` : '/';
  const common = parts.slice(0, shared).join(isWindows ? '\\' : '/');
  if (!isWindows) return `/${common}`;
  // On Windows a bare "C:" means the current folder of that drive, not its root, hence the
  // backslash.
  return start + (common.endsWith(':') ? `${common}\\` : common);
}
