import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ShellPage } from '../../src/shell/page/port';
import { launchApp, removeDataDir, type LaunchedApp } from '../support/app';
import { buildShellPage } from '../support/shell-page/build';

declare const shellPage: ShellPage;

let entry: string;
let app: LaunchedApp;
beforeAll(async () => {
  entry = await buildShellPage();
  app = await launchApp({ entry });
});
afterAll(async () => {
  await app.quit();
  await removeDataDir(app.dataDir);
});

test('binary messages cross whole and in order', async () => {
  const answers = await app.page.evaluate(async () => {
    const { connection } = shellPage;
    const heard: number[][] = [];
    const all = new Promise<void>((resolve) =>
      connection.onMessage((message) => {
        heard.push([...new Uint8Array(message)]);
        if (heard.length === 2) resolve();
      }),
    );
    connection.send([new Uint8Array([1, 2]), new Uint8Array([3])]);
    connection.send([new Uint8Array([4])]);
    await all;
    return heard;
  });
  expect(answers).toEqual([[1, 2, 3], [4]]);
});
