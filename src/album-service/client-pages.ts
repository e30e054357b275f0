import { html } from 'hono/html';
import { webPage, type Markup } from './page';
import type { PhotoCopies } from './photo-copies';

/** What an album's client sees. Photographs come first: nothing else has a colour of its own. */

export interface ShownAlbum {
  album_name: string;
  activity_start_time: string;
  activity_end_time: string;
  address: string;
  description: string;
}

export interface ShownPhoto extends Pick<PhotoCopies, 'ratio' | 'tint'> {
  record_id: number;
  file_name: string;
  /** In bytes. Null in a pack of an earlier version. */
  size: number | null;
}

/** Leads to the parts of the pack. */
type LinkTo = (path: string) => string;

const STYLE = html`<style>
  :root {
    --ground: light-dark(#fff, #141414);
    --edge: clamp(12px, 3vw, 40px);
  }
  .button {
    display: inline-flex;
    flex: none;
    align-items: center;
    justify-content: center;
    gap: 8px;
    height: 44px;
    padding: 0 20px;
    border: 0;
    border-radius: 22px;
    background: light-dark(#1c1c1c, #f2f2f2);
    color: light-dark(#fff, #141414);
    font: inherit;
    cursor: pointer;
  }
  .button:hover {
    opacity: 0.85;
  }
</style>`;

/** For what is said or asked in place of photos. */
export const wordsPage = (title: string, content: Markup) =>
  webPage(
    title,
    html`${STYLE}
      <style>
        body {
          display: grid;
          place-items: center;
          min-height: 100vh;
          min-height: 100dvh;
        }
        /* A little above the middle, where the keyboard of a phone leaves it in sight */
        main {
          box-sizing: border-box;
          width: min(400px, 100%);
          padding: 24px 24px 16vh;
          text-align: center;
        }
        h1 {
          margin-bottom: 12px;
          font-size: clamp(22px, 18px + 1vw, 28px);
          line-height: 1.4;
        }
        p {
          margin: 0;
          color: var(--text-dim);
        }
        form,
        .button {
          margin-top: 28px;
        }
      </style>
      <main>
        <h1>${title}</h1>
        ${content}
      </main>`,
  );

export const codePage = (albumName: string, typed: string, complaint: string) =>
  wordsPage(
    albumName,
    html`<style>
        input {
          box-sizing: border-box;
          width: 100%;
          height: 60px;
          padding: 0;
          border: 1px solid var(--line);
          border-radius: 8px;
          background: none;
          color: inherit;
          font: inherit;
          font-size: 24px;
          letter-spacing: 0.16em;
          text-align: center;
          text-transform: uppercase;
        }
        input:focus {
          border-color: var(--text);
          outline: 1px solid var(--text);
          outline-offset: -1px;
        }
        form p {
          min-height: 26px;
          margin: 8px 0;
          color: var(--danger);
        }
        form .button {
          width: 100%;
          margin: 0;
        }
      </style>
      <p>请输入摄影师给您的提取码</p>
      <form>
        <input
          name="code"
          value="${typed}"
          aria-label="提取码"
          aria-describedby="complaint"
          autocomplete="off"
          autocapitalize="characters"
          spellcheck="false"
          enterkeyhint="go"
          required
          autofocus
          onfocus="this.select()"
        />
        <p id="complaint" role="alert">${complaint}</p>
        <button class="button">查看照片</button>
      </form>`,
  );

