/*
 * Follows one sign-in through two starts of the app on the same data folder. The token comes from
 * the test service, is put into the page's storage in the first start, and must still work in the
 * second, though no file may hold it as plain text. A sign-in of the same phone on another device
 * then makes the service refuse it.
 */
import { readFile, readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestService } from '../support/album-service';
import { launchApp, removeDataDir } from '../support/app';

/** The files below a folder that hold a text as it is. */
async function filesWith(text: string, folder: string): Promise<string[]> {
  const names = await readdir(folder, { recursive: true });
  // A folder among the names cannot be read as a file; it counts as empty instead of ending the
  // search.
  const holds = async (name: string) =>
    (await readFile(join(folder, name)).catch(() => Buffer.alloc(0))).includes(text);
  return Promise.all(names.map(async (name) => ((await holds(name)) ? [name] : []))).then((all) =>
    all.flat(),
  );
}

test('a session outlives a restart, lies readable nowhere, and ends when another device signs in', async () => {
  const service = await startTestService();
  const phone = '13800138000';
  const signIn = async (deviceId: string) => {
    const device = service.device(deviceId);
    // Moves the service's clock a minute on before asking for a code, so that two sign-ins of one
    // phone do not fall on the same moment.
    service.clock.now += 60_000;
    await device.ask('sendCode', { args: { phone } });
    return (await device.ask('login', { args: { phone, code: service.lastCode() } })).data!.token;
  };
  const token = await signIn('0b7c2f5e-0000-4000-8000-000000000001');

  const first = await launchApp();
  const { dataDir } = first;
  const session = JSON.stringify({ token, user: null });
  await first.page.evaluate((value) => localStorage.setItem('orvane.auth.v1', value), session);
  // The entry's name has to be in the journal first; otherwise the search for the token could pass
  // merely because nothing was written yet.
  await expect
    .poll(() => readFile(join(dataDir, 'page-storage.journal'), 'utf8'))
    .toContain('orvane.auth.v1');
  expect(await filesWith(token, dataDir)).toEqual([]);
  await first.quit();

  const second = await launchApp({ dataDir, env: service.env });
  const { page } = second;
  const albums = () => page.evaluate((held) => api.cloudLink.listAlbums(held), token);
  expect(await albums()).toEqual({ ok: true, data: [] });
  await page.getByRole('button', { name: '打开照片' }).first().waitFor();

  // The browser's profile lies outside the data folder and carries the process id in its name, so
  // it is searched separately.
  const profile = (await readdir(tmpdir())).find((name) =>
    name.startsWith(`pellux-window-${second.process.pid}`),
  );
  // A frame has the browser's own storage, which would be written to the disk some seconds later.
  const inBrowser = await page.evaluate(() => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    const { localStorage, sessionStorage } = frame.contentWindow!;
    return localStorage.length + sessionStorage.length;
  });
  expect(inBrowser).toBe(0);
  expect(await filesWith(token, join(tmpdir(), profile!))).toEqual([]);

  await signIn('laptop');
  // The token is the one from the first sign-in, and the same call succeeded with it before the
  // laptop came.
  expect(await albums()).toMatchObject({ ok: false, unauthorized: true });
  await second.quit();
  await service.close();
  await removeDataDir(dataDir);
});
