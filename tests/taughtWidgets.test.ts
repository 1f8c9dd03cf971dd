// Each widget is taught with real input and replayed on a fresh page, which must end in the state that the user left.
import { test } from 'vitest';
import { installedFile, setUpTaughtPages, type TaughtPage } from './support/taughtPages';

/**
 * The number comes before the button, so a row's text starts with its own number. Forty rows of
 * 40px make 1600px, which puts row 12 at 440 to 480px.
 */
const rows = (button: string) =>
  Array.from({ length: 40 }, (_, n) => `<div class="row" style="height:40px">${n + 1} ${button}</div>`).join('');
/**
 * One handler on the window serves the whole page. parseInt stops at the first character that is
 * no digit, so "12 ×" gives 12; the button must be a direct child of its row.
 */
const deletes = `<script>onclick = ({ target }) => { if (target.matches('.delete')) window.deleted = parseInt(target.parentNode.textContent) }</script>`;
const row12 = `document.querySelectorAll('.delete')[11]`;
/**
 * The empty first option leaves the field without a value at the start. "Han" fits Hankou and
 * Hangzhou but not Beijing.
 */
const select = `<link rel="stylesheet" href="/libs/@tabler/preview/dist/libs/tom-select/dist/css/tom-select.css"><script src="/libs/@tabler/preview/dist/libs/tom-select/dist/js/tom-select.base.min.js"></script>
  <select id="city" placeholder="城市"><option value=""><option>Beijing<option>Hankou<option>Hangzhou</select><script>new TomSelect('#city')</script>`;

/**
 * The html, teach and outcome strings meet in the page: an element's id serves there as a global
 * variable, and outcome pairs an expression with the value it must have.
 */
