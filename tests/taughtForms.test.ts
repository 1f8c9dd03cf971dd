/*
 * Records one element on a small generated page, opens a second page, and checks whether the
 * locator leads to the matching element or, where that is gone, to nothing. The attribute
 * `data-marked` connects both halves: on the first page it picks what is recorded, on the second
 * it is the expected answer, and a second page without it expects `nothing`. The drawing helpers
 * therefore set the mark by the name of a field and not by its place. The last test skips the
 * recording and searches with locators written out by hand.
 */
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect } from 'vitest';
import type { ElementLocator } from '../common/locator';
import type { StepLocator } from '../common/skill/pageOperations';
import { isField, toStepLocator } from '../standins/server/areas/browser/stepLocator';
import { bundleModule } from './support/bundle';
import { test } from './support/page';

/** Teaches the marked element of a page, and looks for it on another page: returns `marked`, `nothing` or the other element that was found. */
async function findAgain(page: Page, taught: string, today: string): Promise<string> {
  const script = await bundleModule(join(__dirname, 'support/taughtElements.ts'), 'taught');
  // The script is evaluated after the content is set, so that `taught` is at hand in the document
  // just written. Both the recording and the search go through it.
  const open = async (html: string) => {
    await page.setContent(`<!doctype html><body>${html}`);
    await page.evaluate(script);
  };
  await open(taught);
  const { element, called } = await page.evaluate<{ element: ElementLocator; called: StepLocator }>('taught.recordMarked()');
  // The purpose depends on the recorded element: a field is located to be filled, anything else to
  // be acted on. `called` is spread last, so where both have a property, its value replaces the
  // one from `toStepLocator`.
  const locator = { ...toStepLocator(element, isField(element) ? 'fill' : 'act'), ...called };
  // From here on the first page is gone, and the locator is all that the search knows of it.
  await open(today);
  // Passed as JSON inside the expression, which leaves out properties that are undefined.
  return page.evaluate(`taught.findMarked(${JSON.stringify(locator)})`);
}

/**
 * `mark` is attribute text with its own leading space, or empty, so that a drawing can put it
 * directly behind a tag name or another attribute.
 */
type Field = { name: string; mark: string };
/**
 * Each entry draws the same list of fields in another layout. Where names or ids count the fields,
 * they belong to the place and not to the field: in 客户, 折扣, 单价 the second is `f2`, and once 折扣 is
 * gone, `f2` is 单价. A search that trusts the name would then take the wrong field, so the visible
 * text has to decide. With two cells in a row, a missing field also moves the later ones to
 * another column or line.
 */
const drawn: Record<string, (fields: Field[]) => string> = {
  'labels around them': fields => fields.map(({ name, mark }) => `<p><label>${name} <input${mark}></label>`).join(''),
  'texts before them': fields => fields.map(({ name, mark }) => `<div>${name}：<input${mark}></div>`).join(''),
  'names that only count them': fields => fields.map(({ name, mark }, at) => `<div>${name}：<input name=f${at + 1}${mark}></div>`).join(''),
  'the cells before theirs': fields => `<table><tr>${fields.map(({ name, mark }) => `<td>${name}<td><input${mark}>`).join('')}</table>`,
  'texts before them, with units': fields => fields.map(({ name, mark }, at) => `${name}：<input name=f${at + 1}${mark}> 元<br>`).join(''),
  'the cells before theirs, two in a row': fields =>
    `<table>${fields.map(({ name, mark }, at) => `${at % 2 ? '' : '<tr>'}<td>${name}<td><input name=f${at + 1}${mark}>`).join('')}</table>`,
  'texts behind them': fields => fields.map(({ name, mark }, at) => `<div><input name=f${at + 1}${mark}> ${name}</div>`).join(''),
  'texts behind them, on one line': fields =>
    `<p>${fields.map(({ name, mark }, at) => `<input name=f${at + 1}${mark}> ${name}`).join(' ')}`,
  'the cells behind theirs': fields =>
    `<table>${fields.map(({ name, mark }, at) => `<tr><td><input name=f${at + 1}${mark}><td>${name}`).join('')}</table>`,
  'texts before radio buttons': fields =>
    `<p>${fields.map(({ name, mark }, at) => `${name} <input type=radio name=r id=r${at + 1}${mark}>`).join(' ')}`,
  'texts behind radio buttons': fields =>
    fields.map(({ name, mark }, at) => `<div><input type=radio name=r id=r${at + 1}${mark}> ${name}</div>`).join(''),
  'the headers of their columns': fields =>
    `<table><tr>${fields.map(({ name }) => `<th>${name}`).join('')}<tr>${fields.map(({ mark }) => `<td><input${mark}>`).join('')}</table>`,
  'labels on check boxes': fields => fields.map(({ name, mark }) => `<label><input type=checkbox${mark}>${name}</label>`).join(''),
};
/** The fields of a form, of which the one in braces is marked. */
const fieldsOf = (form: string) =>
  form.split(' | ').map(name => ({ name: name.replace(/[{}]/g, ''), mark: name.startsWith('{') ? ' data-marked' : '' }));

