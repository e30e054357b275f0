import { describe, expect, test } from 'vitest';
import {
  isPackaged,
  resolveInstallationResources,
  resolvePackagedMainSibling,
  resolvePackagedPreload,
  resolvePackagedRenderer,
  unpackedPath,
} from './packaged-out-path';

describe('paths of the built application', () => {
  const windows = String.raw`C:\Apps\Tavio\resources\application.pack\out`;
  test.each([
    [
      `${windows}\\main\\chunks`,
      `${windows}\\preload\\index.js`,
      `${windows}\\renderer\\index.html`,
      `${windows}\\main\\a.js`,
    ],
    [
      '/A.app/Contents/Resources/out/main',
      '/A.app/Contents/Resources/out/preload/index.js',
      '/A.app/Contents/Resources/out/renderer/index.html',
      '/A.app/Contents/Resources/out/main/a.js',
    ],
  ])('from %s', (folder, preload, page, sibling) => {
    expect(resolvePackagedPreload(folder)).toBe(preload);
    expect(resolvePackagedRenderer(folder)).toBe(page);
    expect(resolvePackagedMainSibling(folder, 'a.js')).toBe(sibling);
  });

  test('what must be a real file lies beside the archive', () => {
    expect(unpackedPath(`${windows}\\x.js`)).toBe(
      String.raw`C:\Apps\Tavio\resources\application.pack.unpacked\out\x.js`,
    );
    expect(unpackedPath('/home/me/tavio/out/x.js')).toBe('/home/me/tavio/out/x.js');
  });

  test.each([
    [`${windows}\\main\\chunks`, true, String.raw`C:\Apps\Tavio\resources`],
    ['/opt/Tavio/resources/application.pack.unpacked/out/main', true, '/opt/Tavio/resources'],
    ['/home/me/tavio/out/main/chunks', false, '/home/me/tavio/resources'],
  ])('%s is in a package: %s', (folder, expected, resources) => {
    expect(isPackaged(folder)).toBe(expected);
    expect(resolveInstallationResources(folder)).toBe(resources);
  });
});
