/*
 * Builds the application folder as a package would hold it, wraps it in a script that stands in
 * for an AppImage, and lets it update itself. Two local servers take part: a test service that
 * announces the release, and a feed that hands out the file. Both have to be known before the
 * start, because their addresses are written into the staged folder.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { packagedUpdateFeedPath } from '#shared/update-feed';
import { packageFiles } from '../../scripts/pack/contents';
import { addFeedRelease, updateFeed } from '../../scripts/pack/feed';
import { applicationFolder, packagedResourcesRoot } from '../../scripts/pack/layout';
import { preparePortableNode } from '../../scripts/pack/prepare-portable-node';
import { stage } from '../../scripts/pack/stage';
import type { Target } from '../../scripts/pack/target';
import { startTestService, type TestService } from '../support/album-service';
import { launchApp, removeDataDir } from '../support/app';

const target = { platform: process.platform, arch: process.arch } as Target;

// Runs after a failed test too, so the feed address does not stay in the environment.
afterEach(() => void vi.unstubAllEnvs());

/** An installed application knows one service only, which is built in. */
function buildIn({ address, host }: TestService, appRoot: string) {
  const program = join(applicationFolder(appRoot, target.platform), 'out/main/chunks/application.js');
  // The marker has to occur exactly once, because only the pieces on its two sides are kept.
  const [before, after] = readFileSync(program, 'utf8').split('productionApi: null');
  writeFileSync(
    program,
    [before, after].join(`productionApi: ${JSON.stringify({ address, pins: host.pins })}`),
  );
}

test('the folder that packages are made of starts, and as an AppImage gives way to an update', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pellux-package-'));
  const appRoot = join(folder, 'application');
  await preparePortableNode({ source: process.execPath });
  stage(await packageFiles(target), target, appRoot);
  const service = await startTestService();
  buildIn(service, appRoot);

  const releases = join(folder, 'releases');
  const feed = createServer(({ url = '' }, answer) => {
    // The release name contains a space, which arrives encoded in the URL and must be decoded to
    // find the file.
    answer.end(readFileSync(join(releases, decodeURIComponent(url))));
  });
  await new Promise<void>((resolve) => feed.listen(0, '127.0.0.1', resolve));
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  vi.stubEnv('PELLUX_UPDATE_FEED_URL', `http://127.0.0.1:${(feed.address() as AddressInfo).port}`);
  writeFileSync(packagedUpdateFeedPath(packagedResourcesRoot(appRoot, target.platform)), updateFeed()!);
  const [newer, started] = [join(releases, 'Tavio 2.AppImage'), join(folder, 'started')];
  mkdirSync(releases);
  // The newer release is a script that notes the path it was started from. It is written before it
  // is added to the feed, which needs the finished file for its checksum.
  writeFileSync(newer, `#!/bin/sh\necho "$0" >'${started}'\n`);
  const { sha256 } = addFeedRelease(newer, target)!;
  service.switches.release = { hasUpdate: true, version: '2.0.0', buildNumber: 999, sha256: [sha256] };

  const appImage = join(folder, 'Tavio.AppImage');
  // "$0" is the script's own path, which the app receives as its AppImage. With exec the app takes
  // over the shell's process, so the exit code awaited below is its own.
  const start = `APPIMAGE="$0" APPDIR='${appRoot}' exec '${appRoot}/orvane-tavio'`;
  writeFileSync(appImage, `#!/bin/sh\n${start}\n`, { mode: 0o755 });
  const app = await launchApp({ program: appImage, env: service.env });
  await app.page.getByText('验证码登录').waitFor();
  expect(await app.page.evaluate(() => api.editor.aiHealth!())).toMatchObject({ available: true });
  await app.page.getByRole('button', { name: '立即更新' }).click();
  await app.page.getByRole('button', { name: '重启安装' }).click();
  expect(await app.exited).toBe(0);
  await vi.waitFor(() => expect(existsSync(started)).toBe(true));
  // The note holds the old path, not the one in the releases folder: the new file has taken the
  // old one's place and was started there.
  expect(readFileSync(started, 'utf8').trim()).toBe(appImage);

  feed.close();
  await service.close();
  await removeDataDir(app.dataDir);
  rmSync(folder, { recursive: true });
});
