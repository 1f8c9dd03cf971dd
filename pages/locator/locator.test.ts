/*
 * Runs the locator modules in a real page and compares what they return with fixed expectations. A
 * test loads its HTML with `open`, which also adds index.ts as the global `locator`, and then
 * evaluates code in the page; only plain data comes back to be compared. Many tests give the same
 * element to the recorder's and the picker's builder and check where the two agree or differ.
 * Others feed such a locator into matching, anchors or list ranges. Shared fixtures such as `rows`
 * and `captions` are strings, so no test can change them for another.
 */
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect } from 'vitest';
import type { ElementLocator } from '../../common/locator';
import { addModule } from '../../tests/support/bundle';
import { test } from '../../tests/support/page';
import type * as Locator from './index';

/**
 * Gives the callbacks of `page.evaluate` their types. They run in the browser, where `open` has
 * added this global; in the test process itself it has no value, and the callbacks can't see the
 * variables around them unless these are passed as arguments.
 */
declare const locator: typeof Locator;

async function open(page: Page, html: string) {
  // Without the default margin, content starts at the window's corner. The fixtures leave out many
  // end tags, which the HTML parser supplies.
  await page.setContent(`<body style="margin:0">${html}`);
  await addModule(page, join(__dirname, 'index.ts'), 'locator');
}
/**
 * Gives source text to be put into an evaluated string, not an element. JSON.stringify adds the
 * quotes and escapes those in the selector: `[role=switch]` becomes
 * `document.querySelector("[role=switch]")`.
 */
const element = (selector: string) => `document.querySelector(${JSON.stringify(selector)})`;
/**
 * The recorder's result comes first, the picker's second. They name the same thing differently:
 * the selector is `cssSelector` in the first and `css` in the second.
 */
const both = (page: Page, selector: string): Promise<[ElementLocator, ElementLocator]> =>
  page.evaluate(`[locator.fingerprint(${element(selector)}), locator.locatorFor(${element(selector)})]`);

const box = (x: number, y: number, w: number, h: number) => `position:absolute;left:${x}px;top:${y}px;width:${w}px;height:${h}px`;

// The columns are the title, the HTML, the selector that finds the element, the expected CSS and
// the expected XPath. The XPath must be equal as a whole, while of the CSS only the part before
// the first colon is compared.
test.for([
  [
    'an identifying attribute is enough on its own',
    '<button id="go" data-testid="x">a</button>',
    'button',
    'button[data-testid="x"]',
    '//*[@id="go"]',
  ],
  ['generated ids are not used', '<main><p id="el-id-9">a</p></main>', 'p', 'p', '/html/body/main/p'],
  ['nor are ids that are counted on each page', '<main><p id="_r_8_">a</p></main>', 'p', 'p', '/html/body/main/p'],
  ['state classes are left out', '<p class="menu-open is-checked opener">a</p><p>b</p>', 'p', 'p.opener', '/html/body/p[1]'],
  [
    'identical siblings without classes are distinguished by position',
    '<ul><li>a</li><li>b</li></ul>',
    'li + li',
    'li:nth-of-type(2)',
    '/html/body/ul/li[2]',
  ],
  ['a path ends at an ancestor with a unique name', '<div name="f"><b></b><i><b>c</b></i></div>', 'i b', 'b', '/html/body/div/i/b'],
  [
    'an id with a quote still gives a valid XPath',
    "<div id='a\"b'><p>x</p></div><p></p>",
    'div p',
    'p:nth-of-type(1)',
    "//*[@id='a\"b']/p",
  ],
] as const)('%s', async ([, html, selector, css, xpath], { page }) => {
  await open(page, html);
  const [recorded, picked] = await both(page, selector);
  expect([picked.css, picked.xpath]).toEqual([recorded.cssSelector, recorded.xpath]);
  expect(recorded.xpath).toBe(xpath);
  // Asks the browser whether the whole selector fits the element, including a position such as
  // `:nth-of-type(2)`, which the comparison of texts below leaves out.
  const found = await page.evaluate(`(${element(selector)}).matches(${JSON.stringify(recorded.cssSelector)})`);
  // For `li:nth-of-type(2)` the recorded selector has to contain `li`; for `p.opener`, which has
  // no colon, it has to contain all of it.
  expect([found, recorded.cssSelector]).toEqual([true, expect.stringContaining(css.split(':')[0])]);
});

