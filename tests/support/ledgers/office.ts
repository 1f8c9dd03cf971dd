/*
 * Answers the requests of three ledger pages from records kept in memory. A request goes to
 * `answer`, which looks for a page, then for an operation named by method and path, and otherwise
 * passes the path to `installedFile`. Operations work on the variables inside one `createOffice`
 * call, so a change in one office doesn't show in another. What an operation accepts is also noted
 * in words, so a test can compare that list with what was done in the page.
 */
import { readFile } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { bundleModule } from '../bundle';
import type { Answer } from '../site';
import { installedFile } from '../taughtPages';

interface Order {
  id: number;
  code: string;
  customer: string;
  warehouse: string;
  quantity: number;
  state: '待审核' | '已审核';
  enabled: boolean;
}

/**
 * Two of the names begin with 云溪, so a search for that finds more than one customer. The array
 * itself is never changed, which lets `restart` hand it out again.
 */
const firstCustomers = ['青岚茶业', '云溪茶庄', '云溪茶具', '松风茶馆', '白鹭饮品'];
const warehouses = ['一号仓', '二号仓', '三号仓'];
/**
 * Builds new objects on each call, because operations change orders in place and `restart` needs
 * untouched ones. Index 4, for example, gives id 5, code CK20260005, 白鹭饮品, 二号仓, quantity 50, 已审核
 * (4 % 3 is 1) and enabled (4 is even).
 */
const firstOrders = () =>
  Array.from(
    { length: 12 },
    (_, index): Order => ({
      id: index + 1,
      code: `CK2026${String(index + 1).padStart(4, '0')}`,
      customer: firstCustomers[index % firstCustomers.length],
      warehouse: warehouses[index % warehouses.length],
      quantity: 10 * (index + 1),
      state: index % 3 === 1 ? '已审核' : '待审核',
      enabled: index % 2 === 0,
    }),
  );

const answerMs = 500;
const json = (value: unknown): Answer => ({
  body: JSON.stringify(value),
  headers: { 'content-type': 'application/json; charset=utf-8' },
  delayMs: answerMs,
});
const done = (data: unknown = null) => json({ code: 0, msg: 'ok', data });
/** Such systems refuse with the status of a success. */
const refused = (code: number, msg: string) => json({ code, msg, data: null });

/**
 * The server of a small ledger of deliveries, as office systems have them: data after half a second, refusals by `code`, sessions that expire.
 * Its pages are `/element-plus`, `/ant-design` and `/layui`.
 */
