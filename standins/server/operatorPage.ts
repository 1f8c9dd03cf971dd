/*
 * Builds an HTML page from sections that areas add, and turns its form posts into function calls.
 * Creating the page registers its two GET routes, while each action adds a POST route of its own.
 * An action answers with a redirect to the page, carrying its message in the query. Live sections
 * are fetched again one by one by the script in the page.
 */
import { type Call, html, type OperatorPage, Refusal, Reply, type ServerKit } from './kit';

interface Section {
  title: string;
  draw: Parameters<OperatorPage['section']>[1];
  live: boolean;
}

/** The operator page, for actions that no product screen offers: confirming a scan, ending a job, writing a notice. */
export function createOperatorPage(on: ServerKit['on']): OperatorPage {
  // A section's position is its identity in the anchors, the `data-live` attributes and the
  // refresh route. Sections may therefore only be appended; removing one would make open pages
  // load the wrong content.
  const sections: Section[] = [];
  const page = (content: string, type = 'text/html') =>
    new Reply(content, { headers: { 'content-type': `${type}; charset=utf-8`, 'cache-control': 'no-store' } });

  on('GET /operator', ({ query }) => page(drawPage(sections, query.get('notice') ?? '')));
  on('GET /operator/sections/:index', ({ params }) => {
    // An index that isn't a number becomes `NaN`, finds nothing and ends in the same 404 as one
    // out of range.
    const section = sections[Number(params.index)];
    if (!section) throw new Refusal(404, '没有这一部分');
    return page(String(section.draw()));
  });

  return {
    section: (title, draw, { live = false } = {}) => void sections.push({ title, draw, live }),
    action(path, run) {
      on(`POST /operator/${path}`, async ({ body, form }: Call) => {
        // Multipart posts arrive as `form` and URL-encoded ones as `body`; `run` gets a plain
        // object either way.
        const notice = await run(form ? Object.fromEntries([...form].map(([name, value]) => [name, String(value)])) : (body ?? {}));
        const location = `/operator${notice ? `?notice=${encodeURIComponent(notice)}` : ''}`;
        // After a 303 the browser loads the page with GET, so reloading doesn't run the action
        // again.
        return new Reply('', { status: 303, headers: { location } });
      });
    },
  };
}

/**
 * Titles and the notice are escaped by `html`, but the result of `draw` goes in as it is. A
 * section that returns a plain string must escape its own values.
 */
function drawPage(sections: Section[], notice: string): string {
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>开发服务器</title><style>${style}</style>
${html`<header><h1>开发服务器</h1><nav>${sections.map((section, index) => html`<a href="#part-${index}">${section.title}</a>`)}</nav></header>
${notice && html`<p class="notice" role="status">${notice}</p>`}`}
<main>${sections
    .map(({ title, draw, live }, index) => {
      const refresh = live ? ` data-live="${index}"` : '';
      return `<section id="part-${index}"><h2>${html`${title}`}</h2><div${refresh}>${draw()}</div></section>`;
    })
    .join('')}</main><script>${script}</script></html>`;
}

/**
 * The notice is removed from the address so that a reload doesn't show it again. Focus is checked
 * before and after the fetch, because the user may enter a field in the meantime, and a redraw
 * would discard the input. The new text is compared with the last text received, not with
 * `innerHTML`, which the browser may serialise differently; an unchanged section is left alone.
 */
const script = `
if (location.search) history.replaceState(null, '', location.pathname + location.hash);
setInterval(async () => {
  if (document.hidden) return;
  for (const part of document.querySelectorAll('[data-live]')) {
    if (part.contains(document.activeElement)) continue;
    const answer = await fetch('/operator/sections/' + part.dataset.live).catch(() => undefined);
    if (!answer || !answer.ok) continue;
    const text = await answer.text();
    if (!part.contains(document.activeElement) && part.last !== text) part.innerHTML = part.last = text;
  }
}, 2000);`;

/**
 * Inlined like the script, so the page needs no asset routes. Section markup from the areas relies
 * on these rules, for example the classes `quiet` and `soft` in the job list.
 */
const style = `
:root{color-scheme:light;--ink:#2b2320;--soft:#7a6d66;--line:#eadfd7;--accent:#b4552d}
*{box-sizing:border-box}body{font:15px/1.6 system-ui,"Noto Sans CJK SC",sans-serif;margin:0;color:var(--ink);background:#faf6f3}
header{background:#fffdfb;border-bottom:1px solid var(--line);padding:14px 28px;display:flex;gap:28px;align-items:baseline;flex-wrap:wrap}
h1{font-size:18px;margin:0}nav{display:flex;gap:18px;flex-wrap:wrap}a{color:var(--accent);text-decoration:none}a:hover{text-decoration:underline}
main{max-width:1080px;margin:24px auto;padding:0 20px;display:grid;gap:18px}
section{background:#fff;border:1px solid var(--line);border-radius:12px;padding:16px 22px 20px;scroll-margin-top:16px;min-width:0}h2{font-size:16px;margin:0 0 10px}
.notice{max-width:1040px;margin:18px auto -6px;padding:10px 22px;background:#eef7ef;border:1px solid #cfe5d2;border-radius:10px}
table{border-collapse:collapse;width:100%}th,td{text-align:left;padding:7px 12px 7px 0;border-bottom:1px solid var(--line);vertical-align:middle}th{color:var(--soft);font-weight:500;font-size:13px}
form{display:inline-flex;gap:8px;align-items:center;flex-wrap:wrap;margin:4px 0}input,textarea,select,button{font:inherit;padding:6px 11px;border:1px solid #d9cbc1;border-radius:8px;background:#fff;color:inherit}
textarea{width:100%;min-height:90px}button{background:var(--accent);border-color:var(--accent);color:#fff;cursor:pointer}button.quiet{background:#fff;color:var(--accent)}button:focus-visible,input:focus-visible,select:focus-visible{outline:2px solid var(--accent);outline-offset:2px}
pre{background:#f7f2ee;padding:12px;border-radius:8px;overflow:auto;max-height:420px}p{margin:6px 0}small,.soft{color:var(--soft)}code{background:#f7f2ee;padding:1px 6px;border-radius:5px}`;