test('text typed into a secret field never appears in a locator', async ({ page }) => {
  await open(page, '<input type=password id=p><input id=card autocomplete="cc-number"><input id=name>');
  for (const id of ['p', 'card', 'name']) await page.fill(`#${id}`, 'geheim-4111');
  // Turning both locators into one text searches all their fields at once, whichever of them might
  // have taken up the value.
  const texts = await Promise.all(['#p', '#card', '#name'].map(async selector => JSON.stringify(await both(page, selector))));
  // The plain field is the counter-check: its text does appear, so the two others are free of it
  // because they are secret and not because values are never recorded.
  expect(texts.map(text => text.includes('geheim'))).toEqual([false, false, true]);
});

test('both builders recognize dialogs, labels and toggles', async ({ page }) => {
  // `x-modal-box` counts as a dialog by the word in its name, while `x-modal-content` is passed
  // over as an inner part. `x-popup-open` marks what has opened a popup, so isModalSurface removes
  // it before looking for such words, and the switch inside belongs to the page.
  await open(
    page,
    '<div class="x-modal-box"><div class="x-modal-content"><label for=c>同意\n 条款</label><input type=checkbox id=c checked></div></div><p class="x-popup-open"><b role=switch aria-checked=false>a</b></p>',
  );
  const [recorded, picked] = await both(page, '#c');
  // The recorder shortens with `clip`, which keeps the line break inside the label. The picker
  // collapses it to one space, as the next expectation shows.
  expect([recorded.scope, recorded.labelText, recorded.checked, recorded.checkedAfter]).toEqual(['dialog', '同意\n 条款', true, true]);
  expect([picked.scope, picked.labelText, picked.checked]).toEqual(['dialog', '同意 条款', true]);
  const [toggle] = await both(page, '[role=switch]');
  // `aria-checked=false` has to be read as a real false, and the recorder adds no `checkedAfter`
  // to this toggle.
  expect([toggle.checked, 'checkedAfter' in toggle, toggle.scope]).toEqual([false, false, 'page']);
});

test('fields named like DOM properties do not shadow the properties of their form', async ({ page }) => {
  // A form exposes its fields as properties under their names, even over built-in ones: here
  // `form.id` is the first input and `form.children` the second. Code that read these directly
  // would get an element instead of the id, and would count siblings wrongly.
  await open(page, '<form id=search><input name=id><input name=children><b>a</b><b>b</b></form>');
  const [form] = await both(page, 'form');
  const [second] = await both(page, 'b + b');
  // The path ends at the form with its unique id, and the second `b` is counted among elements of
  // its own tag, so the two inputs before it don't matter.
  expect([form.id, second.cssSelector, second.xpath]).toEqual(['search', 'b:nth-of-type(2)', '//*[@id="search"]/b[2]']);
});

test('a transparent checkbox over a drawn one counts as visible; a transparent text field does not', async ({ page }) => {
  await open(page, '<label><input type=checkbox style="opacity:0"></label><input style="opacity:0">');
  // The callback given to Array.from is a function of the page's global, so this whole line has to
  // run in the browser.
  const seen = await page.evaluate(() => Array.from(document.querySelectorAll('input'), locator.isHitTestVisible));
  expect(seen).toEqual([true, false]);
});

test('relations follow containment, structure and then distance, and hold when matched', async ({ page }) => {
  // The target covers 430 to 450 across and 40 to 60 down, inside the box. `row` has the same
  // vertical range and `column` the same horizontal one. `near` and `far` share neither; their
  // centres are about 166 and 810 pixels from the target's.
  await open(
    page,
    `<div id=box style="${box(0, 0, 500, 100)}"><div id=target style="${box(430, 40, 20, 20)}"></div></div>
    <div id=row style="${box(100, 40, 20, 20)}"></div><div id=column style="${box(430, 180, 20, 20)}"></div><div id=near style="${box(520, 180, 20, 20)}"></div><div id=far style="${box(900, 700, 20, 20)}"></div>`,
  );
  const answer = await page.evaluate(() => {
    // The order of these ids, after the target, is the order of the expected answers.
    const [target, ...others] = ['target', 'box', 'row', 'column', 'near', 'far'].map(id => document.getElementById(id) as Element);
    return others.map(other => {
      const { relation, maxDistance } = locator.anchorFor(target, other, {} as ElementLocator);
      // The relation is checked with the very limit that anchorFor returned. For `far` it still
      // says `near`, as nothing closer fits, but the distance then exceeds the limit and the match
      // fails.
      return [relation, locator.matchesRelation(target, other, relation, maxDistance)];
    });
  });
  expect(answer).toEqual([
    ['within', true],
    ['sameRow', true],
    ['sameColumn', true],
    ['near', true],
    ['near', false],
  ]);
});