const cases: TaughtPage[] = [
  {
    name: 'one of equal buttons under a sticky header',
    html: `<header style="position:sticky;top:0;height:130px;background:#eee"></header>${rows('<button class="delete">×</button>')}${deletes}`,
    async teach({ click, until }) {
      // scrollTo returns undefined, so the comma adds a true value for the wait. Row 12 then lies
      // below the 130px that the header covers.
      await until('scrollTo(0, 330), true');
      await click(row12);
    },
    outcome: ['window.deleted', 12],
  },
  {
    name: 'one of equal icons in an inner scroller',
    html: `<div id="list" style="height:200px;overflow:auto">${rows('<i class="delete" style="display:inline-block;width:20px;height:20px;cursor:pointer"></i>')}</div>
      <footer style="height:500px"></footer>${deletes}`,
    async teach({ click, until }) {
      // Row 12 starts at 440px in the list, so it now shows 60px below the upper edge of the 200px
      // box.
      await until('list.scrollTop = 380, true');
      await click(row12);
    },
    outcome: ['window.deleted', 12],
  },
  {
    name: 'a date picker',
    html: `<script src="/libs/@tabler/preview/dist/libs/litepicker/dist/litepicker.js"></script><input id="day" value="2030-05-01" readonly>
      <script>new Litepicker({ element: day })</script>`,
    async teach({ click }) {
      await click('day');
      // The field's value opens the picker at May 2030, and the exact comparison with "17" turns
      // that into 2030-05-17.
      await click(`[...document.querySelectorAll('.day-item')].find(one => one.textContent === '17')`);
    },
    outcome: ['day.value', '2030-05-17'],
    actions: 'click click',
  },
  {
    name: 'a searchable list, by keys',
    html: select,
    async teach({ click, type, key, until }) {
      await click(`document.querySelector('.ts-control input')`);
      type('Han');
      // Keys sent before the list is filtered would act on the unfiltered one. With two options
      // left and Hankou active, a single Down reaches Hangzhou.
      await until(`document.querySelectorAll('.ts-dropdown .option').length === 2 && document.querySelector('.option.active')`);
      key('Down');
      key('Enter');
    },
    outcome: ['city.value', 'Hangzhou'],
  },
  {
    name: 'a suggestion that the page writes into its field',
    html: `<input id="tea" placeholder="茶" oninput="teas.hidden = false"><button id="save" onclick="window.saved = tea.value">保存</button>
      <ul id="teas" hidden style="position:absolute;top:0;left:170px;margin:0;padding:20px 80px;background:#fff">
      <li onmousedown="event.preventDefault()" onclick="tea.value = textContent; teas.hidden = true">Longjing</li></ul>`,
    async teach({ click, type }) {
      await click('tea');
      type('Lo');
      // The page's script replaces "Lo" with "Longjing", which fires no input event. The click
      // that focuses the field and the typing count as one input, hence three actions for four
      // steps.
      await click('teas.firstElementChild');
      await click('save');
    },
    outcome: ['window.saved', 'Longjing'],
    actions: 'input click click',
  },
  {
    name: 'a late suggestion, chosen by keys',
    html: `<input id="tea" placeholder="茶" oninput="setTimeout(() => { teas.hidden = false }, 300)"
      onkeydown="if (event.keyCode === 40 && !teas.hidden) value = teas.textContent"><p id="teas" hidden>Longjing</p>`,
    async teach({ click, type, key, until }) {
      await click('tea');
      type('L');
      // The list shows 300ms after the input, and the page ignores a Down that comes earlier,
      // which would leave "L" in the field. A replay has to wait in the same way.
      await until('!teas.hidden');
      key('Down');
    },
    outcome: ['tea.value', 'Longjing'],
    actions: 'input key',
  },
  {
    name: 'a list that is gone before the click comes',
    html: `<ul style="position:absolute"><li id="green" onmouseup="window.chosen = textContent; parentNode.remove()">绿茶</li></ul>`,
    // The mouseup handler stores the text and then removes the list, so the item is out of the
    // page before a click event could reach it. One click is still expected.
    teach: ({ click }) => click('green'),
    outcome: ['window.chosen', '绿茶'],
    actions: 'click',
  },
  {
    name: 'the second of two rich-text editors',
    html: `<script src="/libs/@tabler/preview/dist/libs/hugerte/hugerte.min.js"></script><textarea id="first"></textarea><textarea id="second"></textarea>
      <script>hugerte.init({ selector: 'textarea', height: 220, menubar: false })</script>`,
    async teach({ click, type, until }) {
      // The editors start asynchronously, and the frame to click exists only once its editor is
      // built. The empty first text in the outcome proves that the typing went to the right one.
      await until(`hugerte.get('second')?.initialized`);
      await click('second_ifr');
      type('Hello');
    },
    outcome: [`hugerte.get().map(editor => editor.getContent({ format: 'text' }))`, ['', 'Hello']],
  },
  {
    name: 'an editor that is written into a blank frame',
    html: `<iframe id="first"></iframe><iframe id="second"></iframe><script>
      for (const { contentDocument } of [first, second]) { contentDocument.write('<body contenteditable style="height:100vh;margin:0">'); contentDocument.close() }</script>`,
    async teach({ click, type }) {
      // The editable body is as high as its frame, so a click in the middle lands in it. That
      // click is counted with the typing as one input.
      await click('second');
      type('Hello');
    },
    outcome: ['[first, second].map(frame => frame.contentDocument.body.innerText)', ['', 'Hello']],
    actions: 'input',
  },
  {
    name: 'a form in a frame that the page opens on request, each time under another name',
    html: `<button id="create" onclick="const frame = document.body.appendChild(document.createElement('iframe')); frame.name = 'layer' + Date.now();
      frame.src = '/form'">新建</button>`,
    async teach({ click, press, type, until }) {
      await click('create');
      const field = `frames[0]?.document.querySelector('input')`;
      await until(field);
      // An element in a frame is measured from the frame's own corner, so the frame's position is
      // added: a frame at x 8 and a field at x 50, 100 wide, give 8 + 50 + 50 = 108.
      const inFrame = (element: string) => `(() => {
        const [outer, inner] = [document.querySelector('iframe'), frames[0].document.querySelector('${element}')].map(one => one.getBoundingClientRect());
        return { x: outer.x + inner.x + inner.width / 2, y: outer.y + inner.y + inner.height / 2 };
      })()`;
      await press(inFrame('input'));
      type('Acme');
      // The button builds the title from the field's value at the moment of the click, so the text
      // must have arrived.
      await until(`${field}.value === 'Acme'`);
      await press(inFrame('button'));
    },
    outcome: [`frames[0]?.document.title`, '已保存 Acme'],
    actions: 'click input click',
  },
];

const form =
  '<!doctype html><meta charset="utf-8"><label>客户</label><input><button onclick="document.title = `已保存 ${document.querySelector(\'input\').value}`">保存</button>';
/**
 * The form comes from the same server as the page, which lets the expressions above reach into
 * frames[0].document.
 */
const teachAndRun = setUpTaughtPages(cases, path => (path === '/form' ? form : installedFile(path)));
test.each(cases)('$name', async taught => void (await teachAndRun(taught)));
