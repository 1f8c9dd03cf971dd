// A button or field that all records have is taught for one of them, in lists of different kinds. It must be used for this record or for none.
import { expect, test } from 'vitest';
import { parameterizeRecordedInputs } from '../common/skill/parameters';
import { compileRecording } from '../standins/server/areas/browser/compileRecording';
import { type Person, setUpTeaching } from './support/taughtPages';

type Draw = (names: string[]) => string;
/**
 * The request carries the name of its record, so a press on the wrong row shows up in what the
 * server receives.
 */
const button = (name: string) => `<button onclick="fetch('/do/${name}')">通过</button>`;
/**
 * The rows and cells are left open, since the HTML parser closes them at the next one. Without
 * spacing, the rows of 20px touch each other, so a neighbouring record is very near.
 */
const rows = (names: string[], cells: (name: string) => string) =>
  `<table style="border-spacing:0">${names.map(name => `<tr style="height:20px">${cells(name)}`).join('')}</table>`;

const lists: Record<string, Draw> = {
  'low rows': names => rows(names, name => `<td>${name}<td>${button(name)}`),
  'low rows whose buttons are in a table of their own': names =>
    `<div style="display:flex">${rows(names, name => `<td>${name}`)}${rows(names, name => `<td>${button(name)}`)}</div>`,
  'low rows with a fixed column': names =>
    `<div class=grid-table>${rows(names, name => `<td>${name}<td width=200>`)}
     <div class=grid-table-fixed style="position:absolute;top:8px;left:100px">${rows(names, name => `<td>${button(name)}`)}</div></div>`,
  // All cards have the same text 待审核 and the same button, so the name is the only thing that tells
  // one card from another.
  cards: names => names.map(name => `<div class=card><div>${name}</div><div>待审核</div><div>${button(name)}</div></div>`).join(''),
  'low items': names => names.map(name => `<li style="height:20px"><b>${name}</b> <i>5</i> <i>待审核</i> ${button(name)}`).join(''),
};
const style = '<style>button { height: 16px; padding: 0 4px; font-size: 10px } td { padding: 0; line-height: 1 }</style>';

const names = ['李晓明', '王小红', '陈大文', '赵子龙'];
/**
 * The server reads this at each request. A test can therefore change the list between teaching and
 * replaying, and the next load shows the new one.
 */
let page = '';
let pressed: string[] = [];
const { teach, replay } = setUpTeaching(({ url = '' }) => {
  // A path such as /do/ followed by an encoded name splits into an empty string and that name. A
  // page address has no second part, and /do/ with nothing behind it gives an empty one: both get
  // the page and record nothing.
  const [, name] = url.split('/do/');
  if (name) pressed.push(decodeURIComponent(name));
  return name ? '' : `<!doctype html><meta charset=utf-8><title>审批</title>${style}<body>${page}`;
});

test.each(Object.entries(lists))('%s', async (_kind, draw) => {
  page = draw(names);
  pressed = [];
  const recording = await teach('/list', async ({ click }) => {
    await click(`document.querySelectorAll('button')[1]`);
    await expect.poll(() => pressed).toEqual(['王小红']);
  });
  // With 钱一一 in front, the second button belongs to 李晓明, and without 王小红 it belongs to 陈大文. A step
  // that went by position would press a wrong record in both runs.
  for (const [shown, expected] of [
    [['钱一一', ...names], ['王小红']],
    [names.filter(name => name !== '王小红'), []],
  ]) {
    page = draw(shown);
    pressed = [];
    const { result } = await replay(compileRecording(recording));
    // The expected list also tells the expected outcome: if no record may be pressed, the run has
    // to end as not ok.
    await expect.poll(() => [result.ok, pressed]).toEqual([expected.length > 0, expected]);
  }
});

/**
 * The change event fires only once the edited field is left, which is why the demonstration ends
 * with Tab.
 */
const fieldOf = (name: string) => `<input onchange="fetch('/do/${name}')">`;
test.each([
  ['button', false],
  ['button', true],
  ['field', false],
  ['field', true],
] as const)(
  'the %s of what a search has found is used for the record searched for or for none, asked about each click: %s',
  async (kind, annotates) => {
    // The rows are in the page from the start and the search button merely shows them. The test
    // thus decides what a search finds, including names that do not match exactly.
    const draw = (shown: string[]) => `客户 <input id=q> <button onclick="list.hidden = false">查询</button>
    <table id=list hidden>${shown.map(name => `<tr><td>${name}<td>${kind === 'field' ? fieldOf(name) : button(name)}`).join('')}</table>`;
    page = draw(['李晓明']);
    pressed = [];
    const demonstrate = async ({ click, clickAs, type, key, until }: Person) => {
      const press = (element: string) => (annotates ? clickAs('自动判断并继续', element) : click(element));
      await press('q');
      type('李晓明');
      await until(`q.value === '李晓明'`);
      await press(`document.querySelector('button')`);
      // The list has one row while teaching, so this finds its input or its button, whichever the
      // case has drawn.
      await press(`list.querySelector('input, button')`);
      if (kind === 'field') type('30');
      key('Tab');
      await expect.poll(() => pressed).toEqual(['李晓明']);
    };
    const spec = parameterizeRecordedInputs(compileRecording(await teach('/list', demonstrate, { annotates })));
    // The search is typed before the 30 of the field case, so its parameter is taken as the first
    // one.
    const [searched] = Object.keys(spec.params ?? {});
    // 李晓明明 contains the searched name and stands first, so a match on part of the text would use
    // the wrong row. If it is the only one found, nothing may be used. The last case searches for
    // a name that was never taught.
    for (const [name, shown, expected] of [
      ['李晓明', ['李晓明明', '李晓明'], ['李晓明']],
      ['李晓明', ['李晓明明'], []],
      ['王小红', ['王小红'], ['王小红']],
    ] as const) {
      page = draw([...shown]);
      pressed = [];
      // Only the searched name is replaced. Other parameters keep their taught values.
      const { result } = await replay({ ...spec, params: { ...spec.params, [searched]: name } });
      await expect.poll(() => [result.ok, pressed]).toEqual([expected.length > 0, expected]);
    }
  },
);

