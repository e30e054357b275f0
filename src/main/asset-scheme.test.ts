/*
 * Compares what `assetPath` makes of an address with the expected path, or with null for a
 * refusal.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { assetPath } from './asset-scheme';

// `URL` itself resolves `..` and `%2e%2e`, so those end below the root. `..%2f` survives parsing
// and climbs only once decoded, which must give null.
test.each([
  ['pellux-asset://mediapipe/wasm/a.js', '/r/mediapipe/wasm/a.js'],
  ['pellux-asset://mediapipe/../../secret', '/r/mediapipe/secret'],
  ['pellux-asset://mediapipe/%2e%2e/%2e%2e/secret', '/r/mediapipe/secret'],
  ['pellux-asset://mediapipe/..%2f..%2fsecret', null],
  ['pellux-asset://mediapipe/x/..%2f..%2f..%2fmediapipe-other/a', null],
  ['pellux-asset://mediapipe/a%00.js', null],
  ['pellux-asset://mediapipe/%ff', null],
  ['pellux-asset://elsewhere/a.js', null],
])('%s stays inside the vision runtime', (address, path) => {
  expect(assetPath(join('/r/mediapipe'), new URL(address))).toBe(path && join(path));
});
