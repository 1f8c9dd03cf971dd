// What a person has shown once is done for each line of a sheet, read as the run dialog reads it. What the sites have received judges the run.
import { expect, test } from 'vitest';
import type { Recording } from '../common/recording';
import { parameterizeRecordedInputs, skillParamFields } from '../common/skill/parameters';
import { compileRecording } from '../standins/server/areas/browser/compileRecording';
import { readSheet } from '../ui/src/kit/files/sheets';
import { fieldsInUse, toRunSpec, validateRunRow } from '../ui/src/sections/browser/run/runRows';
import { readSheetColumns, readSheetRows, unusedColumns } from '../ui/src/sections/browser/run/sheetRows';
import { clerkAt } from './support/ledgers/clerk';
import { createOffice } from './support/ledgers/office';
import { type Person, setUpTeaching } from './support/taughtPages';

interface TaughtForm {
  name: string;
  fields: string;
  /** Asks about each click what kind of step it is, as a new recording does. */
  annotates?: true;
  /**
   * Fills in the form but does not save it: the test that calls this presses the save button
   * afterwards.
   */
  teach(person: Person): Promise<unknown>;
  /**
   * Tab-separated text with the captions in one of its first lines. It also serves to find the
   * form's place in the list, so no two forms may have the same sheet.
   */
  sheet: string;
  /**
   * One entry for each saved form, with the values joined by a slash in the order of the fields in
   * the page, not of the columns. Boxes that are not ticked leave no trace.
   */
  sent: string[];
  /** The columns that can't be used, of which the dialog tells. */
  unused?: string[];
}

const fieldOf = (name: string) => `document.forms[0].${name}`;
/**
 * The buttons need type=button, as a plain button would submit the form. Day 15 is at index 14.
 */
const days = Array.from({ length: 31 }, (_, day) => `<button type=button>${day + 1}</button>`).join(' ');
/** A date field whose calendar closes only by a press elsewhere, and covers what is below it. */
const calendar = (
  name: string,
  more = '',
) => `<span class="date-picker" style="position:relative"><input name=${name} ${more} onfocus="parentNode.lastChild.hidden = false" oninput="onfocus()" onkeydown="return event.key !== 'Tab'"><p hidden
  style="position:absolute;z-index:1;margin:0;top:20px;left:0;width:300px;height:150px;background:#fff">${days}</p></span>`;
