/*
 * Runs the built script in a real browser page and checks what it lists, what its actions report
 * and which events the page receives. `load` replaces the page's content, evaluates the script and
 * leaves a new agent in `window.agent` and its page controller in `window.control`; `control` then
 * evaluates a method call given as source text. Element numbers come from the latest
 * `updateTree()`, so a test reads the tree before it acts, unless it checks what happens without
 * that. The table tests take turns on one shared page, while the others use the `page` fixture.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { describe, expect } from 'vitest';
import { newPage, test } from '../tests/support/page';
import { evaluate } from './testing/agentOnPage';
import type { PageOptions } from './types';

/**
 * Read once while the module loads, from the build output: changes to the sources show up here
 * only after a build, and without one the tests can't start.
 */
const script = readFileSync(join(import.meta.dirname, '../build/scripts/tendril.js'), 'utf8');

/**
 * Gives a test a clean start even on a page that was used before. The agent has to come after the
 * content, because its constructor looks for application roots in the document.
 */
async function load(page: Page, html: string, config: PageOptions = {}) {
  await page.evaluate(() => {
    // The previous agent takes its highlights, mask and root marks with it. The optional call
    // covers a new page, where there is no agent yet.
    window.agent?.dispose();
    // Some cases depend on starting at the top, such as the one that expects "Already at the top
    // of the page".
    scrollTo(0, 0);
  });
  // Waiting for `load` means that inline scripts have run and frames are filled before the first
  // snapshot.
  await page.setContent(html, { waitUntil: 'load' });
  await evaluate(page, script);
  // `void` keeps the agent itself from being the result that is sent back to the test. The config
  // is spread last, so a case can override the defaults, but it travels as JSON: only plain values
  // arrive, not elements or functions.
  await evaluate(
    page,
    `void (window.agent = new Tendril({ baseURL: '/m', model: 'm', enableMask: false, ...${JSON.stringify(config)} }), window.control = agent.pageController)`,
  );
}
/** The page shared by read-only tests. */
const shared = newPage();

/**
 * `control(page, 'updateTree()')` evaluates `control.updateTree()` in the page, which lets the
 * tables below hold calls as plain strings. `T` only names the expected type; it isn't checked at
 * run time.
 */
const control = <T = string>(page: Page, call: string) => evaluate<T>(page, `control.${call}`);

/** The element list from a second snapshot of an unchanged page, so without new-element marks. */
async function list(page: Page, html: string, config?: PageOptions) {
  await load(page, html, config);
  await control(page, 'updateTree()');
  return control(page, 'updateTree()');
}

