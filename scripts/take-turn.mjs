import { createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

/**
 * Waits until no other process of this machine, whichever checkout it is from, holds the port. The lock goes away with
 * its process, however that ends. Answers how to give it back.
 */
export async function takeTurn(port, reasonToWait) {
  const lock = createServer();
  const isMine = () =>
    new Promise((resolve) => {
      lock.removeAllListeners();
      lock.once('error', () => resolve(false));
      lock.listen(port, '127.0.0.1', () => resolve(true));
    });
  if (!(await isMine())) {
    console.log(reasonToWait);
    do await sleep(300);
    while (!(await isMine()));
  }
  return () => lock.close();
}
