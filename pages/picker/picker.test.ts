/*
 * Runs the bundled picker in real pages and checks what it reports to its window. openPicker
 * serves the given markup, injects the picker before the page's scripts and collects its messages
 * in order. The tests then turn selecting on, act with the mouse and either answer the review or
 * wait for the result. Most of the shared pages hold equal buttons whose surroundings differ in
 * what can tell them apart. The last test loads only the recommendation module and judges single
 * texts.
 */
import { join } from 'node:path';
import type { Page } from 'playwright';
import { describe, expect } from 'vitest';
import type { PickerContext, PickerSelection } from '../../common/browser/elementPicker';
import { bundleModule } from '../../tests/support/bundle';
import { test } from '../../tests/support/page';

/**
 * Each message fills exactly one of these fields, so the array shows what was sent and in which
 * order.
 */
type Received = { mode?: object; selected?: PickerSelection; cancelled?: true };

/** Opens a page with the picker in each frame; `received` collects the messages sent to the picker's window. */
async function openPicker(page: Page, pages: string | Record<string, string>, context: PickerContext = {}) {
  // A plain string is the page at `/`. A record maps paths to bodies, which lets a page contain
  // frames.
  const bodies: Record<string, string> = typeof pages === 'string' ? { '/': pages } : pages;
  await page.route('http://page.test/**', route =>
    route.fulfill({ contentType: 'text/html; charset=utf-8', body: bodies[new URL(route.request().url()).pathname] }),
  );
  const received: Received[] = [];
  // Exposed before the navigation and available in each frame, so a pick inside a nested frame
  // arrives in the same array.
  await page.exposeFunction('tell', (message: Received) => void received.push(message));
  // The picker's shadow trees are closed; open them for the test.
  // On a busy machine a pick's analysis runs out of its time, and recommends nothing.
  // It also hears of a click long after the press that belongs to it.
  await page.addInitScript(`performance.now = () => 0;
    let clock = 0;
    Date.now = () => (clock += 1000);
    const attach = Element.prototype.attachShadow;
    Element.prototype.attachShadow = function (options) { return attach.call(this, { ...options, mode: 'open' }); };
    ${await bundleModule(join(__dirname, 'index.ts'), 'picker')}
    picker.startPicker({
      selected: selected => tell({ selected }), cancel: () => tell({ cancelled: true }), modeChanged: mode => tell({ mode }),
      onSetMode: callback => { window.setMode = callback; },
    }, ${JSON.stringify(context)});`);
  // Comes last because the route, the exposed function and the init script must be in place before
  // the first document loads.
  await page.goto('http://page.test/');
  // Playwright's selectors pass through open shadow roots only, so this depends on the patched
  // attachShadow above.
  const review = page.locator('#__qiwu_element_picker_review__ section');
  return {
    received,
    review,
    // Calls the callback that the top frame registered. Nested frames learn of the mode through
    // messages from their parents.
    select: () => page.evaluate('setMode(true)'),
    /** The picked result, once it is reported. */
    async result() {
      // Polled because the analysis first waits for a paint. It looks at the last message, so a
      // mode change sent earlier does not count as a result.
      await expect.poll(() => received.at(-1)?.selected).toBeTruthy();
      return received.at(-1)!.selected!;
    },
    /** Presses a button of the review; returns what the review said. */
    async answer(label: string) {
      // Read before the click, since answering removes the dialog. Runs of white space become one
      // space, so a single pattern can span several paragraphs.
      const text = (await review.innerText()).replace(/\s+/g, ' ');
      await review.getByRole('button', { name: label }).click();
      return text;
    },
  };
}

/**
 * Fixes the margin and font, because several tests depend on where elements lie.
 */
const html = (body: string) => `<!doctype html><body style="margin:8px;font:16px sans-serif">${body}`;
/**
 * Three equal buttons, each beside a label of its own: the case in which a recommendation is
 * possible.
 */
