import { randomUUID } from 'node:crypto';
import type { Caller } from '../../company';
import { type Call, html, Refusal, Reply, type ServerKit } from '../../kit';
import { pictures } from './pictures';

/** The application that a ticket grants access to. */
interface Visited {
  id: string;
  name: string;
  version(): string;
}
type Visit = Visited & { member: string; team: string; expiresAt: number };

const ticketLifeMs = 60_000;
const tickets = new Map<string, Visit>();

/** Whether an ordinary browser is asking, not the product on the desktop. */
export const isBrowser = ({ request }: Pick<Call, 'request'>) => /Mozilla(?!.*Electron)/.test(request.headers['user-agent'] ?? '');

/** Makes a seeded path absolute. Seeds store only paths, because the server's port can change. */
export const ownAddress = (kit: ServerKit, address: string) => (address.startsWith('/') ? kit.origin() + address : address);

/** Like `ownAddress`, but on `localhost`, so that hosted pages don't share the product's browser storage. */
export const hostedAddress = (kit: ServerKit, address: string) =>
  address.startsWith('/') ? kit.origin().replace('127.0.0.1', 'localhost') + address : address;

/** Adds a single-use sign-in ticket for the caller to the address. */
export function withTicket(address: string, { member, team }: Caller, visited: Visited): string {
  for (const [ticket, { expiresAt }] of tickets) if (expiresAt < Date.now()) tickets.delete(ticket);
  const ticket = randomUUID();
  tickets.set(ticket, { ...visited, member: member.displayName, team: team.name, expiresAt: Date.now() + ticketLifeMs });
  const url = new URL(address);
  url.searchParams.set('ticket', ticket);
  return url.href;
}

/** Sample pages that stand in for hosted applications and for a team's own web site, and the pictures of the seeds. */
export function serveHostedPages(kit: ServerKit) {
  const visits = new Map<string, Visit>();

  kit.on('GET /hosted/apps/:id', ({ params, query, path, request }) => {
    const ticket = query.get('ticket') ?? '';
    const granted = tickets.get(ticket);
    if (granted?.id === params.id && granted.expiresAt > Date.now()) {
      tickets.delete(ticket);
      query.delete('ticket');
      const session = randomUUID();
      visits.set(session, granted);
      const location = query.size > 0 ? `${path}?${query}` : path;
      // In a browser the page is in a frame of another site.
      const cookie = `visit=${session}; Path=${path}; HttpOnly; SameSite=None; Secure; Partitioned`;
      return new Reply('', { status: 302, headers: { location, 'set-cookie': cookie } });
    }
    const visit = visits.get(/\bvisit=([\w-]+)/.exec(request.headers.cookie ?? '')?.[1] ?? '');
    if (visit?.id !== params.id) return page('登录已过期', html`<main><h1>登录已过期</h1><p>请从“AI应用”重新打开。</p></main>`, 401);
    return page(
      visit.name,
      html`<main><h1>${visit.name} <small>${visit.version()}</small></h1><p>${visit.member}，你好。这是为${visit.team}部署的示例页面。</p>
<label>工作记录<textarea placeholder="写点什么，切换到别的应用再回来，内容仍在"></textarea></label></main>`,
    );
  });

  kit.on('GET /hosted/site', () =>
    page(
      '门店知识库',
      html`<header><b>青岚茶业</b><nav><a href="#brew">冲泡标准</a><a href="#shelf">陈列规范</a></nav></header>
<main><h1>门店知识库</h1><h2 id="brew">冲泡标准</h2><p>龙井 3 克，85 ℃ 水 150 毫升，中投法，浸泡 90 秒。</p>
<h2 id="shelf">陈列规范</h2><p>当季新茶放在入口第一层，价签朝外，每周一核对效期。</p><label>留言<textarea></textarea></label></main>`,
    ),
  );

  kit.on('GET /hosted/pictures/:kind', ({ params, query }) => {
    const draw = pictures.get(params.kind);
    if (!draw) throw new Refusal(404, '没有这张图片', 'NOT_FOUND');
    const picture = draw(query.get('text') ?? '', Math.abs(Math.trunc(Number(query.get('look')))) || 0);
    return new Reply(String(picture), { headers: { 'content-type': 'image/svg+xml', 'cache-control': 'max-age=86400' } });
  });
}

const style = `body{margin:0;font:15px/1.7 system-ui,"Noto Sans CJK SC",sans-serif;color:#26332c;background:#f6f9f6}
header{display:flex;gap:32px;padding:14px 32px;background:#2f6b4f;color:#fff}nav{display:flex;gap:20px}a{color:inherit}
main{max-width:720px;margin:40px auto;padding:0 32px}h1{font-size:24px}h2{font-size:17px}small{font-size:14px;color:#5d6f65}
textarea{display:block;box-sizing:border-box;width:100%;height:120px;margin-top:6px;padding:10px;font:inherit;border:1px solid #c5d3ca;border-radius:8px}`;

function page(title: string, body: ReturnType<typeof html>, status = 200) {
  const document = `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><style>${style}</style>${html`<title>${title}</title>${body}`}</html>`;
  return new Reply(document, { status, headers: { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' } });
}
