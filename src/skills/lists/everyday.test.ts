/*
 * Runs loops over small web pages whose lists behave as real ones do: records vanish, move up,
 * change their text, load late or count down. An entry pairs the pages' HTML and scripts with the
 * steps to run, the names that the pages are to send when their buttons are pressed, and the
 * message that the user is to get. The builders before the table make variants of a few kinds of
 * pages, and entries spread their result and then override what differs. At the end, one wait is
 * lengthened and the table is handed over together with the runner's setup.
 */
import { expect } from 'vitest';
import type { SkillRunResult } from '../../../common/skill/run';
import {
  click,
  counted,
  type EverydaySite,
  inItem,
  list,
  loop,
  open,
  read,
  resultOf,
  seen,
  send,
  testEverydaySites,
} from '../testing/everydaySites';
import { setUpRunner } from '../testing/run';
import { waitMs } from '../waitTimes';

/** The requests of three people, twice. */
const requests = (number: (at: number) => string) => [1, 2, 3, 4, 5, 6].map(at => `${['张三', '李四', '王五'][at % 3]} 出差 ${number(at)}`);

/** A list of pending work that shows the first few; what is done disappears. */
const vanishing = (
  names: string[],
  shown: number,
  more = '',
) => `<ul id=list></ul><p id=more></p><script>let names = ${JSON.stringify(names)};
  const draw = () => { more.textContent = ${more || "''"}; list.innerHTML = names.slice(0, ${shown}).map(name => '<li><b>' + name + '</b> ' + (name.includes('已通过') ? '' : '<button onclick="done(this)">通过</button>') + '</li>').join(''); }; draw();
  function done(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; names = names.filter(one => one !== name); draw(); }</script>`;

/** The same with cards, which the page uses again for other records, and an older task that repeats only their rows of buttons. */
const inCards = (names: string[], shown: number, more: object = {}): EverydaySite => ({
  pages: {
    '/a': `<div id=list>${'<div class=card><b></b><div class=foot><button onclick="done(this)">通过</button></div></div>'.repeat(shown)}</div>
      <script>let names = ${JSON.stringify(names)};
      const draw = () => [...list.children].forEach((card, at) => { if (names[at]) card.firstChild.textContent = names[at]; else card.remove(); }); draw();
      function done(button) { const name = button.closest('.card').firstChild.textContent; ${send('name')}; names = names.filter(one => one !== name); draw(); }</script>`,
  },
  steps: [open('/a'), loop(['ok'], { over: { css: '.foot' }, ...more }), click('ok', '通过', inItem('通过'))],
  received: names,
  told: '执行完成',
});

/** A list of `total` records that shows eight, and eight more each time that its page calls `more`. */
const growing = (total: number, script: string) => `<ul id=list></ul><script>
  let count = 0;
  const more = () => { for (let at = 0; at < 8 && count < ${total}; at++) list.insertAdjacentHTML('beforeend', '<li style="height: 150px"><b>' + ++count + '</b> <button onclick="done(this)">通过</button></li>'); };
  more();
  ${script}
  function done(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; }</script>`;

/** Twelve records that don't fit into the window and show how much time is left for them: each has `apart` seconds less than the one before. */
const countingDown = (nameOf: (at: number) => string, texts: string, apart: number): EverydaySite => {
  // `nameOf` gets the numbers 1 to 12, not 0 to 11. So `WX${1000 + at}` gives WX1001 to WX1012,
  // and names picked with `at % 3` begin with 李四 (1 % 3 = 1), followed by 王五 and 张三, each coming
  // four times. The array is both what the rows show and what has to be received, so a repeated
  // name is expected as often as it is shown. With 137 seconds between neighbours, two successive
  // rows of 李四 differ in their text only by their times, which are 3 * 137 = 411 seconds apart.
  const names = Array.from({ length: 12 }, (_, at) => nameOf(at + 1));
  // Puts the name into the first `<b>` of `texts`, as `replace` with a string changes just the
  // first match. The order in `texts` decides whether the time comes after the name or before it:
  // `<i></i> <b></b>` gives a row that begins with its time and has WX1001 behind it. The `<i>` is
  // still empty here, because the page's script fills it. The name and the button have to be
  // children of the same `li`, since `done` looks for the name in the button's parent. The `li`
  // needs no end tag: the next one closes it.
  const rows = names.map(
    name => `<li style="height: 150px">${texts.replace('<b>', `<b>${name}`)} <button onclick="done(this)">通过</button>`,
  );
  // `now` counts ticks, not real seconds, so a page that is too busy to run its interval shows
  // times that lag behind. The first `tick()` fills the empty `i` elements at once: with `now` at
  // 1, the first row has 3000 - 1 = 2999 seconds left and shows 00:49:59. With `apart` at 137, the
  // second shows 00:47:42 and the fourth 00:43:8, as seconds aren't padded. Times go to rows by
  // position, so each row needs exactly one `i`. A press only sends the name and leaves the row as
  // it is, so the page gives no sign of what is finished.
  return {
    pages: {
      '/a': `<ul>${rows.join('')}</ul><script>
        let now = 0;
        const timeLeft = at => 3000 - now - ${apart} * at;
        const tick = () => { now++; document.querySelectorAll('i').forEach((one, at) => { one.textContent = '00:' + Math.floor(timeLeft(at) / 60) + ':' + (timeLeft(at) % 60); }); };
        tick();
        setInterval(tick, 1000);
        function done(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; }</script>`,
    },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: names,
    told: '执行完成',
  };
};