const uploads = html(
  ['营业执照', '身份证明', '开户许可']
    .map(label => `<div class="form-item" style="height:60px"><label>${label}</label> <button>上传</button></div>`)
    .join(''),
);
/**
 * The rows differ only in order numbers and customer names. These are data, so they must not be
 * recommended, and the column headers are the same for all the buttons.
 */
const orders = html(
  `<table><thead><tr><th>订单<th>客户<th>处理</thead><tbody>${['甲', '乙', '丙']
    .map((name, n) => `<tr style="height:50px"><td>A-100${n}<td>客户${name}<td><button>领取</button>`)
    .join('')}</table>`,
);

/**
 * Eight rows with the values 0, 12, 24 up to 84 in the order number and the amount. The buttons
 * are equal, and the only fixed texts are the column headers.
 */
const amounts = html(
  `<table><thead><tr><th width=200>订单<th width=200>金额<th width=200>处理</thead><tbody>${Array.from({ length: 8 }, (_, n) => n * 12)
    .map(n => `<tr style="height:60px"><td>B-20${n}<td>${n},00<td><button>编辑</button>`)
    .join('')}</table>`,
);

/**
 * Four equal buttons in two rows and two columns. A row header or a column header alone leaves two
 * of them, and both together leave one.
 */
const grid = html(
  `<table cellpadding=20><tr><td><th>周一<th>周二${['上午', '下午']
    .map(part => `<tr><th>${part}<td><button>预约</button><td><button>预约</button>`)
    .join('')}</table>`,
);

test.for([
  ['a disabled button', 'a'],
  ['a button', 'b'],
])('a page is browsed until selecting begins; then a press picks %s and the page sees nothing', async ([, id], { page }) => {
  // The page records events in the capture phase on window, as the picker does. Its listeners are
  // added later than the picker's, so stopping an event at once hides it from them.
  const body = html(`<button id=a disabled>停用的</button><button id=b><span>图标</span></button><input id=c value=字段>
    <script>seen = []; for (const name of ['pointerdown', 'mousedown', 'click', 'focusin']) addEventListener(name, () => seen.push(name), true)</script>`);
  const { received, select, result } = await openPicker(page, body);
  // Empties the list as it reads it, so each check covers only the events since the previous one.
  const seen = () => page.evaluate('seen.splice(0)');
  await page.locator('#b').click();
  // While browsing, the page receives the whole sequence as usual.
  expect(await seen()).toEqual(['pointerdown', 'mousedown', 'focusin', 'click']);
  await select();
  expect(received.map(({ mode }) => mode)).toEqual([{ selecting: false }, { selecting: true }]);
  // The pointer is over the inner span, but the outline is expected on the button around it.
  await page.locator('#b span').hover();
  const style = () => page.locator('#b').getAttribute('style');
  expect(await style()).toContain('outline: rgb(255, 107, 0) solid 3px !important');
  // A middle click is not a pick, so the page still sees it. Moving the pointer to the field also
  // takes the outline off the button. The style attribute is then empty but still present, because
  // the button had no style before.
  await page.locator('#c').click({ button: 'middle' });
  expect(await seen()).toContain('pointerdown');
  expect(await style()).toBe('');
  // `force` skips Playwright's own checks, which would wait for the disabled button to become
  // enabled.
  await page.locator(`#${id}`).click({ force: true });
  expect(await result()).toMatchObject({ locator: { id }, matchCount: 1, selectedMatchIndex: 1, url: 'http://page.test/' });
  // Neither the press nor the click that follows it reached the page.
  expect(await seen()).toEqual([]);
});