// Each case holds a name, the HTML, the expected list and optional settings. The number in
// brackets is what actions take, and a tab marks one level of nesting: the link inside the `li` is
// `\t[1]`. Scroll distances are content minus height, so 170 - 50 gives `bottom=120`. A
// placeholder of 21 characters is cut to 20 plus dots. `id` is dropped when it repeats `name` as
// `same12`, yet the one-letter `value=a` stays beside `name=a`.
test.for<[string, string, string, PageOptions?]>([
  [
    'a link, a field and a button without text',
    '<div><a href="#">首页</a><input type="text" placeholder="搜索"><button></button></div>',
    '[0]<a >首页 />\n[1]<input type=text placeholder=搜索 />\n[2]<button  />',
  ],
  [
    'hidden parts with all their content',
    '<div aria-hidden="true"><button>1</button></div><div data-tendril-ignore="true"><button>2</button></div><p style="display: none"><button>3</button></p><div>文</div>',
    '文',
  ],
  [
    'disabled controls, unless the cursor style marks them as clickable',
    '<button disabled style="cursor: default">1</button><button disabled style="cursor: pointer">2</button><input readonly value="3" style="cursor: default"><a>没有</a><a></a>',
    '1\n[0]<button >2 />\n[1]<a >没有 />',
  ],
  [
    'a control nested in another control',
    '<ul><li style="cursor: pointer">行 <a href="#">详情</a></li></ul><button><span>保存</span></button>',
    '[0]<li >行 />\n\t[1]<a >详情 />\n[2]<button >保存 />',
  ],
  [
    'live state and long, repeated or needless attributes',
    `<input type="checkbox" name="same12" id="same12"><button aria-label=" 保存 ">保存</button>
    <input placeholder="123456789012345678901" value="a" name="a"><a role="a" href="#">x</a>`,
    '[0]<input type=checkbox checked=false name=same12 />\n[1]<button >保存 />\n[2]<input name=a value=a placeholder=12345678901234567890... />\n[3]<a >x />',
  ],
  [
    'that a password is filled in, but not which one',
    '<input type="password" value="S3cret!Pass"><input type="PASSWORD"><input autocomplete="current-password" value="S3cret!Pass">',
    '[0]<input type=password value=•••••• />\n[1]<input type=PASSWORD />\n[2]<input value=•••••• />',
  ],
  [
    'a scrolling area with its remaining distance',
    '<div style="height: 50px; overflow-y: auto"><p style="height: 170px; margin: 0">内容</p></div>',
    '[0]<div data-scrollable="bottom=120" >内容 />',
  ],
  [
    'clickable rows and icons inside a scrolling area',
    '<div style="height: 50px; overflow-y: auto"><p style="height: 100px; margin: 0; cursor: pointer">甲 <b>急</b></p><p style="height: 70px; margin: 0">乙 <i title="删除" style="cursor: pointer">×</i></p></div>',
    '[0]<div data-scrollable="bottom=120" >乙 />\n\t[1]<p >甲\n急 />\n\t[2]<i title=删除>× />',
  ],
  [
    'shadow content before light content, and frames in place',
    '<div id="host"><button>轻</button></div><iframe srcdoc="<button>框</button>"></iframe><button>后</button><script>host.attachShadow({ mode: "open" }).innerHTML = "<button>影</button><slot></slot>"</script>',
    '[0]<button >影 />\n[1]<button >轻 />\n[2]<button >框 />\n[3]<button >后 />',
  ],
  [
    'landmarks when asked for, without the empty ones',
    '<nav><a href="#">一</a></nav><header><i></i></header>',
    '<nav>\n\t[0]<a >一 />\n</nav>',
    { keepSemanticTags: true },
  ],
  [
    'attributes by pattern',
    '<button data-row-id="7" data-x="1">删</button>',
    '[0]<button data-row-id=7>删 />',
    { includeAttributes: ['data-row-*'] },
  ],
  [
    'only what is in view and not covered',
    '<button style="position: fixed; top: 0; left: 0">下</button><div style="position: fixed; inset: 0 auto auto 0; width: 300px; height: 90px; background: white">盖</div><p style="margin-top: 3000px"><button>远</button></p>',
    '盖',
    { viewportExpansion: 0 },
  ],
  [
    'a form whose fields have the names of its properties',
    '<div style="cursor: pointer" class="menu"><form><input name="children"><input name="id"><input name="style"></form></div>',
    '[0]<div  />\n\t[1]<form  />\n\t\t[2]<input name=children />\n\t\t[3]<input name=id />\n\t\t[4]<input name=style />',
  ],
  ['an application root, but not its parts', '<div id="root" style="cursor: pointer"><button>一</button></div>', '[0]<button >一 />'],
])('the list shows %s', async ([, html, expected, config]) => {
  // The whole string is compared, so an additional line, a lost tab or a changed space before `/>`
  // fails the case.
  expect(await list(await shared, html, config)).toBe(expected);
});

