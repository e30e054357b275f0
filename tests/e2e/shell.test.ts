/*
 * Starts the app's shell as a real process with a small test page and looks at it from both sides:
 * from within the page, and through the browser's protocol, signals and files. The first group
 * shares one window, so its tests run in order on what the earlier ones left. The others start
 * their own, because they kill, close or restart it. A journal holds what the page stored, and a
 * file of notes tells when a process began and ended; both are read after the process is gone.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { ShellPage } from '../../src/shell/page/port';
import type { MessageToTest } from '../../src/shell/test-driver';
import { killChild, launchApp, removeDataDir, type LaunchedApp } from '../support/app';
import { processesOf } from '../support/processes';
import { buildShellPage } from '../support/shell-page/build';

/** The test page's preload script shows it to the page. */
declare const shellPage: ShellPage;
declare const startWorker: () => Worker;

/**
 * Built once; the launches here and the forked second start run this same entry.
 */
let entry: string;
beforeAll(async () => {
  entry = await buildShellPage();
});

/**
 * The last line break is trimmed, so that the number of entries is the number of notes: "began
 * 12\nending\n" gives two, not three.
 */
const notes = async (dataDir: string) => (await readFile(join(dataDir, 'notes'), 'utf8')).trim().split('\n');

describe('an open window', () => {
  let app: LaunchedApp;
  beforeAll(async () => {
    app = await launchApp({ entry });
  });
  afterAll(async () => {
    await app.quit();
    await removeDataDir(app.dataDir);
  });

  test('passes binary messages whole and in order', async () => {
    const answers = await app.page.evaluate(async () => {
      const { connection } = shellPage;
      const heard: number[][] = [];
      // Listens before anything is sent, so that the first answer cannot be missed, and is done
      // when the second has come.
      const all = new Promise<void>((resolve) =>
        connection.onMessage((message) => {
          // Turned into plain numbers, which can be carried out of the page and compared.
          heard.push([...new Uint8Array(message)]);
          if (heard.length === 2) resolve();
        }),
      );
      // The parts of one send arrive joined, [1, 2] and [3] as [1, 2, 3], while the next send
      // stays a message of its own.
      connection.send([new Uint8Array([1, 2]), new Uint8Array([3])]);
      connection.send([new Uint8Array([4])]);
      await all;
      return heard;
    });
    expect(answers).toEqual([[1, 2, 3], [4]]);
  });

  test('serves its schemes to images, scripts and requests under the content security policy', async () => {
    const seen = await app.page.evaluate(async () => {
      // Settles on the element's own events, so a refusal by the policy or the scheme fails the
      // test with the address in its message.
      const load = <Kind extends 'img' | 'script'>(kind: Kind, src: string) =>
        new Promise<HTMLElementTagNameMap[Kind]>((resolve, reject) => {
          const element = document.createElement(kind);
          element.onload = () => resolve(element);
          element.onerror = () => reject(new Error(`${src} did not load`));
          element.src = src;
          document.head.append(element);
        });
      const image = await load('img', 'pellux-thumb://seven77/1');
      await load('script', 'pellux-asset://x/script.js');
      // Compiling from a stream demands the type application/wasm on the response, so this covers
      // the header as well as the bytes.
      const { module } = await WebAssembly.instantiateStreaming(fetch('pellux-asset://x/empty.wasm'));
      return {
        imageWidth: image.naturalWidth,
        script: document.documentElement.dataset.script,
        module: String(module),
        missing: (await fetch(new Request('pellux-asset://x/none'))).status,
      };
    });
    expect(seen).toEqual({
      imageWidth: 7,
      script: 'ran',
      module: '[object WebAssembly.Module]',
      missing: 404,
    });
  });

  test('lets its workers load scripts of their own making, and send nothing to other places', async () => {
    // Counted at the server, because a failed request in the worker does not tell whether it had
    // left the browser.
    let asked = 0;
    const other = createServer((_, response) => {
      asked++;
      // The header admits any origin, so a failure in the worker cannot come from the server's
      // lack of consent.
      response.writeHead(200, { 'access-control-allow-origin': '*' }).end();
    }).listen(0, '127.0.0.1');
    // Port 0 lets the system choose a free one, which can be read once the server listens.
    await once(other, 'listening');
    const seen = await app.page.evaluate(
      (address) =>
        new Promise((resolve) => {
          const worker = startWorker();
          worker.onmessage = ({ data }) => resolve(data);
          worker.postMessage(address);
        }),
      `http://127.0.0.1:${(other.address() as AddressInfo).port}/`,
    );
    expect({ seen, asked }).toEqual({
      seen: { blobScript: true, blobData: true, elsewhere: false },
      asked: 0,
    });
    other.close();
  });

  test('knows the paths of dropped and picked files at once', async () => {
    // Quotes, a line break and a comma are in the names because a list of paths joined as text
    // would fall apart on them. A folder is dropped along with a file.
    const folder = join(app.dataDir, '照片 "1"\n2');
    const file = join(app.dataDir, 'a,b.jpg');
    await mkdir(folder);
    await writeFile(file, 'x');
    await app.page.evaluate(() => {
      const seen: unknown[] = [];
      // Kept on the global object, where the later calls into the page can read it.
      Object.assign(globalThis, { seen });
      // Without this, the browser takes the page for no place to drop on and fires no drop event.
      addEventListener('dragover', (event) => event.preventDefault());
      document.querySelector('#drop')?.addEventListener('drop', (event) => {
        const { dataTransfer, clientX, clientY, ctrlKey } = event as DragEvent;
        const paths = [...(dataTransfer?.files ?? [])].map((dropped) => shellPage.pathForFile(dropped));
        seen.push({ paths, clientX, clientY, ctrlKey });
      });
      document.querySelector('#pick')?.addEventListener('change', (event) => {
        const { files } = event.target as HTMLInputElement;
        seen.push([...(files ?? [])].map((picked) => shellPage.pathForFile(picked)));
      });
    });
    // The modifier bit 2 stands for Control and must arrive as ctrlKey, just as x and y must
    // arrive as clientX and clientY.
    await app.dropFiles([folder, file], { x: 50, y: 60, modifiers: 2 });
    const seen = () => app.page.evaluate(() => (globalThis as unknown as { seen: unknown[] }).seen);
    const drop = { paths: [folder, file], clientX: 50, clientY: 60, ctrlKey: true };
    await expect.poll(seen).toEqual([drop]);
    // The protocol sets files on an element it holds a reference to, and evaluating without asking
    // for the value gives such a reference.
    const { result } = await app.cdp<{ result: { objectId: string } }>('Runtime.evaluate', {
      expression: 'document.querySelector("#pick")',
    });
    await app.cdp('DOM.setFileInputFiles', { files: [file], objectId: result.objectId });
    // The whole list is compared, so a second drop event or a doubled change would fail here.
    await expect.poll(seen).toEqual([drop, [file]]);
    // A file made by a script lies nowhere on the disk; the answer is an empty path, not an error.
    expect(await app.page.evaluate(() => shellPage.pathForFile(new File([], 'made here')))).toBe('');
  });

  test('leaves the keys of the browser to the page', async () => {
    await app.page.evaluate(() => {
      const keys: string[] = [];
      Object.assign(globalThis, { keys });
      // Added to the window last, this listener runs after those already there and so sees whether
      // one of them took the key from the browser.
      addEventListener('keydown', (event) => keys.push(`${event.key} ${event.defaultPrevented}`));
    });
    const before = app.page.url();
    for (const key of ['F5', 'Control+r', 'Control+s', 'Control+t', 'Control+=', 'Control+c']) {
      await app.page.keyboard.press(key);
    }
    // The list lives in the page, so a reload by F5 or Control+r would have lost it and failed
    // this read.
    const keys = await app.page.evaluate(() => (globalThis as unknown as { keys: string[] }).keys);
    // Pressing Control+r gives two events, one for Control itself, which is left out, and "r
    // true". Copying stays with the browser, hence "c false".
    expect(keys.filter((key) => !key.startsWith('Control'))).toEqual([
      'F5 true',
      'r true',
      's true',
      't true',
      '= true',
      'c false',
    ]);
    // Control+t would have made a second page.
    expect(app.page.context().pages()).toHaveLength(1);
    expect(app.page.url()).toBe(before);
  });

  test('opens other addresses outside and stays where it is', async () => {
    const opened: string[] = [];
    // Takes the place of the desktop's opener, so that the addresses land in the list and no
    // browser starts.
    app.desktop.openExternal = (address: string) => opened.push(address);
    await app.page.evaluate(() => {
      open('https://window.example/');
      open('file:///etc/passwd');
      const link = document.createElement('a');
      link.href = 'https://link.example/';
      document.body.append(link);
      link.click();
    });
    // The file address was opened between these two, so its absence from the exact list means that
    // it was dropped, not that it is late.
    await expect.poll(() => opened).toEqual(['https://window.example/', 'https://link.example/']);
    // Leaving the page by navigation is another way than opening a window or clicking a link, and
    // must end outside too.
    await app.page.evaluate(() => location.assign('https://navigation.example/'));
    await expect.poll(() => opened.at(-1)).toBe('https://navigation.example/');
    // The title still is the test page's, so the navigation did not replace it.
    expect(await app.page.evaluate(() => document.title)).toMatch(/^ready/);
  });

  test('comes back with all it had after a reload, a crash of the page and the end of its connection', async () => {
    // Leaves "old" both in the storage and in a global variable. A page that never went away
    // answers "old string"; a fresh one with its storage restored answers "old undefined".
    const mark = () => app.cdp('Runtime.evaluate', { expression: 'localStorage.mark = title = "old"' });
    const state = async () => {
      // Answers only when a message has come back over the connection, so a page that is there but
      // cut off does not count as recovered.
      const { result } = await app.cdp<{ result: { value: string } }>('Runtime.evaluate', {
        expression: `new Promise((resolve) => {
          shellPage.connection.onMessage(() => resolve(localStorage.mark + ' ' + typeof title));
          shellPage.connection.send([new Uint8Array(1)]);
        })`,
        awaitPromise: true,
      });
      return result.value;
    };
    await mark();
    await app.cdp('Runtime.evaluate', { expression: 'location.reload()' });
    await expect.poll(state).toBe('old undefined');
    // The new page has no such variable, so without marking it again the next check would pass
    // before the crash had any effect.
    await mark();
    // Not awaited, and a failure is ignored: the page that would answer is the one that dies.
    app.cdp('Page.crash').catch(() => {});
    await expect.poll(state).toBe('old undefined');
    for (const asksBefore of [false, true]) {
      await mark();
      // As any program of the machine can.
      if (asksBefore) expect((await fetch(app.page.url())).status).toBe(200);
      // The browser does its networking in a process of its own; with that process goes the page's
      // connection.
      killChild(app, 'network.mojom');
      // The default wait of a poll, one second, would be short for this recovery.
      await expect.poll(state, { timeout: 30_000 }).toBe('old undefined');
    }
  });

  test('refuses everyone but its page', async () => {
    const { port } = new URL(app.page.url());
    // This request sends the path and the headers as they are written, Host included. The body is
    // discarded, so that the socket is not held by unread data.
    const status = (headers: Record<string, string>, path = '/') =>
      new Promise((resolve, reject) =>
        request({ host: '127.0.0.1', port, path, headers }, (response) =>
          resolve(response.resume().statusCode),
        )
          .on('error', reject)
          .end(),
      );
    // The plain request is let in. The cases below differ from it in one header or in the path, so
    // the 403 comes from that difference.
    expect(await status({})).toBe(200);
    expect(await status({ host: `pellux.example:${port}` })).toBe(403);
    expect(await status({ origin: 'https://other.example' })).toBe(403);
    expect(await status({}, '/scheme?address=pellux-asset://x/script.js')).toBe(403);
    // The encoded slashes stand for /../../package.json, a path that leads out of the served
    // folder.
    expect(await status({}, '/..%2f..%2fpackage.json')).toBe(403);
  });

  test('is raised by a second start, which ends at once', async () => {
    const { windowId } = await app.cdp<{ windowId: number }>('Browser.getWindowForTarget');
    // Minimized first, so that a normal window at the end can be put down to the second start.
    await app.cdp('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
    const second = fork(entry, { env: { ...process.env, PELLUX_DATA_DIR: app.dataDir } });
    // Code 0 and no signal: the second process ended by itself, and without an error.
    expect(await once(second, 'exit')).toEqual([0, null]);
    const state = async () => {
      const { bounds } = await app.cdp<{ bounds: { windowState: string } }>('Browser.getWindowBounds', {
        windowId,
      });
      return bounds.windowState;
    };
    await expect.poll(state).toBe('normal');
  });
});

describe('what the page stored', () => {
  // One value goes under two keys, so reading back gives it twice, followed by the page's title.
  const store = (app: LaunchedApp, value: string) =>
    app.page.evaluate((text) => {
      localStorage.setItem('项目', text);
      localStorage.setItem('token', text);
    }, value);
  const stored = (app: LaunchedApp) =>
    app.page.evaluate(() => [localStorage.getItem('项目'), localStorage.getItem('token'), document.title]);

  // Asks the browser itself for its processes. When none is found the result is NaN, which
  // process.kill rejects with an error; a 0 would signal the whole process group of the test.
  async function browserProcess(app: LaunchedApp): Promise<number> {
    const session = await app.page.context().browser()?.newBrowserCDPSession();
    const { processInfo = [] } = (await session?.send('SystemInfo.getProcessInfo')) ?? {};
    return processInfo.find(({ type }) => type === 'browser')?.id ?? Number.NaN;
  }

  test('outlives a killed browser and a killed application, on any port', async () => {
    const dataDir = await mkdtemp(join(tmpdir(), 'pellux-test-'));
    let app = await launchApp({ entry, dataDir });
    // U+2028 was once a line end within JavaScript strings, and </script> ends an inline script. A
    // value written unescaped into a page's source would not come back whole.
    await store(app, '一 \u2028 </script>');
    const told: string[] = [];
    app.desktop.notify = (_title: string, text: string) => told.push(text);
    // Asked for before the kill, so that the new page cannot appear unnoticed.
    const nextPage = app.nextPage();
    process.kill(await browserProcess(app), 'SIGKILL');
    // The old page belonged to the dead browser; the copy keeps the process and takes the new
    // page.
    app = { ...app, page: await nextPage };
    await expect.poll(() => stored(app)).toEqual(['一 \u2028 </script>', '一 \u2028 </script>', 'ready 2']);
    expect(told).toEqual(['窗口意外关闭，已重新打开。']);
    // However long the machine took to come here, the next crash follows at once.
    const killBrowser = () => killChild(app, 'remote-debugging-pipe');
    app.process.on('message', ({ kind }: MessageToTest) => kind === 'ready' && killBrowser());
    killBrowser();
    // Code 1 sets giving up apart from an ordinary quit, which ends with 0.
    expect(await app.exited, 'it would go on like that').toBe(1);

    app = await launchApp({ entry, dataDir });
    await store(app, '二');
    const file = () => readFile(join(dataDir, 'page-storage.journal'), 'utf8');
    // The write must be on the disk before the application is killed. The journal has the value in
    // base64: the bytes E4 BA 8C of 二 become 5LqM.
    await expect.poll(file).toContain(Buffer.from('二').toString('base64'));
    // Looked up while the application lives, since afterwards there is nobody to ask. The browser
    // must not outlive it.
    const browser = await browserProcess(app);
    await app.kill();
    await expect.poll(() => processesOf(browser)).toEqual([]);

    app = await launchApp({ entry, dataDir });
    await expect.poll(() => stored(app)).toEqual(['二', '二', 'ready 2']);
    // Without it, the browser can start no page.
    killChild(app, 'type=zygote');
    // The crashed page cannot simply be started again in this browser, so the test waits for a new
    // one, asked for before the crash.
    const another = app.nextPage();
    app.cdp('Page.crash').catch(() => {});
    app = { ...app, page: await another };
    await expect.poll(() => stored(app)).toEqual(['二', '二', 'ready 2']);
    await app.quit();
    await removeDataDir(dataDir);
  });

  test('is kept aside when its file is damaged, and the user is told where', async () => {
    const dataDir = await mkdtemp(join(tmpdir(), 'pellux-test-'));
    await writeFile(join(dataDir, 'page-storage.journal'), 'damaged');
    const told: string[] = [];
    // Handed over at the launch, because the damaged file is met during the start, before
    // app.desktop could be changed.
    const desktop = { message: ({ text }: { text: string }) => told.push(text) };
    const app = await launchApp({ entry, dataDir, desktop });
    await expect.poll(() => told).toHaveLength(1);
    // The second line of the message is the path of the copy, and its content must be untouched.
    expect(await readFile(told[0].split('\n')[1], 'utf8')).toBe('damaged');
    await app.quit();
    await removeDataDir(dataDir);
  });

  test('stays open when the page wants to, but not for one who ends it in another way', async () => {
    const app = await launchApp({ entry });
    await app.page.evaluate(() => {
      addEventListener('pellux:close-wish', (event) => {
        // Preventing the event is how the page refuses to be closed; the title shows that it was
        // asked.
        event.preventDefault();
        document.title = '留下';
      });
    });
    await app.cdp('Page.close');
    await expect.poll(() => app.page.title()).toBe('留下');
    // An end that does not come cannot be polled for, so a wrong one gets half a second to show
    // itself in the notes.
    await sleep(500);
    expect(await notes(app.dataDir)).toEqual([`began ${app.process.pid}`]);
    // Quitting from outside goes through although the page still refuses the wish to close.
    expect(await app.quit()).toBe(0);
    await removeDataDir(app.dataDir);
  });

  test('includes its last writes when the window closes, and the end waits no longer than set', async () => {
    const app = await launchApp({ entry });
    await app.page.evaluate(() => {
      addEventListener('pellux:before-close', (event) => {
        const { waitUntil } = (event as CustomEvent<{ waitUntil(work: Promise<unknown>): void }>).detail;
        // The write comes 300 ms after the closing began, so it is in the journal only if the end
        // waited for this promise.
        waitUntil(
          new Promise((resolve) => setTimeout(resolve, 300)).then(() => localStorage.setItem('last', 'word')),
        );
        // Never settles. Without a limit on the waiting, the process would not end and the test
        // would hang.
        waitUntil(new Promise(() => {}));
      });
    });
    await app.cdp('Page.close');
    expect(await app.exited).toBe(0);
    expect(await readFile(join(app.dataDir, 'page-storage.journal'), 'utf8')).toContain('word');
    // One "ending" and one "ended", in this order, show an orderly end despite the unfinished
    // promise.
    expect(await notes(app.dataDir)).toEqual([`began ${app.process.pid}`, 'ending', 'ended']);
    await removeDataDir(app.dataDir);
  });
});

test('a restart gives way to a new process with the same data', async () => {
  const app = await launchApp({ entry });
  await app.page.evaluate(() => shellPage.connection.send([new TextEncoder().encode('restart')]));
  expect(await app.exited).toBe(0);
  // Three notes are from the old process, began, ending and ended; the fourth is the beginning of
  // the new one.
  await expect.poll(() => notes(app.dataDir)).toHaveLength(4);
  const [, , , began] = await notes(app.dataDir);
  // The new process is no child of the test and is known by its note alone: "began 4321" gives
  // 4321. Its own end adds two notes, which makes six, and only then may the folder go.
  process.kill(Number(began.replace('began ', '')), 'SIGTERM');
  await expect.poll(() => notes(app.dataDir)).toHaveLength(6);
  await removeDataDir(app.dataDir);
});
