// Office work as people teach it, with the questions of the recorder answered, and replayed on a fresh page.
import { test } from 'vitest';
import { installedFile, setUpTaughtPages, type TaughtPage } from './support/taughtPages';

/**
 * No name is part of another, so inRow finds the right row by any of them. Just one, 白茶, contains
 * 茶, on which the filter case below relies.
 */
const teas = ['龙井', '普洱', '毛尖', '白茶', '乌龙'];
/**
 * Gives an expression, not an element: it is looked up anew at each use and so survives a redrawn
 * table. The first row that contains the name wins, and a missing row gives undefined instead of
 * an error.
 */
const inRow = (name: string, selector: string) =>
  `[...document.querySelectorAll('tr')].find(one => one.textContent.includes('${name}'))?.querySelector('${selector}')`;

/**
 * Four like groups, one for each way of naming the clicks. Each radio button has a group name of
 * its own, so choosing one doesn't clear another. The switch has no checked property and keeps its
 * state as the text "true" or "false" in ariaChecked.
 */
const boxes = ['a', 'b', 'c', 'd']
  .map(
    id => `<p><input type=checkbox id=box-${id} aria-label=箱${id}> <label>付款${id} <input type=radio name=pay-${id} id=pay-${id}></label>
      <label id=label-${id}>寄送${id} <input type=checkbox id=send-${id}></label>
      <span role=switch tabindex=0 aria-checked=false id=switch-${id} onclick="ariaChecked = String(ariaChecked !== 'true')">开关${id}</span>`,
  )
  .join('');

/**
 * An outcome may have a third value. The second is then what the user left after teaching one row,
 * and the third what the replay must reach, as with one saved row against all five.
 */
