/*
 * Plays the browser's side of the DevTools pipe with two in-memory streams. It reads the commands
 * that were sent, then answers them in small pieces and out of order.
 */
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { connectDevTools, type DevToolsMessage } from './devtools';

test('puts messages together from any pieces and gives them to the session they are for', async () => {
  const [toBrowser, fromBrowser] = [new PassThrough(), new PassThrough()];
  const devTools = connectDevTools(toBrowser, fromBrowser);
  const page = devTools.session('page');
  const heard: unknown[] = [];
  page.on('Page.event', (params) => heard.push(params));
  const [version, failure] = [devTools.send('Browser.getVersion'), page.send('Page.nothing')];

  // Sending writes at once, so both commands can be read here. The zero byte after the last leaves
  // an empty piece, which the filter drops.
  const sent = String(toBrowser.read()).split('\0').filter(Boolean);
  const [first, second] = sent.map((text) => JSON.parse(text) as DevToolsMessage);
  expect([first.sessionId, second.sessionId]).toEqual([undefined, 'page']);
  // The second command is answered first, so only the id can match an answer to its call.
  const answers = [
    { method: 'Page.event', sessionId: 'other', params: 0 },
    { method: 'Page.event', sessionId: 'page', params: '照片' },
    { id: second.id, sessionId: 'page', error: { message: 'unknown' } },
    { id: first.id, result: 'v1' },
  ];
  const bytes = Buffer.from(answers.map((answer) => `${JSON.stringify(answer)}\0`).join(''));
  // Every message is longer than seven bytes, so none arrives in one piece.
  for (let start = 0; start < bytes.length; start += 7) fromBrowser.write(bytes.subarray(start, start + 7));

  await expect(failure).rejects.toThrow('unknown');
  expect(await version).toBe('v1');
  // The event for the session `other` must not be heard here.
  expect(heard).toEqual(['照片']);

  // Still unanswered when the pipe closes, so it must fail instead of waiting forever.
  const late = devTools.send('Browser.getVersion');
  fromBrowser.destroy();
  await expect(late).rejects.toThrow('gone');
});