describe('of several equal elements', () => {
  test('the label beside the picked element is recommended, and distinguishes it', async ({ page }) => {
    const { select, answer, result } = await openPicker(page, uploads);
    await select();
    await page.getByRole('button').nth(1).click();
    const said = await answer('采用推荐');
    expect(said).toMatch(/^当前页面发现 3 个相同元素 你选择的是当前页面第 2 个 /);
    expect(said).toContain('推荐辅助信息 身份证明 固定字段标签；与目标在同一行；采用后预计剩余 1 个候选');
    // The accepted recommendation is stored as an anchor with the default distance for its
    // relation. The label's own text identifies the row.
    const anchors = [{ relation: 'sameRow', maxDistance: 24, locator: expect.objectContaining({ text: '身份证明' }) }];
    expect(await result()).toMatchObject({
      matchCount: 1,
      remainingMatchCount: 1,
      selectedMatchIndex: 1,
      locator: { text: '上传', anchors },
    });
  });

  test('none is recommended among business data; the position can be kept', async ({ page }) => {
    const { select, answer, result } = await openPicker(page, orders);
    await select();
    await page.getByRole('button').nth(1).click();
    expect(await answer('忽略重复，继续使用')).toContain('自动分析结果 未找到稳定的辅助元素');
    const selection = await result();
    // The second button was pressed, so both the reported position and the stored index are 2. The
    // count stays 3 because nothing was narrowed.
    expect(selection).toMatchObject({ matchCount: 3, selectedMatchIndex: 2, locator: { matchPolicy: 'nth', matchIndex: 2 } });
    // The context did not allow list iteration, so it is not offered even though the rows repeat.
    expect(selection).not.toHaveProperty('listIteration');
  });

  test('a column header that is near one row by chance is not recommended', async ({ page }) => {
    const { select, answer } = await openPicker(page, amounts);
    await select();
    // The second row is close to the header row. A header applies to the whole column, so it must
    // not be taken as the mark of this button.
    await page.getByRole('button').nth(1).click();
    expect(await answer('忽略重复，继续使用')).toContain('未找到稳定的辅助元素');
  });

  test('the fields of a column are equal although the page counts them', async ({ page }) => {
    // The names carry the row number, as in `rows[0].price` and `rows[1].price`. They differ on
    // the page although the fields play the same part in each row.
    const rows = ['龙井', '普洱', '毛尖'].map(
      (name, at) => `<tr><td>${name}<td><input name="rows[${at}].price"><td><input name="rows[${at}].count">`,
    );
    const { select, answer, result } = await openPicker(page, html(`<table><tr><th>品名<th>单价<th>数量${rows.join('')}</table>`));
    await select();
    // The boxes run price, count, price, count, so index 2 is the price of the second row. Three
    // matches are expected, not six: the counts are a different field.
    await page.getByRole('textbox').nth(2).click();
    expect(await answer('忽略重复，继续使用')).toMatch(/^当前页面发现 3 个相同元素 你选择的是当前页面第 2 个 /);
    expect(await result()).toMatchObject({ locator: { matchPolicy: 'nth', matchIndex: 2 } });
  });

  test('all can be processed in order where a list holds them', async ({ page }) => {
    const { select, answer, result } = await openPicker(page, orders, { allowListIteration: true });
    await select();
    await page.getByRole('button').nth(1).click();
    await answer('按顺序处理当前页面全部 3 个');
    // The suggestion is taken out first, so the selection and the loop can be checked separately.
    const { listIteration, ...selection } = await result();
    expect(selection).toMatchObject({ listIterationRequested: true, matchCount: 3, locator: { text: '领取' } });
    expect(listIteration).toMatchObject({ over: { desc: '列表的每一项' }, locator: { scope: 'loopItem', css: '', matchPolicy: 'unique' } });
    // A rectangle belongs to one button and would be wrong for the other items of the loop.
    expect(listIteration?.locator).not.toHaveProperty('rect');
  });

  test('the range of a batch leaves out the records that are done', async ({ page }) => {
    // Only the rows 0, 3 and 6 still have a button, since `n % 3` is 0 there. The other five show
    // a finished state.
    const done = Array.from({ length: 8 }, (_, n) => `<tr><td>订单${n}<td>${n % 3 ? '已批准' : '<button class=pass>批准</button>'}`).join(
      '',
    );
    const { select, answer, result } = await openPicker(page, html(`<table><tr><th>订单<th>操作${done}</table>`), {
      allowListIteration: true,
    });
    await select();
    await page.getByRole('button').nth(1).click();
    await answer('按顺序处理当前页面全部 3 个');
    const { listIteration } = await result();
    expect(listIteration?.count).toBe(3);
    // The range must match exactly the three open rows. A selector for all the rows would give
    // eight items, five of them without a target.
    expect(await page.locator(listIteration!.over.css).allTextContents()).toEqual(['订单0批准', '订单3批准', '订单6批准']);
  });

  test('neighbours picked by hand narrow them until one is left', async ({ page }) => {
    const { received, select, answer, result, review } = await openPicker(page, grid);
    await select();
    // Index 3 is the button in the lower row and the right column.
    await page.getByRole('button').nth(3).click();
    await answer('手动选择辅助元素');
    // Waits until the picker asks for an auxiliary element. A click before that would reach the
    // page as an ordinary one.
    await expect.poll(() => received.at(-1)?.mode).toMatchObject({ selecting: true, title: '选择辅助元素' });
    await page.getByText('下午').click();
    // The row header leaves the two buttons of the lower row, so the review opens again and must
    // be answered a second time.
    await review.getByText('当前页面发现 2 个相同元素').waitFor();
    await answer('手动选择辅助元素');
    // The column header leaves one button, which is submitted without another question. The
    // anchors keep the order of the clicks.
    await page.getByText('周二').click();
    const anchors = [{ relation: 'sameRow' }, { relation: 'sameColumn' }];
    expect(await result()).toMatchObject({ matchCount: 1, remainingMatchCount: 1, locator: { text: '预约', anchors } });
  });
});

