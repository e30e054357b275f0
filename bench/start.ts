import { removeDataDir, startApp } from '../tests/support/app';
import { medianRow, type Benchmark } from './measure';

const RUNS = 7;

/** From the double click to the login page, on a data folder that is still empty. */
export const start: Benchmark = {
  name: 'start',
  title: 'Start',
  async measure() {
    const values = [];
    for (let run = 0; run < RUNS; run++) {
      const started = Date.now();
      const app = await startApp();
      const { result } = await app.cdp<{ result: { value: number } }>('Runtime.evaluate', {
        expression: `(${loginPainted})()`,
        awaitPromise: true,
      });
      values.push(result.value - started);
      await app.quit();
      await removeDataDir(app.dataDir);
    }
    return [medianRow('to the login page', values, 1500)];
  },
};

/** Runs in the page, whose first picture is the login page. Answers the time of day at which it stood there. */
async function loginPainted() {
  const nextFrame = () => new Promise(requestAnimationFrame);
  while (!document.querySelector('.login')) await nextFrame();
  const paints = () => performance.getEntriesByName('first-contentful-paint');
  while (paints().length === 0) await nextFrame();
  return performance.timeOrigin + paints()[0].startTime;
}
