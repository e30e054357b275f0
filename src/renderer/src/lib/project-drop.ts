import { withoutTrailingSeparators } from './project-naming';

/** "folder": a folder project of it. "selection": a project of exactly the dropped files. */
export type DropKind = 'folder' | 'selection' | 'empty';

export interface DropHintOptions {
  target: 'blank' | 'card' | 'trash-card';
  kind: DropKind;
  fileCount: number;
  projectName?: string;
}

/** The root is the dropped folder itself, or only the folder that the dropped files lie in. */
export function classifyDropAgainstRoot(paths: readonly string[], root: string | null): DropKind {
  if (!root || paths.length === 0) return 'empty';
  const folder = withoutTrailingSeparators(root);
  return paths.some((path) => withoutTrailingSeparators(path) === folder) ? 'folder' : 'selection';
}

export function classifyDropTargets(
  paths: readonly string[],
  isDirectory: (path: string) => boolean,
): DropKind {
  return paths.some(isDirectory) ? 'folder' : 'selection';
}

export function homeDropHintText({ target, kind, fileCount, projectName }: DropHintOptions): string {
  if (target === 'trash-card') return '该项目在回收站，请先还原';
  if (target === 'card') return projectName ? `松开以导入到《${projectName}》` : '松开以导入到该项目';
  if (kind === 'folder') return '松开以新建项目并导入该文件夹';
  return fileCount > 0 ? `松开以新建项目并导入 ${fileCount} 张照片` : '松开以新建项目并导入照片';
}