/**
 * Braces around a name mark its field, and a second form without braces means that nothing may be
 * found. The cases pull in opposite directions. A changed balance, month, person or required star
 * leaves the field the same, so 11月工资 has to be found as 12月工资. Yet 开始日期 must not be taken for
 * 结束日期, nor 电话1 for 电话2 or 电话3, although these differ by a digit just as the months do. Loosening
 * the comparison of names for one group can break the other.
 */
const forms: [what: string, taught: string, today: string][] = [
  ['gone', '客户 | {折扣} | 单价 | 备注', '客户 | 单价 | 备注'],
  ['replaced', '客户 | {折扣} | 备注', '客户 | 会员价 | 备注'],
  ['after one that is new', '客户 | {折扣} | 备注', '编号 | 客户 | {折扣} | 备注'],
  ['gone, with a similar one after it', '{开始日期} | 结束日期 | 备注', '结束日期 | 备注'],
  ['gone, with a balance', '客户 | {付款（余额 300.00）} | 备注', '客户 | 备注'],
  ['now required', '客户 | {折扣} | 备注', '客户 | {* 折扣} | 备注'],
  ['another balance', '客户 | {付款（余额 300.00）} | 备注', '客户 | {付款（余额 1,200.00）} | 备注'],
  ['another month', '客户 | {11月工资} | 备注', '客户 | {12月工资} | 备注'],
  ['another person', '{张三 的评分} | 备注', '{李四 的评分} | 备注'],
  ['another person after it', '{评分 张三} | 备注', '{评分 李四} | 备注'],
  ['told by its number', '{电话1} | 电话2', '电话2 | 备注 | 电话3'],
];

test.for(Object.keys(drawn))(
  'a field is not taken for the one in whose place it stands, and is known in another record: %s',
  async (style, { page }) => {
    // Results are gathered for all forms before they are compared, so one failure shows the
    // outcome of the others too.
    const found: string[] = [];
    for (const [what, taught, today] of forms) {
      // Both forms are drawn in the same style, so only the fields differ between the two pages.
      const [before, now] = [taught, today].map(form => drawn[style](fieldsOf(form)));
      found.push(`${what}: ${await findAgain(page, before, now)}`);
    }
    // The expectation comes from the second form alone: 客户 | 会员价 | 备注 has no brace and gives
    // `replaced: nothing`, while 客户 | {* 折扣} | 备注 gives `now required: marked`.
    expect(found).toEqual(forms.map(([what, , today]) => `${what}: ${today.includes('{') ? 'marked' : 'nothing'}`));
  },
);

const marked = '<input data-marked>';
/**
 * The whole name is compared, so 提交并打印 stays unmarked although it begins with 提交. `counted(3,
 * '提交并打印')` thus draws a page on which nothing may be found.
 */
const counted = (count: number, ...names: string[]) =>
  names.map(name => `<a href="#"${name === '提交' ? ' data-marked' : ''}>${name}(${count})</a> `).join('');
/**
 * The boxes have neither name nor id; only the cell behind each one tells them apart.
 */