const forms: TaughtForm[] = [
  {
    name: 'an old form whose captions stand beside the fields',
    fields: '收款单位：<input name=payee><br>数量 <input name=qty> 单价 <input name=price>',
    async teach({ click, type }) {
      for (const [name, text] of Object.entries({ payee: 'Acme', qty: '5', price: '30' })) {
        await click(fieldOf(name));
        type(text);
      }
    },
    sheet: '12月付款\n单价\t收款单位\t数量\n9\t青岚茶业\t20\n8\t云溪茶庄\t30',
    sent: ['青岚茶业/20/9', '云溪茶庄/30/8'],
  },
  {
    name: 'tick boxes with their names behind them, and no labels',
    fields: `<p>服务：${['加急', '含税', '开票', '送货', '保价', '代收', '回单'].map(name => `<input type=checkbox name=${name} value=${name}>${name} `).join('')}</p>`,
    // Only the boxes clicked here become fields of the run. 加急 is never clicked, so its column is
    // reported as unused.
    async teach({ click }) {
      for (const name of ['含税', '开票', '回单']) await click(fieldOf(name));
    },
    sheet: '加急\t含税\t开票\t回单\n否\t是\t否\t否\n是\t否\t是\t是',
    sent: ['含税', '开票/回单'],
    unused: ['加急'],
  },
  {
    name: 'tick boxes whose names touch each other',
    fields: `<p>服务：${['加急', '含税', '开票'].map(name => `<input type=checkbox name=${name} value=${name}>${name}`).join('')}</p>收货人 <input name=receiver>`,
    // The text in front of the 含税 box is the name of the 加急 box. Reading names from the wrong side
    // would shift them all by one, and the first line would no longer give 开票/林晓.
    async teach({ click, type }) {
      for (const name of ['含税', '开票']) await click(fieldOf(name));
      await click(fieldOf('receiver'));
      type('Acme');
    },
    sheet: '含税\t开票\t收货人\n否\t是\t林晓\n是\t否\t王敏',
    sent: ['开票/林晓', '含税/王敏'],
  },
  {
    name: 'tick boxes with their names in the cells behind them',
    fields: `<table><tr>${['加急', '含税', '开票'].map(name => `<td><input type=checkbox name=${name} value=${name}><td>${name}`).join('')}</table>`,
    // Here the cell to the left of a box holds the name of the box before it. The first line says
    // 是 for 加急 as well, but that box was not taught and must stay empty.
    async teach({ click }) {
      for (const name of ['含税', '开票']) await click(fieldOf(name));
    },
    sheet: '加急\t含税\t开票\n是\t是\t否\n否\t否\t是',
    sent: ['含税', '开票'],
    unused: ['加急'],
  },
  {
    name: 'tick boxes with their names behind them in their own cells',
    fields: `<table><tr>${['加急', '含税', '开票'].map(name => `<td><input type=checkbox name=${name} value=${name}> ${name}`).join('')}</table>`,
    // The columns run opposite to the boxes, so a match by position would tick the wrong ones.
    async teach({ click }) {
      for (const name of ['含税', '开票']) await click(fieldOf(name));
    },
    sheet: '开票\t含税\t加急\n否\t是\t是\n是\t否\t否',
    sent: ['含税', '开票'],
    unused: ['加急'],
  },
  {
    name: 'a table of fields, and browser lists, dates and choices',
    fields: `<table><tr><th>品名<th>数量<th>备注<tr><td>龙井<td><input name=qty placeholder=请输入><td><textarea name=note></textarea><button type=button>删除</button></table>
      客户等级 <select name=level><option value=1>普通<option value=2>银牌<option value=3>金牌</select> <label><input type=checkbox name=urgent value=加急> 加急</label>
      结算方式 <label><input type=radio name=pay value=现结>现结</label> <label><input type=radio name=pay value=月结>月结</label>
      截止日期 <input type=date name=until>`,
    async teach({ click, type, key, until }) {
      await click(fieldOf('qty'));
      type('5');
      await until(`${fieldOf('qty')}.value === '5'`);
      // The comma expression focuses the list and yields true, which ends the wait at once. The
      // choice is then made with the keyboard, and Down moves it from 普通 to 银牌.
      await until(`(${fieldOf('level')}.focus(), true)`);
      key('Down');
      await until(`${fieldOf('level')}.value === '2'`);
      await click(fieldOf('urgent'));
      // The two radio buttons share one name, so the form gives a list of them. Index 1 is 月结, and
      // its parent is the label around it.
      await click(`${fieldOf('pay')}[1].parentNode`);
      await click(fieldOf('note'));
      type('a');
      // A carriage return acts as Enter and starts a second line in the text area. The sheet has a
      // quoted cell with a line break to match.
      type('\r');
      type('b');
      // Only both ends are compared, so the check does not depend on how the break between them is
      // stored.
      await until(`${fieldOf('note')}.value.startsWith('a') && ${fieldOf('note')}.value.endsWith('b')`);
    },
    sheet: '结算方式\t备注\t加急\t客户等级\t数量\t经办人\n现结\t"两行\n备注"\t否\t金牌\t20\t林晓\n月结\t无\t是\t普通\t30\t王敏',
    sent: ['20/两行\n备注/3/现结/', '30/无/1/加急/月结/'],
    unused: ['经办人'],
  },
  {
    name: 'calendars, one of which takes no typed date',
    fields: `到货日期 ${calendar('arrival')} 登记日期 ${calendar('entry', 'readonly')}<br>收货人 <input name=receiver>
      <script>
        onmousedown = ({ target }) => { for (const one of document.querySelectorAll('.date-picker')) if (!one.contains(target)) one.lastChild.hidden = true };
        onclick = ({ target }) => {
          if (!target.matches('p button')) return;
          target.parentNode.hidden = true;
          target.parentNode.previousElementSibling.value = '2026-12-' + target.textContent.padStart(2, 0);
        }</script>`,
    // The field for 登记日期 is readonly, so its column cannot be used and each line keeps the taught
    // 2026-12-16. The field for 到货日期 takes typed dates and follows the sheet: 2027年1月20日 becomes
    // 2027-01-20.
    async teach({ click, type }) {
      for (const [name, day] of Object.entries({ entry: 16, arrival: 15 })) {
        await click(fieldOf(name));
        await click(`${fieldOf(name)}.parentNode.querySelectorAll('button')[${day - 1}]`);
      }
      // Choosing a day has closed the calendar that covers this field. A typed date leaves it
      // open, because input opens it and Tab is swallowed, so the run needs a press elsewhere
      // before it can get here.
      await click(fieldOf('receiver'));
      type('Acme');
    },
    sheet: '到货日期\t登记日期\t收货人\n2026/12/9\t2026/12/10\t林晓\n2027年1月20日\t2027/1/21\t王敏',
    sent: ['2026-12-09/2026-12-16/林晓', '2027-01-20/2026-12-16/王敏'],
    unused: ['登记日期'],
  },
  {
    name: 'a period of two days that are clicked in one calendar stays as it was taught',
    fields: `出差日期 <span class="date-range-picker"><input name=from onfocus="days.hidden = false"> 至 <input name=to onfocus="days.hidden = false"><span
      id=days hidden><b>2026年12月</b>${days}</span></span> 收货人 <input name=receiver>
      <script>{
        const { from, to } = document.forms[0];
        days.onclick = ({ target }) => {
          const date = '2026-12-' + target.textContent;
          if (from.value && !to.value) { to.value = date; days.hidden = true } else { from.value = date; to.value = '' }
        } }</script>`,
    async teach({ click, type }) {
      await click(fieldOf('from'));
      // The indexes 14 and 17 are the days 15 and 18. The page puts the first into from and the
      // second into to. Since both come from one calendar, the sheet's two date columns are unused
      // and each line sends the taught period.
      for (const place of [14, 17]) await click(`days.querySelectorAll('button')[${place}]`);
      await click(fieldOf('receiver'));
      type('Acme');
    },
    sheet: '开始日期\t结束日期\t收货人\n2026/12/9\t2026/12/10\t林晓\n2027/1/20\t2027/1/21\t王敏',
    sent: ['2026-12-15/2026-12-18/林晓', '2026-12-15/2026-12-18/王敏'],
    unused: ['开始日期', '结束日期'],
  },
  {
    name: 'a calendar that takes a typed date only after it has been opened',
    fields: `到货日期 <span class="date-picker"><input id=shown onfocus="days.hidden = false"
      onkeydown="if (event.key === 'Tab' && !days.hidden) { arrival.value = value; days.hidden = true }"><span id=days hidden>${days}</span></span>
      <input type=hidden name=arrival> 收货人 <input name=receiver>
      <script>days.onclick = ({ target }) => { shown.value = document.forms[0].arrival.value = '2026-12-' + target.textContent; days.hidden = true }</script>`,
    // The visible field has no name, so only the hidden arrival is sent. A typed date gets there
    // only by Tab while the days are shown, and it is the focus that shows them.
    async teach({ click, type }) {
      await click('shown');
      await click(`days.querySelectorAll('button')[14]`);
      await click(fieldOf('receiver'));
      type('Acme');
    },
    sheet: '到货日期\t收货人\n2026/12/9\t林晓\n2027年1月20日\t王敏',
    sent: ['2026-12-09/林晓', '2027-01-20/王敏'],
  },
  {
    name: 'only Enter makes a calendar take a typed date, and would also submit the form',
    fields: `到货日期 <span class="date-picker"><input id=shown onclick="days.hidden = false" onkeydown="if (event.key === 'Enter') take(value)"><span id=days
      hidden>${days}</span></span> <input type=hidden name=arrival> 收货人 <input name=receiver>
      <script>
        const { arrival } = document.forms[0];
        const take = date => { shown.value = arrival.value = date; days.hidden = true };
        days.onclick = ({ target }) => take('2026-12-' + target.textContent);
        onmousedown = ({ target }) => days.hidden || target.closest('.date-picker') || take(arrival.value);
        onkeydown = ({ key }) => key === 'Enter' && document.forms[0].requestSubmit();</script>`,
    // The demonstration picks a day and so never presses Enter. In the run, a press elsewhere
    // would put back the old date, while an Enter that reaches the window submits the form too
    // early. That would show as an extra entry, as exactly one is expected for each line.
    async teach({ click, type }) {
      await click('shown');
      await click(`days.querySelectorAll('button')[14]`);
      await click(fieldOf('receiver'));
      type('Acme');
    },
    sheet: '到货日期\t收货人\n2026/11/9\t林晓\n2027年2月20日\t王敏',
    sent: ['2026-11-09/林晓', '2027-02-20/王敏'],
  },
  {
    name: 'a calendar that opens over its own field',
    fields: `<p class="date-picker" style="position:relative">到货日期 <input name=arrival onclick="days.hidden = false" onblur="days.hidden = true"
        onkeydown="if (event.key === 'Enter') { days.hidden = true; return false }"><span id=days hidden onmousedown="return false"
        style="position:absolute;z-index:1;top:0;left:0;width:400px;height:80px;background:#fff">${days}</span></p><br><br><br>收货人 <input name=receiver>
      <script>days.onclick = ({ target }) => { document.forms[0].arrival.value = '2026-12-' + target.textContent; days.hidden = true }</script>`,
    // Once open, the days lie over the field itself, so another click at its place would hit the
    // calendar. Pressing on the days does not take the focus away, and therefore does not close
    // them.
    async teach({ click, type }) {
      await click(fieldOf('arrival'));
      await click(`days.querySelectorAll('button')[14]`);
      await click(fieldOf('receiver'));
      type('Acme');
    },
    sheet: '到货日期\t收货人\n2026/10/8\t林晓\n2027年3月20日\t王敏',
    sent: ['2026-10-08/林晓', '2027-03-20/王敏'],
  },
  {
    name: 'suggestions that stay open after the choice, over the next field',
    fields: `<div style="position:relative">城市 <input name=city autocomplete=off><div id=found role=listbox hidden onmousedown="return false"
        style="position:absolute;z-index:1;top:24px;left:0;width:400px;height:120px;background:#fff"><p role=option>杭州<p role=option>宁波</div></div>
      <p>收货人 <input name=receiver></p><br><br><br><br>
      <script>{ const { city } = document.forms[0];
        city.oninput = () => { found.hidden = false; }; city.onblur = () => { found.hidden = true; };
        found.onclick = ({ target }) => { city.value = target.textContent; }; }</script>`,
    annotates: true,
    // The typed hz only brings up the list, and the value comes from the chosen option. That is
    // why the column 城市 holds names such as 宁波, which the run has to pick.
    async teach({ clickAs, type, key, until }) {
      await clickAs('自动判断并继续', fieldOf('city'));
      type('hz');
      await clickAs('自动判断并继续', 'found.firstChild');
      await until(`${fieldOf('city')}.value === '杭州'`);
      // The list stays open after the choice and covers the next field, so a click there would hit
      // the list. Tab takes the focus away, which closes it.
      key('Tab');
      // Without this wait, the next text could still go into the city field.
      await until(`document.activeElement === ${fieldOf('receiver')}`);
      type('Acme');
      await until(`${fieldOf('receiver')}.value === 'Acme'`);
    },
    sheet: '城市\t收货人\n杭州\t林晓\n宁波\t王敏',
    sent: ['杭州/林晓', '宁波/王敏'],
  },
  {
    name: 'a field whose suggestions lie over what comes next',
    fields: `<p style="position:relative">城市 <input name=city autocomplete=off><span id=found hidden
        style="position:absolute;z-index:1;top:24px;left:0;width:400px;height:120px;background:#fff">杭州 宁波</span></p>
      <p>结算 <label><input type=radio name=pay value=现结 checked>现结</label> <label><input type=radio name=pay value=月结>月结</label></p><br><br><br>
      <script>{ const { city } = document.forms[0];
        city.oninput = () => { found.hidden = !city.value || !found.textContent.includes(city.value); }; city.onblur = () => { found.hidden = true; }; }</script>`,
    annotates: true,
    async teach({ clickAs, type, until }) {
      await clickAs('自动判断并继续', fieldOf('city'));
      // No suggestion contains an A, so no list opens while teaching. In the run 杭州 does match,
      // and the list then covers the radio buttons until the city field loses the focus.
      type('A');
      await until(`${fieldOf('city')}.value === 'A'`);
      await clickAs('自动判断并继续', `${fieldOf('pay')}[1].parentNode`);
    },
    sheet: '城市\t结算\n杭州\t月结\n宁波\t现结',
    sent: ['杭州/月结', '宁波/现结'],
  },
  {
    name: 'questions with the same answers, of which one is called like its question',
    fields: `<p>往返 <label><input type=radio name=trip value=单程>单程</label> <label><input type=radio name=trip value=往返>往返</label></p>
      <p>会员 <input type=radio name=member value=是>是 <input type=radio name=member value=否>否</p>
      <p>开票 <input type=radio name=invoice value=是>是 <input type=radio name=invoice value=否>否 <input type=radio name=invoice value=待定>待定</p>
      <p>提醒 <input type=radio name=remind value=待定 checked>待定</p>`,
    annotates: true,
    // 往返 is both a question and one of its answers, and 是 and 否 occur under two questions. The
    // question 提醒 is never touched: its 待定 must stay in each entry, and the 待定 of the sheet
    // belongs to 开票.
    async teach({ clickAs, answer }) {
      await clickAs('自动判断并继续', `${fieldOf('trip')}[1].parentNode`);
      for (const name of ['member', 'invoice']) {
        await clickAs('自动判断并继续', `${fieldOf(name)}[1]`);
        // Since 否 stands under both questions, the click brings up a further question about the
        // repetition, which has to be answered before the next click.
        await answer('忽略重复，继续使用');
      }
    },
    sheet: '往返\t会员\t开票\n单程\t是\t否\n往返\t否\t待定',
    sent: ['单程/是/否/待定', '往返/否/待定/待定'],
  },
];

