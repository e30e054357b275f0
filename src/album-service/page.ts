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
            color-scheme: light dark;
            --ground: light-dark(#ebebeb, #1a1a1a);
            --surface: light-dark(#fff, #212121);
            --text: light-dark(#1c1c1c, #e9e9e9);
            --text-dim: light-dark(#4a4a4a, #b4b4b4);
            --line: light-dark(rgb(0 0 0 / 24%), rgb(255 255 255 / 19%));
            --accent: light-dark(#22727b, #7fc1c4);
            --accent-fill: light-dark(#22727b, #2a7880);
          }
          body {
            display: grid;
            place-items: center;
            box-sizing: border-box;
            min-height: 100vh;
            margin: 0;
            background: var(--ground);
            color: var(--text);
            font:
              15px/1.7 system-ui,
              'PingFang SC',
              'Microsoft YaHei',
              'Noto Sans SC',
              sans-serif;
          }
          main {
            box-sizing: border-box;
            width: min(420px, 100% - 32px);
            padding: 40px;
            border-radius: 10px;
            background: var(--surface);
          }
          h1 {
            margin: 0 0 12px;
            font-size: 20px;
            font-weight: 600;
            overflow-wrap: anywhere;
          }
          /* Photographs lie on the ground on which they were judged. */
          body:has(.photos, .photo) {
            --ground: #141414;
            --surface: none;

            color-scheme: dark;
            place-items: start stretch;
          }
          main:has(.photos, .photo) {
            width: 100%;
            padding: 24px;
          }
          .photos {
            display: grid;
            grid-template-columns: repeat(auto-fill, minmax(min(200px, 40%), 1fr));
            gap: 8px;
            margin-top: 16px;
          }
          .photos a {
            aspect-ratio: 1;
            overflow: hidden;
            border-radius: 3px;
            background: #2b2b2b;
          }
          .photos img {
            width: 100%;
            height: 100%;
            object-fit: cover;
            /* Upright ones have their heads near the top. */
            object-position: 50% 10%;
          }
          /* From photo to photo, its links stay under the finger. */
          main:has(.photo) {
            display: grid;
            grid-template: auto minmax(0, 1fr) auto / minmax(0, 1fr);
            gap: 12px;
            height: 100vh;
            height: 100dvh;
            padding-block: 16px;
          }
          main:has(.photo) h1 {
            margin: 0;
            overflow: hidden;
            text-overflow: ellipsis;
            white-space: nowrap;
          }
          .photo img {
            width: 100%;
            height: 100%;
            object-fit: scale-down;
          }
          nav {
            display: flex;
            flex-wrap: wrap;
            gap: 8px 24px;
            color: var(--text-dim);
          }
          .photo + nav {
            justify-content: center;
          }
          nav .none {
            opacity: 0.4;
          }
          a {
            color: var(--accent);
            text-decoration: none;
          }
          a:hover {
            text-decoration: underline;
          }
          input {
            height: 40px;
            padding: 0 12px;
            border: 1px solid var(--line);
            border-radius: 5px;
            background: none;
            color: inherit;
            font: inherit;
          }
          ul {
            margin: 0;
            padding-left: 20px;
          }
          form {
            display: grid;
            gap: 12px;
            margin-top: 24px;
          }
          button {
            height: 40px;
            border: 1px solid var(--line);
            border-radius: 5px;
            background: none;
            color: inherit;
            font: inherit;
            cursor: pointer;
          }
          .main {
            border: 0;
            background: var(--accent-fill);
            color: #fff;
          }
          :focus-visible {
            outline: 2px solid var(--accent);
            outline-offset: 1px;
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