const boxes = (...names: string[]) =>
  `<table><tr>${names.map(name => `<td><input type=checkbox${name === '加急' ? ' data-marked' : ''}><td>${name}`).join('')}</table>`;
/**
 * Compared by its end, so that `* 加急` is marked too. The names count the cells: with 含税, 加急, 开票
 * the marked box is `f1`, and with 保价 put in front it is `f2`, while `f1` now belongs to 含税.
 */
const boxesInCells = (...names: string[]) =>
  `<table><tr>${names.map((name, at) => `<td><input type=checkbox name=f${at}${name.endsWith('加急') ? ' data-marked' : ''}> ${name}`).join('')}</table>`;
/** A list of records whose controls are called by their place in it, with the marked one in that of 普洱. */
const teas = (control: string, ...names: string[]) =>
  `<table><tr><th>品名<th>单价<th>数量${names.map((name, at) => `<tr><td>${name}<td><input name="rows[${at}].price"><td>${control.replaceAll('N', `${at}`).replace('>', name === '普洱' ? ' data-marked>' : '>')}`).join('')}</table>`;
/**
 * 普洱 moves from index 1 to index 3, and 毛尖 takes index 1. A control recorded as `rows[1].count`
 * therefore has to be found as `rows[3].count`, in the row that names the same tea.
 */
const [taughtTeas, todaysTeas] = [
  ['龙井', '普洱', '毛尖'],
  ['红茶', '毛尖', '龙井', '普洱'],
];
/**
 * Hands the mark to the callback for 折扣 only. Callbacks that draw a row of captions leave it
 * unused, since it belongs on the field. In the table with two questions it is set in the second
 * row only, so the answer above the column isn't enough to tell the right radio button.
 */
const named = (names: string[], draw: (name: string, at: number, mark: string) => string) =>
  names.map((name, at) => draw(name, at, name === '折扣' ? ' data-marked' : '')).join('');
/** Forms in which no field has a label or a line of its own that names it. */
const bare: Record<string, (...names: string[]) => string> = {
  'a radio button below its answer': (...names) =>
    `<table><tr><td>${named(names, name => `<td>${name}`)}${['价格', '服务']
      .map(
        (question, row) =>
          `<tr><td>${question}${named(names, (_name, at, mark) => `<td><input type=radio name=q${row} id=r${row}${at}${row ? mark : ''}>`)}`,
      )
      .join('')}</table>`,
  'a radio button below its answer, without a table': (...names) =>
    named(names, (name, at, mark) => `<span style="display:inline-block">${name}<br><input type=radio name=r id=r${at}${mark}></span> `),
  'a radio button above its answer': (...names) =>
    `<h2>评价</h2>${named(names, (name, at, mark) => `<span style="display:inline-block"><input type=radio name=r id=r${at}${mark}><br>${name}</span> `)}`,
  'a field below a cell that names its column': (...names) =>
    `<table><tr>${named(names, name => `<td>${name}`)}<tr>${named(names, (_name, at, mark) => `<td><input name=f${at}${mark}>`)}</table>`,
  'a field after a heading on its line': (...names) => `资料：${named(names, (name, at, mark) => `<input name=f${at}${mark}> ${name} `)}`,
  'a field on a line with a heading': (...names) => `资料：${named(names, (name, at, mark) => `<input name=f${at}${mark}> ${name}<br>`)}`,
  'a field above the name of its record': (...names) =>
    named(names, (name, at, mark) => `<div class=card><input name=f${at}${mark}><div>${name}</div></div>`),
};
/**
 * Stands behind the search form on both pages, so that the search field isn't the only one there
 * and has to be told from two others that also have placeholders.
 */