/**
 * On pages of two, these make QJ0001 and QJ0002, then QJ0003 and QJ0004, then QJ0005 alone, so the
 * last page is shorter than the others. Entries rely on this split: a run that begins with the
 * second page is expected to send `numbered.slice(2)`, which leaves out exactly the first page.
 * Some also name single records in their scripts, such as QJ0003, whose press adds another record
 * on top, or QJ0004, which disappears together with QJ0003. Changing the texts, their number or
 * their order therefore changes what those entries show.
 */
const numbered = [1, 2, 3, 4, 5].map(at => `QJ000${at}`);
/**
 * No two of these are the same, but neither the person nor the number of days tells them apart:
 * the first and the fourth are both 张三 with 1 day, and differ only in 事假 and 病假. The first two
 * differ only in the person. A loop that took one of them for another would leave out a record or
 * send one twice. The order matters as well: the second page holds the entries at 2 and 3 of this
 * array, so choosing its records 2 and 1 has to send `unnumbered[3]` first, then `unnumbered[2]`.
 */
const unnumbered = ['张三 事假 1 天', '李四 事假 1 天', '王五 事假 2 天', '张三 病假 1 天', '李四 病假 2 天'];
/**
 * A stride of 2 takes the first of every two records. Where the records stay in order, these are
 * 1, 3 and 5, though the list shows its first page again after each press. Where finished ones
 * disappear, 1 and 4 are expected: once 1 has gone, 2, 3, 4 and 5 remain, so 3 moves up to the
 * first page and the second page begins with 4. Record 3 is then the one that the user is told
 * about as not processed. These steps replace those of `reminded`, whose pages have the same
 * buttons 催办 and 下一页.
 */
const remindEverySecond = [
  open('/a'),
  loop(['ok'], { mode: 'stride', stride: 2, until: { next: { text: '下一页' } } }),
  click('ok', '催办', inItem('催办')),
];
/** Five records on pages of two, each with a button that stays, and what follows a press. */
const reminded = (then: string, records = numbered, shown = 'names.slice(2 * page, 2 * page + 2)'): EverydaySite => ({
  pages: {
    '/a': `<ul id=list></ul><p id=total></p><button id=next onclick="page++; draw()">下一页</button><script>let page = 0, names = ${JSON.stringify(records)};
      const draw = () => {
        list.innerHTML = ${shown}.map(name => '<li><b>' + name + '</b> <button onclick="remind(this)">催办</button></li>').join('');
        next.disabled = 2 * page + 2 >= names.length;
      };
      draw();
      function remind(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; ${then}; }</script>`,
  },
  steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '催办', inItem('催办'))],
  received: records,
  told: '执行完成',
});

/** Pages of two records that only the time left tells apart: it runs in elements of its own, in a list that is drawn anew each second. */
const countingDownInPages = (then: string): EverydaySite => ({
  pages: {
    '/a': `<ul id=list></ul><button id=next onclick="page++; draw()">下一页</button><script>
      let page = 0, records = [1, 2, 3, 4, 5];
      const begunAt = Date.now();
      const timeLeft = record => 3000 - 137 * record - Math.floor((Date.now() - begunAt) / 1000);
      const draw = () => {
        list.innerHTML = records.slice(2 * page, 2 * page + 2).map(record => '<li>张三 剩余 <i>' + Math.floor(timeLeft(record) / 60) + '</i>:<i>' + timeLeft(record) % 60 + '</i> <button onclick="done(' + record + ')">通过</button>').join('');
        next.disabled = 2 * page + 2 >= records.length;
      };
      draw();
      setInterval(draw, 1000);
      function done(record) { ${send('record')}; ${then}; draw(); }</script>`,
  },
  steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
  received: ['1', '2', '3', '4', '5'],
  told: '执行完成',
});

/** A table whose records show their button once they are opened. The last one has none, but the next group does. */
const opening = (table: string): EverydaySite => ({
  pages: { '/a': table },
  steps: [
    open('/a'),
    loop(['open', 'ok'], { over: { css: '.record' } }),
    click('open', '展开', inItem('展开')),
    click('ok', '通过', inItem('通过')),
  ],
  received: ['甲', '乙'],
  told: /第 3 条：.*没有找到「通过」$/,
});

/** What a list's items have given. */
const valuesOf = ({ runTrace }: SkillRunResult) =>
  runTrace.flatMap(({ children = [] }) => children.flatMap(({ action, value }) => (action === 'extract' ? [value] : [])));

/** Reads four records on pages of two; something happens whenever the page is turned. */
const readInPages = (records: string[], meanwhile: string): EverydaySite => ({
  pages: {
    '/a': `<ul id=list></ul><p id=total></p><button id=next onclick="page++; ${meanwhile}; draw()">下一页</button><script>let page = 0, names = ${JSON.stringify(records)};
      const draw = () => {
        list.innerHTML = names.slice(2 * page, 2 * page + 2).map(name => '<li><b>' + name + '</b>').join('');
        total.textContent = '共 ' + names.length + ' 条';
        next.disabled = 2 * page + 2 >= names.length;
      };
      draw();</script>`,
  },
  steps: [open('/a'), loop(['read'], { until: { next: { text: '下一页' } } }), read],
  received: [],
  told: '执行完成',
  // Reading sends nothing, so `received` stays empty and only this comparison shows what the loop
  // has read. It checks order and repetition. With a record put on top at each turn, the second
  // page shows 乙 2 and 丙 3, and the third 丙 3 and 丁 4, yet each may be read just once, and the new
  // ones not at all. With two equal records 乙 2 and an unchanged total of 4, both have to be read.
  // The entry in which others finish records sets `also` to undefined, because there the loop
  // can't reach them all.
  also: result => expect(valuesOf(result)).toEqual(records),
});