const cases: TaughtPage[] = [
  {
    name: 'check boxes, radio buttons and switches, however their clicks are named',
    annotates: true,
    html: boxes,
    async teach({ clickAs, withoutQuestions, click }) {
      // The third control is the label, not its check box. The browser follows a click on a label
      // with a second click on the box, and replaying both would untick it again.
      const controls = (id: string) =>
        [`box-${id}`, `pay-${id}`, `label-${id}`, `switch-${id}`].map(one => `document.getElementById('${one}')`);
      for (const [node, id] of [
        ['点击', 'a'],
        ['勾选/取消勾选', 'b'],
        ['自动判断并继续', 'c'],
      ])
        for (const control of controls(id)) await clickAs(node, control);
      // The last group is clicked with no questions asked. Each of the 4 × 4 controls is clicked
      // once from its off state, hence the sixteen times true in the outcome.
      await withoutQuestions();
      for (const control of controls('d')) await click(control);
    },
    outcome: [
      `[...document.querySelectorAll('input, [role=switch]')].map(one => one.checked ?? one.ariaChecked === 'true').join()`,
      Array(16).fill(true).join(),
    ],
  },
  ...['自动判断并继续', '点击'].map(
    (node): TaughtPage => ({
      name: `switches of which only classes tell: one is on already, one asks first (${node})`,
      annotates: true,
      html: `<style>.x-switch { display: inline-block; width: 44px; height: 22px; border-radius: 22px; background: #ccc } .x-switch-checked { background: blue }</style>
        <script src=/loads></script><p>停用 <span id=one class=x-switch><span>关</span></span><p>审核 <span id=two class=x-switch></span>
        <div role=dialog id=box hidden style="position:fixed;top:200px;left:300px;padding:20px;background:#eee">确定开启审核？<button id=ok>确定</button></div><script>
        const flip = one => { one.classList.toggle('x-switch-checked'); if (one.textContent) one.firstChild.textContent = one.matches('.x-switch-checked') ? '开' : '关'; };
        if (loads % 2 === 0) flip(one);
        one.onclick = () => flip(one); two.onclick = () => { box.hidden = false; }; ok.onclick = () => { flip(two); box.hidden = true; };</script>`,
      async teach({ clickAs }) {
        // On an even load the page has already turned this switch on, and one more click would
        // turn it off. The outcome wants it on in both runs, so the replay must tell its state by
        // the class alone.
        await clickAs(node, 'one');
        // This click just opens the dialog; the class changes when ok is clicked. The switch is
        // therefore still off right after its own click, which must not be taken for a failed one.
        await clickAs(node, 'two');
        await clickAs('点击', 'ok');
      },
      outcome: [`[one, two].map(({ className }) => className)`, ['x-switch x-switch-checked', 'x-switch x-switch-checked']],
    }),
  ),
  {
    name: 'a radio button that asks first',
    annotates: true,
    html: `<label><input type=radio name=level checked>普通</label> <label><input type=radio name=level id=urgent>加急</label>
      <div role=dialog id=box hidden style="position:fixed;top:200px;left:300px;padding:20px;background:#eee">确定加急？<button id=ok>确定</button></div><script>
      urgent.onclick = () => { box.hidden = false; return false; }; ok.onclick = () => { urgent.checked = true; box.hidden = true; };</script>`,
    async teach({ clickAs }) {
      // The handler returns false, so the browser takes the choice back and 普通 stays chosen. Only
      // the button in the dialog sets urgent.checked.
      await clickAs('自动判断并继续', 'urgent');
      await clickAs('点击', 'ok');
    },
    outcome: ['urgent.checked', true],
  },
  ...[true, false].map(
    (annotates): TaughtPage => ({
      name: `a cell that opens by a double click, and a button that doesn't need one (with the question about each click: ${annotates})`,
      annotates,
      html: `<table><tr><td>龙井<td id=price>30</table><button id=save>保存</button><script>window.saved = [];
        price.ondblclick = () => { price.innerHTML = '<input placeholder=单价>'; price.firstChild.focus(); };
        save.onclick = () => { saved.push(price.firstChild.value); save.disabled = true; };</script>`,
      async teach({ doubleClick, choose, type, until }) {
        // Without questions there is nothing to answer, and the helper does nothing. Both variants
        // can so share the same steps.
        const name = async () => annotates && (await choose('自动判断并继续'));
        await doubleClick('price');
        await name();
        // The double click puts a field into the cell and focuses it, so the typing needs no click
        // of its own. It must wait for that focus, or the text would go elsewhere.
        await until(`document.activeElement.matches('#price input')`);
        type('35');
        await until(`document.activeElement.value === '35'`);
        // The first of the two clicks saves and disables the button, so the second does nothing
        // and "35" is saved once. Either double click is expected as one click in the actions.
        await doubleClick('save');
        await name();
      },
      outcome: ['saved', ['35']],
      actions: 'click input click',
    }),
  ),
  {
    name: 'a batch with a field and a button in each row',
    annotates: true,
    html: `<table>${teas.map(name => `<tr><td>${name}</td><td><input placeholder=数量></td><td><button>保存</button></td></tr>`).join('')}</table>
      <script>window.saved = []; onclick = ({ target }) => { if (target.tagName === 'BUTTON') {
        const { cells } = target.closest('tr'); saved.push(cells[0].textContent + cells[1].firstChild.value); } }</script>`,
    async teach({ clickAs, answer, type, until }) {
      await clickAs('自动判断并继续', inRow('毛尖', 'input'));
      // This answer makes a batch of the taught row: 毛尖 is the third of five, yet the replay must
      // save all five, from 龙井20 to 乌龙20.
      await answer('按顺序处理');
      type('20');
      // The page reads the field when the button is clicked, so a click before the text is there
      // would save 毛尖 without its number.
      await until(`${inRow('毛尖', 'input')}.value === '20'`);
      await clickAs('自动判断并继续', inRow('毛尖', 'button'));
    },
    outcome: ['saved', ['毛尖20'], teas.map(name => `${name}20`)],
  },
  {
    name: 'a batch in a table whose fixed column is a table of its own',
    annotates: true,
    html: `<div class=grid-table-box style="display:flex">
      <div class=grid-table-main><table>${teas.map(name => `<tr style="height:40px"><td>${name}</td><td><button class=mark>标记</button></td></tr>`).join('')}</table></div>
      <div class=grid-table-fixed><table>${teas.map(() => '<tr style="height:40px"><td><button class=pass>通过</button></td></tr>').join('')}</table></div></div>
      <script>window.done = []; onclick = ({ target }) => { if (target.tagName === 'BUTTON') {
        const { rowIndex } = target.closest('tr'); done.push(target.textContent + document.querySelector('table').rows[rowIndex].cells[0].textContent); } }</script>`,
    async teach({ clickAs, answer }) {
      // The rows with this button hold no name; they share just their position with the main
      // table. Index 2 is 毛尖 in both, since the page looks up the name by rowIndex in the first
      // table.
      await clickAs('点击', `document.querySelectorAll('.pass')[2]`);
      await answer('按顺序处理');
      // Belongs to the same row of the other table, so it joins the batch. The replay must finish
      // both buttons of a row before the next one: 通过龙井, 标记龙井, 通过普洱 and so on.
      await clickAs('点击', `document.querySelectorAll('.mark')[2]`);
    },
    outcome: ['done', ['通过毛尖', '标记毛尖'], teas.flatMap(name => [`通过${name}`, `标记${name}`])],
  },
  {
    name: 'a batch with a dialog for each row, on all pages',
    annotates: true,
    html: `<table><tbody id=rows></table><button id=next>下一页</button>
      <div role=dialog id=box hidden style="position:fixed;top:300px;left:300px;padding:20px;background:#eee"><input id=note placeholder=备注><button id=ok>确定</button></div><script>
      window.saved = []; let page = 1, chosen;
      const draw = () => { rows.innerHTML = [1, 2, 3].map(n => '<tr><td>订单' + page + n + '</td><td><button>审核</button></td></tr>').join(''); next.disabled = page === 3; };
      draw(); next.onclick = () => { page++; draw(); };
      rows.onclick = ({ target }) => { if (target.matches('button')) { chosen = target.closest('tr').cells[0].textContent; note.value = ''; box.hidden = false; } };
      ok.onclick = () => { saved.push(chosen + note.value); box.hidden = true; };</script>`,
    async teach({ clickAs, answer, type, until }) {
      // The second row of the first page is taught, but the replay must begin at 订单11. The digits
      // are page and row, so 订单12 is row 2 of page 1.
      await clickAs('点击', inRow('订单12', 'button'));
      await answer('按顺序处理');
      // The page empties the note each time the dialog opens, so the text has to be typed again
      // for every row; a row without it would be saved as 订单11 instead of 订单11ok.
      await clickAs('自动判断并继续', 'note');
      type('ok');
      await until(`note.value === 'ok'`);
      await clickAs('点击', 'ok');
      // Turning the page comes after the dialog is closed and isn't repeated for each row. The
      // button is disabled on page 3, where the replay must stop, after 3 × 3 = 9 orders.
      await clickAs('点击', 'next');
      // Teaching ends with page 2 drawn and none of its rows handled, so the user's own outcome
      // holds a single order.
      await until('rows.textContent.includes("订单21")');
    },
    outcome: ['saved', ['订单12ok'], [1, 2, 3].flatMap(page => [1, 2, 3].map(n => `订单${page}${n}ok`))],
  },
  {
    name: 'one record of a table that is drawn anew while the user is asked',
    annotates: true,
    html: `<table><tbody id=rows></table><script>
      window.deleted = []; let names = ['甲公司', '乙公司', '丙公司', '丁公司'];
      window.draw = () => { rows.innerHTML = names.map(name => '<tr><td>' + name + '</td><td><button>删除</button></td></tr>').join(''); };
      draw(); rows.onclick = ({ target }) => { if (target.matches('button')) {
        const name = target.closest('tr').cells[0].textContent; deleted.push(name); names = names.filter(one => one !== name); draw(); } }</script>`,
    async teach({ click, choose, answer, until }) {
      await click(inRow('丙公司', 'button'));
      // draw replaces every row, so the clicked button is no longer in the page while the
      // questions are open. It returns undefined, hence the added true.
      await until('(draw(), true)');
      await choose('点击');
      // The table is drawn once more between the two questions. What is known of the record must
      // not hang on an element of an older table.
      await until('(draw(), true)');
      // With this answer the step stays with one record and makes no batch. The place wouldn't do
      // to find it: once 丙公司 is deleted, the third row is 丁公司.
      await answer('忽略重复，继续使用');
    },
    outcome: ['deleted', ['丙公司']],
  },
  {
    name: 'a wide menu that opens under the pointer',
    html: `<style>.mega-menu { display: none; position: absolute; left: 0; width: 100%; height: 460px; background: #fff } #teas:hover + .mega-menu, .mega-menu:hover { display: block }</style>
      <a id=teas href="#" style="display:inline-block;height:30px">茶叶</a><div class=mega-menu><a id=black onclick="window.chosen = textContent">红茶</a></div>`,
    async teach({ hover, click }) {
      await hover('document.body.firstElementChild.nextElementSibling');
      // The entry is displayed just while the pointer is on the link or in the menu. A replay that
      // clicks without the hover before it would find nothing to click.
      await click('black');
    },
    outcome: ['window.chosen', '红茶'],
  },
  {
    name: 'a side menu that unfolds in place under the pointer',
    html: `<style>.submenu { display: none } #reports:hover + .submenu, .submenu:hover { display: block }</style>
      <div style="width:200px"><a id=reports href="#" style="display:block">报表</a><div class=submenu><a id=sales style="display:block" onclick="window.chosen = textContent">销售报表</a></div></div>`,
    async teach({ hover, click }) {
      // This submenu is part of the normal flow, so it pushes down what follows instead of
      // covering it. It folds up again when the pointer leaves both the link and the submenu.
      await hover('reports');
      await click('sales');
    },
    outcome: ['window.chosen', '销售报表'],
  },
  ...['', ' that push each other aside'].map(
    (more): TaughtPage => ({
      name: `levels${more}, each made when the pointer is on an entry of the one before`,
      html: `<button id=area onclick="list.hidden = false; show(0)">地区</button><div id=popper-container><div id=list class=popper hidden style="position:absolute;display:flex${more && ';right:8px'}"></div></div>
      <script>const levels = [['江苏', '浙江'], ['杭州', '宁波'], ['江北区', '海曙区']];
        const show = level => {
          while (list.children.length > level) list.lastChild.remove();
          const menu = list.appendChild(document.createElement('ul'));
          menu.setAttribute('role', 'menu');
          for (const name of levels[level]) {
            const entry = menu.appendChild(document.createElement('li'));
            entry.innerHTML = '<span style="cursor:pointer">' + name + '</span>';
            if (levels[level + 1]) entry.onmouseenter = () => show(level + 1);
            else entry.onclick = () => (window.chosen = name);
          }
        };</script>`,
      async teach({ hover, click }) {
        // Looks for the exact text at each use, because the menus are built while the pointer
        // moves. An entry of a later level doesn't exist before the hover on the one before.
        const entry = (text: string) => `[...document.querySelectorAll('span')].find(one => one.textContent === '${text}')`;
        await click('area');
        // Entering an entry of level 0 calls show(1), which removes the menus after the first and
        // adds 杭州 and 宁波. With "right:8px" the list grows to the left, so the entries already
        // shown move away from where they were.
        await hover(entry('浙江'));
        // Calls show(2), which adds the last level. If the pointer touches a first-level entry
        // after this, show(1) removes that level again.
        await hover(entry('宁波'));
        await click(entry('海曙区'));
      },
      outcome: ['window.chosen', '海曙区'],
    }),
  ),
  {
    name: 'fields that the browser fills with its own pickers',
    annotates: true,
    html: `<label>状态 <select id=state><option>全部<option>待发货</select></label><label>折扣 <input type=range id=discount min=0 max=100 value=10></label>
      <button onclick="window.sent = state.value + discount.value">查询</button>`,
    async teach({ click, clickAs, key, until }) {
      await click('state');
      // The open list of a select is drawn by the browser and has no elements to click, so keys
      // choose: Down goes from 全部 to 待发货, and Enter takes it.
      key('Down');
      key('Enter');
      await until(`state.value === '待发货'`);
      // A click in the middle of a range from 0 to 100 sets it to 50, whatever it was before. The
      // Right key then adds one step of 1, which gives 51.
      await click('discount');
      await until(`discount.value === '50'`);
      key('Right');
      await until(`discount.value === '51'`);
      await clickAs('点击', `document.querySelector('button')`);
    },
    outcome: ['window.sent', '待发货51'],
  },
  {
    name: 'buttons that are web components',
    annotates: true,
    html: `<script>
      customElements.define('my-button', class extends HTMLElement { connectedCallback() {
        this.attachShadow({ mode: 'open' }).innerHTML = '<button><slot></slot></button>';
        this.shadowRoot.firstChild.onclick = () => { window.pressed = (window.pressed ?? '') + this.textContent; };
      } });</script><p><my-button id=one>保存</my-button> <my-button id=two>提交</my-button>`,
    async teach({ clickAs, click, withoutQuestions }) {
      // The handler sits on a button inside the shadow root, while listeners on the document see
      // the outer element as the target. The label is the outer element's own text, passed through
      // the slot.
      await clickAs('点击', 'one');
      await withoutQuestions();
      // The page appends each label to the earlier ones, so 保存提交 proves both the order and that
      // neither button was pressed twice.
      await click('two');
    },
    outcome: ['window.pressed', '保存提交'],
  },
  {
    name: 'a slider that the page draws, by its track and by its thumb',
    annotates: true,
    html: `<link rel=stylesheet href="/libs/nouislider/dist/nouislider.css"><script src="/libs/nouislider/dist/nouislider.js"></script>
      <div style="width:500px;padding:60px"><div id=one></div><br><br><br><br><div id=two></div></div><script>
      for (const slider of [one, two]) noUiSlider.create(slider, { start: 10, step: 5, range: { min: 0, max: 100 }, tooltips: true });</script>`,
    async teach({ press, drag, until }) {
      await until('one.noUiSlider && two.noUiSlider');
      // Gives a point at a fraction of the slider's width and half its height. On a width of
      // 500px, 0.75 is 375px from the left, which is 75 on the scale from 0 to 100.
      const at = (id: string, part: number) =>
        `(({ x, y, width, height }) => ({ x: x + width * ${part}, y: y + height / 2 }))(${id}.getBoundingClientRect())`;
      await press(at('one', 0.75));
      // get returns text with two decimals, so the comparison is with "75.00" and not with a
      // number.
      await until('one.noUiSlider.get() === "75.00"');
      // The drag begins at 0.1 because the thumb stands at the start value of 10. It ends at 0.6,
      // a multiple of the step of 5, so nothing is rounded.
      await drag(at('two', 0.1), at('two', 0.6));
    },
    outcome: ['[one, two].map(slider => slider.noUiSlider.get())', ['75.00', '60.00']],
    actions: 'visualClick visualClick',
  },
  {
    name: 'menus and folding sections of a library',
    html: `<link rel=stylesheet href="/libs/bootstrap/dist/css/bootstrap.css"><script src="/libs/bootstrap/dist/js/bootstrap.bundle.js"></script>
      <div class=accordion><button id=tea class="accordion-button collapsed" data-bs-toggle=collapse data-bs-target="#teas">茶叶</button>
      <div id=teas class=collapse><div class=dropdown><button id=more class="btn dropdown-toggle" data-bs-toggle=dropdown>更多</button>
      <ul class=dropdown-menu><li><a id=copy class=dropdown-item onclick="window.done = 'copied'">复制</a></ul></div></div></div>`,
    async teach({ click }) {
      await click('tea');
      // This button lies in the folded section and 复制 in the closed menu, so each click needs the
      // one before. The section unfolds with an animation, during which its content still moves.
      await click('more');
      await click('copy');
    },
    outcome: ['window.done', 'copied'],
    actions: 'click click click',
  },
  {
    name: 'a cell that is edited in place, and boxes and arrows beside names',
    html: `<style>i { display: inline-block; width: 16px; height: 16px; background: #ccc }</style><table><tr><td>龙井<td class=amount>12<tr><td>普洱<td class=amount>34</table>
      <ul>${['华东', '华南', '华北'].map(name => `<li><a href="#"><i class=tree-checkbox></i> ${name}</a>`).join('')}</ul>
      <button aria-label=排序 style="padding:0"><i class=sort-up></i><i class=sort-down></i></button><script>window.done = [];
      onclick = ({ target }) => {
        if (target.matches('.amount') && !target.firstElementChild) {
          target.innerHTML = '<input>';
          target.firstChild.focus();
          target.firstChild.onchange = event => { done.push(target.parentNode.cells[0].textContent + event.target.value); target.textContent = event.target.value; };
        } else if (target.closest('a, button')) done.push(target.className + target.parentNode.textContent.trim());
      };</script>`,
    async teach({ click, type, key, until }) {
      // The click replaces 34 with a focused field. The page skips a cell that already holds an
      // element, so a further click there doesn't discard what was typed.
      await click(inRow('普洱', '.amount'));
      await until(`document.activeElement.matches('.amount input')`);
      type('56');
      await until(`document.activeElement.value === '56'`);
      // Enter fires the change event, since 56 differs from the empty field. Its handler records
      // the row's name with the value, 普洱56, and turns the cell back into plain text.
      key('Enter');
      await until('done.length === 1');
      // The page records the class of the very element that was hit. A click on the name 华南 beside
      // the box would be recorded without "tree-checkbox".
      await click(`document.querySelectorAll('.tree-checkbox')[1]`);
      // Both arrows share one button, which has a name but no text. Finding the button isn't
      // enough: the replay must hit the lower arrow in it.
      await click(`document.querySelector('.sort-down')`);
    },
    outcome: ['done', ['普洱56', 'tree-checkbox华南', 'sort-down']],
  },
  {
    name: 'all rows of a list that is filtered after typing',
    html: `<input id=search placeholder=搜索><button id=all>全部作废</button><ul id=list>${teas.map(name => `<li>${name}`).join('')}</ul><script>
      let timer; search.onkeyup = () => { clearTimeout(timer); timer = setTimeout(() => { for (const one of list.children) one.hidden = !one.textContent.includes(search.value); }, 400); };
      all.onclick = () => { window.ended = [...list.children].filter(one => !one.hidden).map(one => one.textContent); };</script>`,
    async teach({ click, type, key, until }) {
      await click('search');
      type('茶');
      // The filter starts on keyup, not on input. Shift gives a keyup without changing the text.
      key('Shift');
      // 龙井 lacks 茶, so its hiding shows that the 400ms delay is over. Clicking sooner would end
      // all five teas instead of 白茶 alone, in the replay too.
      await until('list.firstChild.hidden');
      await click('all');
    },
    outcome: ['window.ended', ['白茶']],
  },
  {
    name: 'a list in which only the shown rows exist',
    annotates: true,
    html: `<div id=list style="height:200px;width:400px;overflow:auto"><div style="height:4000px;position:relative" id=all></div></div><script>
      window.listed = [];
      const draw = () => { const first = Math.floor(list.scrollTop / 40); all.innerHTML = Array.from({ length: 5 }, (_, n) => first + n).map(n =>
        '<div class=row style="position:absolute;height:40px;width:100%;top:' + n * 40 + 'px"><span>龙井 ' + (n + 1) + ' 号</span> <button>上架</button></div>').join(''); };
      draw(); list.onscroll = draw;
      all.onclick = ({ target }) => { if (target.matches('button')) listed.push(target.parentNode.querySelector('span').textContent); };</script>`,
    async teach({ clickAs, answer, until }) {
      // The assignment yields 2000, which is true enough for the wait. The page then draws from
      // 2000 / 40 = 50, that is numbers 51 to 55.
      await until('list.scrollTop = 2000');
      // The scroll event comes after the assignment, so the new rows aren't there at once. A fresh
      // page holds numbers 1 to 5, and a replay has to scroll before it can find 52.
      await until('all.textContent.includes("龙井 52 号")');
      await clickAs(
        '点击',
        `[...document.querySelectorAll('.row')].find(one => one.textContent.includes('龙井 52 号')).querySelector('button')`,
      );
      await answer('忽略重复，继续使用');
    },
    outcome: ['listed', ['龙井 52 号']],
  },
];

/**
 * Counts across all cases of this file, so each load gets the next number. The switch cases need
 * an odd one for teaching, as the user's click must turn the first switch on, and show their point
 * when the replay gets an even one.
 */
let loads = 0;
/**
 * The answer is worked out at each request and so differs from load to load. The page takes it in
 * a script of its own before the script that reads loads.
 */
const teachAndRun = setUpTaughtPages(cases, path => (path === '/loads' ? `window.loads = ${++loads}` : installedFile(path)));
test.each(cases)('$name', async taught => void (await teachAndRun(taught)));
