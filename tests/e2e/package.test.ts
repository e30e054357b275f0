import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { packageFiles } from '../../scripts/pack/contents';
import { preparePortableNode } from '../../scripts/pack/prepare-portable-node';
import { stage } from '../../scripts/pack/stage';
import type { Target } from '../../scripts/pack/target';
import { launchApp, removeDataDir } from '../support/app';

test('the application starts from the folder that packages are made of', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-package-'));
  const target = { platform: process.platform, arch: process.arch } as Target;
  await preparePortableNode({ source: process.execPath });
  stage(await packageFiles(target), target, folder);
  const app = await launchApp({ program: join(folder, 'orvane-tavio') });
  await app.page.getByRole('heading', { name: '验证码登录' }).waitFor();
  expect(await app.page.evaluate(() => api.editor.aiHealth!())).toMatchObject({ available: true });
  expect(await app.quit()).toBe(0);
  await removeDataDir(app.dataDir);
  rmSync(folder, { recursive: true });
});
