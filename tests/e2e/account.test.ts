/*
 * Plays a user's account through the app's own screens: signing in and out, a service that fails,
 * an update on offer, and a cancelled account. The first test reads the login code from the page;
 * the other two run a test service, whose switches change what it answers while the app is
 * running. Each test quits the app before it removes the data folder.
 */
import { copyFile, mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { PRODUCT_SETTINGS } from '#shared/product-settings';
import { startTestService } from '../support/album-service';
import { launchApp, removeDataDir } from '../support/app';
import { machineOf } from '../support/machine';
import { readLoginCode } from '../support/sign-in';

const phone = '13900139000';

test('a new user signs in with the code, meets the user centre, and signs out again', async () => {
  const app = await launchApp();
  const { page } = app;

  await page.getByRole('heading', { name: '验证码登录' }).waitFor();
  // Types 139-a00139000 and expects the eleven digits alone. Nothing is clicked first, so the
  // field must have the focus as the form appears.
  await page.keyboard.type(`${phone.slice(0, 3)}-a${phone.slice(3)}`);
  expect(await page.getByLabel('手机号').inputValue()).toBe(phone);
  await page.keyboard.press('Enter');
  await page.getByRole('dialog', { name: '请阅读并同意以下条款' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: /^\d+s$/ }).waitFor();
  const code = await readLoginCode(page);
  // Surely a wrong code: 000000, or 000001 should the real one happen to be 000000.
  await page.keyboard.type(code === '000000' ? '000001' : '000000');
  await page.keyboard.press('Enter');
  await page.getByText('验证码错误').waitFor();
  expect(await readLoginCode(page)).toBe(code);
  // The wrong try has not used up the code. `fill` replaces the digits that are still in the
  // field, where typing could add to them.
  await page.getByLabel('验证码', { exact: true }).fill(code);
  await page.keyboard.press('Enter');

  const invite = page.getByRole('dialog', { name: '档期空了，群里有人转单' });
  await invite.waitFor();
  await page.keyboard.press('Escape');
  // Comes after Escape on purpose: had Escape taken the invitation away, this click would find no
  // button and time out.
  await page.getByRole('button', { name: '我已添加客服，开始使用' }).click();
  await invite.waitFor({ state: 'detached' });

  await page.getByRole('button', { name: '139****9000' }).click();
  const centre = page.getByRole('dialog', { name: '个人中心' });
  await centre.getByText(/^139\*{4}9000 · ID \d+$/).waitFor();
  await centre.getByRole('tab', { name: '设置' }).click();
  await centre.getByRole('button', { name: '人工客服' }).click();
  const support = page.getByRole('dialog', { name: '企业微信人工客服' });
  await support.waitFor();
  await page.keyboard.press('Escape');
  await support.waitFor({ state: 'detached' });
  expect(await centre.isVisible(), 'Escape takes back one thing').toBe(true);
  await centre.getByRole('button', { name: '退出登录' }).click();
  await page.getByRole('button', { name: '确认退出' }).click();
  await page.getByRole('heading', { name: '验证码登录' }).waitFor();
  await page.getByRole('button', { name: '发送验证码' }).waitFor();
  // getItem gives null for a key that is absent, so signing out has to remove the entry and not
  // just empty it.
  expect(await page.evaluate(() => localStorage.getItem('orvane.auth.v1'))).toBeNull();
  await app.quit();
  // Read after the quit, so that what is logged while the app ends is searched too.
  const log = await readFile(join(app.dataDir, 'logs/main.log'), 'utf8');
  expect(log).not.toContain(code);
  // A masked number such as 139****9000 would pass; the whole one may not appear.
  expect(log).not.toContain(phone);
  await removeDataDir(app.dataDir);
});

test('a broken service is told, an update is offered as often as asked for, a refused session ends', async () => {
  const service = await startTestService();
  const app = await launchApp({ env: service.env });
  const { page } = app;
  const opened: string[] = [];
  // Addresses are collected here in the order they are opened, and no browser starts.
  app.desktop.openExternal = (address: string) => void opened.push(address);

  await page.getByRole('checkbox', { name: /^同意Orvane/ }).click();
  await page.getByRole('button', { name: '《隐私协议》' }).click();
  // Polled, as the click may return before the address arrives. The list must hold this one
  // address and no second.
  await expect.poll(() => opened).toEqual([expect.stringMatching(/^https:.*privacy/)]);
  // Status 200 with a body that is no JSON: the user must be told of a failed connection, and not
  // that a code was sent.
  service.switches.instead = { status: 200, type: 'text/html', body: '<html>' };
  await page.getByLabel('手机号').fill(phone);
  await page.getByRole('button', { name: '发送验证码' }).click();
  await page.getByText('连接不上服务器，请检查网络后重试').waitFor();
  service.switches.instead = undefined;
  // Needs the button under its old name, so the failed try must not have left it counting down.
  await page.getByRole('button', { name: '发送验证码' }).click();
  await page.getByText('验证码已发送').waitFor();
  // Set before the login, as the check that comes with it has to find the release.
  service.switches.release = {
    hasUpdate: true,
    version: '1.5.0',
    buildNumber: 99,
  };
  await page.getByLabel('验证码').fill(service.lastCode());
  await page.getByRole('button', { name: '登陆' }).click();

  // Found by the check that follows a login.
  const update = page.getByRole('dialog', { name: '发现新版本' });
  await update.getByRole('button', { name: '稍后' }).click();
  await page.getByRole('button', { name: '我已添加客服，开始使用' }).click();
  // Putting the update off closes the dialog but keeps the offer: this button brings the same
  // dialog back.
  await page.getByRole('button', { name: '等待更新' }).click();
  await update.getByRole('button', { name: '前往下载' }).click();
  // The release above names no address, and the download leads to the product's website.
  await expect.poll(() => opened.at(-1)).toBe(PRODUCT_SETTINGS.websiteUrl);
  await update.waitFor({ state: 'detached' });

  await page.getByRole('button', { name: '第三方组件声明' }).click();
  await expect.poll(() => opened.at(-1)).toMatch(/THIRD-PARTY-NOTICES\.md$/);

  // Only what is pressed next asks for this.
  service.switches.refuseSessions = 'getPanBindStatus';
  // Opening the user centre asks for the refused thing, and that one refusal ends the whole
  // session.
  await page.getByRole('button', { name: '139****9000' }).click();
  await page.getByText('登录已失效，请重新登录').waitFor();
  await page.getByRole('heading', { name: '验证码登录' }).waitFor();
  await app.quit();
  await service.close();
  await removeDataDir(app.dataDir);
});

test('a cancellation that the service refuses ends the session, and the projects stay', async () => {
  const service = await startTestService();
  const { start, dataDir } = await machineOf(service, phone);
  const app = await start();
  const { page } = app;
  // The folder's name is what the stored projects are searched for at the end.
  const folder = join(dataDir, '婚礼');
  await mkdir(folder);
  await copyFile('resources/icon.png', join(folder, 'a.png'));
  await page.getByText('第三方组件声明').waitFor();
  await app.dropFiles([folder], { x: 640, y: 700 });
  await page.getByRole('button', { name: '个人中心' }).click();
  await page.getByRole('tab', { name: '设置' }).click();
  await page.getByRole('button', { name: '注销账号' }).click();

  // With any other request, the session would end before the button is pressed.
  service.switches.refuseSessions = 'cancelAccount';
  await page.getByRole('button', { name: '永久注销' }).click();
  await page.getByRole('heading', { name: '验证码登录' }).waitFor();
  // Projects have a storage key of their own, which must outlast the session that was ended.
  expect(await page.evaluate(() => localStorage.getItem('pellux-studio.projects.v1'))).toContain('婚礼');
  // The app goes first, while its service still answers, and the folder last, when the app no
  // longer writes to it.
  await app.quit();
  await service.close();
  await removeDataDir(dataDir);
});
