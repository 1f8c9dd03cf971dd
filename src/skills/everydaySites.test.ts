import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { SkillRunResult } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { verdictOf } from '../../common/skill/verdict';
import { startSite } from '../../tests/support/site';
import type { SkillRunOptions } from './skillRun';
import { setUpRunner } from './testing/run';

// Small sites that behave as real ones do, and what was taught on them. Each row compares what the site's server received, and what the user is
// told, with what should have happened.

type Pages = Exclude<Parameters<typeof startSite>[0], (...args: never[]) => unknown>;
interface Row {
  pages: Pages;
  steps: BrowserSkillStep[];
  /** The requests below /do/, in order. */
  received: string[];
  /** The verdict's title and reason. */
  told: string | RegExp;
  options?: SkillRunOptions;
  rows?: object[];
  also?(result: SkillRunResult): unknown;
}

const send = (what: string) => `fetch('/do/' + ${what})`;
const click = (id: string, text: string, more: Partial<BrowserSkillStep> = {}): BrowserSkillStep => ({
  id,
  action: 'click',
  locator: { tag: 'button', text },
  waitForMs: 1500,
  ...more,
});
const inItem = (text: string) => ({ locator: { tag: 'button', text, scope: 'loopItem' as const } });
const open = (url: string, more: Partial<BrowserSkillStep> = {}): BrowserSkillStep => ({
  id: `open${url}`,
  action: 'navigate',
  url,
  ...more,
});
const loop = (body: string[], more: Partial<BrowserSkillStep> = {}): BrowserSkillStep => ({
  ...{ id: 'list', action: 'forEach', intent: '逐条处理', over: { css: 'li' }, waitForMs: 1500, body },
  ...more,
});
const read: BrowserSkillStep = { id: 'read', action: 'extract', locator: { css: 'b' }, collectInto: 'seen', outputMode: 'variable' };
const seen: BrowserSkillStep = { id: 'seen', action: 'assign', variable: 'result', sourceType: 'variable', sourceVariable: 'seen' };
const resultOf = ({ runTrace }: SkillRunResult) => JSON.parse(String(runTrace.at(-1)?.valuePreview));
const list = (names: string[], row: string, more = '') =>
  `<ul id=list></ul>${more}<script>let names = ${JSON.stringify(names)};
   const draw = () => { list.innerHTML = names.map(name => '<li><b>' + name + '</b>${row}</li>').join(''); }; draw();</script>`;
const counted = (from: number, count: number) => Array.from({ length: count }, (_, at) => `单号${String(from + at).padStart(4, '0')}`);