const prices = '<p><input placeholder=最低价><input placeholder=最高价>';
// Each entry holds a title, the page to record on and the page to search. Some differ only in what
// a text means. The name of a lone record may change, so the field beside 龙井 is found again beside
// 普洱; in a list of several records, the name decides which row is right. Likewise `count1` is
// found again on a page with a single unlabelled field, but `field2` is not once its text has
// turned from 折扣 into 备注. Keep such pairs together when changing how texts are weighed.
test.for<[string, string, string]>([
  [
    'a button whose longer neighbour is left',
    '<button class=b data-marked>保存</button><button class=b>保存并新增</button><button class=b>取消</button>',
    '<button class=b>保存并新增</button><button class=b>取消</button>',
  ],
  ['a button with a count whose longer neighbour is left', counted(3, '提交', '提交并打印'), counted(3, '提交并打印')],
  ['a button with another count beside a longer one', counted(3, '提交', '提交并打印'), counted(12, '提交并打印', '提交')],
  ['a tick box whose name stands in the next cell, and is gone', boxes('加急', '含税', '开票'), boxes('含税', '开票')],
  ['such a box of which only the neighbour is left', boxes('加急', '含税'), boxes('含税')],
  ['such a box that has moved', boxes('加急', '含税', '开票'), boxes('急件', '加急', '含税')],
  ['a tick box whose name stands behind it in its cell, and is gone', boxesInCells('含税', '加急', '开票'), boxesInCells('含税', '开票')],
  ['such a box after one that is new', boxesInCells('含税', '加急', '开票'), boxesInCells('保价', '含税', '加急', '开票')],
  ['such a box that is now required', boxesInCells('含税', '加急', '开票'), boxesInCells('含税', '* 加急', '开票')],
  [
    'a field beside the name of a record',
    `<table><tr><td>龙井<td>${marked}<td><input></table>`,
    `<table><tr><td>普洱<td>${marked}<td><input></table>`,
  ],
  [
    'a field beside the grade of a record',
    `<table><tr><td>龙井<td>特级<td>${marked}<td><input></table>`,
    `<table><tr><td>普洱<td>一级<td>${marked}<td><input></table>`,
  ],
  ['the only field of a card', `<b>龙井</b> ${marked}`, `<b>普洱</b> ${marked}`],
  [
    'a search field that suggests something else',
    `<form><input placeholder=羽绒服 data-marked></form>${prices}`,
    `<form><input placeholder=保温杯 data-marked></form>${prices}`,
  ],
  [
    'a field whose placeholder tells another amount',
    '<input placeholder="可退 30 元" data-marked><input placeholder=请输入>',
    '<input placeholder="可退 88 元" data-marked><input placeholder=请输入>',
  ],
  [
    'a field that only a placeholder names',
    '<input placeholder=客户><input placeholder=请输入折扣 data-marked><input placeholder=备注>',
    '<input placeholder=客户><input placeholder=备注>',
  ],
  ...[
    '<input name="rows[N].count">',
    '<input id=countN>',
    '<input type=checkbox name=selN>',
    '<button id=delN><svg></svg></button>',
  ].flatMap((control): [string, string, string][] => [
    [`${control} in a record that has moved`, teas(control, ...taughtTeas), teas(control, ...todaysTeas)],
    [`${control} in a record that is gone`, teas(control, ...taughtTeas), teas(control, '龙井', '毛尖')],
  ]),
  [
    'a field in a counted row that has moved',
    `<table><tr id=row1><td>龙井<td><input><td><input><tr id=row2><td>普洱<td><input><td>${marked}</table>`,
    `<table><tr id=row1><td>普洱<td><input><td>${marked}<tr id=row2><td>龙井<td><input><td><input></table>`,
  ],
  ...['', ' name=hours2'].map((name): [string, string, string] => [
    `a field${name} in the row of a day, in another week`,
    `<table><tr><th>日期<th>工时<tr><td>12月28日 周一<td><input name=hours1><tr><td>12月29日 周二<td><input${name} data-marked></table>`,
    `<table><tr><th>日期<th>工时<tr><td>1月4日 周一<td><input name=hours1><tr><td>1月5日 周二<td><input${name} data-marked></table>`,
  ]),
  ...['<p>折扣 FIELD HINT', '<p>FIELD 折扣 HINT'].map((line): [string, string, string] => [
    `a field with a hint that is shown only while it is filled in: ${line}`,
    `<p><input name=f1> 客户${line.replace('FIELD', '<input name=f2 data-marked>').replace('HINT', '<small>请如实填写</small>')}`,
    `<p><input name=f1> 等级<p><input name=f2> 客户${line.replace('FIELD', '<input name=f3 data-marked>').replace('HINT', '')}`,
  ]),
  ...Object.entries(bare).flatMap(([what, draw]): [string, string, string][] => [
    [`${what}, unchanged`, draw('折扣', '单价', '备注'), draw('折扣', '单价', '备注')],
    [`${what}, which was the first and is gone`, draw('折扣', '单价', '备注'), draw('单价', '备注')],
    [`${what}, which was the second and is gone`, draw('客户', '折扣', '备注'), draw('客户', '备注')],
    [`${what}, after one that is new`, draw('折扣', '单价', '备注'), draw('客户', '折扣', '单价', '备注')],
  ]),
  [
    'a single tick box below a heading, which is gone',
    '客户 <input><p>要求：<p><input type=checkbox name=c1 data-marked> 加急',
    '客户 <input><p>要求：<p><input type=checkbox name=c1> 含税',
  ],
  [
    'a single tick box below a heading, unchanged',
    '客户 <input><p>要求：<p><input type=checkbox name=c1 data-marked> 加急',
    '客户 <input><p>要求：<p><input type=checkbox name=c1 data-marked> 加急',
  ],
  [
    'the month of a line, below one that is new',
    '<p>开始：<input name=y1>年<input name=m1>月<input name=d1>日<p>结束：<input name=y2>年<input name=m2 data-marked>月<input name=d2>日',
    `<p>签订：<input name=y1>年<input name=m1>月<input name=d1>日<p>开始：<input name=y2>年<input name=m2>月<input name=d2>日
     <p>结束：<input name=y3>年<input name=m3 data-marked>月<input name=d3>日`,
  ],
  [
    'the only field that is left of a form that counts them',
    '<div>客户：<input name=field1></div><div>折扣：<input name=field2 data-marked></div>',
    '<div>备注：<input name=field2></div>',
  ],
  [
    'a field that a form counts, after one that is new',
    '<div>客户：<input name=field1></div><div>折扣：<input name=field2 data-marked></div>',
    '<div>等级：<input name=field1></div><div>客户：<input name=field2></div><div>折扣：<input name=field3 data-marked></div>',
  ],
  [
    'the only field of a page, with a number in its name',
    '<b>龙井</b> <input name=count1 data-marked>',
    '<b>普洱</b> <input name=count1 data-marked>',
  ],
  [
    'a field after one that is new',
    `<div>客户 <input></div><div>折扣 ${marked}</div>`,
    `<div>客户 <input></div><div>等级 <input></div><div>折扣 ${marked}</div>`,
  ],
])('%s', async ([, taught, today], { page }) => {
  // A wrong element fails in both cases, as the result is then neither `marked` nor `nothing`.
  expect(await findAgain(page, taught, today)).toBe(today.includes('data-marked') ? 'marked' : 'nothing');
});

// These locators carry a text that belongs to the neighbour: 客户 stands directly before `f2` but
// names `f1`, and 女 stands directly behind `r1` but names `r2`. Together with their selector they
// still have to lead to `f2` and `r1`, so a text that seems to fit another field must not rule the
// selector out.
test.for<[string, StepLocator, string]>([
  [
    'a text field after the name of the one before it',
    { css: '[name=f2]', caption: '客户' },
    '<input name=f1> 客户 <input name=f2 data-marked> 金额',
  ],
  [
    'a radio button before the name of the next',
    { tag: 'input', labelText: '女', css: '#r1', fallbacks: [{ tag: 'input', labelText: '女' }] },
    '男 <input type=radio id=r1 data-marked> 女 <input type=radio id=r2>',
  ],
])('an older task that calls a field by its neighbour’s name still finds it: %s', async ([, locator, html], { page }) => {
  // Nothing is recorded here; the page is only searched, so it is written once and the script
  // follows it.
  await page.setContent(`<!doctype html><p>${html}`);
  await page.evaluate(await bundleModule(join(__dirname, 'support/taughtElements.ts'), 'taught'));
  expect(await page.evaluate(`taught.findMarked(${JSON.stringify(locator)})`)).toBe('marked');
});
