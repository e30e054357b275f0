import { html } from 'hono/html';

/** What the service shows in a window of the application. */
export function page(title: string, content: ReturnType<typeof html>) {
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
            place-items: center;
            box-sizing: border-box;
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
            width: min(420px, 100%);
            padding: 36px;
            border-radius: 12px;
            background: #fff;
            box-shadow: 0 1px 3px #0002;
          }
          h1 {
            margin: 0 0 12px;
            font-size: 20px;
          }
          main:has(.photos, .photo) {
            align-self: start;
            width: min(1080px, 100%);
          }
          .photos {
            display: grid;
            grid-template-columns: repeat(auto-fill, minmax(150px, 1fr));
            gap: 8px;
            margin-top: 24px;
          }
          .photos a {
            aspect-ratio: 1;
            overflow: hidden;
            border-radius: 6px;
            background: #eceef1;
          }
          .photos img {
            width: 100%;
            height: 100%;
            object-fit: cover;
          }
          .photo img {
            display: block;
            max-width: 100%;
            max-height: calc(100vh - 190px);
            margin: 0 auto 16px;
          }
          nav {
            display: flex;
            flex-wrap: wrap;
            gap: 8px 20px;
          }
          a {
            color: #1f6feb;
            text-decoration: none;
          }
          a:hover {
            text-decoration: underline;
          }
          input {
            height: 40px;
            padding: 0 12px;
            border: 1px solid #d5d8dd;
            border-radius: 8px;
            font: inherit;
          }
          ul {
            margin: 0;
            padding-left: 20px;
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