const rows = [1, 2, 3].map(n => `<div class="list-row"><b>商品${n}</b><div class="action"><button>领取</button></div></div>`).join('');
/**
 * The white layer fills the frame, so the button has its full size and normal styles but can't be
 * reached at any point by the pointer.
 */
const cover =
  '<div style="position:relative;width:80px;height:30px"><button style="width:80px;height:30px">领取</button><div style="position:absolute;inset:0;background:#fff"></div></div>';

// The number is how many candidates remain for the first button of the page. The second case adds
// three copies to the three rows, one hidden from assistive technology, one almost transparent and
// one disabled, and still expects 3. The covered copy and the one 2000 pixels further down are
// each counted, which gives 4.
test.for([
  ['every button of a list counts', rows, 3],
  [
    'hidden, faded and disabled copies do not count',
    `${rows}<div aria-hidden=true><button>领取</button></div><button style="opacity:.01">领取</button><button disabled>领取</button>`,
    3,
  ],
  ['a covered copy counts among duplicates, so that no position depends on a cover', rows + cover, 4],
  ['a button below the fold counts', `${rows}<div style="height:2000px"></div><button>领取</button>`, 4],
  ['a button behind a dialog counts for the page', `${rows}<div role=dialog><button>取消</button></div>`, 3],
] as const)('duplicates: %s', async ([, html, count], { page }) => {
  await open(page, html);
  const answer = await page.evaluate(() => {
    // The same recorded locator is matched with both dialects, and its short label has to give
    // them the same count.
    const recorded = locator.fingerprint(document.querySelector('button'));
    return [locator.recorderDialect, locator.pickerDialect].map(dialect => locator.semanticCandidates(recorded, dialect).length);
  });
  expect(answer).toEqual([count, count]);
});

test('a list is repeated by its record, and an anchor leaves one target', async ({ page }) => {
  await open(page, rows);
  const answer = await page.evaluate(() => {
    const [, second] = document.querySelectorAll('button');
    const name = document.querySelectorAll('b')[1];
    // `fingerprint` can return null, which the cast rules out here because the button exists.
    const target = locator.fingerprint(second) as NonNullable<ReturnType<typeof locator.fingerprint>>;
    const anchor = locator.anchorFor(second, name, locator.fingerprint(name) as typeof target);
    // The label alone fits all three buttons. The anchor, the name in the second row, has to
    // reduce them to the button of that row.
    const left = locator.applyAnchors(locator.semanticCandidates(target, locator.recorderDialect), [anchor], locator.recorderDialect);
    return {
      item: locator.deriveItemSelector(second),
      left: left.length === 1 && left[0] === second,
      evidence: locator.iterationEvidence({ count: 5, matchedIndex: 2 }, false, [], true),
    };
  });
  // `matchedIndex` counts from zero, so the second of three rows is 1. The item is the row and not
  // the inner `div.action`, which is just as frequent.
  expect(answer.item).toEqual({ sel: 'div.list-row', count: 3, matchedIndex: 1 });
  expect(answer.left).toBe(true);
  // The evidence counts from one where the input counted from zero: `matchedIndex: 2` becomes
  // `matchIndex: 3`.
  expect(answer.evidence).toMatchObject({ decision: 'single', count: 5, matchPolicy: 'nth', matchIndex: 3 });
});

