/*
 * Runs short skills on small sites that behave as everyday ones do: slow, refusing, overwriting
 * what was typed, asking questions or demanding a sign-in. An entry of the table gives the pages,
 * the steps and the outcome, and its pages report an action by a request made through `send`. So
 * each case can compare what the site really got with what the user is told, and an order sent
 * twice or not at all shows up. Many entries are generated from lists of variants. The tests at
 * the end stand apart, because they need an empty flow and a run that is stopped midway.
 */
import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { parameterizeRecordedInputs } from '../../common/skill/parameters';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { startSite } from '../../tests/support/site';
import { click, type EverydaySite, inItem, loop, open, read, resultOf, seen, send, testEverydaySites } from './testing/everydaySites';
import { setUpRunner } from './testing/run';

/**
 * Shared by the posted forms that come back with this reason, at once or after a slow script. It
 * starts with 部分任务已完成 because a field had been filled in successfully before the save was refused;
 * the form that is refused with a dialog has no such step before it and is told as 执行失败. The words
 * after the second colon are those of the page, taken over unchanged.
 */
const refusedInvoice = '部分任务已完成：网站没有接受：发票号码重复';
/**
 * A page is either its HTML or an object with a body, status, headers and a delay in milliseconds.
 * `rows` turns the steps into a batch whose values fill {{n}}; `received` lists in order what the
 * pages sent, so an empty list proves that nothing went out. `told` is the whole message or a
 * pattern for it, and `also` looks at the rest of the result. Generated names must differ, since a
 * later entry with the same key would silently replace an earlier one: two of the forms that check
 * a field say the same, so their names include the effects too.
 */