describe('for a target that is known', () => {
  // The rectangle lies far below the grid at the left edge, so the nearest button is the one in
  // the lower row and the left column. That one is taken as the recorded target.
  const targetLocator = { tag: 'button', domText: '预约', rect: { x: 0, y: 900, w: 1, h: 1 } };

  test('the picked element is added to it, and what still fits is reviewed', async ({ page }) => {
    const { select, answer, result } = await openPicker(page, grid, { targetLocator, resolveTargetDuplicates: true });
    await select();
    await page.getByText('下午').click();
    // The row header leaves two of the four buttons. The title speaks of what is left after
    // filtering, not of duplicates found.
    expect(await answer('手动选择辅助元素')).toMatch(/^辅助信息筛选后仍有 2 个目标 系统已重新检查当前页面 /);
    await page.getByText('周一').click();
    const { locator, resolvedTargetLocator, ...analysis } = await result();
    expect(analysis).toMatchObject({ matchCount: 1, remainingMatchCount: 1 });
    expect(resolvedTargetLocator?.anchors).toMatchObject([{ locator: { text: '下午' } }, { locator: { text: '周一' } }]);
    // After an auxiliary resolution the narrowed target is reported twice, and the two copies must
    // be equal.
    expect(locator).toEqual(resolvedTargetLocator);
  });

  test('without a review, only the relation is measured', async ({ page }) => {
    const { select, result } = await openPicker(page, grid, { targetLocator });
    await select();
    await page.getByText('下午').click();
    const { locator, ...analysis } = await result();
    expect(locator.text).toBe('下午');
    // Compared exactly, so suggestions, a position or a `ui` snapshot would fail the test. All
    // four buttons match the target, and two share the row of the picked header.
    expect(analysis).toEqual({ matchCount: 4, remainingMatchCount: 2, suggestedRelation: 'sameRow', url: 'http://page.test/' });
  });
});

test('the arrow of a pager is no duplicate of its page numbers', async ({ page }) => {
  // The arrow is a link like the page numbers but has no text of its own, so it has to be told by
  // its class.
  const pager = `${[1, 2, 3, 4].map(n => `<a href=#${n}>${n}</a> `).join('')}<a class=next href=#next><svg width=20 height=20></svg></a>`;
  const { select, result } = await openPicker(page, html(pager));
  await select();
  await page.locator('.next').click();
  const { locator, matchCount } = await result();
  // One match needs no review, and no match policy is set because no position was chosen.
  expect([locator.css, locator.matchPolicy, matchCount]).toEqual(['a.next', undefined, 1]);
});

