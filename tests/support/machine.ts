import { randomUUID } from 'node:crypto';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { signInTo, type TestService } from './album-service';
import { launchApp } from './app';
import { keepSession } from './sign-in';

/** The application at a machine of its own, where the user is signed in. */
export async function machineOf(service: TestService, phone: string) {
  const dataDir = await mkdtemp(join(tmpdir(), 'pellux-test-'));
  const deviceId = randomUUID();
  const user = await signInTo(service, deviceId, phone);
  await keepSession(dataDir, { token: user.token, user: { id: user.userId, phone } }, deviceId);
  const start = (env?: Record<string, string>) => launchApp({ dataDir, env: { ...service.env, ...env } });
  return { user, dataDir, start };
}