// Follows one agent through several snapshots, so the order of the steps matters: each expectation
// depends on the clicks and reads before it.
test('new elements are marked, and from the second read on an element is named by its line', async ({ page }) => {
  await load(
    page,
    "<button onclick=\"this.after(Object.assign(document.createElement('a'), { href: '#', textContent: '新' }))\">加</button>",
  );
  // The new agent has no snapshot yet. The error comes back as a result with `success: false` and
  // doesn't reject the call.
  expect(await control(page, 'clickElement(0)')).toEqual({
    success: false,
    message: '❌ Failed to click element: Error: DOM tree not indexed yet. Can not perform actions on elements.',
  });
  // On the first read everything is new, hence the star before the number.
  expect(await control(page, 'updateTree()')).toBe('*[0]<button >加 />');
  // The line of element 0 had a star in the last snapshot and gave no entry in the text map, so
  // the message falls back to the bare number.
  expect(await control(page, 'clickElement(0)')).toEqual({ success: true, message: '✅ Clicked element (0).' });
  // The click put a link behind the button. Only the link gets a star now, as the button was in
  // the previous snapshot.
  expect(await control(page, 'updateTree()')).toBe('[0]<button >加 />\n*[1]<a >新 />');
  // The button's line has no star any more, so the message can quote it.
  expect(await control(page, 'clickElement(0)')).toMatchObject({ message: '✅ Clicked element ([0]<button >加 />).' });
  expect(await control(page, 'clickElement(99)')).toMatchObject({
    message: '❌ Failed to click element: Error: No interactive element found at index 99',
  });
  // Takes the links out without a new snapshot, so number 1 still leads to an element, but to one
  // that is detached.
  await page.evaluate(() => {
    for (const link of document.querySelectorAll('a')) link.replaceWith('重画');
  });
  expect(await control(page, 'clickElement(1)')).toEqual({
    success: false,
    message: '❌ Failed to click element: Error: Element at index 1 is no longer on the page',
  });
});

test('the numbers stay over their elements while the page scrolls, and are removed when its address changes', async ({ page }) => {
  await load(
    page,
    '<body style="margin: 0; height: 3000px"><button style="position: absolute; top: 300px; left: 50px; width: 90px; height: 40px">一</button>',
  );
  await control(page, 'updateTree()');
  // Reads the text and the viewport position of each drawn part. An element has two parts here: a
  // frame without text and a label with its number.
  const drawn = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('#playwright-highlight-container > *')].map(part => {
        const { left, top } = part.getBoundingClientRect();
        return [part.textContent, left, top];
      }),
    );
  // The frame starts exactly at the button's corner. The label is 22px left of the button's right
  // edge (50 + 90 = 140) and 2px below its top.
  expect(await drawn()).toEqual([
    ['', 50, 300],
    ['0', 118, 302],
  ]);
  await page.evaluate(() => scrollTo(0, 120));
  // 300 - 120 = 180. Polling leaves time for the parts to be moved after the scroll.
  await expect.poll(async () => (await drawn())[0]).toEqual(['', 50, 180]);
  // A new hash changes the address but loads no new document, so the parts don't vanish by
  // themselves: the script has to remove them.
  await page.evaluate(() => {
    location.hash = 'next';
  });
  await expect.poll(() => drawn()).toEqual([]);
});

// All figures follow from a viewport 800px high, a page of 4000px and a scroll position of 800.
test('the page state gives the page’s position and what is outside the view', async ({ page }) => {
  const html = '<!doctype html><title>长页</title><body style="margin: 0; height: 4000px"><button style="margin-top: 900px">中</button>';
  // Without expansion the list covers just the visible part, from 800 to 1600, where the button at
  // 900 lies.
  await load(page, html, { viewportExpansion: 0 });
  await page.evaluate(() => scrollTo(0, 800));
  // Above are 800px, or 1.0 pages; below are 4000 - 800 - 800 = 2400px, or 3.0 pages. The
  // percentage relates to the distance that can be scrolled, not to the page height: 800 / (4000 -
  // 800) = 25%. The star is there because this is the agent's first read.
  expect(await control(page, 'getBrowserState()')).toEqual({
    url: 'about:blank',
    title: '长页',
    header: `Current Page: [长页](about:blank)
Page info: 1280x800px viewport, 1280x4000px total page size, 1.0 pages above, 3.0 pages below, 5.0 total pages, at 25% of page

Interactive elements from top layer of the current page inside the viewport:

... 800 pixels above (1.0 pages) - scroll to see more ...`,
    content: '*[0]<button >中 />',
    footer: '... 2400 pixels below (3.0 pages) - scroll to see more ...',
  });
});

