import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import { extname, join, resolve, sep } from 'node:path';
import { routes } from './routes.js';

const port = Number(process.env.PORT) || 3000;
const host = process.env.HOST || '0.0.0.0';
const pages = resolve(import.meta.dirname, '../dist');
const maxBodyBytes = 1024 * 1024;

const types = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
};

async function readBody(request) {
  const pieces = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    if (size > maxBodyBytes) throw Object.assign(new Error('提交的内容过大'), { status: 413 });
    pieces.push(piece);
  }
  try {
    return JSON.parse(Buffer.concat(pieces).toString() || '{}');
  } catch {
    throw Object.assign(new Error('提交的内容不是有效的 JSON'), { status: 400 });
  }
}

async function answerApi(request, response, url) {
  const reply = (status, value) => {
    response.writeHead(status, { 'content-type': types['.json'], 'cache-control': 'no-store' }).end(JSON.stringify(value));
  };
  try {
    const route = routes[`${request.method} ${url.pathname}`];
    if (!route) return reply(404, { error: '接口不存在' });
    const body = request.method === 'GET' ? undefined : await readBody(request);
    reply(200, await route({ query: url.searchParams, body, request }));
  } catch (error) {
    if (!error.status) console.error(error); // 使用者只看到概括的说明
    reply(error.status ?? 500, { error: error.status ? error.message : '服务器内部错误，请稍后重试' });
  }
}

/** 页面文件；找不到时返回首页，由页面自己的路由处理。 */
async function answerPage(request, response, url) {
  const asked = resolve(join(pages, decodeURIComponent(url.pathname)));
  const isFile = asked.startsWith(pages + sep) && (await stat(asked).catch(() => undefined))?.isFile();
  const file = isFile ? asked : join(pages, 'index.html');
  if (!(await stat(file).catch(() => undefined))) return response.writeHead(404).end('请先执行 npm run build');
  response.writeHead(200, {
    'content-type': types[extname(file)] ?? 'application/octet-stream',
    'cache-control': url.pathname.startsWith('/assets/') && isFile ? 'public, max-age=31536000, immutable' : 'no-cache',
    'x-content-type-options': 'nosniff',
  });
  if (request.method === 'HEAD') return response.end();
  createReadStream(file).pipe(response);
}

const server = createServer((request, response) => {
  const url = new URL(request.url, 'http://localhost');
  if (url.pathname === '/healthz') return response.end('ok');
  const answer = url.pathname.startsWith('/api/') ? answerApi : answerPage;
  answer(request, response, url).catch(() => response.writeHead(400).end());
});

server.listen(port, host, () => console.log(`服务已启动：http://127.0.0.1:${server.address().port}`));
process.on('SIGTERM', () => {
  server.close(() => process.exit(0));
  server.closeIdleConnections();
});