test('the fields of a form are told by their names, although the page counts them', async ({ page }) => {
  // Both names end in a number, yet these are two different fields. Unlike the table rows above,
  // the picked one must count as unique.
  const { select, result } = await openPicker(page, html('<p>客户：<input name=field1></p><p>电话：<input name=field2></p>'));
  await select();
  await page.getByRole('textbox').nth(1).click();
  expect(await result()).toMatchObject({ matchCount: 1, locator: { css: 'input[name="field2"]' } });
});

test('a region is identified by its position in its container and by its text', async ({ page }) => {
  // Each text is placed absolutely, so its order in the markup says nothing about where it is
  // seen.
  const item = (text: string, x: number, y: number) =>
    `<p style="position:absolute;margin:0;left:${x}px;top:${y}px;width:40px">${text}</p>`;
  // Lies inside the dragged region, so its content would show up in the sample text if it were not
  // left out.
  const secret = '<input id=password type=password value=机密 style="position:absolute;left:60px;top:42px;width:20px;height:10px">';
  const box = `<div id=box style="position:absolute;left:100px;top:200px;width:400px;height:200px">
    ${item('二', 50, 23)}${item('一', 12, 20)}${item('三', 12, 44)}${item('外', 200, 20)}${secret}</div>`;
  const { received, select, result } = await openPicker(page, html(box), { selectionMode: 'region' });
  // Starts 10px to the right of the box's left edge and 20px below its top edge. The arguments are
  // the width and height of the drag.
  const drag = async (x: number, y: number) => {
    await page.mouse.move(110, 220);
    await page.mouse.down();
    await page.mouse.move(110 + x, 220 + y, { steps: 3 });
    await page.mouse.up();
  };
  await page.locator('#password').fill('机密');
  // Shows the content after it was typed into a password field. The picker noted the field on
  // focus and input, so it must still treat it as secret.
  await page.locator('#password').evaluate(field => field.setAttribute('type', 'text'));
  await select();
  // Only 5px wide, so it does not count as a region. The next check finds just the two mode
  // messages, and selecting goes on.
  await drag(5, 200);
  expect(received.map(({ mode }) => mode)).toMatchObject([{ modeButton: '开始框选' }, { title: '框选采集区域' }]);
  await drag(100, 50);
  // The box is 400 by 200px, so the ratios are 10/400 = 0.025, 20/200 = 0.1, 100/400 = 0.25 and
  // 50/200 = 0.25. The sample reads line by line from the left, although the second text comes
  // first in the markup and lies 3px lower. The fourth text is outside the region.
  expect(await result()).toMatchObject({
    matchCount: 1,
    selectedMatchIndex: 1,
    selectionMode: 'region',
    locator: { id: 'box', sampleText: '一 二 三', region: { xRatio: 0.025, yRatio: 0.1, widthRatio: 0.25, heightRatio: 0.25 } },
    ui: { url: page.url(), siblings: [{ isTarget: true }] },
  });
});

test('the box is seen over a dialog of the page', async ({ page }) => {
  // A modal dialog is in the browser's top layer, where no z-index of ordinary content can cover
  // it.
  const body = html(
    '<dialog style="width:500px;height:300px;transform:scale(1)">内容</dialog><script>document.querySelector("dialog").showModal()</script>',
  );
  const { select } = await openPicker(page, body, { selectionMode: 'region' });
  await select();
  const clip = { x: 500, y: 350, width: 100, height: 60 };
  const before = await page.screenshot({ clip });
  await page.mouse.move(clip.x + 10, clip.y + 10);
  // The button is not released, so the box is still being drawn when the second picture is taken.
  await page.mouse.down();
  await page.mouse.move(clip.x + 80, clip.y + 50, { steps: 2 });
  // Different pixels prove that something is visible above the dialog. The position alone would
  // also be right for a box hidden behind it.
  expect((await page.screenshot({ clip })).equals(before)).toBe(false);
  // The drag runs from (510, 360) to (580, 400), which gives 70 by 40px.
  expect(await page.locator('#__qiwu_element_picker_region__ div').boundingBox()).toEqual({ x: 510, y: 360, width: 70, height: 40 });
});

