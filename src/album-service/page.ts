import { html } from 'hono/html';

export type Markup = ReturnType<typeof html>;

/** Each page brings its own style, in the same colours and letters. */
export const webPage = (title: string, content: Markup) =>
  html`<!doctype html>
    <html lang="zh-CN">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, viewport-fit=cover" />
        <link rel="icon" href="data:," />
        <title>${title}</title>
        <style>
          :root {
            color-scheme: light dark;
            --ground: light-dark(#ebebeb, #1a1a1a);
            --surface: light-dark(#fff, #212121);
            --text: light-dark(#1c1c1c, #e9e9e9);
            --text-dim: light-dark(#5c5c5c, #a8a8a8);
            --line: light-dark(rgb(0 0 0 / 24%), rgb(255 255 255 / 19%));
            --accent: light-dark(#22727b, #7fc1c4);
            --accent-fill: light-dark(#22727b, #2a7880);
            --danger: light-dark(#b3261e, #f2a49d);
          }
          body {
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
          h1 {
            margin: 0;
            font-weight: 600;
            overflow-wrap: anywhere;
            text-wrap: balance;
          }
          a {
            color: var(--accent);
            text-decoration: none;
          }
          :focus-visible {
            outline: 2px solid var(--accent);
            outline-offset: 2px;
          }
        </style>
      </head>
      <body>
        ${content}
      </body>
    </html>`;

/** A few words, or a question, on a card in the middle of the window. */
export const page = (title: string, content: Markup) =>
  webPage(
    title,
    html`<style>
        body {
          display: grid;
          place-items: center;
          box-sizing: border-box;
          min-height: 100vh;
          min-height: 100dvh;
        }
        main {
          box-sizing: border-box;
          width: min(420px, 100% - 32px);
          margin: 16px 0;
          padding: 40px;
          border-radius: 10px;
          background: var(--surface);
        }
        h1 {
          margin-bottom: 12px;
          font-size: 20px;
          line-height: 1.5;
        }
        a:hover {
          text-decoration: underline;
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
        input,
        button {
          box-sizing: border-box;
          height: 44px;
          border: 1px solid var(--line);
          border-radius: 6px;
          background: none;
          color: inherit;
          font: inherit;
        }
        button {
          cursor: pointer;
        }
        .main {
          border: 0;
          background: var(--accent-fill);
          color: #fff;
        }
      </style>
      <main>
        <h1>${title}</h1>
        ${content}
      </main>`,
  );
