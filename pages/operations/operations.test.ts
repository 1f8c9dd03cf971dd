/*
 * Puts small pages of markup into a browser page, sends each an operation through `ask`, and
 * compares the answer with what is expected. Most cases are rows of tables that share one body:
 * set the content, ask, then match the answer in part. Where an answer alone would not prove that
 * the right element was reached, handlers in the markup or set through `evaluate` write to the
 * page's title, and the title is read last. A handler set through `evaluate` belongs to the
 * document it was set in, so it comes after the content and before the operation.
 */
import { join } from 'node:path';
import { describe, expect } from 'vitest';
import type { ElementLocator } from '../../common/locator';
import type { PageOperation, StepLocator } from '../../common/skill/pageOperations';
import { addModule } from '../../tests/support/bundle';
import { ask, claim, list } from '../../tests/support/operations';
import { test } from '../../tests/support/page';
import { withPickedAnchor, withPickedTarget } from '../../ui/src/sections/browser/editor/locatorEdits';

/**
 * Two more buttons with the text 领取, one that is not displayed and one that is disabled. The cases
 * that append them to `list` still expect a count of 3, the same as for `list` alone, so neither
 * may count as a candidate.
 */
const decoys = '<button style="display:none">领取</button><button disabled>领取</button>';
/**
 * An anchor that wants a span with exactly this text in the row of the target. The cast lets a
 * locator of two fields stand where the type asks for more. Cases that need a cell or a path
 * instead spread the result and put their own `locator` after it, since the later property wins
 * while the relation and the distance stay.
 */
const rowAnchor = (text: string) => ({ relation: 'sameRow' as const, maxDistance: 24, locator: { tag: 'span', domText: text } as never });
/**
 * Writes the whole style attribute, so an element that uses it cannot have a second one: a parser
 * keeps the first and drops the other. Further declarations go into `more`, as in `box(0, 0, 120,
 * 90, 'z-index:9')`. The position counts from the nearest positioned ancestor, so a box nested in
 * another is placed relative to that one and not to the page.
 */
const box = (x: number, y: number, w: number, h: number, more = '') =>
  `style="position:absolute;left:${x}px;top:${y}px;width:${w}px;height:${h}px;${more}"`;
/**
 * A link without any text, so only its class can tell it from the numbered links around it. It
 * needs `inline-block` for the width and height to apply; an empty inline link would have no area
 * to be found at.
 */
const arrow = '<a id=next class=next style="display:inline-block;width:9px;height:9px"></a>';
/**
 * Has 48 characters, more than the 40 at which `isAsRecorded` treats a label as cut off. The case
 * that records `terms.slice(0, 40)` is therefore compared as a prefix; if this text were shortened
 * below 40 characters, the case would test plain equality instead.
 */
const terms = '我已阅读并同意《用户服务协议》《隐私政策》以及《商家入驻管理规则》和《保证金管理办法》的全部条款';
/**
 * Ten characters, to be repeated. Twenty times gives 200, which exceeds the 160 at which a
 * recorded DOM text counts as cut off, and nine times gives 90, far too wide for the cell of 90
 * pixels that cuts its link off with an ellipsis.
 */
const story = '这是一段很长的说明，';
/**
 * Three buttons with the same text: one in the page and one in each of two dialogs. The dialogs
 * overlap, and the second has the higher z-index, 20 against 10, so it is the topmost. Only its
 * button has an id, which is how a case can name it as the expected one.
 */
const dialogs = `<button>领取</button><div class="el-dialog" ${box(100, 100, 300, 200, 'z-index:10')}><button>领取</button></div><div class="el-dialog" ${box(150, 120, 300, 200, 'z-index:20')}>第二层确认<button id=top>领取</button></div>`;