// These tests run side by side, so they must not use `shared`: one test's `load` would replace the
// content under another.
describe.concurrent('actions', () => {
  // The listeners sit on `window` in the capture phase, so they also see events that don't bubble,
  // such as `focus` and `mouseenter`. `seen` keeps the types in order of arrival. `beforeinput`
  // and `keydown` are recorded although the tests expect neither, so sending one to a plain input
  // would fail the comparison.
  const recorded = `<script>window.seen = []; for (const type of ['pointerover','pointerenter','mouseover','mouseenter','pointerdown','mousedown','focus','pointerup','mouseup','click','pointerout','pointerleave','mouseout','mouseleave','blur','beforeinput','input','change','keydown'])
    addEventListener(type, event => { if (event.target !== document) seen.push(type) }, true)</script>`;
  // The exact order for a click: the pointer arrives, presses, focus moves while the button is
  // down, and only then comes the release.
  const clicked = 'pointerover pointerenter mouseover mouseenter pointerdown mousedown focus pointerup mouseup click'.split(' ');
  // What follows once the typing is done: the pointer leaves first, then the field loses focus.
  const released = 'pointerout pointerleave mouseout mouseleave blur'.split(' ');

  // The page gives the input a `value` property of its own that only records writes. The text must
  // therefore be written past that property; otherwise 'own setter' would show up in `seen` and
  // the field would stay empty.
  test('clicks and typing arrive like user input, also in a field whose value the page watches', async ({ page }) => {
    await load(
      page,
      `<input>${recorded}<script>Object.defineProperty(document.querySelector('input'), 'value', { set() { seen.push('own setter') }, configurable: true })</script>`,
    );
    await control(page, 'updateTree()');
    expect(await control(page, 'inputText(0, "你好")')).toEqual({ success: true, message: '✅ Input text (你好) into element (0).' });
    expect(await evaluate(page, 'seen')).toEqual([...clicked, 'input', 'change', ...released]);
    // Deleting the page's own property, which `configurable: true` allows, uncovers the built-in
    // `value` again, so the real content can be read.
    expect(await evaluate(page, 'delete document.querySelector("input").value, document.querySelector("input").value')).toBe('你好');
  });

  // The replacement looks just like the old button, but it is another element. It happens after
  // the number was looked up, which is why the message has no index, unlike the one for an element
  // that was already gone.
  test('a click fails if the page replaces its element while the pointer is moving', async ({ page }) => {
    await load(page, '<div><button>保存</button></div>');
    await control(page, 'updateTree()');
    await evaluate(
      page,
      "addEventListener('Tendril::MovePointerTo', () => { document.querySelector('div').innerHTML = '<button>保存</button>' })",
    );
    expect(await control(page, 'clickElement(0)')).toMatchObject({
      message: '❌ Failed to click element: Error: Element is no longer on the page',
    });
  });

  // Each animation frame blocks the page for 200ms, so a scroll takes effect late. Three rounds of
  // 300px use 900 of the 4200px available, so no round may report the end. The distance is left
  // open, as it isn't what this test is about.
  test('a busy page that starts scrolling late is not mistaken for one at its end', async ({ page }) => {
    await load(
      page,
      `<body style="margin: 0"><main style="height: 800px; overflow: auto"><p style="height: 5000px; margin: 0"></p></main><script>
      const work = () => { for (const end = performance.now() + 200; performance.now() < end; ); requestAnimationFrame(work); };
      work();
      </script>`,
    );
    await control(page, 'updateTree()');
    for (let round = 0; round < 3; round++)
      expect(await control(page, 'scroll({ pixels: 300 })')).toMatchObject({
        message: expect.stringContaining('Scrolled container (MAIN) by'),
      });
  });

  // The page claims to be hidden and without focus, and the browser's own focus events are
  // stopped. That script has to come before `recorded`: listeners run in the order they were
  // added, so the recorder sees only events that were sent by script.
  test('a background window still gets focus events and scrolls', async ({ page }) => {
    await load(
      page,
      `<body style="margin: 0"><main style="height: 800px; overflow: auto"><input><p style="height: 5000px"></p></main><script>
      document.hasFocus = () => false;
      Object.defineProperty(document, 'hidden', { value: true });
      // What the browser itself sends would come only later.
      for (const type of ['focus', 'blur']) addEventListener(type, event => event.isTrusted && event.stopImmediatePropagation(), true);
      </script>${recorded}`,
    );
    await control(page, 'updateTree()');
    // The scrolling `main` has number 0, so the input is number 1.
    await control(page, 'inputText(1, "一")');
    expect(await evaluate(page, 'seen')).toEqual([...clicked, 'input', 'change', ...released]);
    expect(await control(page, 'scroll({ pixels: 300 })')).toMatchObject({ message: expect.stringContaining('by 300px') });
  });

  // The handler cancels every `beforeinput` that a script made, so the text can't get in by way of
  // such an event. The exact comparison also shows that the old text is replaced and not added to.
  test('an editor that keeps its own model gets the text through its editing commands', async ({ page }) => {
    await load(page, '<div contenteditable="true" onbeforeinput="if (!event.isTrusted) event.preventDefault()">旧</div>');
    await control(page, 'updateTree()');
    await control(page, 'inputText(0, "新的")');
    expect(await page.locator('div[contenteditable]').innerText()).toBe('新的');
  });
});