const sites: Record<string, EverydaySite> = {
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
    // The first page comes at once, the second and third after 700 ms each. Until then the former
    // page stays in place with a <b> and a link of the same form, so a read that doesn't wait for
    // the click's navigation would give 客户1 twice, and a second click on the old link would lead
    // to the same page again. The link on the third page is not followed.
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
  'files that a click downloads are kept': {
    pages: {
      '/a': '<a href="/file">导出</a>',
      '/file': { body: 'a,b', headers: { 'content-disposition': 'attachment; filename="data.csv"' }, delayMs: 300 },
    },
    steps: [open('/a'), { id: 'get', action: 'click', locator: { text: '导出' } }],
    received: [],
    told: '执行完成',
    // An ordinary click starts this download, so no step waits for the file; the driver has to
    // collect it after the last step, once it is complete. Its answer begins only after 300 ms,
    // when the click itself may long be over. The list of artifacts and the directory are both
    // compared in full: one file under the name that the site gave it, with no partial or second
    // copy beside it.
    also: ({ artifacts, outputDirectory }) =>
      expect([artifacts.map(({ name }) => name), readdirSync(outputDirectory)]).toEqual([['data.csv'], ['data.csv']]),
  },
  'menus that open under the pointer, inside each other': {
    pages: {
      '/a': `<style>.menu { width: 120px } .menu > div { display: none; margin-left: 20px } .menu:hover > div { display: block }</style>
        <div style="height: 900px"></div><div class=menu>服务<div><div class=menu>售后<div onclick="${send(`'return'`)}">退货申请</div></div>
        <div onclick="${send(`'repair'`)}">维修</div></div></div><div style="height: 900px"></div>`,
    },
    steps: [
      open('/a'),
      { id: 'return', action: 'click', locator: { tag: 'div', text: '退货申请' } },
      { id: 'repair', action: 'click', locator: { tag: 'div', text: '维修' } },
    ],
    received: ['return', 'repair'],
    told: '执行完成',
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
    // In row 1 the condition holds, so the file is downloaded and the next click then fails,
    // because there is no 打印 on the page. Row 2 skips both steps. The driver records downloads at
    // the end of each row even after a failure, before it builds the row's item, hence the counts
    // 1 and 0. Collected any later, the file would be missing from the failed row or counted for
    // the next one.
    also: ({ batch }) => expect(batch?.items.map(({ artifactCount }) => artifactCount)).toEqual([1, 0]),
  },
  'a key whose field is missing doesn’t submit another form': {
    pages: { '/a': `<form onsubmit="${send(`'pay'`)}; return false"><input autofocus name=pay></form>` },
    steps: [open('/a'), { id: 'enter', action: 'key', key: 'Enter', locator: { placeholder: '搜索订单' }, waitForMs: 1000 }],
    received: [],
    told: /^执行失败：未找到要按键的输入框/,
  },
  ...Object.fromEntries(
    [
      { does: 'that says what was done', says: "'<p>消息已发送</p>'", told: '执行完成' },
      {
        does: 'whose field is wrong',
        says: `'<input class=is-error><p class="el-form-item__error">手机号不对</p>'`,
        told: /^执行失败：点击后弹窗/,
      },
      {
        does: 'that stays for more, while the page says that it is done,',
        says: `(document.body.insertAdjacentHTML('beforeend', '<p role=alert style="position: fixed; top: 0">发送成功</p>'), d.innerHTML)`,
        told: '执行完成',
      },
      { does: 'that stays as it was', says: 'd.innerHTML', told: /^执行失败：点击后弹窗/ },
    ].map(({ does, says, told }): [string, EverydaySite] => [
      `a dialog ${does} once the site has answered`,
      {
        pages: {
          '/a': `<div id=d role=dialog style="position: fixed; inset: 50px; z-index: 9"><input><button onclick="send()">发送</button></div><script>
            const send = async () => { await fetch('/do/order', { method: 'POST' }); d.innerHTML = ${says}; };</script>`,
          '/do/order': '',
        },
        steps: [open('/a'), click('send', '发送', { locator: { tag: 'button', text: '发送', scope: 'dialog' }, waitForMs: 4000 })],
        received: ['order'],
        told,
      },
    ]),
  ),
  'a key that opens a dialog of the page isn’t sent again': {
    pages: { '/a': `<input id=n onkeydown="${send(`'order'`)}; alert('已提交')">` },
    steps: [open('/a'), { id: 'enter', action: 'key', key: 'Enter', locator: { css: '#n' }, retryCount: 2 }],
    received: ['order'],
    told: '执行完成',
  },
  'neither is a click on a picture that opens one': {
    pages: { '/a': `<div id=map style="width: 200px; height: 100px" onclick="${send(`'order'`)}; alert('已提交')">地图</div>` },
    steps: [open('/a'), { id: 'map', action: 'visualClick', locator: { css: '#map' }, point: { xRatio: 0.5, yRatio: 0.5 }, retryCount: 2 }],
    received: ['order'],
    told: '执行完成',
  },
  'a question of the site that nobody answers fails its row': {
    pages: {
      '/a': `<input id=n><button onclick="if (confirm('确定提交订单 ' + n.value + '？')) ${send('n.value')}">提交</button>`,
    },
    steps: [open('/a'), { id: 'type', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交', { retryCount: 2 })],
    rows: [{ n: '1' }, { n: '2' }],
    received: [],
    told: /^执行失败：/,
    // Each row has its own question, because the page puts the value of the field into it: 1 in
    // the first row and 2 in the second. The exact words matter, as they are all the user has for
    // deciding how to answer by hand. With nobody to answer, the question counts as cancelled, so
    // `received` is empty; the two retries allowed for the click must not get round that.
    also: ({ batch }) =>
      expect(batch?.items.map(({ error }) => error)).toEqual(
        ['1', '2'].map(n => `网站询问“确定提交订单 ${n}？”，没有人回答，已取消。请手动执行一次并作出选择，以后会同样回答`),
      ),
  },
  'a row far down in a table that draws only what is in view': {
    pages: {
      '/a': `<div id=box style="height: 300px; overflow: hidden; will-change: transform"><div style="height: 12000px; position: relative" id=all></div></div><script>
        const draw = () => {
          const first = Math.floor(box.scrollTop / 30);
          all.innerHTML = Array.from({ length: 12 }, (_, at) => first + at).map(at => '<p style="position: absolute; margin: 0; top: ' + at * 30 +
            'px"><button onclick="' + ${JSON.stringify(send("'row-' + this.textContent").replaceAll('"', "'"))} + '">单号' + at + '</button></p>').join('');
        };
        box.onscroll = () => requestAnimationFrame(draw);
        draw();</script>`,
    },
    steps: [open('/a'), click('row', '单号340', { waitForMs: 4000 })],
    received: ['row-单号340'],
    told: '执行完成',
  },
  'a field that an agreement enables at its end': {
    pages: {
      '/a': `<div style="height: 100px; overflow: auto" onscroll="if (scrollTop + clientHeight >= scrollHeight - 2) agree.disabled = false">
        <p style="height: 900px">协议</p></div><button id=agree disabled onclick="${send(`'agreed'`)}">同意</button>`,
    },
    steps: [open('/a'), click('agree', '同意', { waitForMs: 4000 })],
    received: ['agreed'],
    told: '执行完成',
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
      '/a': `<input id=day><button onclick="${send('day.value')}">保存</button><script>setTimeout(() => { day.value = '2026-11-1' }, 900)</script>`,
    },
    steps: [open('/a'), { id: 'day', action: 'input', locator: { css: '#day' }, value: '2026-1-11' }, click('save', '保存')],
    received: ['2026-1-11'],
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
  'a number that its field drops when it is left isn’t saved as nothing': {
    pages: {
      '/a': `<input id=price onblur="if (isNaN(value)) value = ''"><button onclick="${send('price.value')}">保存</button>`,
    },
    steps: [open('/a'), { id: 'price', action: 'input', locator: { css: '#price' }, value: '￥800.5' }, click('save', '保存')],
    received: [],
    told: /填写的内容被网页改掉了，已停止，避免提交错误的内容$/,
  },
  'a number that its field drops as soon as the next one is filled isn’t saved as nothing': {
    pages: {
      '/a': `<input id=price onblur="if (isNaN(value)) value = ''"><input id=memo><button onclick="${send('price.value')}">保存</button>`,
    },
    steps: [
      open('/a'),
      { id: 'price', action: 'input', locator: { css: '#price' }, value: '￥800.5' },
      { id: 'memo', action: 'input', locator: { css: '#memo' }, value: '月结' },
      click('save', '保存'),
    ],
    received: [],
    told: /填写的内容被网页改掉了，已停止，避免提交错误的内容$/,
  },
  'an amount that its field lowers to the highest allowed one isn’t saved as that': {
    pages: {
      '/a': `<input id=amount onchange="Promise.resolve().then(() => { value = Math.min(value, 999) })"><input id=memo>
        <button onclick="${send('amount.value')}">保存</button>`,
    },
    steps: [
      open('/a'),
      { id: 'amount', action: 'input', locator: { css: '#amount' }, value: '1200' },
      { id: 'memo', action: 'input', locator: { css: '#memo' }, value: '加急' },
      click('save', '保存'),
    ],
    received: [],
    told: /填写的内容被网页改掉了，已停止，避免提交错误的内容$/,
  },
  'a date that the field that was clicked drops when it is left isn’t saved as nothing': {
    pages: { '/a': `<input id=day onblur="value = ''"><button onclick="${send('day.value')}">保存</button>` },
    steps: [
      open('/a'),
      { id: 'field', action: 'click', locator: { css: '#day' } },
      { id: 'day', action: 'input', locator: { css: '#day' }, value: '2026-12-09' },
      click('save', '保存'),
    ],
    received: [],
    told: /填写的内容被网页改掉了，已停止，避免提交错误的内容$/,
  },
  'a button that is disabled while the field is checked that was left is pressed afterwards': {
    pages: {
      '/a': `<input id=no onblur="save.disabled = true; setTimeout(() => { save.disabled = false }, 900)"><button id=save onclick="${send('no.value')}">保存</button>`,
    },
    steps: [
      open('/a'),
      { id: 'field', action: 'click', locator: { css: '#no' } },
      { id: 'no', action: 'input', locator: { css: '#no' }, value: 'A-1' },
      click('save', '保存'),
    ],
    received: ['A-1'],
    told: '执行完成',
  },
  'a button that stays disabled because its site refuses a field isn’t pressed by its caption': {
    pages: {
      '/a': `<input id=no onblur="save.disabled = true; tip.textContent = '编号已存在'"><b id=tip class=error></b><input id=memo>
        <button id=save onclick="${send('no.value')}"><span>保存</span></button>`,
    },
    steps: [
      open('/a'),
      { id: 'no', action: 'input', locator: { css: '#no' }, value: 'A-1' },
      { id: 'memo', action: 'input', locator: { css: '#memo' }, value: '月结' },
      click('save', '保存'),
    ],
    received: [],
    told: /网站没有接受：编号已存在$/,
  },
  'a button that is disabled without a word is told as such': {
    pages: { '/a': `<button disabled onclick="${send(`'a'`)}"><span>保存</span></button>` },
    steps: [open('/a'), click('save', '保存')],
    received: [],
    told: '执行失败：未能完成「点击「保存」」：它是灰色的，网页现在不允许操作',
  },
  ...Object.fromEntries(
    [
      ['keeps the focus in the field', 'onmousedown="return false" onclick="save(this)"'],
      ['saves as soon as it is pressed', 'onmousedown="save(this)"'],
      ['keeps the field open while the pointer is on it', 'onmouseenter="isOver = true" onclick="save(this)"'],
    ].map(([does, events]): [string, EverydaySite] => [
      `a cell becomes a field that closes when it is left, and has a button that ${does}`,
      {
        pages: {
          '/a': `<table><tr><td>龙井<td id=price>30</table><script>
            let isOver = false;
            const save = ({ previousSibling: { value } }) => { ${send('value')}; price.textContent = value; };
            price.onclick = ({ target }) => {
              if (target !== price || price.firstElementChild) return;
              price.innerHTML = '<input><button ${events}>确定</button>';
              price.firstChild.onblur = () => { if (!isOver && price.firstElementChild) price.textContent = '30'; };
              price.firstChild.focus();
            };</script>`,
        },
        steps: [
          open('/a'),
          { id: 'cell', action: 'click', locator: { css: '#price' } },
          { id: 'price', action: 'input', locator: { css: '#price > input' }, value: '55' },
          click('ok', '确定'),
        ],
        received: ['55'],
        told: '执行完成',
      },
    ]),
  ),
  ...Object.fromEntries(
    [
      { says: '编号格式不正确', effects: ['emptied'], told: /网站没有接受：编号格式不正确$/ },
      { says: '编号格式不正确', effects: [], told: /网站没有接受：编号格式不正确$/ },
      { says: '', effects: [], told: /网页没有发送内容/ },
    ].map(({ says, effects, told }): [string, EverydaySite] => [
      `a form that checks a field while it is filled in, says “${says}” and then sends nothing (taught: ${effects})`,
      {
        pages: {
          '/a': `<p><input id=no oninput="tip.textContent = '${says}'"><b id=tip class=error></b></p><button>保存</button>`,
        },
        steps: [
          open('/a'),
          { id: 'no', action: 'input', locator: { css: '#no' }, value: 'A-1' },
          click('save', '保存', { ui: { accepted: { answers: { 'POST /save': {} }, effects, message: '' } } as never }),
        ],
        received: [],
        told,
      },
    ]),
  ),
  'a number that its field drops when it is left isn’t saved as nothing in a form that a table cell holds either': {
    pages: {
      '/a': `<table><tr><td id=box><button onclick="box.innerHTML = made.innerHTML">新增</button></table>
        <template id=made><input id=price onblur="if (isNaN(value)) value = ''"><button onclick="${send('price.value')}">保存</button></template>`,
    },
    steps: [
      open('/a'),
      click('add', '新增'),
      { id: 'price', action: 'input', locator: { css: '#price' }, value: '￥800.5' },
      click('save', '保存'),
    ],
    received: [],
    told: /填写的内容被网页改掉了，已停止，避免提交错误的内容$/,
  },
  'a date that its field drops when Tab leaves it isn’t saved as nothing': {
    pages: { '/a': `<input id=day onblur="value = ''"><button onclick="${send('day.value')}">保存</button>` },
    steps: [
      open('/a'),
      { id: 'day', action: 'input', locator: { css: '#day' }, value: '2026-12-09' },
      { id: 'leave', action: 'key', key: 'Tab', locator: { css: '#day' } },
      click('save', '保存'),
    ],
    received: [],
    told: /填写的内容被网页改掉了，已停止，避免提交错误的内容$/,
  },
  'a date that its calendar doesn’t take isn’t saved as the old one': {
    pages: {
      '/a': `<p><span class=date-picker><input id=day value=2026-12-01 onclick="days.hidden = false"><b id=days hidden>9 10 11 12 13</b></span></p>
        <button onclick="${send('day.defaultValue')}">保存</button><script>
        onmousedown = ({ target }) => { if (!days.hidden && !target.closest('span')) { days.hidden = true; day.value = day.defaultValue } }</script>`,
    },
    steps: [
      open('/a'),
      { id: 'day', action: 'input', locator: { css: '#day' }, value: '2026-12-09' },
      { id: 'leave', action: 'key', key: 'Tab', locator: { css: '#day' } },
      click('save', '保存'),
    ],
    received: [],
    told: /填写的内容被网页改掉了，已停止，避免提交错误的内容$/,
  },
  'a text that its field makes a label of is saved once': {
    pages: {
      '/a': `<span><b id=marks></b><input id=label onblur="if (value) marks.append(value + ' '); value = ''"></span><input id=memo><button onclick="${send('marks.textContent')}">保存</button>`,
    },
    steps: [
      open('/a'),
      { id: 'label', action: 'input', locator: { css: '#label' }, value: '加急' },
      { id: 'memo', action: 'input', locator: { css: '#memo' }, value: '月结' },
      click('save', '保存'),
    ],
    received: ['加急'],
    told: '执行完成',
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
  'a row that the site refuses isn’t done': {
    pages: {
      '/a': `<input id=n><button onclick="fetch('/do/' + n.value, { method: 'POST' })">提交</button>`,
      '/do/2': { status: 500 },
      ...{ '/do/1': '', '/do/3': '' },
    },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')],
    rows: [{ n: '1' }, { n: '2' }, { n: '3' }],
    received: ['1', '2', '3'],
    told: '成果待确认：2 条成功，1 条待确认；2：“点击「提交」”可能没有成功（网站返回了错误 500），请人工确认',
  },
  'a field that is wrong keeps the row': {
    pages: {
      '/a': `<input id=n><button onclick="/^1/.test(n.value) ? ${send('n.value')} : tip.textContent = '手机号格式不对'">提交</button>
        <span id=tip style="color: #f56c6c"></span>`,
    },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')],
    rows: [{ n: '138' }, { n: '238' }, { n: '139' }],
    received: ['138', '139'],
    told: '部分任务已完成：2 条成功，1 条失败',
    // The page sends only numbers that begin with 1. For 238, the second row and so item 1, it
    // writes a red message beside the button and makes no request at all, which is why the refusal
    // has to be read from the page. The message becomes the row's error word for word. 139 is
    // still sent afterwards: a refused row doesn't end the batch.
    also: ({ batch }) => expect(batch?.items[1].error).toBe('网站没有接受：手机号格式不对'),
  },
  'a form that is posted as a page is awaited, and refused there': {
    pages: {
      '/a': '<form method=post action=/do/save><input name=n><button>提交</button></form>',
      '/do/save': { body: `<h1>操作失败</h1>库存不足<script>${send(`'shown'`)}</script>`, delayMs: 17_000 },
    },
    steps: [open('/a'), click('send', '提交'), open('/')],
    received: ['save', 'shown'],
    told: '执行失败：网站没有接受：操作失败 库存不足',
  },
  ...Object.fromEntries(
    [
      { comes: 'with what is wrong', says: '<b style="color: red">发票号码重复</b>', told: refusedInvoice },
      {
        comes: 'with what is wrong in a row of its own',
        says: '<table><tr><td><td style="color: red">发票号码重复</table>',
        told: refusedInvoice,
      },
      {
        comes: 'empty',
        says: '<table><tr><td>甲<td style="color: red">已过期<tr><td>乙<td style="color: red">异常</table>',
        told: '执行完成',
      },
      {
        comes: 'with a list of records',
        says: '<ul><li>甲 <i style="color: red">已过期</i><li>乙 <i style="color: red">异常</i></ul>',
        told: '执行完成',
      },
      { comes: 'with a state on a badge', says: '<p>甲 <b class="badge badge-danger">已过期</b></p>', told: '执行完成' },
      {
        comes: 'with a hint that counts on',
        was: '<b style="color: red">3 张发票已过期</b>',
        says: '<b style="color: red">4 张发票已过期</b>',
        told: '执行完成',
      },
      { comes: 'saved, with a new warning', says: '<p>保存成功</p><b style="color: red">库存不足，请及时补货</b>', told: '执行完成' },
      { comes: 'after a dialog that tells what to do next', says: "<script>alert('登记完毕，请先打印小票')</script>", told: '执行完成' },
    ].map(({ comes, was = '', says, told }): [string, EverydaySite] => {
      // The red 必填 belongs to the form and is there before and after the save, so red text alone
      // can't be the sign of a refusal; only what has newly appeared may count. The form is left
      // open on purpose of the markup that is appended: the parser puts it inside the form, right
      // beside the field and the button.
      const form = '<form method=post action=/do/save><input name=n><i style="color: red">必填</i><button>保存</button>';
      // Both addresses show the same form, so neither the address nor the return of the form tells
      // whether the save was accepted. What differs is the appended part. With `was` there is a
      // notice before the save as well: 3 张发票已过期 turns into 4 张发票已过期, which is a new text but
      // merely the same notice with another count, and must not be taken for a refusal.
      const pages = { '/a': form + was, '/do/save': form + says };
      // The declared type keeps `action` a literal; in an array without it, 'input' would widen to
      // string and no longer fit a step. The locator can be as plain as `input` because the form
      // has just one, and a filled field makes these cases comparable with `refusedInvoice`, whose
      // message counts on a step that has succeeded.
      const steps: BrowserSkillStep[] = [
        open('/a'),
        { id: 'n', action: 'input', locator: { css: 'input' }, value: '1' },
        click('save', '保存'),
      ];
      // `received` is the same for all variants: the form is posted exactly once, whether it is
      // taken as saved or as refused. Only `told` separates them. A reason in red that stands
      // alone, or in a table row of its own, is a refusal, while red states within records, a
      // badge, a notice that counts on, a warning beside 保存成功 and a dialog about the next step are
      // not.
      return [`a posted form that comes back ${comes}`, { pages, steps, received: ['save'], told }];
    }),
  ),
  'a posted form that is refused again, for one of its reasons': {
    pages: {
      '/a': '<form method=post action=/do/save><input name=n><button>保存</button></form>',
      '/do/save':
        '<form method=post action=/do/again><input name=n><button>保存</button></form><b style="color: red">发票号码重复</b><p style="color: red">金额有误</p>',
      '/do/again': '<form method=post action=/do/again><input name=n><button>保存</button></form><p style="color: red">金额有误</p>',
    },
    steps: [
      open('/a'),
      ...['1', '2', '3'].flatMap((value): BrowserSkillStep[] => [
        { id: `n${value}`, action: 'input', locator: { css: 'input' }, value },
        click(`save${value}`, '保存', { failurePolicy: 'continue' }),
      ]),
    ],
    received: ['save', 'again', 'again'],
    told: /发票号码重复/,
    // The first save is refused for two reasons, and its page posts to another address, where only
    // 金额有误 is left. That text was already there before the second and third save, so it isn't new,
    // and yet both are refused again. Because the policy is to continue, the run goes on after
    // each refusal, and the final message alone wouldn't show which steps failed. The trace does:
    // save1, save2 and save3 all have to be among them.
    also: ({ runTrace }) => expect(runTrace.filter(({ ok }) => !ok).map(({ stepId }) => stepId)).toEqual(['save1', 'save2', 'save3']),
  },
  'a posted form that comes back with what is wrong only after a slow script': {
    pages: {
      '/a': '<form method=post action=/do/save><input name=n><button>保存</button></form>',
      '/do/save':
        '<form method=post action=/do/save><input name=n><button>保存</button></form><script src=/slow.js></script><b style="color: red">发票号码重复</b>',
      '/slow.js': { delayMs: 8000 },
    },
    steps: [
      open('/a'),
      { id: 'n', action: 'input', locator: { css: 'input' }, value: '1' },
      click('save', '保存'),
      { id: 'next', action: 'input', locator: { css: 'input' }, value: '2' },
    ],
    received: ['save'],
    told: refusedInvoice,
  },
  'a posted form that is refused with a dialog, and shown again from the history': {
    pages: {
      '/a': '<form method=post action=/do/save><input name=n><button>保存</button></form>',
      '/do/save': `<script>alert('发票号码重复！'); history.back()</script>`,
    },
    steps: [open('/a'), click('save', '保存')],
    received: ['save'],
    told: '执行失败：网站没有接受：发票号码重复！',
  },
  'a page that stands still until its site has saved': {
    pages: {
      '/a': `<button onclick="const request = new XMLHttpRequest(); request.open('POST', '/do/save', false); request.send()">保存</button>`,
      '/do/save': { body: '{"code":0}', delayMs: 17_000 },
    },
    steps: [open('/a'), click('send', '保存')],
    received: ['save'],
    told: '执行完成',
  },
  'a page that sends only after a while, against double clicks': {
    pages: {
      '/a': `<input id=n><button onclick="this.textContent = '保存中'; setTimeout(() => fetch('/do/' + n.value, { method: 'POST' }), 1200)">保存</button>`,
      ...{ '/do/1': '{"code":0}', '/do/2': '{"success":false,"message":"单据已锁定"}', '/do/3': '{"code":0}' },
    },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('save', '保存')],
    rows: [{ n: '1' }, { n: '2' }, { n: '3' }],
    received: ['1', '2', '3'],
    told: '部分任务已完成：2 条成功，1 条失败',
  },
  'a busy page that sends later than it was to': {
    pages: {
      '/a': `<button onclick="setTimeout(() => fetch('/do/save', { method: 'POST' }), 1200); for (let n = 0; n < 5; n++) setTimeout(draw)">保存</button>
        <script>const draw = () => { for (const from = Date.now(); Date.now() - from < 1000; ); };</script>`,
      '/do/save': '{"success":false,"message":"单据已锁定"}',
    },
    steps: [open('/a'), click('save', '保存')],
    received: ['save'],
    told: '执行失败：网站没有接受：单据已锁定',
  },
  'an answer of which the page only looks at the status': {
    pages: {
      '/a': `<button onclick="fetch('/do/save', { method: 'POST' }).then(({ ok }) => { textContent = ok ? '已保存' : '失败'; })">保存</button>`,
      '/do/save': { body: 'x'.repeat(2_000_000) },
    },
    steps: [open('/a'), click('save', '保存')],
    received: ['save'],
    told: '执行完成',
  },
  ...Object.fromEntries(
    [
      { value: '2030-05-06', received: ['2030-05-06'], told: '执行完成' },
      { value: '2030-05', received: ['2030-05'], told: '执行完成' },
      { value: '林', received: [], told: /只读/ },
    ].map(({ value, ...expected }): [string, EverydaySite] => [
      `a read-only field takes only what its calendar gives: ${value}`,
      {
        pages: { '/a': `<input id=field readonly><button onclick="${send('field.value')}">保存</button>` },
        steps: [open('/a'), { id: 'fill', action: 'input', locator: { css: '#field' }, value, ui: {} as never }, click('save', '保存')],
        ...expected,
      },
    ]),
  ),
  ...Object.fromEntries(
    (
      [
        ['a field', '<label>折扣 <input disabled></label>', { action: 'input', value: '95', locator: { tag: 'input', labelText: '折扣' } }],
        ['a part of a form', '<fieldset disabled><input id=f></fieldset>', { action: 'input', value: '95', locator: { css: '#f' } }],
        ['a field in its frame', '<div id=f><input disabled></div>', { action: 'input', value: '95', locator: { css: '#f' } }],
        ['a box', '<label><input type=checkbox disabled>加急</label>', { action: 'click', locator: { tag: 'input', labelText: '加急' } }],
        ['the only button of a cell', '<table><tr><td><button disabled>审核</table>', { action: 'click', locator: { text: '审核' } }],
      ] satisfies [string, string, Partial<BrowserSkillStep>][]
    ).map(([what, html, step]): [string, EverydaySite] => [
      `what is grey isn’t used: ${what}`,
      {
        pages: { '/a': `${html}<button onclick="${send(`'a'`)}">保存</button>` },
        steps: [open('/a'), { id: 'grey', waitForMs: 1000, ...step }, click('save', '保存')],
        received: [],
        told: /^执行失败：未能完成/,
      },
    ]),
  ),
  'a field that the page has filled in and closed since isn’t typed into again': {
    pages: {
      '/a': `<input id=price><input id=customer onchange="price.value = '30'; price.readOnly = true"><button onclick="${send('price.value')}">保存</button>`,
    },
    steps: [
      open('/a'),
      { id: 'price', action: 'input', locator: { css: '#price' }, value: '95' },
      { id: 'customer', action: 'input', locator: { css: '#customer' }, value: '青岚茶业' },
      click('save', '保存'),
    ],
    received: [],
    told: /填写的内容被网页改掉了/,
  },
  'what the page of the last row asks too late is no question of the next row': {
    pages: {
      '/a': {
        body: `<input id=n><button onclick="${send('n.value')}; onbeforeunload = () => { setTimeout(() => confirm('继续录入？')) }">保存</button>`,
        delayMs: 1500,
      },
    },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '保存')],
    rows: [{ n: '1' }, { n: '2' }, { n: '3' }],
    received: ['1', '2', '3'],
    told: '执行完成：3 条全部执行成功',
  },
  'the next row begins on its own page, although the last one goes on by itself meanwhile': {
    pages: {
      '/a': {
        body: `<input id=n><button onclick="${send('n.value')}; setTimeout(() => { location = '/b' }, 1500)">保存</button>`,
        delayMs: 2000,
      },
      '/b': `<input id=n><button onclick="${send(`'wrong'`)}">保存</button>`,
    },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '保存')],
    rows: [{ n: '1' }, { n: '2' }],
    received: ['1', '2'],
    told: '执行完成：2 条全部执行成功',
  },
  'a step of a form that isn’t left is told with the words of the site': {
    pages: {
      '/a': `<input id=phone><button onclick="tip.textContent = '该手机号已报名'">下一步</button><p id=tip class="form-error"></p>`,
    },
    steps: [
      open('/a'),
      click('next', '下一步'),
      { id: 'name', action: 'input', locator: { css: '#name', labelText: '姓名' }, value: '林', waitForMs: 1000 },
    ],
    received: [],
    told: /^部分任务已完成：网站提示“该手机号已报名”/,
  },
  'an item that the site refuses doesn’t end its list, and one in doubt is named too': {
    pages: {
      '/a': `<ul>${[1, 2, 3, 4].map(n => `<li>单据${n} <button onclick="fetch('/do/${n}', { method: 'POST' })">审核</button>`).join('')}</ul>`,
      '/do/2': { body: '{"success":false,"message":"单据已锁定"}' },
      '/do/3': { status: 500 },
      ...{ '/do/1': '{"success":true}', '/do/4': '{"success":true}' },
    },
    steps: [open('/a'), loop(['check']), { ...click('check', '审核', { retryCount: 2, failurePolicy: 'ai' }), ...inItem('审核') }],
    received: ['1', '2', '3', '4'],
    told: '部分任务已完成：步骤「逐条处理」执行失败：第 2 条：网站没有接受：单据已锁定；第 3 条“点击「审核」”可能没有成功（网站返回了错误 500），请人工确认',
  },
  'an export that takes long': {
    pages: {
      '/a': '<a href="/file">导出</a>',
      '/file': { body: '甲,1', headers: { 'content-disposition': 'attachment; filename=a.csv' }, delayMs: 17_000 },
    },
    steps: [open('/a'), { id: 'save', action: 'download', locator: { tag: 'a', text: '导出' } }],
    received: [],
    told: '执行完成',
    // Here a step of its own asks for the file, unlike the click above that merely causes a
    // download. The answer takes 17 seconds to begin, and the step names no waiting time, so the
    // normal wait has to be long enough for it. Matching against an array also checks its length:
    // exactly one file is kept, under the name from the header, while its other properties are
    // left open.
    also: ({ artifacts }) => expect(artifacts).toMatchObject([{ name: 'a.csv' }]),
  },
  'a record that the page asks for some time after it has loaded': {
    pages: {
      '/a': `<b></b><script>setTimeout(() => fetch('/record').then(answer => answer.text()).then(text => {
        document.querySelector('b').textContent = text; }), 1500)</script>`,
      '/record': { body: '单号0001', delayMs: 2000 },
    },
    steps: [open('/a'), read, seen],
    received: [],
    told: '执行完成',
    // The page asks for its record 1500 ms after loading and gets it 2000 ms later, so the field
    // is filled after about 3.5 seconds. During the first part no request is under way and the <b>
    // is empty, which looks just like a finished page with an empty field. A read that only waited
    // for the network to fall quiet would return an empty text here.
    also: result => expect(resultOf(result)).toEqual(['单号0001']),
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
  'a page that reports an error isn’t collected': {
    pages: { '/a': { status: 500, body: '<h1>出错了</h1>' } },
    steps: [open('/a'), { id: 'all', action: 'extract', sourceMode: 'page' }],
    received: [],
    told: '执行失败：网站返回了错误 500',
  },
  'a page that asks for a sign-in isn’t collected': {
    pages: { '/a': { status: 302, headers: { location: '/login' } }, '/login': '<h1>登录</h1><input type=password><button>登录</button>' },
    steps: [open('/a'), { id: 'all', action: 'extract', sourceMode: 'page' }],
    received: [],
    told: '执行失败：当前网页需要登录',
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
  'the chosen suggestion and the opened record follow the sheet': {
    pages: {
      '/a': `<input id=q><ul id=list></ul><a id=record></a><script>
        const shops = ['宁波海丰7号店', '宁波海丰8号店', '温州瓯江4号店'];
        q.oninput = () => { list.innerHTML = shops.filter(name => name.includes(q.value)).map(name => '<li>' + name).join(''); };
        list.onclick = ({ target }) => { record.textContent = target.textContent; list.innerHTML = ''; };
        record.onclick = () => { ${send('record.textContent')}; };</script>`,
    },
    steps: parameterizeRecordedInputs({
      steps: [
        open('/a'),
        { id: 'q', action: 'input', locator: { css: '#q' }, value: '海丰7' },
        { id: 'choose', action: 'click', locator: { tag: 'li', domText: '宁波海丰7号店' } },
        { id: 'open', action: 'click', locator: { css: '#record' } },
      ],
    }).steps,
    rows: ['海丰7', '海丰8', '温州瓯江4号店'].map(inputStep2 => ({ n: '1', inputStep2 })),
    received: ['宁波海丰7号店', '宁波海丰8号店', '温州瓯江4号店'],
    told: '执行完成：3 条全部执行成功',
  },
  'the entries of a list arrive late': {
    pages: {
      '/a': `<button id=city onclick="setTimeout(() => { list.innerHTML = '<li>杭州</li><li>宁波</li>'; }, 2000)">城市</button><ul id=list></ul><script>
        list.onclick = ({ target }) => { ${send('target.textContent')}; list.innerHTML = ''; };</script>`,
    },
    steps: [open('/a'), click('city', '城市'), { id: 'choose', action: 'click', locator: { tag: 'li', domText: '{{n}}' } }],
    rows: [{ n: '杭州' }, { n: '宁波' }],
    received: ['杭州', '宁波'],
    told: '执行完成：2 条全部执行成功',
  },
  'a suggestion is shown only while its field has the focus, and says more than the code that was typed': {
    pages: {
      '/a': `<input id=q><ul id=list class=autocomplete></ul><script>
        const goods = ['SP-103 龙井', 'SP-104 毛尖'];
        q.oninput = () => { if (document.activeElement === q) list.innerHTML = goods.filter(name => name.includes(q.value)).map(name => '<li>' + name).join(''); };
        q.onblur = () => setTimeout(() => { list.innerHTML = ''; });
        list.onmousedown = event => event.preventDefault();
        list.onclick = ({ target }) => { q.value = target.textContent; };</script><button onclick="if (!list.innerHTML) ${send('q.value')}">登记</button>`,
    },
    steps: parameterizeRecordedInputs({
      steps: [
        open('/a'),
        { id: 'q', action: 'input', locator: { css: '#q' }, value: 'SP-103' },
        { id: 'choose', action: 'click', locator: { tag: 'li', css: 'li', domText: 'SP-103 龙井' } },
        click('save', '登记'),
      ],
    }).steps,
    rows: ['SP-103', 'SP-104'].map(inputStep2 => ({ n: '1', inputStep2 })),
    received: ['SP-103 龙井', 'SP-104 毛尖'],
    told: '执行完成：2 条全部执行成功',
  },
  ...Object.fromEntries(
    [
      { next: 'field of a page', field: '<input id=next name=note>', step: { action: 'input' as const, value: '加急' }, sent: '龙,加急' },
      {
        next: 'button of a page',
        field: '<button id=next type=button onclick="tea.value += 1">完整</button>',
        step: { action: 'click' as const },
        sent: '龙1',
      },
      {
        next: 'box of a dialog',
        field: '<input id=next name=taxed type=checkbox value=含税>',
        step: { action: 'check' as const },
        sent: '龙,含税',
      },
      {
        next: 'list of a dialog',
        field: '<select id=next name=pay><option>现结<option>月结</select>',
        step: { action: 'select' as const, optionText: '月结' },
        sent: '龙,月结',
      },
    ].map(({ next, field, step, sent }): [string, EverydaySite] => [
      `suggestions that only a press elsewhere closes lie over the next ${next}`,
      {
        pages: {
          '/a': `<div id=d ${next.endsWith('dialog') ? 'role=dialog style="position: fixed; inset: 10px"' : ''}><form onsubmit="return false"><input id=tea name=tea oninput="teas.hidden = false"><br><br>${field}
            <button onclick="${send('[...new FormData(form).values()].join()')}; d.remove()">保存</button></form></div>
            <ul id=teas hidden style="position: absolute; top: 40px; left: 0; width: 500px; height: 300px; margin: 0; background: #fff"><li>龙井</ul><script>
            onmousedown = ({ target }) => {
              if (!target.closest('#tea, #teas')) teas.hidden = true;
              if (d.role && !target.closest('#d, #teas')) d.remove();
            };</script>`,
        },
        steps: [
          open('/a'),
          { id: 'tea', action: 'input', locator: { css: '#tea' }, value: '龙' },
          { id: 'next', locator: { css: '#next' }, ...step },
          click('save', '保存'),
        ],
        received: [sent],
        told: '执行完成',
      },
    ]),
  ),
  ...Object.fromEntries(
    [
      { around: 'a window-wide wrapper of its dialog', wrapper: 'role=dialog', mask: 'position: fixed; inset: 0', panel: 'margin: auto' },
      { around: 'the page around an undeclared drawer', wrapper: '', mask: '', panel: 'position: fixed; inset: 0 0 0 100px' },
    ].map(({ around, wrapper, mask, panel }): [string, EverydaySite] => [
      `closing suggestions over a drawn tick box doesn’t press ${around}`,
      {
        pages: {
          '/a': `<div ${wrapper}><div style="${mask}"><div id=d style="width: 600px; ${panel}"><form onsubmit="return false"><input id=tea name=tea oninput="teas.hidden = false"><br><br>
            <label id=next><input type=checkbox name=taxed value=含税 style="position: absolute; opacity: 0"><i>☐</i> 含税</label>
            <button onclick="${send('[...new FormData(form).values()].join()')}; d.remove()">保存</button></form></div></div></div>
            <ul id=teas hidden style="position: fixed; top: 40px; left: 0; width: 700px; height: 300px; margin: 0; background: #fff"><li>龙井</ul><script>
            onmousedown = ({ target }) => {
              if (!target.closest('#tea, #teas')) teas.hidden = true;
              if (!target.closest('#d, #teas')) d.remove();
            };</script>`,
        },
        steps: [
          open('/a'),
          { id: 'tea', action: 'input', locator: { css: '#tea' }, value: '龙' },
          { id: 'next', action: 'check', locator: { css: '#next' } },
          click('save', '保存'),
        ],
        received: ['龙,含税'],
        told: '执行完成',
      },
    ]),
  ),
  ...Object.fromEntries(
    [
      { drawer: 'that closes', does: 'd.hidden = true', told: '执行完成' },
      { drawer: 'that stays open', does: '', told: /弹窗在等待时间内没有关闭/ },
      { drawer: 'in whose place a question opens', does: 'd.hidden = true; q.hidden = false', told: /弹窗在等待时间内没有关闭/ },
    ].map(({ drawer, does, told }): [string, EverydaySite] => [
      `a drawer ${drawer} beside a chat box`,
      {
        pages: {
          '/a': `<style>[role=dialog] { position: fixed; top: 40px; width: 300px; height: 200px; background: #fff }</style><div role=dialog>在线客服</div>
            <button onclick="d.hidden = false">编辑</button><div id=d role=dialog hidden>客户 <button onclick="${send("'saved'")}; ${does}">保存</button></div>
            <div id=q role=dialog hidden>仍要保存？</div>`,
        },
        steps: [open('/a'), click('edit', '编辑'), click('save', '保存', { locator: { tag: 'button', text: '保存', scope: 'dialog' } })],
        received: ['saved'],
        told,
      },
    ]),
  ),
  'a panel stays open while its entries are covered': {
    pages: {
      '/a': `<button onclick="panel.hidden = false">选择</button><div id=panel hidden style="position: absolute; top: 40px"><input id=q oninput="mask.hidden = false; setTimeout(() => { mask.hidden = true }, 4000)">
        <div style="position: relative"><p id=mask hidden style="position: absolute; inset: 0; margin: 0; background: #eee"></p><button onclick="${send("'龙井'")}">龙井</button> 或普洱</div></div>
        <script>onmousedown = ({ target }) => { if (!target.closest('#panel')) panel.hidden = true }</script>`,
    },
    steps: [
      open('/a'),
      click('choose', '选择'),
      { id: 'q', action: 'input', locator: { css: '#q' }, value: '龙' },
      click('entry', '龙井', { waitForMs: 10_000 }),
    ],
    received: ['龙井'],
    told: '执行完成',
  },
  'a suggestion that was found by pinyin is the only one shown for each row': {
    pages: {
      '/a': `<input id=q><div class=dropdown><ul id=list></ul></div><p id=who></p><script>
        const people = { 张三: 'zs', 李四: 'ls', 王五: 'ww', 王武: 'ww' };
        q.oninput = () => setTimeout(() => {
          const found = Object.keys(people).filter(name => people[name] === q.value);
          list.innerHTML = [...(found.length ? found : ['无匹配数据']), '新建客户'].map(name => '<li class=option>' + name + '</li>').join('');
        }, 300);
        list.onclick = ({ target }) => { ${send('target.textContent')}; list.innerHTML = ''; };</script>`,
    },
    steps: parameterizeRecordedInputs({
      steps: [
        open('/a'),
        { id: 'q', action: 'input', locator: { css: '#q' }, value: 'zs' },
        { id: 'choose', action: 'click', locator: { tag: 'li', css: 'li.option', domText: '张三' } },
      ],
    }).steps,
    rows: ['zs', 'ls', 'ww', 'xx'].map(inputStep2 => ({ n: '1', inputStep2 })),
    received: ['张三', '李四'],
    told: '部分任务已完成：2 条成功，2 条失败',
    // The first two rows each find one person: zs gives 张三 and ls gives 李四. The typed letters
    // don't occur in the names, so the choice can't be checked by comparing texts; it rests on
    // there being a single candidate. ww finds 王五 and 王武, and guessing could book the wrong one.
    // For xx the list holds only 无匹配数据 and 新建客户, neither of which is a candidate. So both rows
    // fail with their own reason, and `received` holds just the two names.
    also: ({ batch }) =>
      expect(batch?.items.slice(2).map(({ error }) => error)).toEqual([
        '“ww”有 2 个候选项：“王五”、“王武”，请填写更完整的内容',
        '没有找到“xx”的候选项',
      ]),
  },
  'a record that isn’t there is not replaced by the one that was taught': {
    pages: {
      '/a': `<input id=q><ul id=list>${['DD20260021', 'DD20260022'].map(no => `<li><a onclick="${send(`'${no}'`)}">${no}</a>`).join('')}</ul>`,
    },
    steps: parameterizeRecordedInputs({
      steps: [
        open('/a'),
        { id: 'q', action: 'input', locator: { css: '#q' }, value: 'DD20260021' },
        {
          id: 'open',
          action: 'click',
          waitForMs: 1000,
          locator: {
            ...{ tag: 'a', domText: 'DD20260021', css: '#gone a', xpath: '//*[@id="list"]/li[1]/a', textStable: 'DD' },
            fallbacks: [{ css: '#list > li:first-child a' }],
          },
        },
      ],
    }).steps,
    rows: ['DD20260022', 'DD20260099'].map(inputStep2 => ({ n: '1', inputStep2 })),
    received: ['DD20260022'],
    told: '部分任务已完成：1 条成功，1 条失败',
  },
  'a row whose submission is answered with the sign-in page isn’t done': {
    pages: {
      '/a': `<input id=n><button onclick="${send('n.value')}.then(() => { location = n.value === '2' ? '/login' : '/list' })">提交</button>`,
      '/list': '共 3 条',
      '/login': '<input type=password><button>登录</button>',
    },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')],
    rows: [{ n: '1' }, { n: '2' }, { n: '3' }],
    received: ['1', '2', '3'],
    told: '部分任务已完成：2 条成功，1 条失败',
    // All three rows are sent, but the second is then led to the sign-in page, while the others
    // reach the list. The request alone is therefore no proof that something was saved: a site
    // whose session has ended may take it and drop the content. The row counts as failed, and its
    // error says that the content may not have been saved. Only the beginning is compared, as the
    // rest isn't the point here. Row 3 still goes through.
    also: ({ batch }) => expect(batch?.items[1].error).toMatch(/^最后一步之后当前网页需要登录，内容可能没有保存/),
  },
  'neither is one whose form is answered so at its own address': {
    pages: {
      '/a': `<form method=post onsubmit="sessionStorage.sent = n.value"><input name=n id=n><button>保存</button></form><script>
        if (sessionStorage.sent === '2') document.body.innerHTML = '<input type=password><button>登录</button>';
        sessionStorage.sent = '';</script>`,
    },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('save', '保存')],
    rows: [{ n: '1' }, { n: '2' }, { n: '3' }],
    received: [],
    told: '部分任务已完成：2 条成功，1 条失败',
    // This form is posted to its own address, so the sign-in page can't be told by a change of
    // address, only by what the page shows. On submitting, the page notes the number in
    // sessionStorage; on the next load it replaces itself if that was 2, and then clears the note,
    // so that opening the page for row 3 shows the form again. `received` stays empty because a
    // plain form post isn't reported through `send`.
    also: ({ batch }) => expect(batch?.items[1].error).toMatch(/^最后一步之后当前网页需要登录，内容可能没有保存/),
  },
  ...Object.fromEntries(
    ['/a', '/b'].map((action): [string, EverydaySite] => {
      // A form that creates an entry can have a password field too, so such a field alone doesn't
      // make a sign-in page. Posted to /a it comes back unchanged; posted to /b it comes back with
      // a line for the new entry, which is put in before the closing tag and so lies inside the
      // form. In both cases the form that was just filled in is shown again, and the save must
      // count as done.
      const form = `<form method=post action=${action}><input id=name name=name><input type=password name=key><button>保存</button></form>`;
      // Only the name is filled in; the password field stays empty. After the save the page thus
      // has an empty password field and a button, much as a sign-in page would, and only its
      // likeness to the form that was sent tells the two apart.
      const name: BrowserSkillStep = { id: 'name', action: 'input', locator: { css: '#name' }, value: '仓库' };
      // The address is part of the name, which keeps the two variants from replacing each other in
      // the table. Both pages are given each time, though only the one in `action` answers the
      // post. A plain post isn't reported through `send`, so `received` is empty and the message
      // is all that shows the outcome.
      return [
        `a form with a field for a password that comes back from ${action} is no sign-in page`,
        {
          pages: { '/a': form, '/b': form.replace('</form>', '<p>仓库 <button>删除</button></form>') },
          steps: [open('/a'), name, click('save', '保存')],
          received: [],
          told: '执行完成',
        },
      ];
    }),
  ),
  'neither is one that its page fetches and shows again': {
    pages: {
      '/a': `<form onsubmit="${send(`'form', { method: 'POST' }`)}.then(answer => answer.text()).then(text => { innerHTML = text }); return false">
        <input name=user id=n><input type=password name=pin><button>保存</button></form>`,
      '/do/form': '<input name=user id=n><input type=password name=pin><button>保存</button>',
    },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: 'a1' }, click('save', '保存')],
    received: ['form'],
    told: '执行完成',
  },
  ...Object.fromEntries(
    [
      {
        form: 'a new account',
        fields: '<input name=user id=n><input type=password name=pin>',
        told: /^部分任务已完成：最后一步之后当前网页需要登录/,
      },
      { form: 'a new password', fields: '<input readonly name=user value=lin><input type=password name=pin id=n>', told: '执行完成' },
    ].map(({ form, fields, told }): [string, EverydaySite] => [
      `what ${form} that is answered with the sign-in page has come to`,
      {
        pages: {
          '/a': `<form method=post action=/login>${fields}<button>保存</button></form>`,
          '/login': '<form><input name=user><input type=password name=pin><button>登录</button></form>',
        },
        steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: 'a1' }, click('save', '保存')],
        received: [],
        told,
      },
    ]),
  ),
  ...Object.fromEntries(
    [
      { leads: 'leads to an error page', to: "'/full'", why: '网站返回了错误 502' },
      { leads: 'leads to no page', to: "'http://127.0.0.1:1/'", why: expect.stringMatching('网页没有打开') },
    ].map(({ leads, to, why }): [string, EverydaySite] => [
      `a row that ${leads} after it was sent may be done, so it isn’t sent again with the failed ones`,
      {
        pages: {
          '/a': `<input id=n><button onclick="${send('n.value')}.then(() => { location = n.value === '2' ? ${to} : '/list' })">提交</button>`,
          '/list': '共 2 条',
          '/full': { status: 502 },
        },
        steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')],
        rows: [{ n: '1' }, { n: '2' }],
        received: ['1', '2'],
        told: /^成果待确认：1 条成功，1 条待确认/,
        // Row 2 has reached the site before its page leads to an error or to no page at all, so
        // nobody can tell whether it was saved. It is therefore counted as unconfirmed, not as
        // failed: failed rows may be run again, and this one might then be submitted twice.
        // Entries without a doubt contribute nothing to the list, so there has to be exactly one
        // doubt in the whole run and none for row 1. `why` may be a plain text or a matcher, and
        // `toEqual` takes either.
        also: ({ runTrace }) => expect(runTrace.flatMap(({ doubt }) => doubt ?? [])).toEqual([why]),
      },
    ]),
  ),
  'the last item of a list may be done when it leads to an error page': {
    pages: {
      '/a': `<ul><li>甲 <button onclick="${send(`'a'`)}">办理</button><li>乙 <button onclick="${send(`'b'`)}.then(() => { location = '/save' })">办理</button></ul>`,
      '/save': { status: 500, body: '出错了' },
    },
    steps: [open('/a'), loop(['do']), { ...click('do', '办理'), ...inItem('办理') }],
    received: ['a', 'b'],
    told: '成果待确认：第 2 条“点击「办理」”可能没有成功（网站返回了错误 500），请人工确认',
  },
  'a refusal has the reason that its page tells a second later': {
    pages: {
      '/a': `<button onclick="fetch('/do/order', { method: 'POST' }).then(() => setTimeout(() => tip.append('库存不足'), 900))">提交</button><p id=tip class=toast role=alert></p>`,
      '/do/order': '{"success":false}',
    },
    steps: [open('/a'), click('send', '提交')],
    received: ['order'],
    told: '执行失败：网站没有接受：库存不足',
  },
  'the rows after an expired sign-in fail as soon as its page stands still, and go on once somebody has signed in again': {
    pages: {
      '/a': `<script>
        const visits = sessionStorage.visits = Number(sessionStorage.visits ?? 0) + 1;
        document.write(visits > 1 && visits < 5 ? '<input name=user><input type=password><button>登录</button>' : '<input id=n><button>提交</button>');
        document.querySelector('button').onclick = () => ${send('n.value')};</script>`,
    },
    steps: [open('/a'), { id: 'n', action: 'input', intent: '填写单号', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')],
    rows: ['1', '2', '3', '4', '5'].map(n => ({ n })),
    received: ['1', '5'],
    told: '部分任务已完成：2 条成功，3 条失败',
    // Each row opens the page once, so the count of visits equals the number of the row: 1 and 5
    // see the form, 2 to 4 the sign-in page. These three fail with the same sentence, and the
    // presence of `evidence` tells whether the page was searched for an explanation. The
    // successful entries are dropped; each failed one is wrapped twice, because `flatMap` removes
    // one level and the pair of error and flag has to survive.
    also: ({ runTrace }) =>
      // Only the first has waited for the field, and looked for what is there instead.
      expect(runTrace.flatMap(({ ok, error, evidence }) => (ok ? [] : [[error, evidence !== undefined]]))).toEqual(
        [true, false, false].map(hasLooked => ['未能完成「填写单号」：当前网页需要登录', hasLooked]),
      ),
  },
  'a missing target isn’t explained by a field for a password in the task’s own form': {
    pages: { '/a': '<input id=name><input type=password id=key><button>提交</button>' },
    steps: [open('/a'), { id: 'name', action: 'input', locator: { css: '#name' }, value: '仓库' }, click('save', '保存')],
    received: [],
    told: '部分任务已完成：未能完成「点击「保存」」：页面上没有找到「保存」',
  },
  'a refusal without a reason is explained by the sign-in page that follows': {
    pages: {
      '/a': `<button onclick="fetch('/do/order', { method: 'POST' }).then(() => setTimeout(() => { location = '/login' }, 500))">提交</button>`,
      '/do/order': '{"success":false}',
      '/login': '<input type=password><button>登录</button>',
    },
    steps: [open('/a'), click('send', '提交')],
    received: ['order'],
    told: /当前网页需要登录/,
  },
  'signing out ends at the sign-in page': {
    pages: { '/a': '<a href="/login">退出登录</a>', '/login': '<input type=password>' },
    steps: [open('/a'), { id: 'out', action: 'click', locator: { text: '退出登录' } }],
    received: [],
    told: '执行完成',
  },
  'a row without its value fails alone': {
    pages: { '/a': `<input id=n><button onclick="${send('n.value')}">提交</button>` },
    steps: [open('/a'), { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')],
    rows: [{ n: '1' }, {}, { n: '3' }],
    received: ['1', '3'],
    told: '部分任务已完成：2 条成功，1 条失败',
  },
  'a download centre that waits for news has opened': {
    pages: {
      '/a': `<button onclick="history.pushState(0, 0, '/files'); fetch('/news').then(() => ${send(`'news'`)})">下载中心</button>
        <button onclick="${send(`'next'`)}">提交</button>`,
      '/news': { delayMs: 60_000 },
    },
    steps: [open('/a'), click('menu', '下载中心'), click('next', '提交')],
    received: ['next'],
    told: '执行完成',
  },
  'a success message that is gone before the page has its data': {
    pages: {
      '/a': `<button onclick="${send('1')}; notes.innerHTML = '<p class=message>已下单</p>'; setTimeout(() => notes.replaceChildren(), 900); fetch('/list')">提交</button>
        <div id=notes></div>`,
      '/list': { body: '[]', delayMs: 2500 },
    },
    steps: [open('/a'), click('send', '提交'), { id: 'seen', action: 'verify', expectText: '已下单', severity: 'confirm', timeoutMs: 500 }],
    received: ['1'],
    told: '执行完成',
  },
  'a message that is expected to come, and the next time to go': {
    pages: {
      '/a': `<button onclick="notes.innerHTML = '<p class=message>处理中</p>'; setTimeout(() => notes.replaceChildren(), 900)">刷新</button>
        <div id=notes></div>`,
    },
    steps: [
      open('/a'),
      click('one', '刷新'),
      { id: 'comes', action: 'verify', expectText: '处理中' },
      click('two', '刷新'),
      { id: 'goes', action: 'verify', assertion: 'textNotContains', expectText: '处理中', timeoutMs: 5000 },
    ],
    received: [],
    told: '执行完成',
  },
  'a row of which the page says nothing is neither done nor failed': {
    pages: {
      '/a': `<input id=n><button onclick="if (n.value < 3) ${send('n.value')}; if (n.value == 1) note.textContent = '已下单'">提交</button>
        <p id=note></p>`,
    },
    steps: [
      open('/a'),
      { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' },
      click('send', '提交'),
      { id: 'seen', action: 'verify', expectText: '已下单', severity: 'confirm', timeoutMs: 500 },
      { id: 'if', action: 'if', condition: { variable: 'n', operator: 'equals', value: '3' }, body: ['lost'] },
      click('lost', '打印', { waitForMs: 500 }),
    ],
    rows: [{ n: '1' }, { n: '2' }, { n: '3' }],
    received: ['1', '2'],
    told: '部分任务已完成：1 条成功，1 条待确认，1 条失败；2：页面上没找到明确的成功提示，请人工确认是否达成',
    // Row 1 is sent and confirmed by 已下单. Row 2 is sent, but the page says nothing, so the check
    // leaves it unconfirmed; its item still has `ok: true`, because no step failed. Row 3 isn't
    // sent, as 3 < 3 is false; it misses the same check and then fails at 打印, and the failure
    // outweighs the doubt. The three counts add up to the three rows. The empty object matches any
    // item, so the first row is covered by the counts alone.
    also: ({ batch }) => expect(batch).toMatchObject({ succeeded: 1, unconfirmed: 1, failed: 1, items: [{}, { ok: true }, { ok: false }] }),
  },
};

/**
 * Kept in a constant because it serves the table as well as the tests below, which open their own
 * pages through it and run flows that don't fit the form of an entry.
 */
const setup = setUpRunner();
// The generated variants have been spread into the table by now, so the helper gets one flat
// record in which they look like the entries written by hand.
testEverydaySites(setup, sites);

// Both flows have nothing to do, which could easily pass for success since no step fails. They are
// turned down at different points. A flow without steps is rejected before it starts, as a run
// that has begun no longer rejects but reports its failures in the result. A collection without
// fields is a real step, so it begins, fails and gives an ordinary result with `ok: false`.
test('a flow without steps, or a collection without fields, is no success', async () => {
  // An empty page is enough: both outcomes follow from the flow alone, so no site is needed, and
  // none could be blamed for the failure.
  const { run } = await setup.open('about:blank');
  // The rejection has to be awaited here. Without that the test could end before the promise
  // settles, and the runner would already be used for the second flow.
  await expect(run([])).rejects.toThrow('流程里还没有步骤');
  // The same runner is used after the rejection, so this also shows that a flow which was turned
  // down doesn't keep the next one from running. The error names what has to be configured,
  // instead of claiming that the page lacks something.
  expect(await run([{ id: 'read', action: 'extractRecord', fields: [] }])).toMatchObject({ ok: false, error: '还没有配置采集字段' });
});

// Stops a batch of four while its second row is under way, which gives each kind of row: one done,
// one interrupted and two not begun. They have to stay apart in the result, because the user
// decides from it what to run again. Row 1 must not be repeated, row 2 has to be looked at first,
// and rows 3 and 4 can simply be run.
test('a stopped batch tells which rows were done', async () => {
  // The page sends whatever its field holds at the press, without checking it, so nothing but the
  // stop can make a row fail. This site is started for the one test, which therefore closes it as
  // well.
  const site = await startSite({ '/': `<input id=n><button onclick="${send('n.value')}">提交</button>` });
  // The page is opened here and not by a step, so a row consists of typing and pressing alone.
  // That keeps the moment of the stop easy to place.
  const { run } = await setup.open(`${site.origin}/`);
  // The driver tells a stop from a failure by whether the signal is aborted. Without that, an
  // error in row 2 would be noted for this row only and the batch would go on with row 3.
  const stop = new AbortController();
  // Each row gives two trace entries, first that of the typing and then that of the click. The
  // stop below reacts to the first entry of row 2, so it falls after the typing and before the
  // click: the row has begun, but it hasn't been submitted.
  const steps: BrowserSkillStep[] = [{ id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' }, click('send', '提交')];
  // The run is awaited to its end although it is stopped: a stop doesn't reject, it gives a result
  // that still lists the rows. Were it to throw, the user would lose track of what had been sent
  // already.
  const result = await run(
    steps,
    {
      signal: stop.signal,
      // The entry arrives under the name `result`, which is changed here because the outcome of
      // the whole run has that name outside. The listener is called while the run is going on, so
      // it can stop it at an exact point, with no timer that a slow machine could upset.
      onProgress({ stage, result: entry }) {
        // `batchItem` counts from 1, so 2 is the second row. The stage is checked first because
        // other events have no entry of a step. Should a further entry of this row arrive,
        // aborting again has no effect. The cast is needed since the type of the event doesn't say
        // what the entry holds.
        if (stage === 'trace-entry' && (entry as { batchItem?: number }).batchItem === 2) stop.abort();
      },
    },
    { runtime: { batchRows: [{ n: '1' }, { n: '2' }, { n: '3' }, { n: '4' }] } },
  );
  // The status is that of the stop, not of a failure, although the note counts the interrupted row
  // as failed. The three numbers 1, 1 and 2 add up to the four rows of the batch, so none of them
  // goes unmentioned.
  expect(result).toMatchObject({ status: 'stopped', summary: { outcome: { note: '1 条成功，1 条失败，2 条没有执行' } } });
  // When the stop reaches the driver, it closes row 2 with a request to check it, since it had
  // begun. The list then has two items, and the rest is filled up from index 2 to 3, that is, for
  // rows 3 and 4. Matching against an array checks its length and order too, so each row has
  // exactly one item, in the order of the sheet, and an interrupted row isn't listed as one that
  // hasn't begun.
  expect(result.batch).toMatchObject({
    ...{ total: 4, succeeded: 1, failed: 1, notBegun: 2 },
    items: [{ ok: true }, { ok: false, error: '执行到这一条时被停止，请核对后再决定是否重试' }, { notBegun: true }, { notBegun: true }],
  });
  await site.close();
});
