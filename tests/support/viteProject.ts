/*
 * Writes a throwaway project into a new temporary folder: a Vite page in `web`, an HTTP server in
 * `server`, and a link to the installed packages beside both. The page shows what it fetches from
 * `/api`, which Vite passes on to the target named in its environment. The caller changes the
 * heading through the returned object and removes the folder by disposing of it.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

/** A small application as the model writes them: a Vite page, and a Node back end behind its `/api`. */
export function createViteProject(name: string) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), `${name}-`)));
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  write('web/package.json', JSON.stringify({ name: 'web', type: 'module', scripts: { dev: 'vite' }, devDependencies: { vite: '*' } }));
  write(
    'web/vite.config.js',
    `const target = process.env.VITE_API_PROXY_TARGET;
     export default { cacheDir: '.cache', server: { proxy: { '/api': { target, ws: false } } } };`,
  );
  write(
    'web/index.html',
    `<!doctype html><meta charset="utf-8"><title>${name}</title><link rel="icon" href="data:,"><h1></h1><p></p><script type="module" src="/main.js"></script>`,
  );
  // Accepting its own updates lets this module run again in place after `setHeading`, so the
  // orders are fetched anew without a full reload.
  const page = (heading: string) =>
    `document.querySelector('h1').textContent = '${heading}';
     document.querySelector('p').textContent = await fetch('/api/orders').then(answer => answer.text());
     console.error('页面里的错误 ' + import.meta.env.VITE_QIWU_CODE_DEV_TOKEN);
     import.meta.hot.accept();`;
  write('web/main.js', page(name));
  write('server/package.json', JSON.stringify({ name: 'server', scripts: { dev: 'node index.js' } }));
  write(
    'server/index.js',
    `process.on('SIGTERM', () => {}); // as servers that first finish their work, and never do
     require('http').createServer((question, answer) => answer.end('${name}的订单')).listen(process.env.PORT, '127.0.0.1');`,
  );
  // Resolved against the working directory, so the process has to start where `node_modules` lies.
  // Lookups from `web` and `server` climb up to this link.
  symlinkSync(resolve('node_modules'), join(root, 'node_modules'));
  return {
    root,
    setHeading: (heading: string) => write('web/main.js', page(heading)),
    // Takes the link away but not the packages behind it, and tries again while files are still in
    // use.
    [Symbol.dispose]: () => rmSync(root, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }),
  };
}