// Each case makes one call and compares the whole message. With a viewport 800px high, half a page
// is 400px, and five pages on a page of 1000px end after 1000 - 800 = 200px. The container case
// asks for 300px and gets a third of it, 100px.
test.for<[string, string, string, string]>([
  [
    'an option by its trimmed text',
    '<select><option>甲<option value="2"> 乙 </select>',
    'selectOption(0, " 乙")',
    '✅ Selected option ( 乙) in element (0).',
  ],
  [
    'an unknown option',
    '<select><option>a</select>',
    'selectOption(0, "A")',
    '❌ Failed to select option: Error: Option with text "A" not found in select element',
  ],
  [
    'an option of a button',
    '<button>a</button>',
    'selectOption(0, "A")',
    '❌ Failed to select option: Error: Element is not a select element',
  ],
  [
    'text for a button',
    '<button>a</button>',
    'inputText(0, "A")',
    '❌ Failed to input text: Error: Element is not an input, textarea, or contenteditable',
  ],
  [
    'text for a field that only its calendar fills',
    '<input readonly>',
    'inputText(0, "2026-01-05")',
    '❌ Failed to input text: Error: Element takes no typed text; the click may have opened something to choose from',
  ],
  [
    'text for a field that takes it from the first click on',
    '<input readonly onfocus="this.readOnly = false">',
    'inputText(0, "王芳")',
    '✅ Input text (王芳) into element (0).',
  ],
  [
    'a link to another tab',
    '<a href="about:blank" target="_blank" onclick="event.preventDefault()">a</a>',
    'clickElement(0)',
    '✅ Clicked element (0). ⚠️ Link opened in a new tab.',
  ],
  [
    'a container by a third',
    '<div style="height: 100px; overflow: auto"><button>a</button><p style="height: 900px">',
    'scroll({ pixels: 300, index: 1 })',
    'Scrolled container (DIV) by 100px',
  ],
  [
    'nothing to scroll around',
    '<button>a</button>',
    'scrollHorizontally({ pixels: 9, index: 0 })',
    'No horizontally scrollable container found for element (BUTTON)',
  ],
  ['the page by half', '<p style="height: 3000px">', 'scroll({ numPages: 0.5 })', '✅ Scrolled page by 400px.'],
  [
    'the page to its end',
    '<body style="margin: 0"><div style="height: 1000px">',
    'scroll({ numPages: 5 })',
    '✅ Scrolled page by 200px. Reached the bottom of the page.',
  ],
  ['the page up from its start', '<p>', 'scroll({ pixels: 0 })', '⚠️ Already at the top of the page, cannot scroll up further.'],
  [
    'the page to the left',
    '<p>',
    'scrollHorizontally({ right: false, pixels: 5 })',
    '⚠️ Already at the left edge of the page, cannot scroll left further.',
  ],
  [
    'a container in place of the page',
    '<div style="height: 700px; overflow: auto"><p style="height: 710px; margin: 0">',
    'scroll({ down: false, pixels: 5 })',
    '⚠️ The document is not scrollable. Falling back to container scroll. Already at the top of container (DIV), cannot scroll up further.',
  ],
  ['a script', '<p>', 'executeJavascript("return await 42")', '✅ Executed JavaScript. Result: 42'],
  ['a broken script', '<p>', 'executeJavascript("return (")', "❌ Error executing JavaScript: SyntaxError: Unexpected token '}'"],
])('%s', async ([, html, call, message]) => {
  const page = await shared;
  await load(page, html);
  // Scrolling needs this too, even without an index, since it also refuses to run before the first
  // snapshot.
  await control(page, 'updateTree()');
  // The message decides what `success` must be: only ❌ stands for failure, while a result with ⚠️
  // still counts as a success.
  expect(await control(page, call)).toEqual({ success: !message.startsWith('❌'), message });
});

