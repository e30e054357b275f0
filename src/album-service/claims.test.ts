/*
 * Tests claims on photos through requests to one running service, with several machines signed in.
 * Both tests share that service and its clock, which the first moves by hand instead of waiting,
 * but each works in an album of its own.
 */
import { afterAll, expect, test } from 'vitest';
import { shareAlbum, signInTo, startTestService } from '../../tests/support/album-service';

const service = await startTestService();
afterAll(service.close);

test('a photo belongs to one machine until it is left, or two minutes after the machine was last heard', async () => {
  const studio = await signInTo(service, 'studio', '13800138000');
  const laptop = await signInTo(service, 'laptop', '13900139000');
  const albumId = await shareAlbum(studio, laptop);
  for (const name of ['a.jpg', 'b.jpg']) await service.addOriginal(albumId, import.meta.filename, name);
  const guest = await signInTo(service, 'guest', '13700137000');
  // Answers false for a refused request, otherwise the claimed names and the device names of those
  // in the way.
  const claim = async (who: typeof studio, deviceName: string, ...fileNames: string[]) => {
    const { ok, data } = await who.ask('claimPhotos', { args: { albumId, fileNames, deviceName } });
    return ok && [data!.claimed, data!.conflicts.map((conflict) => conflict.deviceName)];
  };
  const renew = async (who: typeof studio) =>
    (await who.ask('renewClaims', { args: { albumId, fileNames: ['1_a.jpg'] } })).data!.claimed;
  const held = async (who = studio) =>
    (await who.ask('listClaims', { args: { albumId } })).data!.map(({ deviceId }) => deviceId);

  expect(await claim(guest, 'G', '1_a.jpg'), 'of an album that is not theirs').toBe(false);
  expect(await claim(studio, 'S', '1_a.jpg')).toEqual([['1_a.jpg'], []]);
  // One request can succeed in part. The name in capitals still meets the studio's claim, because
  // claims are compared by name key.
  expect(await claim(laptop, 'L', '1_A.JPG', '2_b.jpg')).toEqual([['2_b.jpg'], ['S']]);
  expect(await renew(laptop)).toEqual([]);
  // Releasing deletes just the asking machine's claims, so the studio's stays.
  await laptop.ask('releaseClaims', { args: { albumId, fileNames: ['1_a.jpg', '2_b.jpg'] } });
  expect(await held()).toEqual(['studio']);
  expect(await held(laptop), 'who knows it could sign in as that machine').toEqual(['']);

  // The claim lasts 120,000 ms and is renewed after 100,000. Another 119,000 leave 1,000, so it
  // still holds; the last 1,000 leave 0, which counts as ended.
  service.clock.now += 100_000;
  expect(await renew(studio)).toEqual(['1_a.jpg']);
  service.clock.now += 119_000;
  expect(await claim(laptop, 'L', '1_a.jpg')).toEqual([[], ['S']]);
  service.clock.now += 1000;
  expect(await renew(studio), 'it has slept').toEqual([]);
  expect(await claim(laptop, 'L', '1_a.jpg')).toEqual([['1_a.jpg'], []]);

  // The laptop's claim now ends 3,720,000 ms ahead, more than a claim can last, so it no longer
  // counts.
  service.clock.now -= 3_600_000;
  expect(await claim(studio, 'S', '1_a.jpg'), 'the clock was set back').toEqual([['1_a.jpg'], []]);
  service.clock.now += 3_600_000;
  expect(await claim(laptop, 'L', '1_a.jpg')).toEqual([['1_a.jpg'], []]);
  await laptop.ask('presenceLeave', { args: { albumId } });
  expect(await held()).toEqual([]);
  // Claimed anew, so that signing out has something to drop.
  await claim(laptop, 'L', '1_a.jpg');
  await laptop.ask('logout');
  expect(await held()).toEqual([]);
});

test('machines whose own photos are named alike hold each other up in nothing', async () => {
  const studio = await signInTo(service, 'studio', '13800138000');
  const laptop = await signInTo(service, 'laptop', '13900139000');
  const albumId = await shareAlbum(studio, laptop);
  // Some cameras begin their names with a number, too.
  const args = { albumId, fileNames: ['IMG_1.JPG', '100_0001.JPG'], deviceName: '' };
  // Neither name is an original of the album, so both machines get them and no claim is stored, as
  // the empty list below shows.
  for (const who of [studio, laptop]) {
    expect(await who.ask('claimPhotos', { args })).toMatchObject({ data: { claimed: args.fileNames } });
  }
  expect(await studio.ask('renewClaims', { args })).toMatchObject({ data: { claimed: args.fileNames } });
  expect(await studio.ask('listClaims', { args: { albumId } })).toMatchObject({ data: [] });
});
