import { randomUUID } from 'node:crypto';
import { html } from 'hono/html';
import type { PanAuthorization } from '#shared/album-service-wire';
import { forUser, type Service } from './service';

const REQUEST_LIFETIME_MS = 10 * 60 * 1000;

/**
 * Binds an account to its cloud drive. The drive's side is played here as well: the page on which its user
 * grants access, in the place of the drive's own.
 */
export function serveCloudDrive(service: Service) {
  const { app, database, now } = service;
  const requests = new Map<string, { userId: number; madeAt: number }>();
  const bind = database.prepare('UPDATE users SET pan_bound = ? WHERE id = ?');
  const isBound = database.prepare<[number]>('SELECT pan_bound FROM users WHERE id = ?').pluck();

  app.get(
    '/pan/status',
    forUser(service, ({ userId }) => ({ bound: isBound.get(userId) === 1 })),
  );

  app.post(
    '/pan/unbind',
    forUser(service, ({ userId }) => {
      bind.run(0, userId);
    }),
  );

  app.post(
    '/pan/authorization',
    forUser(service, ({ userId }): PanAuthorization => {
      const request = randomUUID();
      requests.set(request, { userId, madeAt: now() });
      const address = service.address();
      return { authUrl: `${address}pan/authorize?request=${request}`, finishedUrl: `${address}pan/finished` };
    }),
  );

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
    const isAlive = waiting !== undefined && now() - waiting.madeAt < REQUEST_LIFETIME_MS;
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
}

function page(title: string, content: ReturnType<typeof html>) {
  return html`<!doctype html>
    <html lang="zh-CN">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width" />
        <title>${title}</title>
        <style>
          :root {
            color-scheme: light;
          }
          body {
            display: grid;
            place-content: center;
            min-height: 100vh;
            margin: 0;
            background: #f4f5f7;
            color: #1c1e21;
            font:
              15px/1.7 system-ui,
              'PingFang SC',
              'Microsoft YaHei',
              'Noto Sans SC',
              sans-serif;
          }
          main {
            box-sizing: border-box;
            width: min(420px, 100vw);
            padding: 36px;
            border-radius: 12px;
            background: #fff;
            box-shadow: 0 1px 3px #0002;
          }
          h1 {
            margin: 0 0 12px;
            font-size: 20px;
          }
          form {
            display: grid;
            gap: 10px;
            margin-top: 24px;
          }
          button {
            height: 40px;
            border: 1px solid #d5d8dd;
            border-radius: 8px;
            background: #fff;
            color: inherit;
            font: inherit;
            cursor: pointer;
          }
          .main {
            border-color: #1f6feb;
            background: #1f6feb;
            color: #fff;
          }
        </style>
      </head>
      <body>
        <main>
          <h1>${title}</h1>
          ${content}
        </main>
      </body>
    </html>`;
}