/**
 * Saving does not leave the page. The values are added to a list in localStorage, which outlasts a
 * new load between two lines, and the path as its key keeps the forms apart. The changed title
 * tells a waiting demonstration that the entry is stored.
 */
const page = (
  fields: string,
) => `<!doctype html><meta charset="utf-8"><title>登记</title><form>${fields}<p><button id=save>保存</button></form><script>
  document.forms[0].onsubmit = event => {
    event.preventDefault();
    const sent = [...new FormData(event.target).values()].join('/').replaceAll('\\r', '');
    localStorage[location.pathname] = JSON.stringify([...JSON.parse(localStorage[location.pathname] ?? '[]'), sent]);
    document.title = '已登记';
  };</script>`;
/** Each search opens the page again. */
const goods = [
  ['SP-101', '龙井', 30],
  ['SP-102', '毛尖', 40],
  ['SP-103', '白茶', 50],
  ['SP-1030', '白牡丹', 60],
];
/**
 * The search matches parts of a code, so SP-103 also finds SP-1030, while no query shows all
 * goods. The cells for 折扣 and 单价 have the same class and turn into the same kind of input when
 * clicked, but only the 单价 cell is read on saving.
 */
const priceList = (query: string | null) => `<!doctype html><meta charset="utf-8"><title>商品</title>
  <form><input name=q placeholder=商品编号> <button>查询</button></form><table><tr><th>编号<th>品名<th>折扣<th>单价<th>${goods
    .filter(([code]) => String(code).includes(query ?? ''))
    .map(([code, name, price]) => `<tr><td>${code}<td>${name}<td class=price>0<td class=price>${price}<td><button class=save>保存</button>`)
    .join('')}</table><script>
  onclick = ({ target }) => {
    if (target.matches('.price')) { target.innerHTML = '<input placeholder=单价>'; target.firstChild.focus(); }
    if (!target.matches('.save')) return;
    const { cells } = target.closest('tr');
    localStorage.prices = (localStorage.prices ?? '') + cells[0].textContent + '=' + cells[3].firstChild.value + ';';
    document.title = '已保存';
  };</script>`;

