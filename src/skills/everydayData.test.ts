/*
 * Checks that steps wait for data which a page fetches by script, since until it arrives the page
 * still shows its former content, which looks complete. Each entry describes pages with delayed
 * answers, the steps to run on them and what must come of it: the values read, the requests the
 * site receives and the message at the end. The delays are chosen so that a step acting at once
 * would take the old data, press an old button or skip a branch.
 */
import { expect } from 'vitest';
import { click, type EverydaySite, inItem, loop, open, read, resultOf, seen, send, testEverydaySites } from './testing/everydaySites';
import { setUpRunner } from './testing/run';

// Pages that get their data by script: while the answer is on its way, they still show what they showed before.

const fetched = (path: string) => `fetch('${path}').then(answer => answer.text()).then(text => { shown.innerHTML = text; })`;
/**
 * The name serves as the step's id and as the caption of the button, so each name may be asked for
 * only once in a flow.
 */
const asked = (name: string) => click(name, name);

/**
 * The keys say what is expected. `received` lists what the pages report through `send`: where the
 * branch waits for the stock, an empty list proves that 下单 wasn't pressed although 有货 was shown
 * for the first 2.5 seconds. `rows` makes a batch, whose values fill {{n}}.
 */
const sites: Record<string, EverydaySite> = {
  'what is read after a click is what the site answers to it': {
    pages: {
      '/a': `<p id=shown><b>旧数据</b></p>${['快', '慢', '很慢'].map(name => `<button onclick="${fetched(`/${encodeURIComponent(name)}`)}">${name}</button>`).join('')}`,
      ...Object.fromEntries(
        Object.entries({ 快: 300, 慢: 1500, 很慢: 4000 }).map(([name, delayMs]) => [
          `/${encodeURIComponent(name)}`,
          { body: `<b>${name}</b>`, delayMs },
        ]),
      ),
    },
    steps: [open('/a'), asked('快'), read, asked('慢'), { ...read, id: 'r2' }, asked('很慢'), { ...read, id: 'r3' }, seen],
    received: [],
    told: '执行完成',
    // The answers take 300, 1500 and 4000 ms, and the former text stays until each arrives.
    // Reading too early would give 旧数据 in place of 快, or 快 in place of 慢.
    also: result => expect(resultOf(result)).toEqual(['快', '慢', '很慢']),
  },
  'a record whose data comes late is read once it is there, and an empty field as empty': {
    pages: {
      '/a': `<p id=shown><b></b></p><script>setTimeout(() => ${fetched('/record')}, 100)</script>`,
      '/record': { body: '<b>张三</b>', delayMs: 2500 },
      '/b': '<p><b></b></p>',
    },
    steps: [
      ...[open('/a'), { ...read, waitForMs: 1000 }, open('/b'), { ...read, id: 'r2' }],
      ...[{ id: 'tab', action: 'tab' as const, command: 'new', url: '/a' }, { ...read, id: 'r3' }, seen],
    ],
    received: [],
    told: '执行完成',
    // The first record arrives about 2600 ms after loading (100 + 2500), well past the step's own
    // wait of 1000 ms. The second page asks for nothing, so its empty field is the true value and
    // must not be taken for a late one. The third read repeats the late case in a new tab.
    also: result => expect(resultOf(result)).toEqual(['张三', '', '张三']),
  },
  'a list that says it is empty until its rows come is not empty': {
    pages: {
      '/a': `<ul id=shown>暂无数据</ul><script>${fetched('/rows')}</script>`,
      '/rows': { body: ['1', '2'].map(name => `<li>${name}<button onclick="${send(name)}">通过</button></li>`).join(''), delayMs: 5000 },
    },
    steps: [open('/a'), loop(['ok'], { waitForMs: 15_000 }), { ...click('ok', '通过'), ...inItem('通过') }],
    received: ['1', '2'],
    told: /^执行完成/,
  },
  'a branch looks at the data that a page brings after it has opened': {
    pages: {
      '/a': `<p id=shown>有货</p><button onclick="${send(`'order'`)}">下单</button><script>${fetched('/stock')}</script>`,
      '/stock': { body: '缺货', delayMs: 2500 },
    },
    steps: [open('/a'), { id: 'if', action: 'if', condition: { text: '有货' }, body: ['order'] }, click('order', '下单')],
    received: [],
    told: '执行完成',
  },
  'a branch looks at the rows that a query brings': {
    pages: {
      '/a': `<p id=shown>暂无数据</p><button onclick="${fetched('/rows')}">查询</button><button onclick="${send(`'order'`)}">下单</button>`,
      '/rows': { body: '<b>缺货</b>', delayMs: 1500 },
    },
    steps: [open('/a'), asked('查询'), { id: 'if', action: 'if', condition: { text: '缺货' }, body: ['order'] }, click('order', '下单')],
    received: ['order'],
    told: '执行完成',
  },
  'what is read after typing is what the page has found': {
    pages: {
      '/a': `<input id=q oninput="setTimeout(() => ${fetched('/rows')}, 300)"><p id=shown><b>旧</b></p>`,
      '/rows': { body: '<b>新</b>', delayMs: 700 },
    },
    steps: [open('/a'), { id: 'q', action: 'input', locator: { css: '#q' }, value: '新' }, read, seen],
    received: [],
    told: '执行完成',
    // The page asks 300 ms after the typing and gets its answer 700 ms later, so 旧 stays visible
    // for about a second without any sign of work.
    also: result => expect(resultOf(result)).toEqual(['新']),
  },
  'what is ticked and downloaded after typing is what the page has found': {
    pages: {
      '/a': `<input id=q oninput="clearTimeout(window.timer); timer = setTimeout(() => { get.href = '/file?' + value; every.value = value; }, 700)">
        <input id=every type=checkbox value=all onchange="${send('value')}"><a id=get href="/file?all" onclick="${send(`href.split('?')[1]`)}">导出</a>`,
      '/file': { body: 'a,b', headers: { 'content-disposition': 'attachment; filename="data.csv"' } },
    },
    steps: [
      ...[open('/a'), { id: 'q', action: 'input' as const, locator: { css: '#q' }, value: 'tea' }],
      { id: 'every', action: 'check', locator: { css: '#every' } },
      ...[{ id: 'q2', action: 'input' as const, locator: { css: '#q' }, value: 'cup' }],
      { id: 'get', action: 'download', locator: { css: '#get' } },
    ],
    received: ['tea', 'cup'],
    told: '执行完成',
  },
  'a file that the page makes of an answer is kept, however long that takes': {
    pages: {
      '/a': `<button onclick="fetch('/rows').then(answer => answer.blob()).then(save)">导出</button><script>function save(file) {
        const link = document.createElement('a'); link.href = URL.createObjectURL(file); link.download = '订单.csv'; link.click(); }</script>`,
      '/rows': { body: 'a,b', delayMs: 17_000 },
    },
    steps: [open('/a'), asked('导出')],
    received: [],
    told: '执行完成',
    // No step asks for a file here. The page builds it from an answer that takes 17 seconds, so
    // the run has to stay open that long after its last click. The name comes from the link's
    // `download` attribute.
    also: ({ artifacts }) => expect(artifacts.map(({ name }) => name)).toEqual(['订单.csv']),
  },
  'after a query, the first row is one of its rows': {
    pages: {
      '/a': `<p id=shown><b>旧单</b> <button onclick="${send(`'old'`)}">通过</button></p><button onclick="${fetched('/rows')}">查询</button>`,
      '/rows': { body: `<b>新单</b> <button onclick="${send(`'new'`)}">通过</button>`, delayMs: 1500 },
    },
    steps: [open('/a'), asked('查询'), click('ok', '通过')],
    received: ['new'],
    told: '执行完成',
  },
  'a form that is checked before it is saved is saved before the next one is opened': {
    pages: {
      '/a': `<input id=n><button onclick="fetch('/check').then(() => ${send('n.value')})">提交</button>`,
      '/check': { delayMs: 700 },
    },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')],
    rows: [{ n: '1' }, { n: '2' }, { n: '3' }],
    received: ['1', '2', '3'],
    told: '执行完成：3 条全部执行成功',
  },
};

// The runner is made for this table alone; no other test here needs it.
testEverydaySites(setUpRunner(), sites);
