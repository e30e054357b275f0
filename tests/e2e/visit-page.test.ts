/*
 * Opens the drive's authorization page in a window of its own, against a test service started once
 * for the file. A visit asks the service for fresh addresses, waits until the page shows, and
 * offers a way to run scripts in it. Its promise of an end tells the result: false when the window
 * is closed, true when the page's button was clicked.
 */
import { afterAll, expect, test, vi } from 'vitest';
import type { PanAuthorization } from '#shared/album-service-wire';
import { startTestService } from '../support/album-service';

vi.stubEnv('PELLUX_HEADLESS', '1');
/**
 * Imported here and not above, because static imports are loaded before the variable would be set.
 */
const { openVisit } = await import('../../src/shell/visit-page');

const service = await startTestService();
afterAll(service.close);

async function authorization(): Promise<PanAuthorization> {
  const phone = '13800138000';
  const studio = service.device('studio');
  // The phone asks for a code at each visit, so the service's clock is moved a minute on first.
  service.clock.now += 60_000;
  await studio.ask('sendCode', { args: { phone } });
  const login = await studio.ask('login', { args: { phone, code: service.lastCode() } });
  const { token } = login.data!;
  return (await studio.ask('authorizePan', { token, args: { phone } })).data!;
}

test('no window opens for an address that it may not show', async () => {
  const options = { width: 760, height: 720, mayShow: (address: string) => address.startsWith('https:') };
  await expect(openVisit({ ...options, address: 'data:text/html,x' }, () => {})).rejects.toThrow('不可信');
});

test('the drive has a window of its own; links away from it open outside, and closing it binds nothing', async () => {
  const outside = vi.fn();
  const visit = async () => {
    const { authUrl, finishedUrl } = await authorization();
    const options = {
      address: authUrl,
      finishedAddress: finishedUrl,
      width: 760,
      height: 720,
      trustedKeys: service.host.pins,
      mayShow: (address: string) => address.startsWith(service.address),
    };
    const opened = await openVisit(options, outside);
    // Runs as if the user had acted, since browsers block windows that a script opens without a
    // gesture.
    const run = async (expression: string) =>
      (
        await opened.page.send<{ result: { value: unknown } }>('Runtime.evaluate', {
          expression,
          userGesture: true,
        })
      ).result.value;
    await expect.poll(() => run('document.title')).toBe('授权访问网盘');
    return { ...opened, run };
  };

  const first = await visit();
  // The drive's page is a foreign one and must not see the objects that the app gives to its own.
  expect(await first.run('typeof shellPage + typeof api')).toBe('undefinedundefined');
  await first.run('location.href = "https://elsewhere.example/a"');
  await first.run('void open("https://elsewhere.example/b")');
  // The second address is waited for, and the first, asked for earlier, must then be there too.
  await expect.poll(() => outside.mock.calls.flat()).toContain('https://elsewhere.example/b');
  expect(outside.mock.calls.flat()).toContain('https://elsewhere.example/a');
  expect(await first.run('document.title')).toBe('授权访问网盘');
  await first.page.send('Page.close');
  expect(await first.ended).toBe(false);

  const second = await visit();
  await second.run('document.querySelector("button").click()');
  expect(await second.ended).toBe(true);
});