const office = createOffice();
const { teach, replay } = setUpTeaching(request => {
  // The request has only a path, and the made-up host serves just to let URL parse it.
  if (request.url?.startsWith('/goods')) return priceList(new URL(request.url, 'http://site').searchParams.get('q'));
  // For /form/3 this is forms[3]. For other paths the number is NaN, which finds no form, and the
  // office answers.
  const form = forms[Number(/^\/form\/(\d+)$/.exec(request.url ?? '')?.[1])];
  return form ? page(form.fields) : office.answer(request);
});

/** Runs a demonstration for each line of a sheet. */
async function runSheet(recording: Recording, cells: string[][], unused: string[] = []) {
  const spec = parameterizeRecordedInputs(compileRecording(recording));
  const fields = skillParamFields(spec);
  const sheet = readSheetColumns(cells, fields, {});
  const { rows, headerByField } = readSheetRows(sheet, fields, {});
  // Checked before the run, so that a column matched to the wrong field, or to none, is told apart
  // from a mistake while replaying.
  expect(unusedColumns(sheet, fields, headerByField)).toEqual(unused);
  // No line may have a complaint, and only the fields that the lines use are asked for.
  expect(rows.flatMap(row => validateRunRow(row, fieldsInUse(fields, rows)))).toEqual([]);
  const { result, see } = await replay(toRunSpec(spec, { mode: 'batch', rows }));
  expect(result.runTrace.filter(({ ok }) => !ok)).toEqual([]);
  // Lets the caller evaluate an expression in the replayed page, to read what the site has stored.
  return see;
}

