import { randomUUID } from 'node:crypto';
import { html } from 'hono/html';
import { page } from './page';
import type { RequestWork } from './requests';
import type { Service } from './service';

const REQUEST_LIFETIME_MS = 10 * 60 * 1000;

/**
 * Binds an account to its cloud drive. The drive's side is played here as well: the page on which its user
 * grants access, in the place of the drive's own.
 */
export function cloudDriveWork(service: Service) {
  const { app, database, ticks } = service;
  const requests = new Map<string, { userId: number; madeAt: number }>();
  const bind = database.prepare('UPDATE users SET pan_bound = ? WHERE id = ?');
  const isBound = database.prepare<[number]>('SELECT pan_bound FROM users WHERE id = ?').pluck();

  app.get('/pan/authorize', (c) =>
    c.html(
      page(
        '授权访问网盘',
        html`<p>Orvane Tavio 申请访问您的百度网盘，用于保存和交付相册成片。</p>
          <form method="post">
            <input type="hidden" name="request" value="${c.req.query('request') ?? ''}" />
            <button name="decision" value="grant" class="main">同意授权</button>
            <button name="decision" value="refuse">拒绝</button>
          </form>`,
      ),
    ),
  );

  app.post('/pan/authorize', async (c) => {
    const { request, decision } = await c.req.parseBody();
    const waiting = requests.get(String(request));
    requests.delete(String(request));
    const isAlive = waiting !== undefined && ticks() - waiting.madeAt < REQUEST_LIFETIME_MS;
    const granted = isAlive && decision === 'grant';
    if (granted) bind.run(1, waiting.userId);
    return c.redirect(`/pan/finished?result=${granted ? 'bound' : isAlive ? 'refused' : 'expired'}`, 303);
  });

  app.get('/pan/finished', (c) => {
    const texts: Record<string, string> = {
      bound: '授权成功',
      refused: '已取消授权',
      expired: '授权请求已过期',
    };
    const title = texts[c.req.query('result') ?? ''] ?? '授权已结束';
    return c.html(page(title, html`<p>您可以关闭此窗口，返回 Orvane Tavio。</p>`));
  });

  return {
    getPanBindStatus: (_, { userId }) => ({ bound: isBound.get(userId) === 1 }),
    unbindPan: (_, { userId }) => void bind.run(0, userId),
    authorizePan(_, { userId }) {
      const request = randomUUID();
      requests.set(request, { userId, madeAt: ticks() });
      const address = service.address();
      return { authUrl: `${address}pan/authorize?request=${request}`, finishedUrl: `${address}pan/finished` };
    },
  } satisfies Partial<RequestWork>;
}