const rows: Record<string, Row> = {
  'a slow page is waited for before the next step types': {
    pages: {
      '/a': `<input id=n><button onclick="${send(`'a-' + n.value`)}">提交</button>`,
      '/b': { body: `<input id=n><button onclick="${send(`'b-' + n.value`)}">提交</button>`, delayMs: 2500 },
    },
    steps: [
      open('/a'),
      { id: 'one', action: 'input', locator: { css: '#n' }, value: '1' },
      click('send', '提交'),
      open('/b', { navigationTimeoutMs: 10_000 }),
      { id: 'two', action: 'input', locator: { css: '#n' }, value: '2' },
      click('again', '提交'),
    ],
    received: ['a-1', 'b-2'],
    told: '执行完成',
  },
  'a page that never comes fails the step': {
    pages: { '/a': `<button onclick="${send(`'a'`)}">提交</button>`, '/b': { delayMs: 60_000 } },
    steps: [open('/a'), open('/b', { navigationTimeoutMs: 1000 }), click('send', '提交')],
    received: [],
    told: '执行失败：网页没有打开，网站没有响应',
  },
  'what is read after a click comes from the page that it opens': {
    pages: Object.fromEntries(
      [1, 2, 3].map(at => [`/${at}`, { body: `<b>客户${at}</b><a href="/${at + 1}">下一条</a>`, delayMs: at > 1 ? 700 : 0 }]),
    ),
    steps: [
      open('/1'),
      read,
      { id: 'n1', action: 'click', locator: { text: '下一条' } },
      { ...read, id: 'r2' },
      { id: 'n2', action: 'click', locator: { text: '下一条' } },
      { ...read, id: 'r3' },
      seen,
    ],
    received: [],
    told: '执行完成',
    also: result => expect(resultOf(result)).toEqual(['客户1', '客户2', '客户3']),
  },
  'a branch looks at the page that a click opens': {
    pages: { '/a': '<a href="/b">去</a>', '/b': { body: `<button onclick="${send(`'b'`)}">新页面</button>`, delayMs: 500 } },
    steps: [
      open('/a'),
      { id: 'go', action: 'click', locator: { text: '去' } },
      { id: 'if', action: 'if', condition: { locator: { text: '新页面' } }, body: ['press'] },
      click('press', '新页面'),
    ],
    received: ['b'],
    told: '执行完成',
  },
  'rows that vanish when they are done don’t hide others': {
    pages: {
      '/a': list(['甲', '乙', '丙', '丁', '戊', '己'], '<button onclick="done(this)">通过</button>').replace(
        '</script>',
        `function done(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; names = names.filter(one => one !== name); setTimeout(draw, 100); }</script>`,
      ),
    },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: ['甲', '乙', '丙', '丁', '戊', '己'],
    told: '执行完成',
  },
  'rows that move up from the next page are processed before it is turned': {
    pages: {
      '/a': `<ul id=list></ul><script>let names = ${JSON.stringify(counted(1, 5))};
        const draw = () => { list.innerHTML = names.slice(0, 2).map(name => '<li><b>' + name + '</b> <button onclick="done(this)">通过</button></li>').join(''); }; draw();
        function done(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; names = names.filter(one => one !== name); draw(); }</script>`,
    },
    steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
    received: counted(1, 5),
    told: '执行完成',
  },
  'a row that moves up while most stay isn’t skipped': {
    pages: {
      '/a': `<ul id=list></ul><a onclick="at += 3; draw()">下一页</a><script>let at = 0, names = ${JSON.stringify(counted(1, 5))};
        const draw = () => { list.innerHTML = names.slice(at, at + 3).map(name => '<li><b class=' + (/[34]$/.test(name) ? 'due' : 'open') + '>' + name + '</b> <button onclick="done(this)">通过</button></li>').join(''); }; draw();
        function done(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; names = names.filter(one => one !== name); draw(); }</script>`,
    },
    steps: [
      open('/a'),
      loop(['if'], { until: { next: { text: '下一页' } } }),
      { id: 'if', action: 'if', condition: { locator: { css: '.due', scope: 'loopItem' } }, body: ['ok'] },
      click('ok', '通过', inItem('通过')),
    ],
    received: counted(3, 2),
    told: '执行完成',
  },
  'rows that change their status are processed once': {
    pages: {
      '/a': list(['甲', '乙'], '<button onclick="done(this)">通过</button>').replace(
        '</script>',
        `function done(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; names = names.map(one => (one === name ? one + ' 已通过' : one)); draw(); }</script>`,
      ),
    },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: ['甲', '乙'],
    told: '执行完成',
  },
  'pages that begin alike, with a pager above and below': {
    pages: {
      '/a': `<button class=next onclick="turn()">下一页</button><ul id=list></ul><button class=next onclick="turn()">下一页</button><script>
        let at = 0; const turn = () => { at++; list.innerHTML = [1, 2].map(row => '<li><b>关于杭州青岚茶业有限公司采购春季新茶及包装材料的申请单编号000' + at + row + '</b></li>').join('');
        for (const button of document.querySelectorAll('.next')) button.disabled = at === 3; }; turn();</script>`,
    },
    steps: [open('/a'), loop(['read'], { until: { next: { tag: 'button', text: '下一页' } } }), read, seen],
    received: [],
    told: '执行完成',
    also: result => expect(resultOf(result).map((text: string) => text.slice(-2))).toEqual(['11', '12', '21', '22', '31', '32']),
  },
  'a list that is too long is said to be cut': {
    pages: { '/a': list(counted(1, 203), '') },
    steps: [open('/a'), loop(['count']), { id: 'count', action: 'assign', variable: 'result', value: '{{loopIndex}}' }],
    received: [],
    told: '部分任务已完成：还有 3 条没有处理',
  },
  'an item that doesn’t exist': {
    pages: { '/a': list(['甲', '乙', '丙'], '<button>通过</button>') },
    steps: [open('/a'), loop(['ok'], { mode: 'nth', indexes: [9] }), click('ok', '通过', inItem('通过'))],
    received: [],
    told: '执行失败：步骤「逐条处理」执行失败：列表只有 3 条，没有第 9 条',
  },
  'every row is ticked, and every row’s file is downloaded': {
    pages: {
      '/a': list(
        ['甲', '乙'],
        `<input type=checkbox onchange="${send(`'tick-' + this.parentNode.innerText.trim().slice(0, 1)`)}"> <a class=get href="/file">下载</a>`.replaceAll(
          "'",
          "\\'",
        ),
      ),
      '/file': { body: 'a,b', headers: { 'content-disposition': 'attachment; filename="data.csv"' } },
    },
    steps: [
      open('/a'),
      loop(['tick', 'get']),
      { id: 'tick', action: 'check', locator: { css: 'input', scope: 'loopItem' } },
      { id: 'get', action: 'download', locator: { css: '.get', scope: 'loopItem' } },
    ],
    received: ['tick-甲', 'tick-乙'],
    told: '执行完成',
    also: ({ artifacts }) => expect(artifacts.map(({ name }) => name)).toEqual(['data.csv', 'data (1).csv']),
  },
  'files that a click downloads are kept': {
    pages: {
      '/a': '<a href="/file">导出</a>',
      '/file': { body: 'a,b', headers: { 'content-disposition': 'attachment; filename="data.csv"' }, delayMs: 300 },
    },
    steps: [open('/a'), { id: 'get', action: 'click', locator: { text: '导出' } }],
    received: [],
    told: '执行完成',
    also: ({ artifacts, outputDirectory }) =>
      expect([artifacts.map(({ name }) => name), readdirSync(outputDirectory)]).toEqual([['data.csv'], ['data.csv']]),
  },
  'a file downloaded in a row that then fails belongs to this row': {
    pages: {
      '/a': '<a href="/file">导出</a>',
      '/file': { body: 'a,b', headers: { 'content-disposition': 'attachment; filename="data.csv"' } },
    },
    steps: [
      open('/a'),
      { id: 'if', action: 'if', condition: { variable: 'n', operator: 'equals', value: '1' }, body: ['get', 'lost'] },
      { id: 'get', action: 'click', locator: { text: '导出' } },
      click('lost', '打印', { waitForMs: 1000 }),
    ],
    rows: [{ n: '1' }, { n: '2' }],
    received: [],
    told: '部分任务已完成：1 条成功，1 条失败',
    also: ({ batch }) => expect(batch?.items.map(({ artifactCount }) => artifactCount)).toEqual([1, 0]),
  },
  'a key whose field is missing doesn’t submit another form': {
    pages: { '/a': `<form onsubmit="${send(`'pay'`)}; return false"><input autofocus name=pay></form>` },
    steps: [open('/a'), { id: 'enter', action: 'key', key: 'Enter', locator: { placeholder: '搜索订单' }, waitForMs: 1000 }],
    received: [],
    told: /^执行失败：未找到要按键的输入框/,
  },
  'a key that opens a dialog of the page isn’t sent again': {
    pages: { '/a': `<input id=n onkeydown="${send(`'order'`)}; alert('已提交')">` },
    steps: [open('/a'), { id: 'enter', action: 'key', key: 'Enter', locator: { css: '#n' }, retryCount: 2 }],
    received: ['order'],
    told: '执行失败：点击后网页没有回应，可能有提示框在等待确认；已停止，避免重复点击',
  },
  'a missing button isn’t replaced by one that says more': {
    pages: { '/a': `<button onclick="${send(`'all'`)}">删除全部</button>` },
    steps: [open('/a'), click('del', '删除')],
    received: [],
    told: '执行失败：未能完成「点击「删除」」：页面上只有“删除全部”，请重新选择元素',
  },
  'a button with a count is still the button': {
    pages: { '/a': `<button onclick="${send(`'cart'`)}">购物车 (3)</button>` },
    steps: [open('/a'), click('cart', '购物车')],
    received: ['cart'],
    told: '执行完成',
  },
  'an option that is one of several possible ones isn’t chosen': {
    pages: { '/a': `<select onchange="${send('this.value')}"><option>请选择<option>杭州市<option>杭州市余杭区</select>` },
    steps: [open('/a'), { id: 'city', action: 'select', locator: { css: 'select' }, optionText: '杭州', waitForMs: 1000 }],
    received: [],
    told: /下拉框里没有要选的选项$/,
  },
  'a value that the page overwrites is typed again before it is saved': {
    pages: {
      '/a': `<input id=price><button onclick="${send('price.value')}">保存</button><script>setTimeout(() => { price.value = 268 }, 900)</script>`,
    },
    steps: [open('/a'), { id: 'price', action: 'input', locator: { css: '#price' }, value: '299' }, click('save', '保存')],
    received: ['299'],
    told: '执行完成',
  },
  'a page that keeps overwriting a value isn’t saved': {
    pages: {
      '/a': `<input id=price><button onclick="${send('price.value')}">保存</button><script>setInterval(() => { price.value = 268 }, 100)</script>`,
    },
    steps: [open('/a'), { id: 'price', action: 'input', locator: { css: '#price' }, value: '299' }, click('save', '保存')],
    received: [],
    told: /填写的内容被网页改掉了，已停止，避免提交错误的内容$/,
  },
  'of a field that is filled twice, the last text is saved': {
    pages: { '/a': `<input id=price><button onclick="${send('price.value')}">保存</button>` },
    steps: [
      open('/a'),
      { id: 'first', action: 'input', locator: { css: '#price' }, value: '268' },
      { id: 'second', action: 'input', locator: { css: '#price' }, value: '299' },
      click('save', '保存'),
    ],
    received: ['299'],
    told: '执行完成',
  },
  'an amount that the page formats is left alone': {
    pages: { '/a': `<input id=price onchange="this.value = '¥3,500.00'"><button onclick="${send('price.value')}">保存</button>` },
    steps: [open('/a'), { id: 'price', action: 'input', locator: { css: '#price' }, value: '3500' }, click('save', '保存')],
    received: ['¥3,500.00'],
    told: '执行完成',
  },
  'a date as spreadsheets write it': {
    pages: { '/a': `<input id=day type=date><button onclick="${send('day.value')}">保存</button>` },
    steps: [open('/a'), { id: 'day', action: 'input', locator: { css: '#day' }, value: '2026/12/6' }, click('save', '保存')],
    received: ['2026-12-06'],
    told: '执行完成',
  },
  'a message that was there before proves nothing': {
    pages: { '/a': `<p>红茶 已上架</p><button onclick="${send(`'up'`)}">上架</button>` },
    steps: [open('/a'), click('up', '上架'), { id: 'seen', action: 'verify', expectText: '已上架', timeoutMs: 500 }],
    received: ['up'],
    told: /^成果待确认：页面上没找到明确的成功提示，请人工确认是否达成/,
  },
  'one missed check of two is enough to ask': {
    pages: { '/a': '<p>已保存</p>' },
    steps: [
      open('/a'),
      { id: 'one', action: 'verify', intent: '订单号', expectText: '订单号', severity: 'confirm', timeoutMs: 500 },
      { id: 'two', action: 'verify', expectText: '已保存', severity: 'confirm', timeoutMs: 500 },
    ],
    received: [],
    told: '成果待确认：页面上没找到明确的成功提示，请人工确认是否达成（订单号）',
  },
  'skipped failures are told': {
    pages: { '/a': list(['甲', '乙'], '<button>通过</button>') },
    steps: [
      open('/a'),
      loop(['ok', 'lost']),
      click('ok', '通过', inItem('通过')),
      click('lost', '打印', { ...inItem('打印'), failurePolicy: 'continue', waitForMs: 1000 }),
    ],
    received: [],
    told: /^部分任务已完成：列表中的 2 条都没有完成；第 1 条：点击「打印」：未能完成/,
  },
  'a page that reports an error isn’t collected': {
    pages: { '/a': { status: 500, body: '<h1>出错了</h1>' } },
    steps: [open('/a'), { id: 'all', action: 'extract', sourceMode: 'page' }],
    received: [],
    told: '执行失败：网站返回了错误 500',
  },
  'an amount is compared as a number': {
    pages: { '/a': `<b>¥3,500.00</b><button onclick="${send(`'check'`)}">复核</button>` },
    steps: [
      open('/a'),
      { ...read, into: 'amount' },
      { id: 'if', action: 'if', condition: { variable: 'amount', operator: 'greaterThan', value: '2000' }, body: ['press'] },
      click('press', '复核'),
    ],
    received: ['check'],
    told: '执行完成',
  },
  'a row without its value fails alone': {
    pages: { '/a': `<input id=n><button onclick="${send('n.value')}">提交</button>` },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')],
    rows: [{ n: '1' }, {}, { n: '3' }],
    received: ['1', '3'],
    told: '部分任务已完成：2 条成功，1 条失败',
  },
};