// Each case gives the expected range, a function that builds one record, and optionally HTML to
// open before all records. In the first four, the button's nearest row, list item or foot is only
// a part of the record. The last wraps the records in an outer table: `:has(button)` leaves out
// its heading row, and `:not(:has(tr))` the outer row that contains all the records.
test.for([
  ['div.order-card', (name: string) => `<div class=order-card>${name}<div class=order-card__foot><button>通过</button></div></div>`],
  ['li.list-item', (name: string) => `<li class=list-item>${name}<ul><li><button>通过</button></ul>`],
  ['li:has(li)', (name: string) => `<li>${name}<ul><li><button>通过</button></ul>`],
  ['tr:has(tr)', (name: string) => `<table><tr><td>${name}<td><table><tr><td><button>通过</button></table></table>`],
  ['tr:has(button):not(:has(tr))', (name: string) => `<tr><td>${name}<td><button>通过</button>`, '<table><tr><td>抬头<tr><td><table>'],
] as const)('a batch repeats the records, not the parts with their buttons: %s', async ([range, record, around = ''], { page }) => {
  const names = ['甲', '乙', '丙'];
  await open(page, around + names.map(record).join(''));
  const found = await page.evaluate(() => {
    const buttons = Array.from(document.querySelectorAll('button'));
    // The selector is derived from the first button alone and then narrowed with all buttons. If
    // no item is found, narrowestRange gets an empty string.
    const css = locator.narrowestRange(locator.deriveItemSelector(buttons[0])?.sel ?? '', buttons);
    return { css, texts: Array.from(document.querySelectorAll(css), ({ textContent }) => textContent?.trim()) };
  });
  // Every match has to hold the name as well as the button, such as `甲通过`. A range that chose the
  // inner parts would give `通过` alone, and one that also took a wrapper would give more than three
  // texts.
  expect(found).toEqual({ css: range, texts: names.map(name => `${name}通过`) });
});

test('a target in a dialog is looked for in that dialog alone', async ({ page }) => {
  await open(page, '<button>确定</button><div role=dialog><button id=in>确定</button></div>');
  // Evaluated twice, before and after the dialog is removed. Tag, text and scope are enough here
  // for a locator written by hand.
  const count = () =>
    page.evaluate(() => locator.semanticCandidates({ tag: 'button', domText: '确定', scope: 'dialog' }, locator.pickerDialect).length);
  expect(await count()).toBe(1);
  await page.evaluate(() => document.querySelector('[role=dialog]')?.remove());
  // The button of the page has the same text but must not stand in for the one in the dialog.
  expect(await count()).toBe(0);
});

test('a snapshot describes the surroundings within its limits', async ({ page }) => {
  // Seventy buttons and nine siblings of the target are more than the snapshot takes, so the
  // lengths expected below are its limits and not the size of the page.
  const buttons = Array.from({ length: 70 }, (_, n) => `<button>${n}</button>`).join('');
  await open(
    page,
    `<div class="overlay"><ul>${'<li>x</li>'.repeat(9)}<li id=t><a href="/a">甲</a></li></ul></div>${buttons}<div class="el-loading-mask" style="width:9px;height:9px"></div><i class=spinner style="opacity:0;display:block;width:9px;height:9px"></i>`,
  );
  const { ui, baseline } = await page.evaluate(() => {
    const target = document.getElementById('t');
    return { ui: locator.uiSnapshot(target), baseline: locator.captureLoadingBaseline(target) };
  });
  // Arrays in toMatchObject have to be equally long, so the ancestors end below `body`. A class
  // `overlay` is enough for `inDialog`, though isModalSurface doesn't know that word.
  expect(ui).toMatchObject({
    inDialog: true,
    item: null,
    ancestors: [{ tag: 'ul' }, { tag: 'div', cls: ['overlay'] }],
  });
  expect([ui?.siblings?.length, ui?.nearby?.length, ui?.interactive.length]).toEqual([6, 8, 14]);
  // Between the bars stand the tag, an empty role, an empty id, the class and the parent, where
  // `body#.` is a body with neither id nor classes. The transparent spinner is missing because
  // visibleLoaders drops an opacity of 0.
  expect(baseline.loaders.map(loader => loader.signature)).toEqual(['div|||el-loading-mask|body#.']);
});

/**
 * The pieces are unbalanced on purpose: the text closes the caller's `grid-head` and opens
 * `grid-body`, which the caller's own end tag then closes. Header and row so end up in two
 * separate tables.
 */