export function overviewPage(album: ShownAlbum, photos: readonly ShownPhoto[], to: LinkTo) {
  const facts = [daysOf(album), album.address.trim(), `共 ${photos.length} 张照片`].filter(Boolean);
  const size = sizeText(photos);
  return webPage(
    album.album_name,
    html`${STYLE}
      <style>
        header {
          display: flex;
          flex-wrap: wrap;
          align-items: end;
          justify-content: space-between;
          gap: 20px 48px;
          padding: clamp(28px, 5vw, 64px) var(--edge) clamp(20px, 2.6vw, 36px);
        }
        header div {
          flex: 1 1 320px;
        }
        h1 {
          font-size: clamp(24px, 18px + 1.6vw, 40px);
          line-height: 1.3;
        }
        header p {
          margin: 8px 0 0;
          overflow-wrap: anywhere;
        }
        .words {
          max-width: 44em;
          white-space: pre-line;
        }
        .facts,
        .empty {
          color: var(--text-dim);
        }
        .facts {
          display: flex;
          flex-wrap: wrap;
          gap: 0 1.4em;
        }
        small {
          font-size: 13px;
          opacity: 0.7;
        }
        /* In rows of one height, each photo whole. A row's photos share what is left of its width. */
        .photos {
          --row: clamp(150px, 19.5vw, 300px);
          --gap: clamp(4px, 0.6vw, 8px);

          display: flex;
          flex-wrap: wrap;
          gap: var(--gap);
          padding: 0 var(--edge) var(--edge);
        }
        @media (width > 600px) {
          /* The last row keeps to the height of the others. */
          .photos::after {
            flex: 1e9 0 0;
            content: '';
          }
        }
        .photos:not(:has(> :nth-child(7))) {
          --row: clamp(150px, 30vw, 520px);
        }
        .photos a {
          flex: var(--ratio) 1 calc(var(--ratio) * var(--row));
          aspect-ratio: var(--ratio);
          overflow: hidden;
          border-radius: 2px;
          scroll-margin: 40vh;
        }
        .photos a:only-child {
          flex-grow: 0;
          flex-basis: calc(var(--ratio) * 76vh);
        }
        .photos:has(> :only-child) {
          justify-content: center;
        }
        .photos:has(> :only-child)::after {
          content: none;
        }
        img {
          display: block;
          width: 100%;
          height: 100%;
          object-fit: cover;
        }
        .empty {
          padding: 12vh var(--edge);
          text-align: center;
        }
      </style>
      <header>
        <div>
          <h1>${album.album_name}</h1>
          <p class="facts">${facts.map((fact) => html`<span>${fact}</span>`)}</p>
          ${album.description.trim() ? html`<p class="words">${album.description.trim()}</p>` : ''}
        </div>
        ${
          photos.length > 0
            ? html`<a class="button" href="${to('all')}">全部下载 ${size && html`<small>${size}</small>`}</a>`
            : ''
        }
      </header>
      ${
        photos.length > 0
          ? html`<main class="photos">
              ${photos.map(
                ({ record_id: id, file_name: name, ratio, tint }) =>
                  html`<a
                    id="p${id}"
                    href="${to('photos')}#p${id}"
                    title="${name}"
                    style="--ratio:${ratio.toFixed(4)};background:${tint}"
                    ><img loading="lazy" alt="${name}" src="${to(`small/${id}`)}"
                  /></a>`,
              )}
            </main>`
          : html`<p class="empty">这里暂时没有照片，请稍后再来看看。</p>`
      }`,
  );
}

