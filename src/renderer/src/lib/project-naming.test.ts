/*
 * Checks the name a new project gets from its paths, the folder common to them, and whether a drop
 * means a folder or single files.
 */
import { expect, test } from 'vitest';
import { classifyDropAgainstRoot } from './project-drop';
import { commonParentDir, projectNameFromPaths } from './project-naming';

const shoot = (path: string) => path.endsWith('shoot');

// The first file gives its name without the ending, but a folder among the paths goes first. Taken
// names count without outer spaces, so "one " and "one (2)" lead to "one (3)".
test.each([
  ['PANA6833', ['E:\\图片\\PANA6833.RW2'], []],
  ['one', ['/a/one.jpg', '/b/two.png'], []],
  ['shoot', ['/tmp/a.jpg', '/tmp/shoot'], []],
  ['one (3)', ['/a/one.jpg'], ['one ', 'one (2)']],
  ['未命名项目', [], []],
])('%s is the name of a project from %j', (name, paths, used) => {
  expect(projectNameFromPaths(paths, shoot, used)).toBe(name);
});

// Roots keep their separator, as "C:" alone would not name the root folder.
test.each([
  ['/Volumes/SSD', ['/Volumes/SSD/a/1.jpg', '/Volumes/SSD/a/2.jpg', '/Volumes/SSD/b/3.jpg']],
  ['E:\\图片', ['E:\\图片\\131\\a.RW2', 'E:\\图片\\132\\b.RW2']],
  ['C:\\', ['C:\\x\\a.jpg', 'D:\\y\\b.jpg']],
  ['C:\\', ['C:\\a.jpg', 'C:\\b.jpg']],
  ['\\\\nas\\photos', ['\\\\nas\\photos\\a.jpg', '\\\\nas\\photos\\b.jpg']],
  ['/', ['/a/1.jpg', '/b/1.jpg']],
  ['/a', ['/a/1.jpg']],
])('%s is common to %j', (folder, paths) => {
  expect(commonParentDir(paths)).toBe(folder);
});

test('a dropped folder is told from files that only lie in one', () => {
  expect(classifyDropAgainstRoot(['/a/1.jpg', '/a/2.jpg'], '/a')).toBe('selection');
  // The separator at the end doesn't matter, and one path equal to the root is enough.
  expect(classifyDropAgainstRoot(['/a/shoot/', '/a/1.jpg'], '/a/shoot')).toBe('folder');
  expect(classifyDropAgainstRoot(['/a'], null)).toBe('empty');
});