// The cases set what a locator says about its target against where it points. In the tick box
// cases the path leads to the first box. With the names 急件 加急 含税 that is `box0`, but the caption
// 加急 stands behind `box1`, so `box1` is expected. With 加急 含税 path and caption agree on `box0`.
// Once 加急 is gone the answer has to be a miss, even if a single box is left, because taking a
// neighbour would tick the wrong thing.
describe('a target', () => {
  // Each row holds a name, the markup, the locator and the expectation. A string is the id of the
  // element that must be found; an object is a part of the answer, for cases that must end in a
  // miss or in an ambiguity. Several names continue the sentence of the row above, so rows should
  // not be reordered without rewording them.
  test.for<[string, string, StepLocator, string | Record<string, unknown>]>([
    ['a unique path does not hide duplicates', list + decoys, { ...claim, css: '#b0' }, { status: 'ambiguous', count: 3 }],
    ['a position selects among duplicates', list + decoys, { ...claim, css: '#b1', matchPolicy: 'nth', matchIndex: 2 }, 'b1'],
    [
      'a position beyond the duplicates is a miss',
      list,
      { ...claim, matchPolicy: 'nth', matchIndex: 9 },
      { status: 'miss', count: 3, reason: 'match-index-out-of-range' },
    ],
    [
      'a position within a row is ambiguous once two records bear its name',
      `<table>${'<tr><td><span>主播丙</span><td><button>＋</button><button>＋</button>'.repeat(2)}</table>`,
      { domText: '＋', anchors: [rowAnchor('主播丙')], matchPolicy: 'nth', matchIndex: 2 },
      { status: 'ambiguous', count: 4 },
    ],
    [
      'an icon that its path tells is not counted among the links of a pager, which come and go',
      `<a>1</a><a>2</a>${arrow}${'<a>3</a>'.repeat(6)}`,
      { tag: 'a', css: 'a.next', matchPolicy: 'nth', matchIndex: 7 },
      'next',
    ],
    [
      'where there are two, no other kind of link is taken for one of them',
      `<p><a>1</a><a>2</a>${arrow}</p>`.repeat(2),
      { tag: 'a', css: 'p > a.next', matchPolicy: 'nth', matchIndex: 5 },
      { status: 'ambiguous', count: 2 },
    ],
    [
      'nor is another link taken for it once it can no longer be pressed',
      `<button disabled class=next></button>${'<button>3</button>'.repeat(7)}`,
      { tag: 'button', css: 'button.next', matchPolicy: 'nth', matchIndex: 7 },
      { status: 'miss' },
    ],
    ...(
      [
        ['is found where it has moved to', '急件 加急 含税', 'box1'],
        ['is known where it is', '加急 含税', 'box0'],
        ['is not replaced by the next one', '含税 开票', { status: 'miss' }],
        ['nor by the only one left', '含税', { status: 'miss' }],
      ] satisfies [string, string, string | Record<string, unknown>][]
    ).map(([what, names, expected]): [string, string, StepLocator, string | Record<string, unknown>] => [
      `a tick box whose name stands behind it ${what}`,
      `<p>${names
        .split(' ')
        .map((name, place) => `<input type=checkbox id=box${place}>${name} `)
        .join('')}</p>`,
      { css: 'input:nth-of-type(1)', caption: '加急', otherSide: true },
      expected,
    ]),
    ['an anchor in the row selects the target', list + decoys, { ...claim, anchors: [rowAnchor('主播丙')] }, 'b2'],
    [
      'so does one whose path now leads to another record',
      list,
      {
        ...claim,
        anchors: [{ ...rowAnchor('主播丙'), locator: { tag: 'span', domText: '主播丙', css: '#row-1 > span:nth-of-type(1)' } as never }],
      },
      'b2',
    ],
    ...['近', '另一张'].map((name): [string, string, StepLocator, string] => [
      `of buttons that are equally near, the one in the card of its anchor is meant: ${name}`,
      `<div style="display:flex">${['另一张', '近'].map(title => `<div style="width:90px"><h4>${title}</h4><button id="${title}">审核</button></div>`).join('')}</div>`,
      {
        tag: 'button',
        domText: '审核',
        anchors: [{ relation: 'near', maxDistance: 179, locator: { tag: 'h4', domText: name, css: 'div:nth-of-type(1) > h4' } as never }],
      },
      name,
    ]),
    [
      'an anchor beside all cards tells none of them',
      `<h4>审批</h4>${'<div><button>审核</button></div>'.repeat(2)}`,
      {
        tag: 'button',
        domText: '审核',
        anchors: [{ relation: 'near', maxDistance: 900, locator: { tag: 'h4', domText: '审批' } as never }],
      },
      { status: 'ambiguous', count: 2 },
    ],
    [
      'of cells that look alike, the one in the taught column is meant, not the one that holds the record’s name',
      `<table><tr>${['云雾', '34', '66'].map((text, at) => `<td><div id=cell${at}>${text}</div>`).join('')}</table>`,
      {
        tag: 'div',
        css: 'td > div',
        xpath: '/html/body/table/tbody/tr/td[2]/div',
        anchors: [{ ...rowAnchor('云雾'), locator: { tag: 'td', domText: '云雾' } as never }],
      },
      'cell1',
    ],
    [
      'a choice that is gone is not replaced by the one in its place',
      `<p>${['普票', '不开票'].map(name => `<label class=choice><input type=radio name=a style="display:none">${name}</label>`).join('')}`,
      { tag: 'label', domText: '专票', css: 'p > label.choice', xpath: '/html/body/p/label[2]' },
      { status: 'miss' },
    ],
    [
      'a name that a search has marked within a longer one is another record’s',
      '<table><tr><td><span>主播丙</span>二店<td><button>领取</button></table>',
      { ...claim, anchors: [{ ...rowAnchor('主播丙'), locator: { tag: 'td', domText: '主播丙' } as never }] },
      { status: 'miss', count: 0 },
    ],
    ['a missing anchor eliminates all candidates', list, { ...claim, anchors: [rowAnchor('主播丁')] }, { status: 'miss', count: 0 }],
    [
      'a path that now hits another button misses',
      '<button id=x>删除</button><button id=y>保存</button>',
      { tag: 'button', domText: '保存', css: '#x' },
      { status: 'miss', count: 0 },
    ],
    [
      'a changed placeholder does not count against a unique path',
      '<input id=q placeholder="搜索新品">',
      { tag: 'input', css: '#q', placeholder: '搜索商品' },
      'q',
    ],
    ['a fallback finds what the first locator lost', list, { css: '#gone', domText: '旧', fallbacks: [{ css: '#b2' }] }, 'b2'],
    [
      'counts in a text may change',
      '<button id=n>共 129 条记录</button>',
      { domText: '共 128 条记录', text: '共 128 条记录', textVolatile: true, textStable: '条记录' },
      'n',
    ],
    [
      'a caption finds its box',
      '<label for=c>同意协议</label><input type=checkbox id=c>',
      { tag: 'input', role: 'checkbox', labelText: '同意协议' },
      'c',
    ],
    [
      'a long caption is matched by its recorded beginning',
      `<input type=checkbox id=c><label for=c>${terms}</label>`,
      { tag: 'input', css: '#c', labelText: terms.slice(0, 40) },
      'c',
    ],
    [
      'a caption of several parts is matched by its DOM text',
      '<label>\n  <input type=checkbox id=c>\n  <b>同意</b>\n  <p>协议</p></label>',
      { tag: 'input', css: '#c', labelText: '同意\n  协议' },
      'c',
    ],
    [
      'a long text is matched the same way',
      `<div id=c>\n    <p>订单</p>\n    <p>${story.repeat(20)}</p></div>`,
      { tag: 'div', css: '#c', domText: `订单\n    ${story.repeat(20)}`.slice(0, 160) },
      'c',
    ],
    ['a dialog step stays in the topmost dialog', dialogs, { ...claim, scope: 'dialog' }, 'top'],
    [
      'the list of a dialog’s field is found outside the dialog',
      `<div role=dialog ${box(0, 0, 300, 200)}>仓库</div><ul ${box(0, 200, 300, 200)}><li role=option id=two>二号仓</ul>`,
      { tag: 'li', role: 'option', domText: '二号仓', scope: 'dialog' },
      'two',
    ],
    [
      'so is a button below a calendar',
      `${dialogs}<div class="ant-picker-panel"><a class="ant-picker-today-btn" id=t>今天</a></div>`,
      { tag: 'a', css: 'a.ant-picker-today-btn', domText: '今天', scope: 'dialog' },
      't',
    ],
    [
      'another option in the recorded place is no target',
      `<ul ${box(0, 0, 300, 200)}><li role=option>三号仓</ul>`,
      { tag: 'li', domText: '二号仓', xpath: '/html/body/ul/li', fallbacks: [{ xpath: '/html/body/ul/li' }] },
      { status: 'miss', count: 0 },
    ],
    [
      'nor is the text of one in a list that is fixed to the window',
      `<div style="position:fixed"><div role=option><span class=option-label>三号仓</span></div></div>`,
      { tag: 'span', domText: '二号仓', xpath: '/html/body/div/div/span' },
      { status: 'miss', count: 0 },
    ],
    [
      'an option whose whole text was typed, where a part of another was taught',
      `<ul ${box(0, 0, 300, 200)}><li id=tea role=option>青岚茶业</ul>`,
      { tag: 'li', domText: '青岚茶业茶庄', css: 'li', fallbacks: [{ tag: 'li', domText: '青岚茶业' }] },
      'tea',
    ],
    [
      'a field in the recorded place is the target, whatever it shows',
      '<div id=f>二号仓</div>',
      { domText: '请选择', xpath: '/html/body/div' },
      'f',
    ],
    [
      'an icon that is hidden from screen readers',
      '<i id=find class=icon aria-hidden=true style="display:block;width:20px;height:20px"></i>',
      { css: 'i.icon' },
      'find',
    ],
    [
      'a list that lies behind others in a container in front',
      '<section style="transform:translateZ(0)"><ul style="position:relative;z-index:-1"><li id=tea>龙井</ul></section>',
      { tag: 'li', domText: '龙井' },
      'tea',
    ],
    [
      'another button in the recorded place is no target, although it has a count too',
      '<button>提交并打印(3)</button>',
      { tag: 'button', css: 'button', textVolatile: true, textStable: '提交' },
      { status: 'miss' },
    ],
    [
      'a button of which another part lies over its text',
      `<div><button id=go style="position:relative"><span>保存</span><i ${box(0, 0, 80, 30)}></i></button></div>`,
      { tag: 'span', domText: '保存' },
      'go',
    ],
    [
      'a link whose long name is cut off with an ellipsis, and not its cell',
      `<table><td style="max-width:90px;overflow:hidden;text-overflow:ellipsis;white-space:nowrap"><a id=go href="#">${story.repeat(9)}</a><td width=900>备注</table>`,
      { tag: 'a', domText: story.repeat(9) },
      'go',
    ],
    ['a name that its page draws with a gap', '<button id=go>保 存</button><button>保存并打印</button>', { text: '保存' }, 'go'],
    [
      'a link in two lines, with a gap in its middle',
      `<p style="width:200px;line-height:3">合同 <a id=go href="#">${'采购'.repeat(8)}</a></p>`,
      { css: '#go' },
      'go',
    ],
    ['a dialog step finds nothing without a dialog', list, { ...claim, scope: 'dialog' }, { status: 'miss', reason: 'dialog-missing' }],
  ])('%s', async ([, html, locator, expected], { page }) => {
    await page.setContent(html);
    // Preparing the target gives its place without pressing it, so no case here depends on what a
    // click would do to its markup.
    const answer = await ask(page, { kind: 'prepareTarget', locator });
    // Rows with an object end here. `toMatchObject` ignores further properties of the answer, so a
    // row lists only those that matter to it, such as the status without the count.
    if (typeof expected !== 'string') return expect(answer).toMatchObject(expected);
    expect(answer.status).toBe('ok');
    const { rect } = answer as { rect: { x: number; y: number } };
    // The answer tells a rectangle and no id, so the element is identified by its upper left
    // corner. It is measured after the answer, because preparing a target can scroll the page and
    // both positions must belong to the same view.
    const found = await page.locator(`#${expected}`).boundingBox();
    // Both coordinates are rounded, as the browser may lay elements out at fractions of a pixel
    // while the answer is compared in whole ones. If the element has no box, -1 stands in for the
    // place, so that the comparison reports a difference rather than failing on a missing value.
    expect([rect.x, rect.y]).toEqual([Math.round(found?.x ?? -1), Math.round(found?.y ?? -1)]);
  });

  // Uses `text` and not `domText`, which makes `readMeaning` compare through `saysOnly` when no
  // unique path is bound. That accepts marks and numbers beside the name: for 保存 (3) the rest is a
  // space, brackets and a digit, so it fits, while 保存并打印 leaves letters over and does not.
  const save: StepLocator = { tag: 'button', text: '保存' };
  // Lies over the upper left 120 by 90 pixels, where the button of each case is drawn, and has no
  // text of its own. The button stays in the document and visible by its styles, so only looking
  // at what is in front can tell that it cannot be pressed.
  const cover = `<i id=cover ${box(0, 0, 120, 90, 'z-index:9')}></i>`;
  // Each row offers something else that a search could wrongly settle for while the button is
  // covered: the box around it, a larger page text, or the same words in a span further down. With
  // the changing text 保存(5) between paragraphs, `saysStable` cuts at digits and line breaks, so
  // the text around 保存 shrinks to a bracket, and the enclosing box can pass as well as the button.
  // Covered must therefore mean a miss, not the next best element.
  test.for<[string, string, StepLocator]>([
    ['nor is the box around it', `<div><button id=save>保存</button></div>${cover}`, save],
    ['nor when only a text is given', `<div><button id=save>保存</button></div>${cover}`, { text: '保存' }],
    ['nor when the cover lies in the box', `<div style="position:relative"><button id=save>保存</button>${cover}</div>`, save],
    ['nor for a link that is a button now', `<div><button id=save>保存</button> (3)</div>${cover}`, { tag: 'a', text: '保存' }],
    [
      'nor where the button is drawn',
      `<div><div id=save style="cursor:pointer;width:80px">保存</div></div>${cover}`,
      { ...save, tag: 'div' },
    ],
    [
      'nor the page around a changing text',
      `<div>合同<p><button id=save>保存(5)</button><p>说明</div>${cover}`,
      { tag: 'button', textStable: '保存' },
    ],
    ['nor the same text elsewhere', `<div><button id=save>保存</button></div>${cover}<p style="margin-top:90px"><span>保存</span>`, save],
  ])('a covered button is pressed only once it is free, %s', async ([, html, locator], { page }) => {
    await page.setContent(html);
    // The handler sits on the window and so hears clicks on any element that bubble up to it. It
    // appends instead of replacing: if the wrapper were pressed first and the button afterwards,
    // the title would be `DIVsave` and not `save`.
    await page.evaluate('onclick = ({ target }) => { document.title += target.id || target.tagName; }');
    // Asked before the press, so that the count and the action are shown to agree: what cannot be
    // pressed is not counted as present either.
    expect(await ask(page, { kind: 'targetState', locator })).toMatchObject({ count: 0 });
    expect(await ask(page, { kind: 'act', locator })).toMatchObject({ status: 'miss' });
    // An element with an id can be reached as a global variable of its page, which is why the bare
    // name works here. The document stays the same, so the handler and the title from before are
    // still in place.
    await page.evaluate('cover.remove()');
    expect(await ask(page, { kind: 'act', locator })).toMatchObject({ status: 'ok' });
    // Exactly one id proves three things together: the first attempt pressed nothing, the second
    // pressed the button itself, and it did so once.
    expect(await page.title()).toBe('save');
  });

  // A dialog of 300 by 200 pixels in the corner of the page. It covers the page's own button,
  // which stands in the normal flow at the top, so the same name exists twice but only the one
  // inside the dialog is within reach.
  const editing = (inner: string) => `<div role=dialog ${box(0, 0, 300, 200, 'z-index:9')}>编辑${inner}</div>`;
  // The last column is the id that must have been pressed, and an empty string means that nothing
  // may be. That is the row with `#save`: a unique path says which button was meant, so while this
  // one is covered, the link with the same name in the dialog must not be pressed in its stead.
  test.for<[string, string, StepLocator, string]>([
    ['a link', editing('<a id=own href="#">保存</a>'), save, 'own'],
    ['a drawn button', editing('<div id=own style="cursor:pointer">保存</div>'), { tag: 'button', domText: '保存' }, 'own'],
    ['a button with a count', editing('<button id=own>保存 (3)</button>'), save, 'own'],
    ['none, if the page has a unique path', editing('<a id=own href="#">保存</a>'), { ...save, css: '#save' }, ''],
  ])('of a button behind a dialog and that of the dialog, the latter is pressed: %s', async ([, dialog, locator, pressed], { page }) => {
    await page.setContent(`<button id=save>保存</button>${dialog}`);
    await page.evaluate('onclick = ({ target }) => { document.title += target.id; }');
    // The one value decides both checks: a filled id asks for `ok` and for that id in the title,
    // an empty one for a miss and an untouched title.
    expect(await ask(page, { kind: 'act', locator })).toMatchObject({ status: pressed ? 'ok' : 'miss' });
    expect(await page.title()).toBe(pressed);
  });

  // Takes the locator through the same steps as a user who picks a target and then a text beside
  // it, instead of writing it by hand. What is tested is thus whether the parts fit together: the
  // locators made in the page, the edits of the editor and the replay.
  test('an auxiliary text picked in the editor is found where its record has moved', async ({ page }) => {
    // Every button says 审核, so only the name in the cell before it tells the records apart. The id
    // repeats that name for the checks, and it also goes into the first description of the target.
    const draw = (names: string[]) =>
      page.setContent(`<table>${names.map(name => `<tr><td>${name}<td><button id="${name}">审核</button>`).join('')}</table>`);
    await draw(['龙井', '毛尖', '普洱']);
    // Makes the locator module reachable inside the page as `locators`, the name that the
    // evaluated text below uses. It has to be there before the first call of `describe`.
    await addModule(page, join(import.meta.dirname, '../locator/index.ts'), 'locators');
    // Hides the `describe` of the test library within this test. The selector is put between
    // single quotes in source text that the page evaluates, so it must not contain a single quote
    // itself.
    const describe = (css: string) => page.evaluate<ElementLocator>(`locators.locatorFor(document.querySelector('${css}'))`);
    const pick = async (css: string) => ({ locator: await describe(css), url: '', matchCount: 3 });
    const target = withPickedTarget({}, await pick('#毛尖'), {}).locator;
    // Both picks are made while 毛尖 is the second of three rows, so any path recorded here leads to
    // row two. The anchor is the name cell of that row, tied to the target by `sameRow`.
    const { locator } = withPickedAnchor(target, 0, { ...(await pick('tr:nth-of-type(2) > td')), suggestedRelation: 'sameRow' });
    // In the first order the record moves down to row three and row two holds 龙井; in the second it
    // moves up to row one and row two holds 碧螺春. Following the recorded place would press a wrong
    // button both times.
    for (const names of [
      ['碧螺春', '龙井', '毛尖'],
      ['毛尖', '碧螺春'],
    ]) {
      await draw(names);
      // Drawing replaces the document and the listeners with it, so the handler has to be set
      // again in each round. Clearing the title keeps the rounds apart, since the handler appends
      // to it.
      await page.evaluate('document.title = ""; onclick = ({ target }) => { document.title += target.id; }');
      expect(await ask(page, { kind: 'act', locator })).toMatchObject({ status: 'ok' });
      expect(await page.title()).toBe('毛尖');
    }
    await draw(['碧螺春', '龙井']);
    // The record is gone, yet a button still stands in row two, its old place, and bears the same
    // text. The step has to miss, or it would approve 龙井 in place of 毛尖.
    expect(await ask(page, { kind: 'act', locator })).toMatchObject({ status: 'miss' });
  });

  test('a wait counts the other forms of a locator only when asked to', async ({ page }) => {
    await page.setContent('<input placeholder=请输入>');
    // The main path matches nothing on this page, and the fallback matches its only field. The
    // count therefore shows directly whether the fallbacks were taken into account.
    const locator: StepLocator = { css: '#customer', fallbacks: [{ css: 'input[placeholder="请输入"]' }] };
    // `Promise.all` keeps the order of its input, whichever answer comes first, so the first
    // number belongs to `anyForm: false` and the second to `true`.
    const counts = await Promise.all(
      [false, true].map(async anyForm => (await ask(page, { kind: 'targetState', locator, anyForm })).count),
    );
    expect(counts).toEqual([0, 1]);
  });

  test('inside an item, a page-wide path still works and every item has its own', async ({ page }) => {
    await page.setContent(list);
    // The path names the first row outright, as one recorded from the page as a whole does. Inside
    // another item it cannot match as it stands, so the step has to find the button of that item
    // by its other traits.
    const locator: StepLocator = { ...claim, css: '#row-0 > button', scope: 'loopItem', anchors: [rowAnchor('操作')] };
    const counts = await Promise.all(
      [0, 1, 5].map(async index => (await ask(page, { kind: 'targetState', item: { over: { css: '.row' }, index }, locator })).count),
    );
    // The rows at index 0 and 1 each give exactly one button, and not the three that share its
    // text in the whole list. Index 5 lies beyond the three rows and gives none, instead of
    // falling back to the page.
    expect(counts).toEqual([1, 1, 0]);
  });
});

