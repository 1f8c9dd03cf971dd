const pack = { name: 'app', version: '1.0.0', private: true, type: 'module' };
const scripts = { dev: 'node app.mjs', build: 'node --check app.mjs', start: 'node app.mjs' };

const program = `import { createReadStream, existsSync } from 'node:fs';
import { createServer } from 'node:http';

const page = new URL('./public/index.html', import.meta.url);
createServer((request, response) => {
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