/** A list of one item, and what its pager does. */
const paged = (
  turn: string,
) => `<ul><li>第 <b>1</b> 单 <button onclick="${send("document.querySelector('b').textContent")}">通过</button></ul>
  <button onclick="${turn}">下一页</button><script>const show = page => { document.querySelector('b').textContent = page; };</script>`;
/**
 * Shared by the entries that use `paged`, whose list has a single item. '1' is expected even where
 * the second page fails to open, since the item is processed before the pager is clicked. `told`
 * isn't part of it, because the outcomes differ: status 500 or 502 makes the loop fail, while 400
 * counts as the end of the list. The slow entry names its own `received` after the spread; placed
 * before it, that would be overwritten. Its pager is never switched off and brings '2' again at
 * the next click, which must not be sent a second time.
 */
const processed = {
  steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
  received: ['1'],
};

/** Records that are approved on a page of their own, which doesn't lead back. */
const withOwnPages = (names: string[], ownPage = '') => ({
  steps: [
    open('/a'),
    loop(['open', 'ok'], { until: { next: { text: '下一页' } } }),
    click('open', '审核', inItem('审核')),
    click('ok', '通过'),
  ],
  pages: {
    '/a': `<ul>${names.map(name => `<li><b>${name}</b> <button onclick="location = '/record?${name}'">审核</button>`).join('')}</ul><button>下一页</button>`,
    '/record': `<button onclick="${send('location.search.slice(1)')}">通过</button>${ownPage}`,
  },
  received: ['甲'],
});

/**
 * Each key says what its entry is about, and some continue the one before, such as 'the same,
 * where …' or 'nor when …', so they can only be understood in this order. A page is either its
 * HTML or an object with a status, headers, a body or a delay. Paths that begin with /do/ set the
 * answers to records that are sent, for sites that refuse them, lose the answer or are slow.
 * `told` is the whole message as a string, or a pattern where only a part matters. A loop names
 * the steps of its body by their ids, so these have to match.
 */
