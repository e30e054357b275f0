/*
 * Checks which fact decides a photo's state when several are present, and when a backlog has an
 * age.
 */
import { expect, test } from 'vitest';
import { backlogAgeSeconds, deriveCloudPhotoState } from './cloud-photo-state';

const photo = {
  fileName: 'a.jpg',
  localPath: '/a.jpg',
  hasEditParams: false,
  uploadedFileNames: new Set(['b.jpg']),
};

// Each row changes only some facts of `photo`. An unknown status such as "weird" is passed over,
// and the local facts decide.
test.each([
  ['uploaded', { fileName: ' b.jpg ', hasEditParams: true }],
  ['localPending', {}],
  ['retouchedPending', { hasEditParams: true, serverStatus: 'weird' }],
  ['cloudPending', { localPath: null, hasEditParams: true }],
  ['cloudPending', { fileName: ' ', hasEditParams: true }],
  ['uploaded', { serverStatus: ' uploaded ' }],
])('a photo is %s with %j', (state, facts) => {
  expect(deriveCloudPhotoState({ ...photo, ...facts })).toBe(state);
});

test.each([
  [100, 1_700_000_000],
  [null, 1_700_000_105],
  [null, 0],
  [null, null],
])('the backlog is %s seconds old when the oldest photo came at %s', (age, time) => {
  // Now is 1_700_000_100 in seconds, so the second row would be 5 seconds in the future.
  expect(backlogAgeSeconds(time, 1_700_000_100_000)).toBe(age);
});