test.each(forms)('$name', async ({ teach: work, sheet, sent, unused, annotates }) => {
  // The place must be the one that the server looks up for /form/ and a number. A sheet that
  // occurs twice would lead to the first form that has it.
  const place = forms.findIndex(form => form.sheet === sheet);
  const demonstrate = async (person: Person) => {
    await work(person);
    await (annotates ? person.clickAs('点击', 'save') : person.click('save'));
    // Teaching must not end before the page has taken the entry.
    await person.until(`document.title === '已登记'`);
  };
  const recording = await teach(`/form/${place}`, demonstrate, { annotates });
  const see = await runSheet(recording, await readSheet(sheet), unused);
  // The entry of the demonstration is not in the expected list: the storage that is read here
  // holds the run's entries alone.
  await expect.poll(() => see('JSON.parse(localStorage[location.pathname])')).toEqual(sent);
});

test('the row that was searched for follows the sheet', async () => {
  const recording = await teach('/goods', async ({ click, type, key, until, withoutQuestions }) => {
    await click('document.forms[0].q');
    type('SP-103');
    key('Enter');
    // The header and two rows, since SP-103 finds SP-1030 as well.
    await until(`document.querySelectorAll('tr').length === 3`);
    await withoutQuestions();
    // Index 0 is the 折扣 cell of the first row and index 1 its 单价 cell.
    await click(`document.querySelectorAll('.price')[1]`);
    // The input exists only after the click on the cell, so typing earlier would lose the text.
    await until(`document.activeElement.matches('.price input')`);
    type('55');
    await until(`document.querySelector('.price input').value === '55'`);
    await click(`document.querySelector('.save')`);
    await until(`document.title === '已保存'`);
  });
  // The captions are the placeholders of the search field and of the price input. Each line needs
  // its own search, or the price would be saved for the row of the line before.
  const see = await runSheet(recording, [
    ['商品编号', '单价'],
    ['SP-101', '31'],
    ['SP-102', '41'],
  ]);
  await expect.poll(() => see('localStorage.prices')).toBe('SP-101=31;SP-102=41;');
});