const grid = (header: string, row: string) => `<table><tr>${header}</tr></table></div><div class=grid-body><table><tr>${row}</tr></table>`;
/**
 * The element with the id `t` is the one described; it can also be a label or an icon of a drawn
 * field. A case without a third entry expects no caption. The cases weigh the texts around a field
 * against each other: a placeholder like `请输入` asks for nothing in particular, so the text above
 * counts, whereas `填写备注` below `林晓` asks for something else and rules that text out. In
 * `单价：<input> 元<br>折扣：<input id=t> 元` the colon makes the text before the field win over the unit
 * behind it.
 */
const captions: [what: string, html: string, caption?: string][] = [
  ['text before it, with colon and required mark', '<p>付款</p><font color=red>*</font> 收款单位：<input id=t name=payee>', '收款单位'],
  ['its own label, before the text beside it', '<label for=t>单价</label> 元 <input id=t>', '单价'],
  ['a label that is not tied to it', '<label>客户</label><div><input id=t placeholder=请输入></div>', '客户'],
  ['text above it', '<div>备注</div><div><textarea id=t></textarea></div>', '备注'],
  ['text above it, if its own asks for nothing', '<h4>备注</h4><div><textarea id=t placeholder=请输入内容></textarea></div>', '备注'],
  ['text above a sample value', '<div>联系人</div><div><input id=t placeholder=张三></div>', '联系人'],
  ['text above it that says more than its own', '<div>开始日期</div><div><input id=t placeholder=选择日期></div>', '开始日期'],
  ['a label above it, whatever it asks for', '<label>联系电话</label><div><input id=t placeholder=请输入手机号></div>', '联系电话'],
  ['what a library calls a label', '<b class=form-label>联系电话</b><div><input id=t placeholder=请输入手机号></div>', '联系电话'],
  ['none, if it asks for something else than the text above it', '<p>林晓</p><div><textarea id=t placeholder=填写备注></textarea></div>'],
  ['none, below the title of a page', '<h3>订单改价</h3><div><input id=t placeholder=订单号></div>'],
  ['the cell before it', '<table><tr><td>数量<td><input></tr><tr><td>单价<td><input id=t></table>', '单价'],
  ['the header over its cell', '<table><tr><th>品名<th>数量</tr><tr><td>龙井<td><input id=t></table>', '数量'],
  [
    'a header in a table of its own',
    `<div class=grid><div class=grid-head>${grid('<th width=90>品名<th width=90>数量', '<td width=90>龙井<td width=90><input id=t size=3>')}</div></div>`,
    '数量',
  ],
  ['the field around a drawn list', '<label>仓库</label><div><div><input readonly value=一号仓><i id=t>▾</i></div></div>', '仓库'],
  ['the choice, not its value', '配送方式 <input type=radio name=d><label for=t>自提</label><input type=radio name=d id=t>', '配送方式'],
  [
    'the question above all choices',
    '<p>请假类型</p><div role=radiogroup><label><input type=radio>事假　　　　</label><label id=t><input type=radio>年假</label></div>',
    '请假类型',
  ],
  [
    'the question above all choices, though only their labels are drawn',
    '<p>结算</p><div><input type=radio name=p id=p1 hidden><label for=p1>现结　　　　</label><input type=radio name=p id=p2 hidden><label id=t for=p2>预付</label></div>',
    '结算',
  ],
  [
    'the question, not the first answer, which stands before its button',
    '结算 <label for=r1>现结</label><input type=radio name=r id=r1><label for=r2>预付</label><input type=radio name=r id=t>',
    '结算',
  ],
  [
    'the question, though its radio buttons have no name',
    '性别 <div><b role=radio tabindex=0>男</b></div> 会员 <div><b role=radio tabindex=0>是</b><b role=radio tabindex=0 id=t>否</b></div>',
    '会员',
  ],
  [
    'the text of a drawn check box',
    '<input type=checkbox hidden><b class=checkbox>钥匙</b><input type=checkbox hidden><b class=checkbox id=t>账号</b>',
    '账号',
  ],
  ['text behind it, where the names of all fields are', '<h3>客户</h3><p><input> 名称<p><input id=t> 电话', '电话'],
  ['text behind the first of them, below a text for all', '<div>客户资料</div><div><input id=t> 名称</div><div><input> 电话</div>', '名称'],
  ['text before it that ends with a colon, not the unit behind it', '单价：<input> 元<br>折扣：<input id=t> 元', '折扣'],
  ['text above it, not the unit behind it', '<div>单价</div><div><input id=t> 元</div><div>折扣</div><div><input> 元</div>', '单价'],
  [
    'the question, where the answers stand before their buttons',
    '性别：男 <input type=radio name=s id=t> 女 <input type=radio name=s>',
    '性别',
  ],
  [
    'the question, where the answers stand over their buttons',
    '<table><tr><th><th>好<th>差<tr><td>服务<td><input type=radio name=s><td><input type=radio name=s id=t></table>',
    '服务',
  ],
  ['the question, not the only answer that it has', '<p>是否加急：<p><input type=checkbox id=t> 是', '是否加急'],
  ['the first of several fields after a heading on their line', '资料：<input id=t> 姓名 <input> 电话', '姓名'],
  ['none, if the text above it is that of another record', '<div><input><p>龙井</div><div><input id=t><p>普洱</div>'],
  ['its record, which begins with a tick box, not the unit behind it', '<input type=checkbox> 龙井 <input id=t> 元', '龙井'],
  ['none, if it says what it takes, and a hint is behind it', '<input id=t placeholder=请输入手机号> 用于接收通知'],
  ['none, if another field is between', '地区 <input><input id=t placeholder=市>'],
  ['none, if the text is what another list shows', '<div tabindex=0>绿茶</div><input id=t placeholder=搜索商品>'],
  ['none, for a button', '数量 <input><button id=t>删除</button>'],
];
test('a field that doesn’t take every text is described with its type', async ({ page }) => {
  await open(
    page,
    `<input id=a type=date><input id=b><input id=c type=number><textarea id=d></textarea>
     <input id=i type=radio><label id=e for=i>甲</label><i id=f role=switch>乙</i>`,
  );
  // Array.from takes the string apart into the six ids. A missing type becomes an empty string, as
  // expected for the plain input and the textarea; the label `e` gives the type of its radio
  // button.
  const types = await page.evaluate(() => Array.from('abcdef', id => locator.uiSnapshot(document.getElementById(id))?.inputType ?? ''));
  expect(types).toEqual(['date', '', 'number', '', 'radio', 'switch']);
});