// The markup copies the ways in which pages build a dialog: the shade before or after it, a shade
// as its child, or a container without any size whose parts are fixed to the window. What is in
// front has to be worked out from these, as no single class, role or order is common to all of
// them.
describe('the topmost dialog', () => {
  // The usual header, body and footer, with the given name as the prefix of their classes. The
  // button has the id `ok`, so a row that writes its own markup must use the same id for the
  // shared handler to find it.
  const parts = (name: string) =>
    `<div class="${name}-header">编辑</div><div class="${name}-body"><input></div><div class="${name}-footer"><button id=ok>确定</button></div>`;
  // Ends in the middle of a declaration: a number has to follow at once, as in `${full}1000`.
  // Fixed with an inset of 0, the element covers the whole window, whatever the size of its
  // content.
  const full = 'position:fixed;inset:0;z-index:';
  test.for([
    [
      'beside its shade',
      `<div class=ant-modal-mask style="${full}1000"></div><div class=ant-modal-wrap style="${full}1000"><div class=ant-modal role=dialog><div class=ant-modal-content>${parts('ant-modal')}</div></div></div>`,
    ],
    [
      'before its shade',
      `<div class=el-dialog__wrapper style="${full}2001"><div class=el-dialog>${parts('el-dialog_')}</div></div><div class=v-modal style="${full}2000"></div>`,
    ],
    [
      'under a later backdrop, with a closed drawer',
      `<div class=modal style="${full}1055"><div class=modal-dialog><div class=modal-content>${parts('modal')}</div></div></div><div class=modal-backdrop style="${full}1050"></div><nav class=drawer ${box(1280, 0, 300, 600, 'z-index:9999')}><a>首页</a></nav>`,
    ],
    [
      'a small confirmation popup at a button',
      `<div class=ant-popover ${box(90, 90, 200, 70)}><div class=ant-popover-inner><div class=ant-popover-message>确定删除？</div><div class=ant-popover-buttons><button id=ok>确定</button></div></div></div>`,
    ],
    [
      'a menu over the whole window',
      `<div class="MuiPopover-root MuiModal-root" style="${full}1300"><div class=MuiModal-backdrop style="${full}-1"></div><ul class=MuiPopover-paper ${box(9, 9, 120, 60)}><li><button id=ok>确定</button></ul></div>`,
    ],
    [
      'that has no size, as its parts are fixed to the window',
      `<div role=dialog style="position:relative;z-index:10"><div style="${full}0"></div><div><div style="${full}10"><div>编辑<button id=ok>确定</button></div></div></div></div>`,
    ],
    [
      'whose parts lie over a drawer that is always open',
      `<div class=dialog><div style="${full}99"></div><div ${box(200, 90, 300, 200, 'z-index:100')}>编辑<button id=ok>确定</button></div></div><nav class=drawer ${box(0, 0, 90, 600, 'z-index:9')}><a>首页</a></nav>`,
    ],
  ])('%s', async ([, dialog], { page }) => {
    // Another 确定 stands before the dialog, so finding the text is not enough. The body has a class
    // with `modal` in it although it is no dialog. The doctype puts the page in standards mode, in
    // which the body is only as high as its content.
    await page.setContent(`<!doctype html><body class=modal-open><button>确定</button>${dialog}`);
    // Only the dialog's button gets a handler. Pressing the one of the page would still succeed as
    // a click but leave the title empty, and the last check would fail.
    await page.evaluate('ok.onclick = () => { document.title = "确定了"; }');
    expect(await ask(page, { kind: 'act', locator: { tag: 'button', domText: '确定', scope: 'dialog' } })).toMatchObject({ status: 'ok' });
    expect(await page.title()).toBe('确定了');
  });

  // Pages often keep a closed dialog in the document and hide it by some style. If such a one
  // counted, steps with the scope `dialog` would search in it, and a wait for a dialog would end
  // too early.
  test('is none that is closed but stays in the page', async ({ page }) => {
    // The ways of being closed differ on purpose: hidden itself, transparent through its wrapper
    // or its own opacity, moved below the window, hidden inside a layer that stays, or with only
    // an empty shade left. In the last one the single child floats, which leaves the box without
    // any height.
    const shut = [
      `<div role=dialog hidden>编辑</div>`,
      `<div style="${full}9;opacity:0;pointer-events:none"><div role=dialog ${box(90, 90, 300, 200)}>编辑</div></div>`,
      `<div role=dialog style="position:fixed;top:100%;width:100%;height:300px">编辑</div>`,
      `<div class=drawer style="${full}9;pointer-events:none"><div hidden><div role=dialog>编辑</div></div></div>`,
      `<div role=dialog><div style="${full}9"></div><div hidden><div style="${full}9">编辑</div></div></div>`,
      `<div role=dialog style="opacity:0"><div ${box(90, 90, 300, 200)}>编辑</div></div>`,
      `<div class=popover><button style="float:left;width:90px;height:50px">删除</button></div>`,
    ];
    for (const dialog of shut) {
      await page.setContent(`<!doctype html>${dialog}`);
      // The operation answers `ok` whether or not there is a dialog; `present` holds the result.
      // The markup is passed as the message of the check, since otherwise a failure in the loop
      // would not tell which form it was.
      expect(await ask(page, { kind: 'waitDialog' }), dialog).toMatchObject({ status: 'ok', present: false });
    }
  });

  // Stands in front of the form, at z-index 20 against 10, but starts 60 pixels from the top and
  // so leaves the two fields above it free. By its role it is a dialog like the form, and it would
  // be the topmost one if the step before did not matter.
  const days = `<div role=dialog ${box(0, 60, 300, 200, 'z-index:20')}>10 11 12 13</div>`;
  // The last column is how many elements each field's locator finds afterwards. For the question a
  // layer over the whole window comes with it at z-index 15, between the form and the new dialog,
  // and shuts the form off: the count falls from 1 to 0.
  test.for<[string, 'input' | 'click', string, number]>([
    ['a calendar that opens when a date is typed leaves the fields of the dialog in reach', 'input', days, 1],
    ['so does one that opens when its field is clicked', 'click', days, 1],
    ['a question over the whole window does not', 'input', `<div style="${full}15"></div>${days}`, 0],
  ])('%s', async ([, action, opened, count], { page }) => {
    await page.setContent(`<div role=dialog ${box(0, 0, 300, 300, 'z-index:10')}><input id=day><input id=note></div>`);
    // The step on the date field comes first and the new layer after it, in the order in which a
    // real calendar opens. The other way round, the layer would be there before the field was
    // used.
    await ask(page, { kind: 'act', action, value: '2026-12-09', locator: { css: '#day', scope: 'dialog' } });
    // Appends to the living document. Setting the content again would replace the fields, and with
    // them everything that the step before has left on the page.
    await page.evaluate(html => document.body.insertAdjacentHTML('beforeend', html), opened);
    // Checks the neighbour as well as the field that opened the layer, because the next step of a
    // form usually goes to another field while the calendar is still shown.
    for (const css of ['#day', '#note']) {
      // Positions count covered elements too.
      const locator: StepLocator = { css, scope: 'dialog', matchPolicy: 'first' };
      expect(await ask(page, { kind: 'targetState', locator })).toMatchObject({ count });
    }
  });
});

