import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { AuthSession } from '#shared/auth-types';
import { openDatabase } from '../../src/album-service/database';
import { createSessions } from '../../src/album-service/sessions';

const phone = '13800138000';

/** The application then starts with a session that its own album service knows. */
export async function signIn(dataDir: string) {
  // An earlier run is signed in already.
  if (existsSync(join(dataDir, 'page-storage.journal'))) return;
  const deviceId = randomUUID();
  const database = openDatabase(join(dataDir, 'album-service'));
  const { lastInsertRowid: id } = database
    .prepare('INSERT INTO users (phone, created_at) VALUES (?, ?)')
    .run(phone, Date.now());
  const token = createSessions(database, Date.now).start(Number(id), deviceId);
  database.close();
  await keepSession(dataDir, { token, user: { id: Number(id), phone } }, deviceId);
}

/** Of the application's next start. The service knows the device by its id. */
export async function keepSession(dataDir: string, session: AuthSession, deviceId: string) {
  const items = { 'orvane.auth.v1': JSON.stringify(session) };
  await mkdir(dataDir, { recursive: true });
  await writeFile(join(dataDir, 'device-id'), deviceId);
  // The application takes this form over, and encrypts the session.
  await writeFile(join(dataDir, 'page-storage.json'), JSON.stringify({ items, secrets: {} }));
}

/** As the window shows it. */
export async function readLoginCode(page: Page): Promise<string> {
  return /\d{6}/.exec(await page.getByText(/^验证码 \d{6}/).innerText())![0];
}