const setup = setUpRunner();
test.concurrent.for(Object.entries(rows))('%s', async ([, row], { expect }) => {
  const { pages, steps, received, told, options, rows: batchRows, also } = row;
  const site = await startSite({ '/': '', ...pages });
  try {
    const { run } = await setup.open(`${site.origin}/`);
    const placed = steps.map(step => (step.url ? { ...step, url: site.origin + step.url } : step));
    const paramDefinitions = batchRows && { n: { required: true } };
    const spec = { params: { result: '' }, meta: { paramDefinitions }, ...(batchRows && { runtime: { batchRows } }) };
    const result = await run(placed, { captureSnapshots: false, domSnapshotPolicy: 'off', ...options }, spec);
    const { title, reason } = verdictOf(result);
    const sent = () => site.requests.flatMap(request => (request.includes('/do/') ? [decodeURIComponent(request.split('/do/')[1])] : []));
    expect([title, reason].filter(Boolean).join('：')).toEqual(typeof told === 'string' ? told : expect.stringMatching(told));
    await expect.poll(sent).toEqual(received);
    also?.(result);
  } finally {
    await site.close();
  }
});

test('a stopped batch tells which rows were done', async () => {
  const site = await startSite({ '/': `<input id=n><button onclick="${send('n.value')}">提交</button>` });
  const { run } = await setup.open(`${site.origin}/`);
  const stop = new AbortController();
  const steps: BrowserSkillStep[] = [{ id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')];
  const result = await run(
    steps,
    {
      signal: stop.signal,
      onProgress({ stage, result: entry }) {
        if (stage === 'trace-entry' && (entry as { batchItem?: number }).batchItem === 2) stop.abort();
      },
    },
    { runtime: { batchRows: [{ n: '1' }, { n: '2' }, { n: '3' }, { n: '4' }] } },
  );
  expect(result).toMatchObject({ status: 'stopped', summary: { outcome: { note: '1 条成功，1 条失败，2 条没有执行' } } });
  expect(result.batch).toMatchObject({
    ...{ total: 4, succeeded: 1, failed: 1, notBegun: 2 },
    items: [{ ok: true }, { ok: false, error: '执行到这一条时被停止，请核对后再决定是否重试' }, { notBegun: true }, { notBegun: true }],
  });
  await site.close();
});
