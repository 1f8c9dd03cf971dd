/**
 * Holds the text of a minimal Node web application: its manifests, its server program and a
 * generated start page. The code inside the strings runs in that application, not in this server.
 * `listPage` is separate from `smallService`, so whoever assembles the application must add a page
 * as `public/index.html`.
 */
const pack = { name: 'app', version: '1.0.0', private: true, type: 'module' };
/**
 * Kept apart from `pack` because the lock file repeats the package's own entry without the
 * scripts.
 */
const scripts = { dev: 'node app.mjs', build: 'node --check app.mjs', start: 'node app.mjs' };

/**
 * The request only chooses between two fixed page names, so `/anything` shows the index page.
 * `/healthz` is answered before the page is looked up and works even when no page exists. The
 * inner code joins strings with `+` because backticks would end this literal.
 */
const program = `import { createReadStream, existsSync } from 'node:fs';
import { createServer } from 'node:http';

createServer((request, response) => {
  const name = request.url.startsWith('/introduction.html') ? 'introduction' : 'index';
  const page = new URL('./public/' + name + '.html', import.meta.url);
  if (request.url === '/healthz') return response.end('ok');
  if (!existsSync(page)) return response.writeHead(404).end();
  response.setHeader('content-type', 'text/html; charset=utf-8');
  createReadStream(page).pipe(response);
}).listen(Number(process.env.PORT) || 3000, process.env.HOST || '0.0.0.0');
`;

/** The files of an application that shows its `public/index.html` and needs no package. */
export const smallService = {
  'package.json': JSON.stringify({ ...pack, scripts }, null, 2),
  'package-lock.json': JSON.stringify(
    { name: 'app', version: '1.0.0', lockfileVersion: 3, requires: true, packages: { '': pack } },
    null,
    2,
  ),
  'app.mjs': program,
};

/** A start page with a list that is stored in the visitor's browser. */
export const listPage = (title: string, colour: string) => `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  body { max-width: 40rem; margin: 4rem auto; padding: 0 1rem; font: 1rem/1.6 sans-serif }
  h1, button { color: ${colour} }
</style>
<h1>${title}</h1>
<form><input name="item" placeholder="添加一项" required> <button>添加</button></form>
<ul></ul>
<script>
  const list = document.querySelector('ul');
  const items = JSON.parse(localStorage.items || '[]');
  const draw = () => list.replaceChildren(...items.map(text => Object.assign(document.createElement('li'), { textContent: text })));
  document.querySelector('form').onsubmit = event => {
    event.preventDefault();
    items.push(event.target.item.value);
    localStorage.items = JSON.stringify(items);
    event.target.reset();
    draw();
  };
  draw();
</script>
`;