/**
 * Returns just the opening tag; the cases add the options. Assigning the array to the title joins
 * the texts with commas, as in '甲,丙'.
 */
const titled = (select: string) => `<select ${select} onchange="document.title = [...this.selectedOptions].map(option => option.text)">`;

// These cases look at the effect on the page, which reports it in its title. In the multi-select
// the options are numbers 1 to 3, and the second click on 2 takes 乙 out again. In the total, 5
// gives 5 * 12 = 60, the same 5 again must not fire `change`, and 6 adds 72.
test.for<[string, string, string[], string]>([
  [
    'an option whose value others have too is chosen itself',
    `${titled('')}<option value="">甲<option value="">乙</select>`,
    ['selectOption(0, "乙")'],
    '乙',
  ],
  [
    'an option that is switched off cannot be chosen',
    `${titled('')}<option>甲<optgroup disabled><option>乙</select>`,
    ['selectOption(0, "甲")', 'selectOption(0, "乙")'],
    '甲',
  ],
  [
    'a click picks an option of an open list, keeping the others in a multi-select',
    `${titled('multiple')}<option>甲<option>乙<option>丙</select>`,
    ['clickElement(1)', 'clickElement(2)', 'clickElement(3)', 'clickElement(2)'],
    '甲,丙',
  ],
  [
    'a date field keeps its date when the text is not a date',
    '<input type="date" value="2026-01-05" onblur="document.title = this.value">',
    ['inputText(0, "2026-01-06")', 'inputText(0, "2026/1/7")'],
    '2026-01-06',
  ],
  [
    'a page that calculates on `change` shows the new total, once for each changed value',
    `<input value="1" onchange="document.title += '合计' + this.value * 12">`,
    ['inputText(0, "5")', 'inputText(0, "5")', 'inputText(0, "6")'],
    '合计60合计72',
  ],
  [
    'a frame that is editable as a whole keeps its body',
    `<iframe></iframe><script>const { contentDocument: inner } = document.querySelector('iframe'); inner.designMode = 'on';
    inner.addEventListener('input', () => { document.title = inner.body?.innerText })</script>`,
    ['inputText(0, "新的")'],
    '新的',
  ],
  [
    'a body that scrolls beside the root is scrolled itself',
    `<style>html, body { height: 100%; margin: 0; overflow: auto }</style><p style="height: 3000px"><script>
    document.body.addEventListener('scroll', () => { document.title = '滚动' })</script>`,
    ['scroll({ pixels: 200 })'],
    '滚动',
  ],
])('%s', async ([, html, calls, title]) => {
  const page = await shared;
  // The title starts out empty, so any text found there at the end was written by the case's own
  // handlers.
  await load(page, `<title></title>${html}`);
  await control(page, 'updateTree()');
  // The calls run in order on one snapshot, so a number means the same element throughout. Their
  // results are ignored, because some calls are meant to fail and only the title counts.
  for (const call of calls) await control(page, call);
  // Events such as `scroll` can arrive after the call has returned, so the title may change a
  // little later.
  await expect.poll(() => page.title()).toBe(title);
});