test('frames at any depth follow the mode, and a pick in a frame reports that frame', async ({ page }) => {
  const pages = {
    '/': html(`<iframe src="/outer" width=600 height=300></iframe><script>addEventListener('message', () => {})</script>`),
    '/outer': html('<iframe src="/inner" width=500 height=200></iframe>'),
    '/inner': html('<input type=password id=pin><button>看</button>'),
  };
  const { select, result } = await openPicker(page, pages);
  // The button of this page lies two frames deep, so the mode has to be passed on by the frame in
  // between.
  const inner = page.frames().find(frame => frame.url().endsWith('/inner'))!;
  await inner.evaluate("postMessage({ type: '__qiwu_element_picker_mode__', selecting: true })"); // not from its parent
  await inner.locator('#pin').fill('8964');
  await inner.locator('#pin').evaluate(field => field.setAttribute('type', 'text'));
  await select();
  await inner.locator('#pin').click();
  const selection = await result();
  expect(selection).toMatchObject({ url: 'http://page.test/inner', locator: { id: 'pin', inFrame: true } });
  // Checks the whole report as text, so the typed content may not appear in any field of the
  // locator or the snapshot.
  expect(JSON.stringify(selection)).not.toContain('8964');
});

test('Escape ends it, also while a pick is being checked', async ({ page }) => {
  const { received, select } = await openPicker(page, orders);
  await select();
  // Measured before anything is dispatched, because the later click goes to plain coordinates.
  const box = (await page.getByRole('button').first().boundingBox())!;
  await page.evaluate(`document.querySelector('button').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))`);
  await page.mouse.click(box.x + 5, box.y + 5);
  await expect.poll(() => page.locator('#__qiwu_element_picker_checking__').count()).toBe(0);
  // The first two messages are the mode changes. After them comes one cancellation, and the click
  // that follows adds nothing.
  expect(received.slice(2)).toEqual([{ cancelled: true }]);
});

test('only anchors that do not depend on the data are recommended', async ({ page }) => {
  // Similar texts are paired on purpose: a label with and without a number, one text under two
  // class names, a link outside and inside a table cell, and a short action beside a longer one.
  await page.setContent(`<label>金额</label><label>2026年</label><p class="ant-form-item-label">收款人</p><p class="x label">收款人</p><a>下载</a><a>Download</a><a>下载合同</a>
    <p>王小明</p><p data-testid="total">￥8</p><p id="row-1234">甲</p><p id="{{id}}">甲</p><table><tr><th>客户<td><a>下载</a><td><b>甲</b></table>`);
  await page.evaluate(await bundleModule(join(__dirname, 'recommendation.ts'), 'recommendation'));
  // The reason is appended only for texts that may be recommended, so an entry without a colon was
  // refused.
  const reasons = await page.evaluate<string[]>(`Array.from(document.querySelectorAll('label, p, a, th, b'), element => {
    const { autoEligible, reason } = recommendation.auxiliaryTextQuality(element, element.textContent);
    return element.textContent + (autoEligible ? '：' + reason : '');
  })`);
  // The same text can pass or fail by its place: the download link is accepted on its own but not
  // in a data cell. The amount passes through its test id, while ids with a record number or an
  // unfilled placeholder do not help.
  expect(reasons).toEqual([
    '金额：固定字段标签',
    '2026年',
    '收款人：固定字段标签',
    '收款人',
    '下载：固定操作文案',
    'Download：固定操作文案',
    '下载合同',
    '王小明',
    '￥8：稳定页面结构（data-testid=total）',
    '甲',
    '甲',
    '客户：固定字段标签',
    '下载',
    '甲',
  ]);
});
