import { afterAll, expect, test, vi } from 'vitest';
import { localOriginalName } from '#shared/album-photo-names';
import { grantOnPage, shareAlbum, signInTo, startTestService } from '../support/album-service';

vi.stubEnv('PELLUX_HEADLESS', '1');
const { openVisit } = await import('../../src/shell/visit-page');

const service = await startTestService();
afterAll(service.close);

test('a client types the code, sees the chosen photo first, and goes from one to the next and back', async () => {
  const owner = await signInTo(service, 'studio', '13800138000');
  const { data: drive } = await owner.ask('authorizePan', { args: { phone: '13800138000' } });
  await grantOnPage(service.host, new URL(drive!.authUrl).searchParams.get('request')!);
  const albumId = await shareAlbum(owner);
  const file = 'src/renderer/src/assets/sample-photo.jpg';
  for (let number = 0; number < 9; number++) {
    const name = `${number}.jpg`;
    const originalFileName = localOriginalName(await service.addOriginal(albumId, file, name), name);
    await owner.upload('uploadFinished', { file, args: { albumId, originalFileName, fileName: name } });
  }
  await owner.ask('createPackTask', { args: { albumId } });
  const { shareLink, sharePwd } = await vi.waitFor(async () => {
    const { data: task } = await owner.ask('getPackTask', { args: { albumId } });
    expect(task).toMatchObject({ status: 'success' });
    return task!;
  });

  const { page, ended } = await openVisit(
    {
      address: shareLink,
      width: 1120,
      height: 800,
      trustedKeys: service.host.pins,
      mayShow: (address) => address.startsWith(service.address),
    },
    () => {},
  );
  const run = async (expression: string) =>
    (await page.send<{ result: { value: unknown } }>('Runtime.evaluate', { expression })).result.value;
  const press = (key: string) => page.send('Input.dispatchKeyEvent', { type: 'keyDown', key });
  const shown = () =>
    run(
      `document.elementFromPoint(innerWidth / 2, innerHeight / 2).closest('figure')?.querySelector('[alt$=jpg]').alt`,
    );

  await expect.poll(() => run('document.activeElement.name')).toBe('code');
  await page.send('Input.insertText', { text: ` ${sharePwd.toLowerCase()}` });
  await run('document.forms[0].requestSubmit()');
  await expect.poll(() => run('document.querySelectorAll(".photos a").length')).toBe(9);
  await expect.poll(() => run('document.images[0].naturalWidth')).toBeGreaterThan(0);

  await run('document.querySelectorAll(".photos a")[6].click()');
  await expect.poll(shown).toBe('6.jpg');
  const loaded = '[...document.images].filter((image) => image.naturalWidth > 0).map((image) => image.alt)';
  await expect.poll(() => run(`${loaded}.includes('6.jpg')`)).toBe(true);
  expect(await run(`${loaded}.includes('0.jpg')`)).toBe(false);
  await press('ArrowRight');
  await expect.poll(shown).toBe('7.jpg');
  await press('ArrowLeft');
  await expect.poll(shown).toBe('6.jpg');
  await press('Escape');
  await expect.poll(() => run('document.querySelector(".photos a:target").title')).toBe('6.jpg');
  await page.send('Page.close');
  await ended;
});