// Some rows set two hints against each other to show which one counts. In the select, `value: '1'`
// belongs to 甲, but the wanted text 乙 is found within 乙（默认）, so the option with the value 2 is
// chosen. Where a field cuts abcd to two characters, the answer gives the lengths 2 and 4 and not
// the text itself.
describe('an action', () => {
  // Holds a name, the markup, the operation, a part of the answer and, if wanted, the title
  // afterwards. In the rows about captions that leave presses to others, the replacement inserts
  // the click handler into the first tag: `<div>` becomes `<div onclick=…>`. The text is in an
  // inner element without pointer events, so the title proves that the press arrived at the outer
  // one.
  test.for<[string, string, PageOperation, Record<string, unknown>, string?]>([
    [
      'typing reaches a page that watches its field',
      '<input id=f oninput="document.title = value">',
      { kind: 'act', action: 'input', value: '你好', locator: { css: '#f' } },
      { status: 'ok', valueVerified: true },
      '你好',
    ],
    [
      'a field that shortens the text is reported, without the text',
      '<input id=f oninput="value = value.slice(0, 2)">',
      { kind: 'act', action: 'input', value: 'abcd', locator: { css: '#f' } },
      { status: 'action-mismatch', error: 'input-value-mismatch', actualLength: 2, expectedLength: 4 },
    ],
    [
      'among equal checkboxes the intended one reports its state',
      '<input type=checkbox><input type=checkbox checked>',
      { kind: 'checkState', locator: { css: 'input', matchPolicy: 'nth', matchIndex: 2 } },
      { status: 'ok', checked: true },
    ],
    [
      'an option is chosen by its shown text, also in part',
      '<div id=s><select onchange="document.title = value"><option value=1>甲<option value=2>乙（默认）</select></div>',
      { kind: 'act', action: 'select', optionText: '乙', value: '1', locator: { css: '#s' } },
      { status: 'ok', matchedText: '乙（默认）' },
      '2',
    ],
    [
      'an unknown option chooses none',
      '<select id=s><option>甲</select>',
      { kind: 'act', action: 'select', optionText: '丙', locator: { css: '#s' } },
      { status: 'action-mismatch', error: 'option-not-found' },
    ],
    [
      'a choice that is gone counts as neither chosen nor not',
      '<p>发票 <label><input type=radio name=a checked>普票</label> <label><input type=radio name=a>不开票</label>',
      { kind: 'checkState', locator: { tag: 'input', role: 'radio', labelText: '专票', css: 'p > label > input', caption: '发票' } },
      { status: 'unknown' },
    ],
    [
      'a ticked box stays ticked',
      '<label id=l>a<input type=checkbox checked onchange="document.title = checked"></label>',
      { kind: 'act', locator: { css: '#l', toggle: true, wantChecked: true } },
      { skipped: 'already-in-target-state' },
      '',
    ],
    [
      'a switch that is on stays on, even when its knob is the target',
      '<div role=switch aria-checked=true onclick="document.title = 1"><i id=k style="display:block;width:20px;height:20px"></i></div>',
      { kind: 'act', locator: { css: '#k', toggle: true, wantChecked: true } },
      { skipped: 'already-in-target-state' },
      '',
    ],
    [
      'two equal pager buttons are not pressed',
      '<button>下一页</button><button>下一页</button>',
      { kind: 'clickNext', locator: { domText: '下一页' } },
      { status: 'miss' },
    ],
    [
      'a button that takes no press while its list loads is not pressed',
      '<main style="pointer-events:none"><button onclick="document.title = 1">领取</button></main>',
      { kind: 'act', action: 'click', locator: { domText: '领取' } },
      { status: 'occluded' },
      '',
    ],
    ...[
      ['a caption that leaves presses to the box around it', '<div><span style="pointer-events:none">领取</span></div>'],
      ['a floating label inside its list', '<div><label style="pointer-events:none">领取</label><input style="width:0"></div>'],
      ['a button that leaves presses to the link around it', '<a href="#next"><button style="pointer-events:none">领取</button></a>'],
      [
        'a card that takes the presses of its content',
        '<div style="cursor:pointer"><p style="pointer-events:none"><label>领取</label>说明</div>',
      ],
    ].map(([what, html]): [string, string, PageOperation, Record<string, unknown>, string] => [
      `${what} is pressed`,
      html.replace(/^<\w+/, '$& onclick="document.title = 1"'),
      { kind: 'act', action: 'click', needsReach: true, locator: { domText: '领取' } },
      { status: 'ok' },
      '1',
    ]),
    [
      'a dialog is closed by its own button',
      '<div role=dialog style="width:300px;height:90px"><button onclick="parentNode.remove(); document.title = 1">取消</button></div>',
      { kind: 'dismissDialogs' },
      { closed: 1, remaining: false },
      '1',
    ],
    [
      'line endings of another system count as equal',
      '<textarea id=f></textarea>',
      { kind: 'act', action: 'input', value: '甲\r\n乙', locator: { css: '#f' } },
      { status: 'ok', valueVerified: true },
    ],
    [
      'line breaks are kept in an editable element',
      '<div id=f contenteditable oninput="document.title = event.inputType">旧</div>',
      { kind: 'act', action: 'input', value: '甲\n乙', locator: { css: '#f' } },
      { status: 'ok', valueVerified: true },
      'insertText',
    ],
    [
      'an icon is clicked',
      '<svg id=i width=20 height=20 onclick="document.title = 1"><path d="M0 0h20v20H0z"/></svg>',
      { kind: 'act', locator: { css: '#i' } },
      { status: 'ok' },
      '1',
    ],
    [
      'an icon is clicked at its place',
      `<svg ${box(0, 0, 20, 20)} onclick="document.title = 1"><path d="M0 0h20v20H0z"/></svg>`,
      { kind: 'visualClick', x: 5, y: 5 },
      { status: 'ok', tag: 'path' },
      '1',
    ],
    [
      'Tab leaves the field beside the icon that was clicked',
      '<span><i style="display:inline-block;width:9px;height:9px"></i><input onkeydown="value = event.key" onblur="document.title = value">',
      { kind: 'key', key: 'Tab', locator: { css: 'i' } },
      { status: 'ok' },
      'Tab',
    ],
    ['the default key is Enter', '<body onkeydown="document.title = event.key">', { kind: 'key', key: '' }, { status: 'ok' }, 'Enter'],
    [
      'a key goes to the focused element',
      '<input autofocus onkeydown="document.title = event.key + event.ctrlKey">',
      { kind: 'key', key: 'a', ctrlKey: true },
      { status: 'ok' },
      'atrue',
    ],
    [
      'a key whose target is missing goes nowhere',
      '<title>待付款</title><input autofocus onkeydown="document.title = event.key">',
      { kind: 'key', locator: { css: '#gone' } },
      { status: 'miss' },
      '待付款',
    ],
    [
      'a styled button leads to its file input',
      '<label id=u>上传<input type=file hidden></label>',
      { kind: 'markFileInput', locator: { css: '#u' } },
      { status: 'ok', selector: expect.stringMatching(/^\[data-qiwu-upload="qiwu-upload-\d+-/) },
    ],
    [
      'a file input that is not shown is found by its name',
      '<input type=file id=u style="opacity:0">',
      { kind: 'markFileInput', locator: { tag: 'input', css: '#u' } },
      { status: 'ok' },
    ],
    [
      'a button that opens no file input gets no files',
      '<input type=file><button id=u>保存</button>',
      { kind: 'markFileInput', locator: { css: '#u' } },
      { status: 'miss', reason: 'not-file-input' },
    ],
    ['an unknown operation is reported', '', { kind: 'constructor' } as never, { status: 'unknown-op' }],
  ])('%s', async ([, html, operation, expected, title], { page }) => {
    await page.setContent(html);
    expect(await ask(page, operation)).toMatchObject(expected);
    // An empty title and a missing one differ. With `''` the row demands that no handler has run,
    // as for a box that is already ticked; without a fifth entry the title is not looked at.
    if (title !== undefined) expect(await page.title()).toBe(title);
  });
});

// Each row lists the records, the caption that was taught on the first of them, and the status
// expected for every record in turn. In the last row the caption 张三 is the name of the first
// record itself. It cannot occur in the others, and that must not count against their only field.
test.for<[string, string[], string, string[]]>([
  ['a field that a record lacks isn’t replaced by its neighbour', ['折扣 <input> 备注 <input>', '备注 <input>'], '折扣', ['ok', 'miss']],
  [
    'nor is the answer to a question',
    ['赠品 <input type=radio name=a>是 开票 <input type=radio name=b>是', '开票 <input type=radio name=b>是'],
    '赠品',
    ['ok', 'miss'],
  ],
  ['a field may be called like its record', ['张三 <input>', '李四 <input>', '李四 <input>'], '张三', ['ok', 'ok', 'ok']],
])('in a list, %s', async ([, records, caption, expected], { page }) => {
  // Starts a new paragraph before the second caption, so that it stands apart from the first
  // field. The pattern begins with a space: 折扣 <input> 备注 <input> is split in two, while a record
  // that starts with 备注 stays as it is. The open paragraph needs no end tag, as the parser closes
  // it at the next one.
  await page.setContent(
    records.map(record => `<div class=item><p>${record.replace(' 备注', '<p>备注').replace(' 开票', '<p>开票')}</div>`).join(''),
  );
  // The path fits every field of a record, so the caption alone decides which one is meant, or
  // that there is none.
  const locator: StepLocator = { css: 'input', scope: 'loopItem', caption };
  const acts = records.map((_, index) => ask(page, { kind: 'act', action: 'click', item: { over: { css: '.item' }, index }, locator }));
  // The answers come back in the order of the records, even though all were asked at once, so each
  // status can be compared with the entry at the same place.
  expect((await Promise.all(acts)).map(({ status }) => status)).toEqual(expected);
});

/**
 * One table with a single row in a box of its own. The parser adds the missing end tags of the
 * cell, the row and the body. Putting several of these side by side gives the layout in which one
 * record is spread over several tables.
 */
const ownTable = (name: string, cell: string) => `<div class="${name}"><table><tbody><tr>${cell}</table></div>`;

// `css` finds the rows that serve as items, and `wanted` is looked up from within such an item.
// The wanted cell is in another table each time, so a search limited to the found row would miss
// in all four rows; two of them must be found nevertheless.
test.for<[string, string, string, Record<string, unknown>]>([
  ['a cell of the whole table, from the fixed column', '.el-table__fixed tr', '.name', { value: '甲' }],
  ['a button of the fixed column, from the whole table', '.main tr', 'button', { value: '通过' }],
  ['but not the sum below a single record', '.el-table__fixed tr', '.sum', { status: 'miss' }],
  ['nor the table beside', '.main tr', '.other', { status: 'miss' }],
])('a record whose columns are tables of their own is one: %s', async ([, css, wanted, expected], { page }) => {
  const fixed = ownTable('el-table__fixed', '<td><button>通过</button>');
  // The footer belongs to the same outer table and also has a row at the first place. Position
  // alone would make its sum a part of the first record, so the kind of the table has to be taken
  // into account.
  const table = `<div class="el-table">${ownTable('main', '<td class=name>甲')}${fixed}${ownTable('el-table__footer', '<td class=sum>9')}</div>`;
  // The other table is a sibling of the whole and not a part of it. It too has a row at the first
  // place, which must not be joined to the record.
  await page.setContent(table + ownTable('beside', '<td class=other>乙'));
  const item = { over: { css }, index: 0 };
  expect(await ask(page, { kind: 'extractDom', item, locator: { css: wanted, scope: 'loopItem' } })).toMatchObject(expected);
});

test('a table whose header is fixed can also have fixed columns', async ({ page }) => {
  const parts = ownTable('ant-table-scroll', '<td class=name>甲') + ownTable('ant-table-fixed-right', '<td><button>通过</button>');
  // The class `ant-table-fixed-header` on the outer box begins like `ant-table-fixed-right` on the
  // column. The outer box must not be taken for a fixed column itself, or the table that holds the
  // name would no longer count as its counterpart.
  await page.setContent(`<div class="ant-table ant-table-fixed-header"><div class="ant-table-content">${parts}</div></div>`);
  const item = { over: { css: '.ant-table-fixed-right tr' }, index: 0 };
  expect(await ask(page, { kind: 'extractDom', item, locator: { css: '.name', scope: 'loopItem' } })).toMatchObject({ value: '甲' });
});

test('only a new or covering loading indicator makes a page busy', async ({ page }) => {
  const bar = `<div role=progressbar ${box(0, 300, 200, 20)}></div>`;
  // The progress bar starts at 300 pixels from the top and the item ends at 100, so the two do not
  // touch. The other box has a class that speaks of loading, but it has no content and is merely
  // 200 pixels high.
  await page.setContent(
    `<main ${box(0, 0, 800, 600)}><ul><li id=i ${box(0, 0, 300, 100)}>一项</li></ul>${bar}<div class="page-loading" style="height:200px"></div></main>`,
  );
  // The action reports which indicators were there when it was done. This has to be taken before
  // anything is added below, because it is the state that later ones are compared with.
  const { loadingState } = await ask(page, { kind: 'act', action: 'click', locator: { css: '#i' } });
  // A function, since the page changes between the calls while the baseline stays the same.
  const state = () => ask(page, { kind: 'targetState', locator: { css: '#i' }, loadingBaseline: loadingState as never });
  // The list must have exactly this one entry, as arrays are compared with their length. The box
  // with the class `page-loading` is therefore not counted as an indicator.
  expect(loadingState).toMatchObject({ loaders: [{ signature: expect.stringContaining('progressbar') }] });
  expect((await state()).busy).toBe(false);
  await page.evaluate(
    html => document.querySelector('main')?.insertAdjacentHTML('beforeend', html),
    `<div class=el-loading-mask ${box(400, 400, 90, 90)}></div>`,
  );
  // The new mask covers 400 to 490 pixels in both directions, well away from the item. Being
  // absent from the baseline is enough to make the page busy.
  expect((await state()).busy).toBe(true);
  await page.evaluate(
    html => document.querySelector('main')?.insertAdjacentHTML('beforeend', html),
    `<div class=el-loading-mask ${box(0, 0, 500, 300)}></div>`,
  );
  // The mask added last covers 500 by 300 pixels from the corner and with it the whole item. No
  // baseline is given here, so it is the blocked target that shows why the list is busy.
  expect(await ask(page, { kind: 'listState', over: { css: '#i' } })).toMatchObject({
    count: 1,
    busy: true,
    loading: { targetBlocked: true },
  });
});

describe('reading', () => {
  // The source order differs from what is seen: 右二 comes before 右一 but is drawn to the right of
  // it. Their tops are 14 and 10, and they must still count as one line; sorted strictly by height
  // and then by side, a smaller difference in the other direction would swap them. 右三 at 60 is on
  // the next line.
  const card = `<div id=card ${box(0, 0, 400, 100)}><i ${box(10, 10, 50, 20)}>左</i><b ${box(300, 14, 50, 20)}>右二</b><b ${box(220, 10, 50, 20)}>右一</b><b ${box(220, 60, 50, 20)}>右三</b></div>`;
  // A region is given in parts of its element. For the card, 0.5 of 400 pixels selects everything
  // from 200 on, which leaves out 左 at 10 to 60 and keeps the three on the right. For the amount,
  // 0.9 and 0.1 of 300 select 270 to 300, where only the end of the right-aligned text lies, and
  // yet the whole 268.00 is expected. A part that is touched is read in full.
  test.for<[string, string, PageOperation, Record<string, unknown>]>([
    ['an empty field is a value', '<input id=v>', { kind: 'extractDom', locator: { css: '#v' } }, { status: 'ok', value: '', empty: true }],
    ['a list item is its text', '<ul><li id=v>甲', { kind: 'extractDom', locator: { css: '#v' } }, { value: '甲' }],
    [
      'a field without text has no size, but is found',
      '<p>备注：<span id=v></span></p>',
      { kind: 'extractDom', locator: { css: '#v' } },
      { status: 'miss', reason: 'empty-field' },
    ],
    [
      'an attribute is read as written',
      '<a id=v href="/a?b">x</a>',
      { kind: 'extractDom', attribute: 'href', locator: { css: '#v' } },
      { value: '/a?b' },
    ],
    [
      'a missing attribute is named',
      '<a id=v>x</a>',
      { kind: 'extractDom', attribute: 'href', locator: { css: '#v' } },
      { reason: 'attribute-missing', error: expect.stringContaining('“href”') },
    ],
    [
      'a group is kept',
      '<p id=v>单价 12 元</p>',
      { kind: 'extractDom', regex: '(\\d+) 元', group: 1, locator: { css: '#v' } },
      { value: '12' },
    ],
    [
      'an invalid rule is reported',
      '<p id=v>x</p>',
      { kind: 'extractDom', regex: '(', locator: { css: '#v' } },
      { reason: 'invalid-regex' },
    ],
    [
      'a rectangle is read in reading order',
      card,
      { kind: 'extractRegion', locator: { css: '#card' }, region: { xRatio: 0.5, yRatio: 0, widthRatio: 0.5, heightRatio: 1 } },
      { value: '右一\n右二\n右三', selectedElements: 3 },
    ],
    [
      'a selected amount is read although it is shorter than its cell',
      `<p id=cell ${box(0, 0, 300, 40)} align=right>268.00</p>`,
      { kind: 'extractRegion', locator: { css: '#cell' }, region: { xRatio: 0.9, yRatio: 0, widthRatio: 0.1, heightRatio: 0.6 } },
      { value: '268.00' },
    ],
    [
      'selected text beside other elements is read without them',
      `<p id=cell ${box(0, 0, 300, 40)}>张三丰 <i ${box(200, 0, 50, 20)}>经理</i></p>`,
      { kind: 'extractRegion', locator: { css: '#cell' }, region: { xRatio: 0, yRatio: 0, widthRatio: 0.1, heightRatio: 0.6 } },
      { value: '张三丰' },
    ],
    [
      'a selected text with marked words in it stays one text',
      '<p id=cell>共 <b>12</b> 件，<b>3</b> 箱</p>',
      { kind: 'extractRegion', locator: { css: '#cell' }, region: { xRatio: 0, yRatio: 0, widthRatio: 0.5, heightRatio: 1 } },
      { value: '共 12 件，3 箱' },
    ],
    [
      'an empty list is reported as empty',
      '<p>暂无数据</p>',
      { kind: 'listState', over: { css: '.none' } },
      { count: 0, explicitEmpty: true, busy: false },
    ],
    [
      'the repeated layer is found from what each item has',
      list,
      { kind: 'deriveItems', locator: claim },
      { sel: 'div.row', count: 3, covered: 3 },
    ],
    [
      'a success message counts',
      '<div class="ant-message">提交成功</div>',
      { kind: 'verifyOutcome' },
      { matched: false, genericSuccess: true },
    ],
    [
      'a hidden one that the page keeps for later does not count',
      '<div class="alert" style="display:none">保存成功</div>',
      { kind: 'verifyOutcome', expectText: '保存成功' },
      { matched: false, genericSuccess: false, notices: [] },
    ],
  ])('%s', async ([, html, operation, expected], { page }) => {
    await page.setContent(html);
    expect(await ask(page, operation)).toMatchObject(expected);
  });
});

// Covers the case in which the target is free when it is looked up and no longer free when it is
// about to be pressed. A check made only before scrolling would let the click through.
test('a covered target is reported with its cover, and an item is not clicked through it', async ({ page }) => {
  // The span over the button is its own child. A press on it reaches the button as well, so it
  // must not be reported as the cover.
  await page.setContent(
    `<div class=item style="height:60px"><button id=c ${box(10, 10, 80, 30)} onclick="document.title = 1">领取<span ${box(0, 0, 80, 30)}></span></button></div>`,
  );
  // Replaces the scrolling of all elements in this page by showing the cover, which gives the
  // change an exact moment without any timers. The page no longer scrolls through this method,
  // which does no harm here, as the button is in view from the start.
  await page.evaluate(() => {
    const cover = document.createElement('div');
    cover.className = 'cover';
    cover.style.cssText = 'position:absolute;left:0;top:0;width:200px;height:100px;display:none';
    document.body.append(cover);
    // The page covers the button the moment it is scrolled into view.
    Element.prototype.scrollIntoView = () => void (cover.style.display = 'block');
  });
  const item = { over: { css: '.item' }, index: 0 };
  // For a step inside an item the covered button is a miss.
  expect(await ask(page, { kind: 'act', item, locator: { css: '#c', scope: 'loopItem' } })).toMatchObject({ status: 'miss' });
  // The first attempt may have left the cover shown. It is hidden again so that the second one
  // also begins with a free button and meets the cover only while it is prepared.
  await page.evaluate(() => ((document.querySelector('.cover') as HTMLElement).style.display = 'none'));
  // Outside an item the same situation has a status of its own and names the element in front, so
  // that the caller can tell what is in the way.
  expect(await ask(page, { kind: 'prepareTarget', locator: { css: '#c' } })).toMatchObject({
    status: 'occluded',
    occluder: { className: 'cover' },
  });
  // The button writes 1 when it is pressed, so an empty title shows that neither attempt clicked
  // through the cover.
  expect(await page.title()).toBe('');
});
