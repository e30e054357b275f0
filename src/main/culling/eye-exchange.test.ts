import { afterEach, expect, test, vi } from 'vitest';
import type { EyeBlinkRequest, EyeBlinkResult } from '#shared/culling-types';
import { askForEyes, receiveEyeBlinkResult } from './eye-exchange';

const seen = { backend: 'mediapipe', faceCount: 1, minEyeOpenness: 1 } as EyeBlinkResult;
const sheet = new Uint8Array(1);

afterEach(() => vi.restoreAllMocks());

test('a page that is slow to start holds photos up for one limit, and is asked from its first answer on', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const requests: EyeBlinkRequest[] = [];
  const answer = () => receiveEyeBlinkResult({ requestId: requests.at(-1)!.requestId, result: seen });
  const eyes = askForEyes((request) => requests.push(request), 1);
  expect(await eyes.measure([sheet])).toBeNull();
  expect(await eyes.available()).toBe(false);
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  answer();
  await vi.waitFor(async () => expect(await eyes.available()).toBe(true));
  const measured = eyes.measure([sheet]);
  await vi.waitFor(() => expect(requests).toHaveLength(2));
  answer();
  expect(await measured).toEqual([seen]);
});

test('a page that finds no bodies goes on telling of eyes, and is not asked for them for ever', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const asked: EyeBlinkRequest[] = [];
  const eyes = askForEyes((request) => {
    asked.push(request);
    const result: EyeBlinkResult = request.bodies ? { ...seen, backend: 'none' } : seen;
    setTimeout(() => receiveEyeBlinkResult({ requestId: request.requestId, result }));
  }, 1000);
  for (let i = 0; i < 5; i++) expect(await eyes.findBodies(sheet)).toBeNull();
  expect(asked.filter(({ bodies }) => bodies)).toHaveLength(3);
  expect(await eyes.measure([sheet])).toEqual([seen]);
});