export function createOffice() {
  let orders = firstOrders();
  let customers = firstCustomers;
  let isSignedIn = true;
  /** What the server has accepted, in words. */
  let accepted: string[] = [];

  // Called once the change has been made; the reply carries no data, so a page has to load the
  // list again to see the result.
  const accept = (what: string) => {
    accepted.push(what);
    return done();
  };
  // The id is text when it comes from the query and may be a number when it comes from a JSON
  // body; `Number` makes both comparable. A missing id becomes NaN, which equals no order's id.
  const orderOf = ({ id }: { id?: unknown }) => orders.find(order => order.id === Number(id));

  // The input is typed as text, but values from a JSON body keep their own type. That is why the
  // operations convert quantities, ids and flags themselves.
  const operations: Record<string, (input: Record<string, string>, body: string) => Answer> = {
    'GET /api/orders'({ page = '1', size = '5', keyword = '', warehouse = '' }) {
      // Code and customer are joined, so the keyword may occur in either. An empty keyword or
      // warehouse excludes nothing, since any text includes the empty one.
      const found = orders.filter(order => `${order.code}${order.customer}`.includes(keyword) && order.warehouse.includes(warehouse));
      // Pages count from 1: page 3 of size 5 starts at index 10 and holds the last two of twelve
      // orders. `count` is taken before the cut, so that the page can work out how many pages
      // there are.
      const from = (Number(page) - 1) * Number(size);
      return json({ code: 0, msg: 'ok', count: found.length, data: found.slice(from, from + Number(size)) });
    },
    'GET /api/customers': ({ keyword = '' }) => done(customers.filter(name => name.includes(keyword))),
    'POST /api/orders'({ customer, warehouse, area, date, quantity, urgent, delivery, remark }) {
      // A quantity of 1000 still passes and 1001 is refused, before anything has been stored.
      if (Number(quantity) > 1000) return refused(5001, '库存不足，最多可出 1000 件');
      // `as const` keeps 待审核 as the literal that the type of `state` asks for, instead of widening
      // it to any text.
      const [id, state, enabled] = [orders.length + 1, '待审核', true] as const;
      orders.unshift({ id, code: `CK2026${String(id).padStart(4, '0')}`, customer, warehouse, quantity: Number(quantity), state, enabled });
      return accept(['新建', customer, warehouse, area, date, quantity, urgent, delivery, remark].join(' '));
    },
    'POST /api/approve'(input) {
      const order = orderOf(input);
      // An unknown id gets the same refusal as an order that has been approved already.
      if (!order || order.state === '已审核') return refused(5002, '该单据已审核，不能重复操作');
      order.state = '已审核';
      return accept(`通过 ${order.code}`);
    },
    'POST /api/remove'(input) {
      const order = orderOf(input);
      orders = orders.filter(one => one !== order);
      return accept(`删除 ${order?.code}`);
    },
    'POST /api/enable'(input) {
      const order = orderOf(input);
      // Both the boolean true and the text 'true' switch the order on; any other value switches it
      // off.
      if (order) order.enabled = String(input.enabled) === 'true';
      return accept(`${order?.enabled ? '启用' : '停用'} ${order?.code}`);
    },
    'POST /api/notes': input => accept(`跟进 ${orderOf(input)?.code} ${input.text}`),
    'POST /api/import': (_input, body) => accept(`导入 ${/filename="([^"]*)"/.exec(body)?.[1]}`),
    'GET /api/export'({ keyword = '', warehouse = '' }) {
      // Filters as the list does but doesn't cut out a page, so the export holds all the matching
      // orders.
      const found = orders.filter(order => `${order.code}${order.customer}`.includes(keyword) && order.warehouse.includes(warehouse));
      const body = ['单号,客户,数量', ...found.map(({ code, customer, quantity }) => [code, customer, quantity].join())].join('\n');
      // The byte order mark in front tells spreadsheet programs that the text is UTF-8; without
      // it, some show Chinese characters garbled.
      return {
        body: `\ufeff${body}`,
        headers: { 'content-type': 'text/csv', 'content-disposition': 'attachment; filename="deliveries.csv"' },
        delayMs: answerMs,
      };
    },
    'POST /api/sign-in'() {
      isSignedIn = true;
      return done();
    },
  };

  async function answer(request: IncomingMessage): Promise<Answer | undefined> {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://office');
    const page = pages[pathname];
    if (page) return page();
    const operation = operations[`${request.method} ${pathname}`];
    if (!operation) return installedFile(pathname);
    const body = await textOf(request);
    // Signing in has to stay possible here, or an expired session could never be renewed. Pages
    // and installed files have been answered further up, so they load without a session too.
    if (!isSignedIn && pathname !== '/api/sign-in') return refused(401, '登录已过期，请重新登录');
    // Fields of a JSON body replace query fields of the same name. A body that doesn't start with
    // a brace, such as an uploaded file, adds no fields and is passed on as raw text, in which the
    // import looks for the file name.
    return operation({ ...Object.fromEntries(searchParams), ...(body.startsWith('{') && JSON.parse(body)) }, body);
  }

  return {
    answer,
    // A function, because `restart` puts a new array in place of the old one, and a reference
    // taken earlier would go on showing the old entries.
    accepted: () => accepted,
    /** Ends the session: every further request is refused until the user has signed in again. */
    expire() {
      isSignedIn = false;
    },
    /** Adds a customer before the others. */
    addCustomer(name: string) {
      customers = [name, ...customers];
    },
    /** Adds an order, which the ledger shows first. */
    addOrder(code: string, customer: string) {
      // Copies a fresh first order, so the new one has quantity 10, is in 一号仓, waits for approval
      // and is enabled.
      orders.unshift({ ...firstOrders()[0], id: orders.length + 1, code, customer });
    },
    /** Switches an order on. */
    enable(code: string) {
      // `||=` leaves orders that are already on as they are, whatever their code.
      for (const order of orders) order.enabled ||= order.code === code;
    },
    /** Puts the first records back. */
    restart() {
      orders = firstOrders();
      customers = firstCustomers;
      accepted = [];
      isSignedIn = true;
    },
  };
}

/**
 * Deferred scripts run in document order once the page is parsed, so libraries must be listed
 * before the script that uses them.
 */
const document = (...files: string[]): Answer => {
  const load = (file: string) =>
    file.endsWith('.css') ? `<link rel="stylesheet" href="${file}">` : `<script defer src="${file}"></script>`;
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>出库台账</title>${files.map(load).join('')}<body>`;
};
const script = async (file: string): Promise<Answer> => ({
  body: await bundleModule(join(__dirname, file), 'ledger'),
  headers: { 'content-type': 'text/javascript' },
});

/**
 * Functions, so that bundling and reading happen when a page is asked for. `answer` may refer to
 * this table from above, since requests arrive after the module has been evaluated.
 */
const pages: Record<string, () => Answer | Promise<Answer>> = {
  '/element-plus': () =>
    document(
      '/libs/element-plus/dist/index.css',
      '/libs/vue/dist/vue.global.prod.js',
      '/libs/element-plus/dist/index.full.min.js',
      '/libs/element-plus/dist/locale/zh-cn.min.js',
      '/elementPlus.js',
    ),
  '/elementPlus.js': () => script('elementPlus.js'),
  '/ant-design': () => document('/antDesign.js'),
  '/antDesign.js': () => script('antDesign.tsx'),
  '/layui': () => document('/libs/layui/dist/css/layui.css', '/libs/layui/dist/layui.js', '/layui.js'),
  '/layui.js': () => script('layui.js'),
  '/sign-in': () => readFile(join(__dirname, 'signIn.html'), 'utf8'),
};

/**
 * Joins the raw chunks before decoding them: a Chinese character takes several bytes, and one
 * split between two chunks would be damaged if each were decoded alone.
 */
async function textOf(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  for await (const part of request) parts.push(part);
  return Buffer.concat(parts).toString();
}