const sites: Record<string, EverydaySite> = {
  'a list whose page is left for good': {
    ...withOwnPages(['甲', '乙', '丙']),
    told: '部分任务已完成：步骤「逐条处理」执行失败：处理完一条后，网页离开了列表，还有 2 条没有处理',
  },
  'a list whose page is left for one with a list of its own': {
    ...withOwnPages(['甲', '乙'], '<ul><li>明细 <button>审核</button></ul>'),
    told: '部分任务已完成：步骤「逐条处理」执行失败：处理完一条后，网页离开了列表，还有 1 条没有处理',
  },
  'a list whose page is left with its last item, before its pages are turned': {
    ...withOwnPages(['甲']),
    told: '成果待确认：“逐条处理”可能没有成功（处理后网页离开了列表，没能翻到下一页），请人工确认',
  },
  'a list that comes back at another address': {
    pages: Object.fromEntries(
      ['/a', '/done'].map(path => [
        path,
        `<ul id=list></ul><script>const done = location.search.slice(1).split(',').filter(Boolean).map(decodeURIComponent);
          list.innerHTML = ['甲', '乙', '丙'].map(name => '<li><b>' + name + '</b> ' + (done.includes(name) ? '已通过' : '<button onclick="pass(this)">通过</button>')).join('');
          function pass(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}.then(() => { location = '/done?' + [...done, name]; }); }</script>`,
      ]),
    ),
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: ['甲', '乙', '丙'],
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
  'a list that loads more while it is scrolled is read to its end': {
    pages: {
      '/a': `<ul id=list></ul><p id=end>加载中</p><script>
        let count = 0;
        const more = () => { for (let at = 0; at < 20 && count < 50; at++) list.insertAdjacentHTML('beforeend', '<li style="height: 60px"><b>第' + ++count + '条</b></li>'); };
        more();
        let isBusy = false;
        new IntersectionObserver(([{ isIntersecting }]) => {
          if (!isIntersecting || isBusy || count === 50) return;
          isBusy = true;
          fetch('/more').then(() => { more(); isBusy = false; });
        }).observe(end);</script>`,
      '/more': { delayMs: 700 },
    },
    steps: [open('/a'), loop(['read']), read],
    received: [],
    told: '执行完成',
    // The page adds 20 records at a time, so it takes two more loads to get from 20 to 40 and then
    // to 50, where `count < 50` stops the last batch after ten. Each load waits 700 ms for its
    // answer, and the list looks complete meanwhile. A loop that took such a pause for the end
    // would return 20 or 40 values here. Comparing the whole array also shows that none is read
    // twice when the list has grown. The index is one lower than the record's number, because the
    // page increases `count` before it writes it: 第1条 is at 0.
    also: result => expect(valuesOf(result)).toEqual(Array.from({ length: 50 }, (_, at) => `第${at + 1}条`)),
  },
  'a list that loads more while it is scrolled is processed to its end, without what the processing adds': {
    pages: {
      '/a': `<ul id=list></ul><p id=end>加载中</p><script>
        let count = 0;
        const add = name => list.insertAdjacentHTML('beforeend', '<li style="height: 200px"><b>' + name + '</b> <button onclick="copy(this)">复制</button></li>');
        const more = () => { for (let at = 0; at < 5 && count < 12; at++) add(++count); };
        more();
        new IntersectionObserver(([{ isIntersecting }]) => { if (isIntersecting) setTimeout(more, 100); }).observe(end);
        function copy(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; add(name + ' 副本'); }</script>`,
    },
    steps: [open('/a'), loop(['ok']), click('ok', '复制', inItem('复制'))],
    received: Array.from({ length: 12 }, (_, at) => `${at + 1}`),
    told: '执行完成',
  },
  'a list that waits a while before it loads more is processed to its end': {
    pages: {
      '/a': growing(
        24,
        `let timer;
        onscroll = () => { clearTimeout(timer); if (innerHeight + scrollY > document.body.scrollHeight - 200) timer = setTimeout(() => fetch('/more').then(more), 600); };`,
      ),
      '/more': { delayMs: 200 },
    },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: Array.from({ length: 24 }, (_, at) => `${at + 1}`),
    told: '执行完成',
  },
  'a list that a busy page loads late, from a slow site, is processed to its end': {
    pages: {
      '/a': growing(
        16,
        `onscroll = () => {
          onscroll = null;
          for (const end = Date.now() + 6000; Date.now() < end; );
          setTimeout(() => fetch('/more').then(more), 3000);
        };`,
      ),
      '/more': { delayMs: 3500 },
    },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: Array.from({ length: 16 }, (_, at) => `${at + 1}`),
    told: '执行完成',
  },
  'a long list whose records count down the time left is processed to its end': countingDown(at => `张${at}`, '<b></b> 剩余 <i></i>', 0),
  'one whose records have a time of their own before their number is, too': countingDown(at => `WX${1000 + at}`, '<i></i> <b></b>', 137),
  'one whose records also have the same names is, too': countingDown(at => ['张三', '李四', '王五'][at % 3], '<b></b> 剩余 <i></i>', 137),
  'pages of records that only the time left tells apart are processed to their end': countingDownInPages(''),
  'the same, where finished ones disappear': countingDownInPages('records = records.filter(one => one !== record)'),
  'the same, where finished ones move to the end': countingDownInPages('records.push(...records.splice(records.indexOf(record), 1))'),
  'a list that draws only what is in view is processed to its end': {
    pages: {
      '/a': `<div id=box style="height: 90px; overflow: auto"><ul id=all style="height: 300px; position: relative; margin: 0"></ul></div><script>
        const draw = () => {
          const first = Math.floor(box.scrollTop / 30);
          all.innerHTML = [0, 1, 2].map(at => first + at).filter(at => at < 10).map(at =>
            '<li style="position: absolute; top: ' + at * 30 + 'px"><b>' + (at + 1) + '</b> <button onclick="done(this)">通过</button></li>').join('');
        };
        box.onscroll = () => requestAnimationFrame(draw);
        draw();
        function done(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; }</script>`,
    },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: Array.from({ length: 10 }, (_, at) => `${at + 1}`),
    told: '执行完成',
  },
  'a list that draws only what is in view is read up to the limit': {
    pages: {
      '/a': `<div id=box style="height: 900px; overflow: auto"><ul id=all style="height: 15000px; position: relative"></ul></div><script>
        const draw = () => {
          const first = Math.floor(box.scrollTop / 30);
          all.innerHTML = Array.from({ length: Math.min(32, 500 - first) }, (_, at) => first + at).map(at =>
            '<li style="position: absolute; top: ' + at * 30 + 'px"><b>第' + (at + 1) + '条</b></li>').join('');
        };
        box.onscroll = () => requestAnimationFrame(draw);
        draw();</script>`,
    },
    steps: [open('/a'), loop(['read']), read],
    received: [],
    told: '部分任务已完成：后面还有更多内容没有处理',
    // There are 500 rows of 30 px, which make the 15000 px of the inner list, but at most 32 of
    // them exist at a time: the 30 that fit into 900 px and two more. So 200 values can't come
    // from one look at the page; they take at least seven positions of the scrolled box, whose
    // rows partly overlap. The exact array shows that overlapping rows are read once and that none
    // between two positions is left out. The loop stops after 200, as it does with the list of 203
    // further below, and the message has to say that more follows.
    also: result => expect(valuesOf(result)).toEqual(Array.from({ length: 200 }, (_, at) => `第${at + 1}条`)),
  },
  'the row that comes below a record once it is opened belongs to it, unlike the heading of the next group': opening(`<table>
    ${['甲', '乙', '丙'].map(name => `<tr class=record><td>${name}<td><button onclick="open${name}(this)">展开</button>`).join('')}
    <tr><td colspan=2>二组 <button onclick="${send(`'group'`)}">通过</button></table><script>
    const details = button => { const row = button.closest('tr'), name = row.cells[0].textContent;
      row.insertAdjacentHTML('afterend', '<tr><td colspan=2><button>通过</button>'); row.nextSibling.onclick = () => ${send('name')}; };
    const [open甲, open乙, open丙] = [details, details, () => {}];</script>`),
  'so does one that was there before, if it is marked as expanded': opening(`<table>
    ${['甲', '乙'].map(name => `<tr class=record><td>${name}<td><button onclick="closest('tr').nextSibling.hidden = false">展开</button></tr><tr class=expanded-row hidden><td colspan=2><button onclick="${send(`'${name}'`)}">通过</button></tr>`).join('')}
    <tr class=record><td>丙<td><button>展开</button></tr><tr><td colspan=2>二组 <button onclick="${send(`'group'`)}">通过</button></table>`),
  'items whose details open in other tabs': {
    pages: {
      '/a': list(['甲', '乙', '丙'], '', '<button onclick="names = [\'丁\']; draw()">下一页</button>'),
      '/detail': `<ul><li><b>明细</b></li></ul><button onclick="${send(`'saved' + location.search`)}">保存</button><h1>明细</h1>`,
    },
    steps: [
      open('/a'),
      loop(['read', 'view', 'save'], { until: { next: { text: '下一页' } } }),
      read,
      { id: 'view', action: 'tab', command: 'new', url: '/detail?{{loopIndex}}' },
      click('save', '保存'),
      { id: 'there', action: 'extract', locator: { css: 'h1' }, collectInto: 'seen', outputMode: 'variable' },
      seen,
    ],
    received: ['saved?1', 'saved?2', 'saved?3', 'saved?4'],
    told: '执行完成',
    // The first four values come from the loop, and the last from the `h1` that the step `there`
    // reads once the loop is over. That heading exists only on the detail page, so the run has to
    // be on a detail tab by then. Within the loop, each item has to be read from the list's own
    // tab again, although the detail page has a list too, with 明细 in a `b`; reading that one would
    // put 明细 between the names. `received` shows that the index goes on over the pages: 丁, the
    // first item of the second page, is number 4.
    also: result => expect(resultOf(result)).toEqual(['甲', '乙', '丙', '丁', '明细']),
  },
  'records that are done already are passed over, and the user is told': {
    pages: {
      '/a': `<ul>${['甲', '乙', '丙'].map(name => `<li><b>${name}</b> ${name === '乙' ? '已通过' : `<button onclick="${send("this.parentNode.querySelector('b').textContent")}">通过</button>`}`).join('')}</ul>`,
    },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: ['甲', '丙'],
    told: /跳过了 1 条/,
  },
  'a list in which no record has the button is no success': {
    pages: { '/a': '<ul><li>甲 已通过<li>乙 已通过</ul>' },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: [],
    told: /都没有找到要操作的内容/,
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
  'somebody’s next request isn’t taken for the finished one': {
    pages: { '/a': vanishing(['QJ0001 张三 13800001111', 'QJ0002 李四 13900002222', 'QJ0003 张三 13800001111'], 2) },
    steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
    received: ['QJ0001 张三 13800001111', 'QJ0002 李四 13900002222', 'QJ0003 张三 13800001111'],
    told: '执行完成',
  },
  'nor is it when requests have no numbers': {
    pages: { '/a': vanishing(['张三 事假 1 天', '李四 事假 1 天', '张三 病假 2 天'], 2) },
    steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
    received: ['张三 事假 1 天', '李四 事假 1 天', '张三 病假 2 天'],
    told: '执行完成',
  },
  'nor when only their dates differ': {
    pages: {
      '/a': vanishing(
        requests(at => `2025-12-0${at}`),
        2,
      ),
    },
    steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
    received: requests(at => `2025-12-0${at}`),
    told: '执行完成',
  },
  'nor when only their amounts differ, in a list that gets shorter': {
    pages: {
      '/a': vanishing(
        requests(at => `${at}50 元`),
        2,
        "'共 ' + names.length + ' 条'",
      ),
    },
    steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
    received: requests(at => `${at}50 元`),
    told: '执行完成',
  },
  'without further pages, what moves up is left, and the user is told': {
    pages: { '/a': vanishing(counted(1, 5), 2) },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: counted(1, 2),
    told: '执行完成：后来移到本页的 2 条没有处理',
  },
  'the row that says that a table is empty is no record': {
    pages: {
      '/a': `<table><tbody id=rows></table><script>let names = ${JSON.stringify(counted(1, 3))};
        const draw = () => { rows.innerHTML = names.slice(0, 2).map(name => '<tr><td>' + name + '<td><button onclick="done(this)">通过</button>').join('') || '<tr><td colspan=2>暂无数据'; }; draw();
        function done(button) { const name = button.closest('tr').cells[0].textContent; ${send('name')}; names = names.filter(one => one !== name); draw(); }</script>`,
    },
    steps: [open('/a'), loop(['ok'], { over: { css: 'tr' }, until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
    received: counted(1, 3),
    told: '执行完成',
  },
  'unless that is finished already': {
    pages: { '/a': vanishing(['甲', '乙', '丙 已通过', '丁 已通过'], 2) },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: ['甲', '乙'],
    told: '执行完成',
  },
  'a table that is sorted anew after each change': {
    pages: {
      '/a': `<ul id=list></ul><script>let rows = [['龙井', 5], ['普洱', 6], ['毛尖', 7]];
        const draw = () => { rows.sort((one, other) => one[1] - other[1]); list.innerHTML = rows.map(([name, stock]) => '<li><b>' + name + '</b> 库存 ' + stock + ' <button onclick="add(this)">补货</button></li>').join(''); }; draw();
        function add(button) { const row = rows.find(([name]) => name === button.parentNode.querySelector('b').textContent); ${send('row[0]')}; row[1] += 10; draw(); }</script>`,
    },
    steps: [open('/a'), loop(['add']), click('add', '补货', inItem('补货'))],
    received: ['龙井', '普洱', '毛尖'],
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
  'records that vanish, with their buttons in a table of their own': {
    pages: {
      '/a': `<div style="display: flex"><table><tbody id=names></table><table><tbody id=buttons></table></div><script>let rows = ${JSON.stringify(numbered)};
        const draw = () => {
          names.innerHTML = rows.slice(0, 2).map(name => '<tr style="height: 40px"><td>' + name).join('');
          buttons.innerHTML = rows.slice(0, 2).map(name => '<tr style="height: 40px"><td><button onclick="done(\\'' + name + '\\')">通过</button>').join('');
        };
        draw();
        function done(name) { ${send('name')}; rows = rows.filter(one => one !== name); draw(); }</script>`,
    },
    steps: [open('/a'), loop(['ok'], { over: { css: 'tr' }, until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
    received: numbered,
    told: '执行完成',
  },
  'records that vanish, of which a task repeats only the buttons': inCards(counted(1, 4), 4),
  'such records, with others that take their places': inCards(counted(1, 5), 2, { until: { next: { text: '下一页' } } }),
  'records that come first when they are done are processed once': reminded('names = [name, ...names.filter(one => one !== name)]; draw()'),
  'a list that shows its first page again after each change': reminded('page = 0; draw()'),
  'the same, with more pages': reminded('page = 0; draw()', counted(1, 9)),
  'the same, where only every second record is wanted': {
    ...reminded('page = 0; draw()'),
    steps: remindEverySecond,
    received: ['QJ0001', 'QJ0003', 'QJ0005'],
  },
  'the same, where the run begins with the second page': {
    ...reminded('page = 0; draw()'),
    options: { only: { page: 2 } },
    received: numbered.slice(2),
  },
  'the same, where records of the second page are chosen, in their order': {
    ...reminded('page = 0; draw()', unnumbered),
    options: { only: { page: 2, indexes: [2, 1] } },
    received: [unnumbered[3], unnumbered[2]],
  },
  'the same, on a site whose first page comes a while after its pager': {
    ...reminded('page = 0; draw()', unnumbered),
    pages: {
      '/a': String(reminded('page = 0; draw()', unnumbered).pages['/a']).replace(/draw\(\);(?=\s+function)/, "fetch('/late').then(draw);"),
      '/late': { delayMs: 1000 },
    },
    options: { only: { page: 2, indexes: [1, 2] } },
    received: [unnumbered[2], unnumbered[3]],
  },
  'chosen records that disappear with an earlier one are named': {
    ...reminded("names = names.filter(one => one !== name && one !== 'QJ0004'); page = 0; draw()"),
    options: { only: { page: 2, indexes: [1, 2] } },
    received: ['QJ0003'],
    told: '部分任务已完成：步骤「逐条处理」执行失败：第 2 条没有处理：网页上已经找不到',
  },
  'every second record, where finished ones disappear and others move up': {
    ...reminded('names = names.filter(one => one !== name); draw()'),
    steps: remindEverySecond,
    received: ['QJ0001', 'QJ0004'],
    told: '执行完成：后来移到本页的 1 条没有处理',
  },
  'the same, with records that come first when they are done': reminded(
    'names = [name, ...names.filter(one => one !== name)]; page = 0; draw()',
    counted(1, 9),
  ),
  'the same, where records have no numbers': reminded('page = 0; draw()', unnumbered),
  'a list that shows its first page again a while after each change': reminded('page = 0; setTimeout(draw, 300)'),
  'the same, where the user could have turned the page meanwhile': reminded('setTimeout(() => { page = 0; draw(); }, 300)'),
  'the same, with a record that others add on top meanwhile': reminded(
    "if (name === 'QJ0003') names = ['QJ0009', ...names]; setTimeout(() => { page = 0; draw(); }, 300)",
    numbered,
    "(total.textContent = '共 ' + names.length + ' 条', names.slice(2 * page, 2 * page + 2))",
  ),
  'the same, with records that come first when they are done, and larger pages': reminded(
    'names = [name, ...names.filter(one => one !== name)]; setTimeout(() => { page = 0; draw(); }, 300)',
    counted(1, 10),
    'names.slice(5 * page, 5 * page + 5)',
  ),
  'records that come last when they are done are processed once': reminded(
    'names = [...names.filter(one => one !== name), name]; draw()',
    unnumbered,
  ),
  'records that differ only in a number, which the work changes': reminded(
    'names[names.indexOf(name)] = name.replace(/\\d+/, stock => +stock + 10); draw()',
    [1, 2, 3, 4, 5].map(stock => `龙井 库存 ${stock}`),
  ),
  'a pager that adds the next records to the list': reminded('', unnumbered, 'names.slice(0, 2 * page + 2)'),
  'records that come last with another amount': {
    ...reminded('names = [...names.filter(one => one !== name), name.replace(/\\d+/, stock => +stock + 10)]; draw()', [
      '龙井 库存 1',
      '普洱 库存 2',
      '毛尖 库存 3',
      '白茶 库存 4',
      '红茶 库存 5',
    ]),
    told: /^成果待确认：有 \d 条和处理过的一样或只差数字，无法判断是不是同一条，没有处理，请核对$/,
  },
  'pages that draw only what is in view': {
    pages: {
      '/a': `<div id=box style="height: 90px; overflow: auto"><ul id=all style="height: 150px; position: relative; margin: 0"></ul></div><button id=next onclick="page = 1; box.scrollTop = 0; draw()">下一页</button><script>
        let page = 0;
        const draw = () => {
          const first = Math.floor(box.scrollTop / 30);
          all.innerHTML = [0, 1, 2].map(at => first + at).filter(at => at < 5).map(at =>
            '<li style="position: absolute; top: ' + at * 30 + 'px"><b>' + (5 * page + at + 1) + '</b> <button onclick="done(this)">通过</button></li>').join('');
          next.disabled = page === 1;
        };
        box.onscroll = () => requestAnimationFrame(draw);
        draw();
        function done(button) { const name = button.parentNode.querySelector('b').textContent; ${send('name')}; }</script>`,
    },
    steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
    received: Array.from({ length: 10 }, (_, at) => `${at + 1}`),
    told: '执行完成',
  },
  'records that are added while a list is read push none of it into the result twice': readInPages(
    ['甲 1', '乙 2', '丙 3', '丁 4'],
    "names.unshift('新 ' + page)",
  ),
  'records that say the same at the end of a page and on the next one are both read': readInPages(['甲 1', '乙 2', '乙 2', '丁 4'], ''),
  'the same, where they have numbers': readInPages(['DD0001 龙井', 'DD0002 白茶', 'DD0002 白茶', 'DD0004 红茶'], ''),
  'records that others finish while a list is read can be missed, and the user is told': {
    ...readInPages(counted(1, 6), 'names.shift()'),
    told: '成果待确认：“逐条处理”可能没有成功（读取期间列表少了 2 条，可能有没读到的），请人工确认',
    also: undefined,
  },
  'a slow site’s list is drawn anew without the next record, which somebody else has deleted': {
    pages: {
      '/a': `<ul id=list></ul><script>let names = ${JSON.stringify(counted(1, 4))};
        const draw = () => { list.innerHTML = names.map(name => '<li><b>' + name + '</b> <button onclick="remind(this)">催办</button></li>').join(''); };
        draw();
        async function remind(button) {
          const name = button.parentNode.querySelector('b').textContent;
          await ${send('name')};
          if (name === '${counted(1, 1)}') names.splice(1, 1);
          setTimeout(() => fetch('/rows').then(draw), 1000);
        }</script>`,
      ...Object.fromEntries(
        ['/rows', ...counted(1, 4).map(name => `/do/${encodeURIComponent(name)}`)].map(path => [path, { delayMs: 1000 }]),
      ),
    },
    steps: [open('/a'), loop(['ok']), click('ok', '催办', inItem('催办'))],
    received: counted(1, 4).toSpliced(1, 1),
    told: '执行完成',
  },
  'a pager that is switched off while the list is drawn anew': reminded('next.disabled = true; setTimeout(draw, 1000)'),
  'each refused record is named with its reason': {
    pages: {
      '/a': list(['A1', 'A2', 'A3'], ' <button onclick="done(this)">通过</button>', '<p id=note role=alert></p>').replace(
        '</script>',
        `async function done(button) { const name = button.parentNode.querySelector('b').textContent; const answer = await fetch('/do/' + name, { method: 'POST' }); note.textContent = (await answer.json()).msg; }</script>`,
      ),
      '/do/A1': { body: '{"code":500,"msg":"余额不足"}', headers: { 'content-type': 'application/json' } },
      '/do/A2': { body: '{"code":0,"msg":"操作成功"}', headers: { 'content-type': 'application/json' } },
      '/do/A3': { body: '{"code":500,"msg":"单据已被锁定"}', headers: { 'content-type': 'application/json' } },
    },
    steps: [open('/a'), loop(['ok']), click('ok', '通过', inItem('通过'))],
    received: ['A1', 'A2', 'A3'],
    told: '部分任务已完成：步骤「逐条处理」执行失败：第 1 条：网站没有接受：余额不足；第 3 条：网站没有接受：单据已被锁定',
  },
  'refused records are named by their numbers in the list, though others have disappeared and the page was turned': {
    pages: {
      '/a': `<ul id=list></ul><p id=note role=alert></p><button id=next onclick="page++; draw()">下一页</button><script>let page = 0, names = ['A1', 'A2', 'A3', 'A4', 'A5'];
        const draw = () => {
          list.innerHTML = names.slice(2 * page, 2 * page + 2).map(name => '<li><b>' + name + '</b> <button onclick="done(this)">通过</button></li>').join('');
          next.disabled = 2 * page + 2 >= names.length;
        };
        draw();
        async function done(button) { const name = button.parentNode.querySelector('b').textContent; const { code, msg } = await (await fetch('/do/' + name, { method: 'POST' })).json(); note.textContent = msg; if (code === 0) names = names.filter(one => one !== name); draw(); }</script>`,
      ...Object.fromEntries(['A1', 'A5'].map(name => [`/do/${name}`, '{"code":0,"msg":"操作成功"}'])),
      ...Object.fromEntries(['A2', 'A3', 'A4'].map(name => [`/do/${name}`, `{"code":500,"msg":"${name} 余额不足"}`])),
    },
    steps: [open('/a'), loop(['ok'], { until: { next: { text: '下一页' } } }), click('ok', '通过', inItem('通过'))],
    received: ['A1', 'A2', 'A3', 'A4', 'A5'],
    told: `部分任务已完成：步骤「逐条处理」执行失败：${[2, 3, 4].map(at => `第 ${at} 条：网站没有接受：A${at} 余额不足`).join('；')}`,
  },
  'a lost answer is told, although the next records succeed': {
    pages: {
      '/a': list(['A1', 'A2', 'A3'], ' <button onclick="done(this)">通过</button>', '<p id=note role=alert></p>').replace(
        '</script>',
        `async function done(button) { const name = button.parentNode.querySelector('b').textContent; const answer = await fetch('/do/' + name, { method: 'POST' }); note.textContent = answer.ok ? '操作成功' : '网络错误'; }</script>`,
      ),
      '/do/A1': '{"code":0}',
      '/do/A2': { status: 504 },
      '/do/A3': '{"code":0}',
    },
    steps: [
      open('/a'),
      loop(['ok']),
      click('ok', '通过', { ...inItem('通过') }),
      { id: 'end', action: 'verify', assertion: 'textContains', expectText: '操作成功', severity: 'confirm' },
    ],
    received: ['A1', 'A2', 'A3'],
    told: /^成果待确认：第 2 条/,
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
    // The records share a long beginning and differ only in their last two digits, the page and
    // the row: on the first page, '000' + 1 + 1 ends in 11. A comparison that looked only at how
    // the texts begin would take the second page for the first one. Cutting the texts to two
    // characters keeps just what tells them apart. The order also shows that a turn clicks one of
    // the two pagers, not both: two clicks would go from page 1 to page 3 and leave out 21 and 22.
    // Both pagers are switched off on page 3, which ends the loop.
    also: result => expect(resultOf(result).map((text: string) => text.slice(-2))).toEqual(['11', '12', '21', '22', '31', '32']),
  },
  'a next page whose data doesn’t load isn’t taken for the end': {
    pages: { '/a': paged(`fetch('/rows').then(answer => answer.ok && show(2))`), '/rows': { status: 500 } },
    ...processed,
    told: '部分任务已完成：步骤「逐条处理」执行失败：第 2 页没有打开：网站没有返回数据',
  },
  'a next page that is slower than the list may be isn’t either': {
    pages: { '/a': paged(`fetch('/rows').then(answer => show(2))`), '/rows': { delayMs: 4000 } },
    ...processed,
    received: ['1', '2'],
    told: '执行完成',
  },
  'a next page that reports an error isn’t either': {
    pages: { '/a': paged(`location.href = '/b'`), '/b': { status: 502, body: '<h1>Bad Gateway</h1>' } },
    ...processed,
    told: '部分任务已完成：步骤「逐条处理」执行失败：第 2 页没有打开：网站返回了错误 502',
  },
  'a pager that finds no further page ends the list': {
    pages: { '/a': paged(`fetch('/rows').then(answer => answer.ok && show(2))`), '/rows': { status: 400 } },
    ...processed,
    told: '执行完成',
  },
  'only the rows that the page leaves after typing are processed': {
    pages: {
      '/a': `<input id=q oninput="clearTimeout(window.timer); timer = setTimeout(() => { for (const one of document.querySelectorAll('li')) one.hidden = !one.textContent.includes(value); }, 700)">
        <ul>${['龙井', '白茶', '红茶'].map(name => `<li>${name} <button onclick="${send(`'${name}'`)}">作废</button>`).join('')}</ul>`,
    },
    steps: [
      open('/a'),
      { id: 'q', action: 'input', locator: { css: '#q' }, value: '茶' },
      loop(['end']),
      click('end', '作废', inItem('作废')),
    ],
    received: ['白茶', '红茶'],
    told: '执行完成',
  },
  'a list that is too long is said to be cut': {
    pages: { '/a': list(counted(1, 203), '') },
    steps: [open('/a'), loop(['count']), { id: 'count', action: 'assign', variable: 'result', value: '{{loopIndex}}' }],
    received: [],
    told: '部分任务已完成：还有 3 条没有处理',
  },
  'a list directly inside a list': {
    pages: { '/a': list(['甲'], '<button>通过</button>') },
    steps: [open('/a'), loop(['inner']), { ...loop(['ok']), id: 'inner' }, click('ok', '通过', inItem('通过'))],
    received: [],
    told: '执行失败：步骤「逐条处理」执行失败：第 1 条：“批量操作”里不能直接放另一个“批量操作”，请用“条件分支”包住里面的那个',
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
    // Both rows link to the same path, and its answer names the file data.csv each time. The
    // second download therefore has to get a name of its own, data (1).csv, or the two couldn't be
    // told apart in the result. The order is that of the rows. Downloads aren't among what the
    // page sends, so `received` covers only the ticks, whose names are cut to the first character
    // of the row's text, as in tick-甲. This check is what shows that the second step of the body
    // has run for both rows.
    also: ({ artifacts }) => expect(artifacts.map(({ name }) => name)).toEqual(['data.csv', 'data (1).csv']),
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
};

// On a busy machine, pages take longer to load more.
waitMs.afterListScrolling *= 4;
/**
 * The line before changes a property of the imported `waitMs` object in place. Modules that read
 * it from there when they wait get the longer value without being given it, but one that had
 * copied the number while loading would keep the old one. The change has to come before the sites
 * run, and it isn't taken back in this module, so it holds for all the entries, also for those
 * that don't scroll. Multiplying keeps the value tied to the one in waitTimes: if that is raised,
 * the one used here grows with it.
 */
const setup = setUpRunner();
// Takes the whole table, so a new case needs only an entry in `sites`. What an entry expects is
// plain data, apart from `also`, a function that gets the run's result. It is there for what
// neither the sent names nor the message can show, such as the values that were read, their order
// or the names of downloaded files.
testEverydaySites(setup, sites);