/**
 * Each filled field is sent as the first cell of its row plus its value, such as 王小红30. Empty
 * fields are left out, so a save without a value sends a bare /do/, which the server does not
 * record.
 */
const save = `<button onclick="fetch('/do/' + [...document.querySelectorAll('input')].filter(one => one.value)
  .map(one => one.closest('tr').cells[0].textContent + one.value))">保存</button>`;
/** The page calls its fields by their place in the list. */
const prices = (shown: string[]) =>
  `<table><tr><th>姓名<th>单价${shown.map((name, at) => `<tr><td>${name}<td><input name="rows[${at}].price">`).join('')}</table>${save}`;

test.each([false, true])(
  'a value arrives at its record after the page has counted its fields anew, asked about each click: %s',
  async annotates => {
    page = prices(names);
    pressed = [];
    const demonstrate = async ({ click, clickAs, type }: Person) => {
      const press = (element: string) => (annotates ? clickAs('自动判断并继续', element) : click(element));
      await press(`document.querySelectorAll('input')[1]`);
      type('30');
      await press(`document.querySelector('button')`);
      await expect.poll(() => pressed).toEqual(['王小红30']);
    };
    const recording = await teach('/list', demonstrate, { annotates });
    // While teaching, rows[1].price belongs to 王小红. With 钱一一 in front, that name belongs to 李晓明
    // and 王小红 has rows[2].price; without her it belongs to 陈大文. The field's name alone would
    // therefore lead to the wrong record.
    for (const [shown, expected] of [
      [['钱一一', ...names], ['王小红30']],
      [names.filter(name => name !== '王小红'), []],
    ]) {
      page = prices(shown);
      pressed = [];
      const { result } = await replay(compileRecording(recording));
      await expect.poll(() => [result.ok, pressed]).toEqual([expected.length > 0, expected]);
    }
  },
);

test('in a batch, a value arrives at each record, although the page counts its fields', async () => {
  const field = (name: string) => `<input name="rows[${names.indexOf(name)}].grade" onchange="fetch('/do/${name}' + value)">`;
  page = rows(names, name => `<td>${name}<td>${button(name)}<td>${field(name)}<td><input name="rows[${names.indexOf(name)}].note">`);
  pressed = [];
  const demonstrate = async ({ clickAs, answer, type, key }: Person) => {
    await clickAs('点击', `document.querySelectorAll('button')[1]`);
    await answer('按顺序处理当前页面全部');
    // Each row has two inputs, grade and note, so index 2 is the grade of the second row, the same
    // record whose button was just pressed.
    await clickAs('自动判断并继续', `document.querySelectorAll('input')[2]`);
    type('A');
    key('Tab');
    await expect.poll(() => pressed).toEqual(['王小红', '王小红A']);
  };
  const recording = await teach('/list', demonstrate, { annotates: true });
  pressed = [];
  const { result } = await replay(compileRecording(recording));
  // Both steps are done for one record before the next one starts: 李晓明, 李晓明A, 王小红, 王小红A and so on,
  // eight requests in all.
  await expect.poll(() => [result.ok, pressed]).toEqual([true, names.flatMap(name => [name, `${name}A`])]);
});

const goods: Record<string, string> = { LJ: '龙井茶', PE: '普洱茶', BC: '白茶' };
test('the lines of an order are filled in one after the other, although they then tell other goods than the taught ones', async () => {
  // A line has no caption of its own. Its second cell stays empty until the code changes, and then
  // shows the name of the goods, so the text beside the count depends on the code typed before it.
  const line = (at: number) =>
    `<td><input name="lines[${at}].code" onchange="closest('tr').cells[1].textContent = goods[value]"><td><td><input name="lines[${at}].count">`;
  page = `<script>goods = ${JSON.stringify(goods)}</script>${rows(['0', '1', '2'], at => line(Number(at)))}
    <button onclick="fetch('/do/' + [...document.querySelectorAll('input')].map(one => one.value))">保存</button>`;
  pressed = [];
  const recording = await teach('/order', async ({ click, type }) => {
    // The inputs run code, count, code, count, so these four texts fill two lines. The third line
    // stays empty and gives the two commas at the end of what is sent.
    for (const [at, text] of ['LJ', '5', 'PE', '3'].entries()) {
      await click(`document.querySelectorAll('input')[${at}]`);
      type(text);
    }
    await click(`document.querySelector('button')`);
    await expect.poll(() => pressed).toEqual(['LJ,5,PE,3,,']);
  });
  pressed = [];
  const spec = compileRecording(recording);
  // With BC the second line shows 白茶, although 普洱茶 stood there when its count was taught. The 3
  // must still go into that line.
  const steps = spec.steps.map(step => (step.value === 'PE' ? { ...step, value: 'BC' } : step));
  const { result } = await replay({ ...spec, steps });
  await expect.poll(() => [result.ok, pressed]).toEqual([true, ['LJ,5,BC,3,,']]);
});
