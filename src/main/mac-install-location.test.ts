import { expect, test } from 'vitest';
import { mountedMacAppBundlePath } from './mac-install-location';

test.each([
  [
    '/Volumes/Orvane Tavio 0.1.19/Orvane Tavio.app/Contents/MacOS/Orvane Tavio',
    'darwin',
    '/Volumes/Orvane Tavio 0.1.19/Orvane Tavio.app',
  ],
  [
    '/private/var/folders/x/AppTranslocation/1F/d/Orvane Tavio.app/Contents/MacOS/Orvane Tavio',
    'darwin',
    '/private/var/folders/x/AppTranslocation/1F/d/Orvane Tavio.app',
  ],
  ['/Applications/Orvane Tavio.app/Contents/MacOS/Orvane Tavio', 'darwin', null],
  ['/Volumes/Orvane Tavio 0.1.19/Orvane Tavio.app/Contents/MacOS/Orvane Tavio', 'win32', null],
  ['/Volumes/Photos/example.jpg', 'darwin', null],
])('the bundle of %s on %s', (executable, platform, bundle) => {
  expect(mountedMacAppBundlePath(executable, platform)).toBe(bundle);
});
