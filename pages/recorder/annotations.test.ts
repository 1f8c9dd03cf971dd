/*
 * Drives a page in a real browser and checks what becomes of a click or a text selection that is
 * held back until the user has said what kind of step it is. The tests hand an HTML string to
 * `record`, act on the page, then answer or drop the menu and compare `events()` with the steps
 * they expect. Several also read the page's own variables, focus or address, because a held-back
 * click must reach the page exactly when the answer calls for it. Calls on `heard` play the
 * messages that the recorder gets from elsewhere, such as another frame, and `sent` lists what a
 * frame has reported.
 */
import { describe, expect } from 'vitest';
import { test } from '../../tests/support/page';
import { record } from '../../tests/support/recordingPage';

/**
 * Five rows that differ only in their name, each with an equal button. The tests on equal elements
 * take `nth(2)`, which is the third of five.
 */
const rows = ['甲', '乙', '丙', '丁', '戊'].map(name => `<tr><td>${name}</td><td><button class=edit>编辑</button></td></tr>`).join('');
const table = `<table><thead><tr><th>名称</th><th>操作</th></tr></thead><tbody>${rows}</tbody></table>`;

describe('the node menu', () => {
  test('a click waits for its name and then reaches the page', async ({ page }) => {
    // The button prevents the default of `mousedown`, so pressing it leaves the focus in the
    // field. The listeners run in the capture phase and note only targets with an id, so events of
    // the document itself don't fill the log.
    const { events, menu } = await record(
      page,
      `<input id=q value=abc><button id=b onmousedown="event.preventDefault()">保存</button><script>
        log = [];
        for (const name of ['click', 'dblclick', 'blur', 'focus', 'mouseout', 'pointerdown', 'mousemove'])
          addEventListener(name, e => e.target.id && log.push(name + ':' + e.target.id), true);
      </script>`,
      { annotates: true },
    );
    await page.locator('#q').focus();
    // A selection that isn't at either end of `abc` shows later whether the exact range survived,
    // not just the focus.
    await page.evaluate('q.setSelectionRange(1, 2); b.getBoundingClientRect()');
    // The second click of the pair must not become a step or a menu of its own: below, one event
    // and one `click:b` are expected.
    await page.locator('#b').dblclick();
    await menu.getByText('这一步是什么节点？').waitFor();
    // What led to the menu is of no interest. From here on, an entry would mean that the user's
    // handling of the menu leaks into the page, for instance as a `mouseout` of the button.
    await page.evaluate('log.length = 0');
    expect(await menu.locator('.quick button').allTextContents()).toEqual(['点击', '鼠标悬停', '上传文件', '下载文件']);
    await menu.getByText('全部节点').click();
    expect(await menu.locator('h2').allTextContents()).toEqual(['网页操作', '文件', '数据', '验证', '流程控制', '高级操作']);
    expect(await menu.locator('button:disabled').count()).toBe(5);
    await menu.getByText('全部节点').click();
    // Looking through the menu is no answer yet, so neither the page nor the recording has
    // received anything.
    expect([await page.evaluate('log'), await events()]).toEqual([[], []]);

    await menu.getByRole('button', { name: '点击', exact: true }).click();
    // Playwright clicks the middle of the button, hence 0.5. The precision of 1 accepts a
    // difference below 0.05, which covers rounding to whole pixels.
    expect(await events()).toMatchObject([
      {
        type: 'click',
        element: { id: 'b' },
        nodeAction: 'click',
        nodeLabel: '点击',
        annotationSource: 'click',
        point: { yRatio: expect.closeTo(0.5, 1) },
      },
    ]);
    // The page gets a single click and no `dblclick`, `blur` or `focus`, and the field still has
    // characters 1 to 2 selected.
    expect(await page.evaluate('[log, document.activeElement.id, q.selectionStart, q.selectionEnd]')).toEqual([['click:b'], 'q', 1, 2]);
    expect(await menu.count()).toBe(0);
  });

  test('Escape drops the click; other nodes never reach the page', async ({ page }) => {
    const { events, menu } = await record(page, '<button id=b onclick="clicked=1">余额 128 元</button>', { annotates: true });
    await page.locator('#b').click();
    // The first click is dropped here, so the one event expected below belongs to the second
    // click.
    await page.keyboard.press('Escape');
    await page.locator('#b').click();
    await menu.getByText('全部节点').click();
    await menu.getByRole('button', { name: '数据采集', exact: true }).click();
    // The event keeps the type `click`, which is how the element was pointed at; `nodeAction` says
    // what the step does.
    expect((await events()).map(({ type, nodeAction }) => [type, nodeAction])).toEqual([['click', 'extract']]);
    // A bare `clicked` would throw, as the variable exists only once the handler has run.
    expect(await page.evaluate('window.clicked')).toBeUndefined();
  });

  test('a ticked box reports its new state, a field its first value', async ({ page }) => {
    const { events, menu } = await record(page, '<label><input type=checkbox id=c>同意</label><input id=q>', { annotates: true });
    await page.locator('#c').click();
    await menu.getByText('自动判断并继续').click();
    // The step may come after the press in the menu has returned. Waiting for it keeps the next
    // click from overtaking it.
    await expect.poll(async () => (await events()).length).toBe(1);
    await page.locator('#q').click();
    await menu.getByText('全部节点').click();
    await menu.getByRole('button', { name: '填写', exact: true }).click();
    await page.keyboard.type('x');
    // The box started unticked, so `true` is its state after the click. An array in
    // `toMatchObject` must also have the same length, so the click into the field leaves no event
    // besides the typed value.
    expect(await events()).toMatchObject([
      { type: 'click', nodeAction: 'check', element: { checked: true } },
      { type: 'input', value: 'x', nodeAction: 'input', annotationSource: 'click' },
    ]);
  });

  test('a selected text is data, with its place', async ({ page }) => {
    const { events, menu } = await record(page, '<p id=p style="width:400px">订单金额 1280 元</p>', { annotates: true });
    const box = (await page.locator('#p').boundingBox())!;
    // One pixel from the left edge puts the start of the selection before the first character,
    // which is why `xRatio` is 0 below.
    await page.mouse.move(box.x + 1, box.y + 8);
    await page.mouse.down();
    await page.mouse.move(box.x + 70, box.y + 8, { steps: 3 });
    await page.mouse.up();
    // A selection offers other quick answers than a click does, since there is nothing to press in
    // a text.
    expect(await menu.locator('.quick button').allTextContents()).toEqual(['数据采集', '结构化采集', '成果验证', '等待条件']);
    await menu.getByRole('button', { name: '数据采集', exact: true }).click();
    // `toMatchObject` would compare a plain regular expression as an object, not match it against
    // the text, so `map` wraps it in `stringMatching`.
    expect(await events()).toMatchObject(
      [{ type: 'click', nodeAction: 'extract', annotationSource: 'selection', selectionText: /^订单金额/, region: { xRatio: 0 } }].map(
        event => ({ ...event, selectionText: expect.stringMatching(event.selectionText) }),
      ),
    );
    // An ordinary click on the same text, then dropped, must not bring back the earlier selection
    // or add to the one step.
    await page.locator('#p').click();
    await page.keyboard.press('Escape');
    expect((await events()).length).toBe(1);
  });

  test('the hover that opened a menu is a step, and keeps it open', async ({ page }) => {
    // The page closes its menu as soon as the pointer leaves both `#t` and `#m`. The node menu
    // lies outside both, so moving to it would hide the link that the user has just clicked.
    const { events, menu } = await record(
      page,
      `<style>#m { display: none; position: absolute; top: 40px } #t.on + #m { display: block }</style>
       <button id=t aria-haspopup=true onmouseenter="className='on'">更多</button><div id=m class=dropdown><a id=i href="#x">归档</a></div>
       <script>document.addEventListener('mouseout', e => { if (!e.relatedTarget?.closest?.('#t, #m')) t.className = '' })</script>`,
      { annotates: true },
    );
    await page.locator('#t').hover();
    await page.waitForTimeout(200); // the pointer must rest for 160 ms to count as a hover
    await page.locator('#i').click();
    // This movement is what would close the page's menu; the link must still be visible after it.
    await menu.getByRole('button', { name: '点击', exact: true }).hover();
    expect(await page.locator('#i').isVisible()).toBe(true);
    await menu.getByRole('button', { name: '点击', exact: true }).click();
    // The hover comes before the click, as the link can't be reached without it, and its source
    // tells that the user wasn't asked about it.
    expect((await events()).map(({ element, nodeAction, annotationSource }) => [element?.id, nodeAction, annotationSource])).toEqual([
      ['t', 'hover', 'automatic-precondition'],
      ['i', 'click', 'click'],
    ]);
    // The hover is held once while the node menu is open and released once after the answer. A
    // missing `false` would leave the page's menu open for good.
    const holds = await page.evaluate<{ hold?: boolean }[]>('previews');
    expect(holds.map(({ hold }) => hold)).toEqual([true, false]);
    // The link's own action has taken place, so the click was passed on after the answer.
    expect(page.url()).toMatch(/#x$/);
  });
});

test('after Escape, the user stays in the field to which they have moved', async ({ page }) => {
  const { menu } = await record(page, '<input id=count><input id=price>', { annotates: true });
  await page.locator('#count').click();
  await menu.getByText('这一步是什么节点？').waitFor();
  // Tab moves the focus to the second field while the question about the first is still open.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Escape');
  // Closing the menu gives the focus back only where the user hasn't moved on; otherwise the next
  // keys would go into `#count`.
  expect([await menu.count(), await page.evaluate('document.activeElement.id')]).toEqual([0, 'price']);
});

test('after Escape, the user types where the caret was', async ({ page }) => {
  await record(page, '<div id=note contenteditable>ab</div>', { annotates: true });
  // The editor has the focus and a caret before the click, so there is a place to which Escape can
  // return.
  await page.locator('#note').focus();
  await page.locator('#note').click();
  await page.keyboard.press('Escape');
  await page.keyboard.type('c');
  expect(await page.locator('#note').textContent()).toContain('c');
});

test('a menu that closes in a frame leaves the focus with the field of the page to which the user has moved', async ({ page }) => {
  await record(page, '<input id=price><iframe srcdoc="<input id=count>"></iframe>', { annotates: true });
  const frame = page.frameLocator('iframe');
  // `record` returns the menu of the top page; this one is drawn inside the frame and has to be
  // looked up there.
  const menu = frame.locator('#__qiwu_rec_node_menu');
  await frame.locator('#count').click();
  await menu.getByText('这一步是什么节点？').waitFor();
  await page.locator('#price').click();
  // The frame hears of a menu with an id that isn't its own, and so drops its question. The focus
  // is in the other document by now and must stay there.
  await page.frames()[1].evaluate("heard.menuOpened('the page')");
  expect([await menu.count(), await page.evaluate('document.activeElement.id')]).toEqual([0, 'price']);
});

test('in a small frame the usual answer is in sight, and a menu in another frame closes this one', async ({ page }) => {
  const { menu } = await record(page, '<button id=b>保存</button>', { annotates: true });
  // With a height of 150 pixels the menu can't be shown whole, so the order of its parts matters.
  await page.setViewportSize({ width: 600, height: 150 });
  await page.locator('#b').click();
  // The button has to end above 140, at least 10 pixels clear of the lower edge of the window.
  expect(await menu.getByText('自动判断并继续').evaluate(button => button.getBoundingClientRect().bottom)).toBeLessThan(140);
  await menu.getByText('全部节点').click();
  expect(await menu.locator('.all').evaluate(list => list.scrollHeight - list.clientHeight)).toBe(0); // the menu itself scrolls, visibly
  // A menu ignores the message about itself, which carries its own id; any other id closes it.
  await page.evaluate("heard.menuOpened('another frame')");
  expect(await menu.count()).toBe(0);
});

test('over a modal dialog, under a strict policy, the menu still works', async ({ page }) => {
  // The policy forbids inline style sheets and the assignment of plain strings as HTML, so the
  // menu has to get its look and content by other means.
  const { menu, events } = await record(
    page,
    `<meta http-equiv=content-security-policy content="style-src 'self'; require-trusted-types-for 'script'">
     <dialog id=d><button id=ok>好的</button></dialog>`,
    { annotates: true },
  );
  // A modal dialog lies in the browser's top layer and makes the rest of the page inert. A menu
  // that was merely added to the body would be covered and couldn't be clicked.
  await page.evaluate('d.showModal()');
  await page.locator('#ok').click();
  // The rounded corner stands for the whole style sheet: without it the value would be `0px`.
  expect(await menu.locator('.menu').evaluate(element => getComputedStyle(element).borderRadius)).toBe('12px');
  await menu.getByRole('button', { name: '点击', exact: true }).click();
  expect((await events()).map(({ element }) => element?.id)).toEqual(['ok']);
});

describe('equal elements', () => {
  test('all of them, in page order, as a batch', async ({ page }) => {
    const { events, menu, pressInReview, status } = await record(page, table, { annotates: true });
    await page.locator('.edit').nth(2).click();
    await menu.getByRole('button', { name: '点击', exact: true }).click();
    // The review counts for people, from 1, while `matchedIndex` below counts from 0: the third
    // button is 3 here and 2 there.
    expect(await pressInReview('按顺序处理当前页面全部 5 个')).toMatch(/当前页面发现 5 个相同元素.*你选择的是当前页面第 3 个/);
    // The rows are named by `tbody tr`, which keeps the row of headings out of the batch.
    expect(await events()).toMatchObject([
      { iteration: { requested: true, decision: 'all', over: { css: 'tbody tr' }, count: 5, matchedIndex: 2 } },
    ]);
    expect(await status()).toBe('录制中 · 正在添加批量操作步骤 · 已记录 1 步');

    // While the batch is being taught, the menu for the next click also asks whether the step
    // belongs to it.
    await page.locator('td').first().click();
    const continues = menu.getByRole('checkbox');
    // The text and the box each toggle it once, so ending up ticked shows that it was ticked to
    // begin with.
    await menu.getByText('继续批量操作').click();
    await continues.click();
    expect(await continues.isChecked()).toBe(true);
    // Unticked, the step ends the batch before itself: it is recorded with `endBefore`, and the
    // status no longer speaks of a batch.
    await continues.click();
    await menu.getByRole('button', { name: '鼠标悬停', exact: true }).click();
    expect((await events())[1]).toMatchObject({ iteration: { endBefore: true, over: { css: 'tbody tr' } } });
    expect(await status()).toBe('录制中 · 已记录 2 步');
  });

  test('a batch leaves out the records that lack the button', async ({ page }) => {
    // The third of four records has no approve button, so the batch counts 3. The selector must
    // ask for rows that contain the button, or the run would stop at the third.
    const records = [1, 2, 3, 4].map(n => `<tr><td>${n}<td><a class=show>详情</a>${n === 3 ? '' : '<a class="pass main">通过</a>'}</tr>`);
    const { events, menu, pressInReview } = await record(page, `<table>${records.join('')}</table>`, { annotates: true });
    await page.locator('.pass').first().click();
    await menu.getByRole('button', { name: '点击', exact: true }).click();
    await pressInReview('按顺序处理当前页面全部 3 个');
    expect(await events()).toMatchObject([{ iteration: { over: { css: 'tr:has(a.pass.main)' } } }]);
  });

  test('a step whose element can’t be told after the page was drawn anew is dropped', async ({ page }) => {
    const { events, menu } = await record(
      page,
      '<ul id=u><li><button>×</button><li><button>×</button></ul><script>u.onclick = () => { clicked = 1 }</script>',
      {
        annotates: true,
      },
    );
    await page.locator('button').nth(1).click();
    // The new buttons are other elements than the one clicked, and there are three instead of two.
    // Neither text nor position tells any longer which was meant.
    await page.evaluate(`u.innerHTML = '<li><button>×</button>'.repeat(3)`);
    await menu.getByRole('button', { name: '点击', exact: true }).click();
    expect(await page.locator('#__qiwu_rec_notice .notice').textContent()).toContain('找不到你点击的元素了');
    // Nothing is recorded and nothing is clicked: a guess could hit the wrong record.
    expect([await events(), await page.evaluate('window.clicked')]).toEqual([[], undefined]);
  });

  test('only this one, by its position', async ({ page }) => {
    const { events, menu, pressInReview } = await record(page, table, { annotates: true });
    await page.locator('.edit').nth(2).click();
    await menu.getByRole('button', { name: '点击', exact: true }).click();
    await pressInReview('忽略重复，继续使用');
    // `matchIndex` counts from 1, so `nth(2)` becomes 3, unlike the `matchedIndex` of a batch.
    expect(await events()).toMatchObject([{ element: { matchPolicy: 'nth', matchIndex: 3 }, iteration: { decision: 'single' } }]);
  });

  test('buttons without a text are identified by their row, not confused with others in it', async ({ page }) => {
    const icons = ['甲', '乙'].map(name => `<tr><td>${name}</td><td><button class=edit>✎</button><button class=off></button></td></tr>`);
    // The size gives the empty buttons an area that can be clicked.
    const { events, menu, pressInReview } = await record(
      page,
      `<style>button { width: 20px; height: 20px }</style><table>${icons.join('')}</table>`,
      {
        annotates: true,
      },
    );
    await page.locator('.off').nth(1).click();
    await menu.getByRole('button', { name: '点击', exact: true }).click();
    // Two are found, one in each row, and not four: the button with the pencil sign isn't taken
    // for an equal of the empty one.
    expect(await pressInReview('手动选择辅助元素')).toMatch(/当前页面发现 2 个相同元素.*按顺序处理当前页面全部 2 个/);
    await page.locator('td', { hasText: '乙' }).first().click();
    expect(await events()).toMatchObject([{ element: { anchors: [{ relation: 'sameRow', locator: { domText: '乙' } }] } }]);
  });

  test('by a neighbour; one that fits nothing is refused', async ({ page }) => {
    const { events, menu, pressInReview } = await record(page, `${table}<p>合计</p>`, { annotates: true });
    await page.locator('.edit').nth(2).click();
    await menu.getByRole('button', { name: '点击', exact: true }).click();
    await pressInReview('手动选择辅助元素');
    // This click answers the question instead of being recorded. The name is in the same row as
    // the operated button, which makes it a `sameRow` anchor.
    await page.locator('td', { hasText: '丙' }).click();
    expect(await events()).toMatchObject([
      { element: { anchors: [{ relation: 'sameRow', maxDistance: 24, locator: { domText: '丙' } }] }, iteration: { decision: 'single' } },
    ]);
    // The neighbour already singles the button out; a position on top of it would tie the step to
    // the order of the rows.
    expect((await events())[0].element?.matchPolicy).toBeUndefined();
  });
});

test('what is pressed in the bar isn’t undone by the answer to an earlier press; frames follow it', async ({ page }) => {
  const { menu, events } = await record(page, '<button id=b>保存</button><iframe srcdoc="<button id=b>保存</button>"></iframe>');
  // This plays a late answer that would turn the questions on. The top page, where the bar is,
  // keeps its own setting, so the click below is recorded at once.
  await page.evaluate('heard.annotationMode(true)');
  await page.locator('#b').click();
  expect(await events()).toMatchObject([{ type: 'click' }]);
  const inner = page.frameLocator('iframe').locator('#b');
  await inner.waitFor();
  // A frame has no bar and takes the setting from the message, so its click is sent without a menu
  // too.
  await page.frames()[1].evaluate('heard.annotationMode(false)');
  await inner.click();
  expect(await page.frames()[1].evaluate('sent')).toMatchObject([{ type: 'click' }]);
  expect(await menu.count()).toBe(0);
});

test('a value chosen in a list of each row can be set for all of them', async ({ page }) => {
  const { events, pressInReview, menu } = await record(
    page,
    `<table>${['甲', '乙', '丙'].map(name => `<tr><td>${name}</td><td><select><option>待审<option>通过</select></td></tr>`).join('')}</table>`,
    { annotates: true },
  );
  // The key changes the second list from its first option to the second, and this opens the review
  // without a node menu.
  await page.locator('select').nth(1).press('ArrowDown');
  await pressInReview('按顺序处理当前页面全部 3 个');
  // Within the batch, another change of the same list continues it and asks nothing again.
  await page.locator('select').nth(1).press('ArrowUp');
  expect(await menu.count()).toBe(0);
  const choices = (await events()).filter(({ type }) => type === 'select');
  expect(choices).toMatchObject([
    { type: 'select', optionText: '通过', iteration: { requested: true, over: { css: 'tr' } } },
    { type: 'select', optionText: '待审', iteration: { continuation: true } },
  ]);
});