/** All of them side by side: a finger, an arrow key or a press at the edge leads from one to the next. */
export function photosPage(album: ShownAlbum, photos: readonly ShownPhoto[], to: LinkTo) {
  // All were hidden since the client has seen the overview.
  if (photos.length === 0) return overviewPage(album, photos, to);
  const step = (other: ShownPhoto | undefined, name: string, side: 'before' | 'after'): Markup | '' =>
    other
      ? html`<a class="step ${side}" href="#p${other.record_id}" aria-label="${name}"
          ><svg viewBox="0 0 24 24"><path d="M15 5l-7 7 7 7" /></svg
        ></a>`
      : '';
  return webPage(
    album.album_name,
    html`${STYLE}
      <style>
        main {
          display: none;
          height: 100vh;
          height: 100dvh;
          overflow: auto hidden;
          scroll-snap-type: x mandatory;
          scrollbar-width: none;
        }
        figure {
          position: relative;
          display: grid;
          flex: 0 0 100%;
          grid-template: minmax(0, 1fr) auto / minmax(0, 1fr);
          margin: 0;
          scroll-snap-align: start;
          scroll-snap-stop: always;
        }
        /* The small one is there at once, and the large one comes in over it. */
        img {
          grid-area: 1 / 1;
          width: 100%;
          height: 100%;
          object-fit: contain;
        }
        figcaption {
          display: grid;
          grid-template-columns: minmax(max-content, 1fr) minmax(0, auto) minmax(max-content, 1fr);
          align-items: center;
          gap: 16px;
          padding: 8px var(--edge) max(8px, env(safe-area-inset-bottom));
          color: var(--text-dim);
          font-size: 13px;
          line-height: 1.4;
          text-align: center;
        }
        figcaption span {
          overflow: hidden;
          text-overflow: ellipsis;
          white-space: nowrap;
        }
        figcaption b {
          display: block;
          color: var(--text);
          font-weight: 500;
          font-variant-numeric: tabular-nums;
        }
        .back {
          justify-self: start;
          padding: 10px 0;
          color: inherit;
          font-size: 15px;
        }
        .button {
          justify-self: end;
          font-size: 15px;
        }
        .step {
          position: absolute;
          top: 0;
          bottom: 64px;
          display: none;
          place-items: center;
          width: 96px;
          color: #fff;
          opacity: 0;
          transition: opacity 0.15s;
        }
        .before {
          left: 0;
        }
        .after {
          right: 0;
          transform: scaleX(-1);
        }
        svg {
          width: 24px;
          padding: 12px;
          border-radius: 50%;
          background: rgb(0 0 0 / 45%);
          fill: none;
          stroke: currentcolor;
          stroke-width: 1.8;
        }
        @media (hover: hover) {
          .step {
            display: grid;
          }
          .step:hover,
          .step:focus-visible {
            opacity: 1;
          }
        }
      </style>
      <main>
        ${photos.map(
          ({ record_id: id, file_name: name }, index) =>
            html`<figure id="p${id}">
              <img loading="lazy" alt="" src="${to(`small/${id}`)}" />
              <img loading="lazy" alt="${name}" src="${to(`large/${id}`)}" />
              <figcaption>
                <a class="back" href="${to('')}#p${id}">全部照片</a>
                <span><b>${index + 1} / ${photos.length}</b>${name}</span>
                <a class="button" href="${to(`file/${id}`)}">下载</a>
              </figcaption>
              ${step(photos[index - 1], '上一张', 'before')} ${step(photos[index + 1], '下一张', 'after')}
            </figure>`,
        )}
      </main>
      <!-- Only now: photos at its beginning would be loaded before the one that was chosen. -->
      <style>
        main {
          display: flex;
        }
      </style>
      <script>
        const strip = document.querySelector('main');
        const shown = () => strip.children[Math.round(strip.scrollLeft / strip.clientWidth)];
        addEventListener('keydown', (event) => {
          const { previousElementSibling, nextElementSibling } = shown();
          const next = { ArrowLeft: previousElementSibling, ArrowRight: nextElementSibling }[event.key];
          if (next !== undefined) event.preventDefault();
          next?.scrollIntoView();
          if (event.key === 'Escape') shown().querySelector('.back').click();
        });
        // Whoever comes back finds the photo that they have left.
        document.getElementById(location.hash.slice(1))?.scrollIntoView();
        let rest;
        strip.addEventListener('scroll', () => {
          clearTimeout(rest);
          rest = setTimeout(() => history.replaceState(null, '', '#' + shown().id), 200);
        });
        // The way back leads to the overview, not through all photos.
        strip.addEventListener('click', (event) => {
          const step = event.target.closest('.step');
          if (!step) return;
          event.preventDefault();
          document.querySelector(step.hash).scrollIntoView();
        });
      </script>`,
  );
}

/** Such as 2026年5月1日 – 5月2日. */
function daysOf({ activity_start_time: start, activity_end_time: end }: ShownAlbum): string {
  const [first, last] = [start, end].map((text) => new Date(text));
  if (Number.isNaN(first.getTime())) return '';
  const dayOf = (date: Date) => `${date.getMonth() + 1}月${date.getDate()}日`;
  const days = last > first ? [first, last].map(dayOf) : [dayOf(first)];
  return `${first.getFullYear()}年${[...new Set(days)].join(' – ')}`;
}

function sizeText(photos: readonly ShownPhoto[]): string {
  let bytes = 0;
  for (const { size } of photos) {
    if (size === null) return '';
    bytes += size;
  }
  return bytes >= 1e9 ? `${(bytes / 1e9).toFixed(1)} GB` : `${Math.ceil(bytes / 1e6)} MB`;
}