test.for(['page', 'frame'])('a field is called by what the user reads beside it, in a %s', async (place, { page }) => {
  await open(page, '');
  const found = await page.evaluate(
    ([where, ...pages]) => {
      // The page's script also records in frames that have none.
      const frame = where === 'frame' ? document.body.appendChild(document.createElement('iframe')) : undefined;
      // The empty frame's document exists as soon as the frame is attached. Its elements belong to
      // another window than the script, so an `instanceof` check against the script's own classes
      // would fail for them.
      const shown = frame?.contentDocument ?? document;
      // A frame is 300 pixels wide by default, where lines could wrap and texts beside a field
      // would land above or below it.
      if (frame) frame.width = '1000';
      // All cases run in one page, each replacing the body of the one before. The results keep the
      // order of `captions`, by which they are paired with their titles.
      return pages.map(html => {
        shown.body.innerHTML = html;
        return locator.uiSnapshot(shown.getElementById('t'))?.caption;
      });
    },
    [place, ...captions.map(([, html]) => html)],
  );
  // The title stands beside each caption so that a failure shows which case it belongs to.
  expect(captions.map(([what], index) => [what, found[index]])).toEqual(captions.map(([what, , caption]) => [what, caption]));
});

test('a toggle is read after its own change has settled', async ({ page }) => {
  await open(page, '<label>开<input type=checkbox></label>');
  const checked = await page.evaluate(
    () =>
      new Promise(done => {
        const label = document.querySelector('label');
        const input = document.querySelector('input') as HTMLInputElement;
        // The wait is for the label, although the change happens on the input inside it. The state
        // is read only in the callback.
        locator.afterToggleSettles(label, () => done(locator.checkedStateOf(label)));
        // The delay lets the wait be set up before the click takes place. Should the callback
        // never come, the promise stays open and the test runs into its time limit.
        setTimeout(() => input.click());
      }),
  );
  // The box starts unchecked, so true can only be the state after the click.
  expect(checked).toBe(true);
});