test.each(['element-plus', 'ant-design', 'layui'])('every kind of field of %s follows the sheet', async library => {
  office.restart();
  const recording = await teach(`/${library}`, async person => {
    const { press, read, enter, choose, fill } = clerkAt(person);
    await read('CK20260001');
    await press('新建');
    await read('新建出库单');
    await fill('客户', '云溪');
    await press('云溪茶庄');
    await choose('仓库', '二号仓');
    await choose('地区', '浙江');
    // This library has a list for each level of the region, so the one for the city must be opened
    // before 宁波 can be pressed.
    if (library === 'layui') await person.click(`document.querySelector('.layui-layer [placeholder=请选择市]')`);
    await press('宁波');
    await enter('出库日期');
    await press('15');
    // Waits until the chosen day has reached the field, so that the next click does not meet a
    // calendar that is still at work.
    await person.until(`document.querySelector('[placeholder=选择日期]').value.endsWith('-15')`);
    await enter('加急');
    await press('送货');
    await fill('备注', '小心');
    await press('保存');
    await read('CK20260013');
  });
  office.restart();
  // The sheet has a title line, two ways to write a date and two to write a region: 江苏/南京 and 浙江
  // 杭州 both name a province and its city. The column 序号 fits no field and yet is not expected
  // among the unused ones.
  const sheet = `出库计划
    序号,加急,仓库,备注,出库日期,客户,配送方式,地区
    1,否,三号仓,轻放,2026/12/9,青岚茶业,自提,江苏/南京
    2,是,一号仓,急件,2027-1-20,松风茶馆,送货,浙江 杭州`;
  await runSheet(
    recording,
    sheet.split('\n').map(line => line.trim().split(',')),
  );
  // The quantity was never taught, so both orders have the 1 that the form starts with. 否 gives 普通
  // and 是 gives 加急, and 自提 replaces the taught 送货 in the first order.
  await expect
    .poll(office.accepted)
    .toEqual(['新建 青岚茶业 三号仓 江苏/南京 2026-12-09 1 普通 自提 轻放', '新建 松风茶馆 一号仓 浙江/杭州 2027-01-20 1 加急 送货 急件']);
});
