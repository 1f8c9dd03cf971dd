/*
 * Checks which steps the recorder sends for what a user does in a page, and which events it leaves
 * out because the page or the browser caused them. The tests put a small HTML page through
 * `record`, act on it with real input and compare either whole `events()` or the tuples of
 * `brief`, which hold the type and then the named fields. Steps that depend on a timer are awaited
 * by polling or after `flush`, which answers with an event of its own, `flushed`. What the page
 * itself has received is read from variables that its handlers set.
 */
import type { Page } from 'playwright';
import { describe, expect } from 'vitest';
import { test } from '../../tests/support/page';
import { record } from '../../tests/support/recordingPage';

describe('typing', () => {
  test('each keystroke reports the current value, and duplicate events from the page are dropped', async ({ page }) => {
    const { brief, flush } = await record(page, '<form onsubmit="return false"><input id=q autofocus></form>');
    // The flush before any typing shows that a field with the focus but without input reports
    // nothing.
    await flush();
    await page.locator('#q').pressSequentially('abc');
    await page.keyboard.press('Enter');
    await flush();
    // Three keys give three values and Enter gives a key, with nothing repeated when the flush
    // looks at the field again.
    expect(await brief('value', 'key')).toEqual([
      ['flushed', undefined, undefined],
      ['input', 'a', undefined],
      ['input', 'ab', undefined],
      ['input', 'abc', undefined],
      ['key', undefined, 'Enter'],
      ['flushed', undefined, undefined],
    ]);
  });

  test('a new line belongs to the text, unless the page takes Enter for sending', async ({ page }) => {
    // The first field leaves Enter to the browser, the second prevents it and empties itself, as a
    // chat does after sending.
    const { brief } = await record(
      page,
      `<textarea id=note></textarea><textarea id=chat onkeydown="if (event.key === 'Enter') { event.preventDefault(); value = '' }"></textarea>`,
    );
    for (const field of ['#note', '#chat']) {
      await page.locator(field).pressSequentially('a');
      await page.keyboard.press('Enter');
      await page.keyboard.type('b');
    }
    // In the first field Enter shows up as `a\n` and not as a key. In the second it is a key, and
    // the next value is `b` and not `ab`, because the page has cleared the field.
    expect((await brief('value', 'key')).filter(([type]) => type !== 'click')).toEqual([
      ['input', 'a', undefined],
      ['input', 'a\n', undefined],
      ['input', 'a\nb', undefined],
      ['input', 'a', undefined],
      ['key', undefined, 'Enter'],
      ['input', 'b', undefined],
    ]);
  });

  test('what a field with a format of its own makes of the keys is input', async ({ page }) => {
    // The page prevents each digit and writes the value itself, so the browser fires no `input`
    // event. From an empty field, 8 gives `¥8`; then `slice(1)` drops the sign and 5 gives `¥85`.
    const { brief, flush } = await record(
      page,
      `<input id=pay onkeydown="if (/^[0-9]$/.test(event.key)) { event.preventDefault(); value = '¥' + value.slice(1) + event.key }"><input id=next>`,
    );
    await page.locator('#pay').focus();
    // The 8 stays down while 5 is typed and comes up only in the next field, as happens when
    // people type fast. A value read only on `keyup` of the same field would be missed.
    await page.keyboard.down('8');
    await page.keyboard.press('5');
    await page.locator('#next').focus();
    await page.keyboard.up('8');
    // A value that the page sets without a key being pressed in that field is no input, even
    // though the field has the focus.
    await page.evaluate("next.value = 'by the page'");
    await flush();
    expect((await brief('value')).filter(([type]) => type === 'input')).toEqual([
      ['input', '¥8'],
      ['input', '¥85'],
    ]);
  });

  test('nothing typed into a secret field is sent, also while the page shows it', async ({ page }) => {
    // The eye turns the password field into a text field, so its current type alone doesn't tell
    // that the content is secret.
    const { events, flush } = await record(
      page,
      `<input type=password id=p><input id=card autocomplete=cc-number><button id=eye type=button onclick="p.type='text'">👁</button>`,
    );
    await page.locator('#p').pressSequentially('geheim');
    await page.locator('#card').pressSequentially('4111');
    await page.locator('#eye').click();
    await page.locator('#p').click();
    await page.keyboard.type('!x');
    // Undoing changes the value as well and must not send what is then in the field.
    await page.keyboard.press('Control+z');
    await flush();
    const sent = await events();
    // The whole report is searched, so the text may not appear in a key event or in the
    // description of an element either.
    expect(JSON.stringify(sent)).not.toMatch(/geheim|4111|!x/);
    // The step itself is kept, with an empty value and a note that it was redacted, so that the
    // recording still knows that the field is filled in.
    expect(sent.filter(({ type }) => type === 'input').at(-1)).toMatchObject({
      value: '',
      valueSource: { kind: 'secret', redacted: true },
    });
  });

  test('an input method sends its result once', async ({ page }) => {
    const { brief } = await record(page, '<input id=q>');
    await page.locator('#q').focus();
    const client = await page.context().newCDPSession(page);
    // These are the intermediate states of a composition. They change the field's content, but the
    // user hasn't settled on any of them.
    for (const text of ['n', 'ni', 'nih', 'nihao'])
      await client.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    // Inserting text ends the composition, and only this result is reported.
    await client.send('Input.insertText', { text: '你好' });
    expect(await brief('value')).toEqual([['input', '你好']]);
  });

  test('what the page writes into an editor’s frame after a press outside the frame is not input', async ({ page }) => {
    // The handler empties the editor by script, right after a real press, so a press alone doesn't
    // make a change the user's. Counting it would replace the typed text with an empty value.
    const { flush } = await record(
      page,
      `<iframe srcdoc="<body contenteditable>"></iframe><button onclick="frames[0].document.body.textContent = ''">保存</button>`,
    );
    const frame = page.frames()[1];
    await frame.locator('body').pressSequentially('备注');
    await page.getByRole('button', { name: '保存' }).click();
    await flush();
    // The frame has a recorder and a list of its own, so it gets the flush message directly.
    await frame.evaluate("heard.flush('t')");
    expect(await frame.evaluate('[document.body.textContent, sent.map(({ type, value }) => [type, value])]')).toEqual([
      '',
      [
        ['input', '备'],
        ['input', '备注'],
        ['flushed', undefined],
      ],
    ]);
  });

  test('long values are cut and spaces kept; a list reports its visible text', async ({ page }) => {
    const { events } = await record(page, '<textarea id=t></textarea><select id=s><option value=17>甲<option value=18>乙</select>');
    // Two spaces, `a` and the line break are 4 characters; with 20,000 more this makes 20,004.
    await page.locator('#t').fill(`  a\n${'x'.repeat(20_000)}`);
    await page.locator('#s').selectOption('18');
    const [long, choice] = await events();
    // The value is cut to 20,000 from its start, so the leading spaces are still there, and the
    // original length tells how much is missing.
    expect([long.value?.slice(0, 4), long.value?.length, long.valueSource]).toEqual([
      '  a\n',
      20_000,
      { kind: 'literal', originalLength: 20_004, truncated: true },
    ]);
    // Both are needed: `18` is what the page works with, `乙` is what the user has seen.
    expect(choice).toMatchObject({ type: 'select', value: '18', optionText: '乙' });
  });
});

// Each case has a name, the page, what the user does and a part of the notice. `told` is only a
// part, so the rest of the sentence can be reworded freely.
test.for<[string, string, (page: Page) => Promise<unknown>, string]>([
  ['clicks that follow too fast', '<button id=b>＋</button>', clickTwiceAtOnce, '点得太快'],
  ['several values of a list', '<select id=s multiple><option>甲<option>乙</select>', chooseTwo, '只能记下第一项'],
  [
    'the format of selected text',
    `<p contenteditable id=e>加急</p><button onmousedown="event.preventDefault()" onclick="document.execCommand('bold')">B</button>`,
    async page => {
      await page.locator('#e').click();
      await page.keyboard.press('Control+a');
      await page.getByRole('button', { name: 'B' }).click();
    },
    '选中文字后设置的格式不会录制',
  ],
])('the user is told what is not recorded: %s', async ([, html, act, told], { page }) => {
  await record(page, html);
  await act(page);
  // The notice may appear after the action has ended, hence the polling.
  await expect.poll(() => page.locator('#__qiwu_rec_notice .notice').textContent()).toContain(told);
});
/** Two clicks that happen at the same time, however long the machine takes for them. */
async function clickTwiceAtOnce(page: Page) {
  const { x, y } = (await page.locator('#b').boundingBox())!;
  const client = await page.context().newCDPSession(page);
  // `timestamp` is taken once, in seconds, and shared by all events, so the time between the
  // clicks is zero even if sending them is slow.
  const at = { x: x + 5, y: y + 5, button: 'left', timestamp: Date.now() / 1000 } as const;
  // A count of 1 and then 2 is what the browser gets for a fast second click at the same place.
  for (const clickCount of [1, 2])
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await client.send('Input.dispatchMouseEvent', { ...at, type, clickCount });
}
async function chooseTwo(page: Page) {
  await page.getByText('甲').click();
  // Without Control the second option would replace the first, and only one value would be chosen.
  await page.getByText('乙').click({ modifiers: ['Control'] });
}

describe('clicks without the node menu', () => {
  test('each click is one event, whatever further clicks the browser or the page trigger', async ({ page }) => {
    // Here one action causes several clicks: the browser passes a label's click on to its box, a
    // handler calls `click()` on another button, and Enter in the form clicks its submit button.
    const { brief, events } = await record(
      page,
      `<label id=l><input type=checkbox id=c> 同意</label><button id=b onclick="o.click()">开始</button><button id=o>其他</button>
       <form onsubmit="return false"><input id=q><button id=go>搜索</button></form><b id=important role=button>Important</b>`,
    );
    // This position is on the text of the label, not on the box, so the box is ticked by the
    // second click that the browser adds.
    await page.locator('#l').click({ position: { x: 30, y: 8 } });
    await page.locator('#b').click();
    await page.locator('#important').click();
    // `focus` doesn't click, so Enter is the only thing that happens to this field.
    await page.locator('#q').focus();
    await page.keyboard.press('Enter');
    expect((await events()).map(({ type, element }) => [type, element?.id])).toEqual([
      ['click', 'l'],
      ['click', 'b'],
      ['click', 'important'],
      ['key', 'q'],
    ]);
    // The browser's follow-up click on the box was left out of the recording but not suppressed.
    expect(await page.locator('#c').isChecked()).toBe(true);
    // Without the menu nobody has named a kind of step, so these clicks carry no `nodeAction`.
    expect((await brief('nodeAction')).every(([, action]) => action === undefined)).toBe(true);
  });

  test('a list that opens on mouse down does not swallow the click', async ({ page }) => {
    // The layer covers the page between press and release. The two then hit different elements,
    // and the browser gives the `click` to an ancestor of both, so the step must go by the element
    // that was pressed.
    const { events } = await record(
      page,
      '<div id=s role=combobox onmousedown="m.hidden = false">全部</div><div id=m hidden style="position:fixed;inset:0"></div>',
    );
    await page.locator('#s').click();
    expect(await events()).toMatchObject([{ type: 'click', element: { id: 's' } }]);
  });

  test('a transfer never starts, unlike what sends the chosen file; a click on a canvas reports its position', async ({ page }) => {
    // Two of these begin a transfer, by their text or their type. The third has the word for
    // upload in its text too but sends a file already chosen, so it is an ordinary click.
    const { events } = await record(
      page,
      '<button id=e onclick="acted=1">导出报表</button><input type=file id=f><button id=g onclick="began=1">开始上传</button><div><canvas style="display:block" width=200 height=100 onclick="drawn=1"></canvas></div>',
    );
    let choosers = 0;
    // Counts the file dialogs that the browser would open; none may appear during recording.
    page.on('filechooser', () => choosers++);
    const notice = page.locator('#__qiwu_rec_notice .notice');
    await page.locator('#e').click();
    expect(await notice.textContent()).toContain('执行时才下载');
    await page.locator('#f').click();
    expect(await notice.textContent()).toContain('执行时再选文件');
    await page.locator('#g').click();
    await page.locator('canvas').click();
    // A canvas has no elements to name, so the place counts: the middle of 200 by 100 is 0.5 and
    // 0.5.
    expect(await events()).toMatchObject([
      { type: 'download', nodeAction: 'download', nodeLabel: '下载文件', annotationSource: 'automatic' },
      { type: 'upload', nodeAction: 'upload', nodeLabel: '上传文件' },
      { type: 'click' },
      { type: 'visualClick', point: { xRatio: 0.5, yRatio: 0.5 } },
    ]);
    // The export never ran and no dialog opened, while the third button and the canvas did their
    // work.
    expect([choosers, await page.evaluate('[window.acted, window.began, window.drawn]')]).toEqual([0, [undefined, 1, 1]]);
  });

  test.for([true, false])(
    'a button that waits for the uploaded file can be taught (with the node menu: %s)',
    async (annotates, { page }) => {
      // The send button stays disabled throughout, because recording uploads nothing and the page
      // therefore never enables it.
      const { events, menu } = await record(
        page,
        '<button id=send disabled onclick="acted = 1"><b>提交</b></button><button>上传发票</button>',
        { annotates },
      );
      // Without the node menu this does nothing, so both variants can follow the same course.
      const choose = async () => annotates && (await menu.getByText('自动判断并继续').click());
      // `force` skips Playwright's wait for an enabled button. Before the upload step such a press
      // isn't recorded and asks nothing, hence no `choose` after it.
      await page.locator('#send b').click({ force: true });
      await page.getByRole('button', { name: '上传发票' }).click();
      await choose();
      // After an upload step the same press counts, although the button is still disabled. The
      // step names the button, not the `b` inside it.
      await page.locator('#send b').click({ force: true });
      await choose();
      expect(await events()).toMatchObject([{ type: 'upload' }, { type: 'click', element: { id: 'send', text: '提交' } }]);
      // The browser runs no click handler of a disabled button, so the step is taught without the
      // page acting on it.
      expect(await page.evaluate('window.acted')).toBeUndefined();
    },
  );

  test('a hover that opened a menu is a step of its own, a click that did is not', async ({ page }) => {
    // Each list directly follows its button, which finds it as `nextElementSibling`.
    const item = (name: string) => `<div class=dropdown hidden style="position:absolute"><a id=${name}>归档</a></div>`;
    const { events } = await record(
      page,
      `<button id=h onmouseenter="nextElementSibling.hidden=false">更多</button>${item('one')}
       <button id=c style="margin-left:200px" onclick="nextElementSibling.hidden=false">选项</button>${item('two')}`,
    );
    for (const [opener, target] of [
      ['#h', '#one'],
      ['#c', '#two'],
    ]) {
      await page.locator(opener).hover();
      await page.waitForTimeout(200); // the pointer must rest for 160 ms to count as a hover
      // Both buttons are hovered long enough, but the second list appears only by this click, so
      // the hover before it is no step.
      if (opener === '#c') await page.locator(opener).click();
      await page.locator(target).click();
    }
    expect((await events()).map(({ element, nodeAction }) => [element?.id, nodeAction])).toEqual([
      ['h', 'hover'],
      ['one', undefined],
      ['c', undefined],
      ['two', undefined],
    ]);
  });

  test('the click target is the image if it handles the click, otherwise the container that does', async ({ page }) => {
    // With `cursor:pointer` on the card, the photo inherits the same cursor. An inherited cursor
    // mustn't make the image the target; only its own style or handler does.
    const picture = (more: string) => `<img ${more} width=20 height=20 src="data:image/gif;base64,R0lGODlhAQABAAAAACw=">`;
    const { events } = await record(
      page,
      `<div>${picture('id=edit onclick="1"')}${picture('id=off style="cursor:pointer"')}</div><div id=card style="cursor:pointer">${picture('id=photo')}龙井</div>`,
    );
    for (const id of ['edit', 'off', 'photo']) await page.locator(`#${id}`).click();
    // The first image has a handler and the second a cursor of its own. The third has neither, so
    // the card is the target.
    expect((await events()).map(({ element }) => element?.id)).toEqual(['edit', 'off', 'card']);
  });

  test('of two icons that do different things in one button, the clicked one is the target', async ({ page }) => {
    // The arrows differ in their class, whereas the three bars of the other button are equal and
    // form one picture.
    const arrow = (kind: string) => `<i class=${kind} id=${kind} style="display:block;width:10px;height:10px"></i>`;
    const bars = '<span class=bar style="display:block;width:10px;height:4px;margin:2px"></span>'.repeat(3);
    const { events } = await record(page, `<button id=sort>${arrow('up')}${arrow('down')}</button><button id=menu>${bars}</button>`);
    // `first` is needed as three bars match, and Playwright refuses to click an ambiguous locator.
    for (const clicked of ['#down', '#menu .bar']) await page.locator(clicked).first().click();
    // For the arrow, naming only the button would lose the direction of sorting; for a bar, the
    // button says everything.
    expect((await events()).map(({ element }) => element?.id)).toEqual(['down', 'menu']);
  });

  test('an icon with a purpose of its own is the target, not the text beside it', async ({ page }) => {
    // A tick box in a tree and the cross on a tab do something else than the text beside them. The
    // house and the minus sign only illustrate their link, and the drawn box belongs to its label.
    const { events } = await record(
      page,
      `<a id=entry><i id=tick class=tree-checkbox>□</i> 华东</a><p><a id=home><i class=icon-home>⌂</i> 首页</a><p><a id=erase><i class=icon-remove>−</i> 删除</a>
      <div role=tab id=tab>订单 <b><i id=cross class=icon-close>×</i></b></div><label id=label><span class=checkbox>□</span> 同意</label>`,
    );
    for (const clicked of ['#tick', '#home i', '#erase i', '#cross', '#label span']) await page.locator(clicked).click();
    expect((await events()).map(({ element }) => element?.id)).toEqual(['tick', 'home', 'erase', 'cross', 'label']);
  });

  test('a switch that a library draws is recorded with its state, whichever part is pressed', async ({ page }) => {
    const part = (id: string) => `<div id=${id} style="width:20px;height:20px"></div>`;
    // The real box is invisible in the first two: inside the drawn switch, and right before it.
    // The third has no box and states its condition in `aria-checked`.
    const { events } = await record(
      page,
      `<div id=inside class=switch><input type=checkbox role=switch checked style="position:absolute;opacity:0;width:0;height:0"><span>${part('a')}</span></div>
      <input type=checkbox hidden><div id=beside class=form-switch>${part('b')}</div><button id=button role=switch aria-checked=true>${part('c')}</button>`,
    );
    for (const id of ['a', 'b', 'c']) await page.locator(`#${id}`).click();
    // These clicks change nothing, as no label or handler connects them with the box, so the
    // expected states are those in the markup. The second takes its role from the box beside it.
    expect((await events()).map(({ element }) => [element?.id, element?.role, element?.checked])).toEqual([
      ['inside', 'switch', true],
      ['beside', 'checkbox', false],
      ['button', 'switch', true],
    ]);
  });

  test('a part of a diagram that the page puts in front when it is pressed', async ({ page }) => {
    // Both parts lie in one grid cell, and `reverse` puts `node` last and so in front, where the
    // pointer hits it.
    const { brief, events } = await record(
      page,
      `<div style="display:grid">${['node', 'other']
        .map(
          id =>
            `<div id=${id} style="grid-area:1/1;width:90px;height:40px" onpointerdown="parentNode.append(this)" onclick="clicked = true">${id}</div>`,
        )
        .reverse()
        .join('')}</div>`,
    );
    await page.locator('#node').click();
    // Appending an element that is already there takes it out and puts it in again, and the
    // browser then sends it no click. The step has to come from the press and release, and so may
    // arrive a little later.
    await expect.poll(brief).toEqual([['click']]);
    // `clicked` stays undefined: the page itself got no click, yet the user's press is in the
    // recording.
    expect([(await events())[0].element?.id, await page.evaluate('window.clicked')]).toEqual(['node', undefined]);
  });

  test('a record is told by its name, not by its amount', async ({ page }) => {
    // Both records cost the same, so the amount wouldn't tell them apart, though it stands first
    // in the row.
    const rows = ['龙井', '毛峰'].map(name => `<div style="height:40px"><span>128 元</span> <span>${name}</span> <button>+</button></div>`);
    const { events } = await record(page, rows.join(''));
    await page.locator('button').nth(1).click();
    expect(await events()).toMatchObject([{ element: { anchors: [{ relation: 'sameRow', locator: { domText: '毛峰' } }] } }]);
  });

  // Each case gives the first column of two rows and then the second. In the first two cases both
  // columns differ, so being unique isn't enough to decide; in the last only the second column
  // does.
  test.for([
    ['its number rather than the name of a person who may have others', ['王敏', '林晓'], ['SQ-2026-001', 'SQ-2026-002']],
    ['its number without letters', ['2026-12-01', '2026-12-02'], ['2026-001', '2026-002']],
    ['what it doesn’t share with others, however much they share', ['年假', '年假'], ['1号楼201室', '2号楼201室']],
  ])('a record is told by %s, also if it has several equal buttons', async ([, names, numbers], { page }) => {
    // These three cells are the same in both rows, so none of them can identify a record.
    const same = ['仓储部', '待审批', '普通'].map(text => `<td><div>${text}</div></td>`).join('');
    const rowWith = (buttons: string) => (row: number) =>
      `<tr>${same}<td><div>${names[row]}</div></td><td><div>${numbers[row]}</div></td><td>${buttons}</td></tr>`;
    // The first table has one button in each row, the second has two equal ones.
    const tables = ['<button>更多</button>', '<button>＋</button><button>＋</button>'].map(
      buttons => `<table>${[0, 1].map(rowWith(buttons)).join('')}</table>`,
    );
    const { events } = await record(page, tables.join(''));
    // Button 1 is in the second row of the first table. Buttons 2 and 3 are in the first row of
    // the second table, so 4 is the first button of its second row.
    for (const button of [1, 4]) await page.locator('button').nth(button).click();
    // Either way the second row's number is expected, however many equal buttons stand beside the
    // clicked one.
    const told = { element: { anchors: [{ relation: 'sameRow', locator: { domText: numbers[1] } }] } };
    expect(await events()).toMatchObject([told, told]);
  });

  test.for([
    ['', false],
    [' and without a question about the others', true],
  ] as const)('a field of a drawn list is told by its caption, not by what is chosen in it%s', async ([, annotates], { page }) => {
    // The real input is one pixel wide and transparent, and the user clicks the chosen value drawn
    // next to it. `'是否'[at]` shows `是` in the first field and `否` in the second.
    const fields = ['含税', '加急'].map(
      (name, at) => `<div style="height:40px"><label>${name}</label> <div class=select style="display:inline-block">
        <div style="display:inline-block"><input role=combobox readonly style="opacity:0;width:1px"></div><div style="display:inline-block">${'是否'[at]}</div></div></div>`,
    );
    // For contrast, a text beside a combobox that is no chosen value but something to press.
    const search = '<div><input role=combobox><span style="cursor:pointer">搜索</span></div>';
    const { events, menu } = await record(page, fields.join('') + search, { annotates });
    for (const text of ['否', '搜索']) {
      await page.getByText(text, { exact: true }).click();
      // Once the kind is chosen the step must be complete; a review about equal elements would
      // hold it back and fail the comparison below.
      if (annotates) await menu.getByRole('button', { name: '点击', exact: true }).click();
    }
    const anchors = [{ relation: 'sameRow', locator: { domText: '加急' } }];
    // The value `否` is left out, since it changes with each choice, and the caption identifies the
    // field. The search text keeps its own name.
    expect(await events()).toMatchObject([{ element: { text: '', domText: '', anchors } }, { element: { domText: '搜索' } }]);
  });

  test('a cell that is clicked for its amount is told by its record, others by what they say', async ({ page }) => {
    const table = (name: string, ...rows: string[][]) =>
      `<table class=${name}>${rows.map(cells => `<tr>${cells.map(text => `<td>${text}</td>`).join('')}</tr>`).join('')}</table>`;
    // Only the first table shows an amount that belongs to a named record. The others hold a day,
    // a staff number, dates, times and rooms, where the clicked value is what the user means.
    const tables = [
      table('stock', ['普洱', '34', '66.00']),
      table('date-table', ['本周', '18']),
      table('staff', ['1002', '销售部', '李四']),
      table('visits', ['门诊', '2026-12-19'], ['门诊', '2026-12-20']),
      table('times', ['上午', '09:00', '10:00']),
      table('rooms', ['一层', '201', '202']),
    ];
    const { events } = await record(page, tables.join(''));
    const own = ['18', '1002', '2026-12-19', '09:00', '201'];
    for (const text of ['34', ...own]) await page.getByText(text, { exact: true }).click();
    const anchors = [{ relation: 'sameRow', locator: { domText: '普洱' } }];
    // For `34` both texts are empty and the name of the goods stands in for them. The other five
    // are found again by their own text.
    expect(await events()).toMatchObject([
      { element: { text: '', domText: '', anchors } },
      ...own.map(domText => ({ element: { domText } })),
    ]);
  });

  // Each case gives the clicked element within the results, the name expected as anchor and, if
  // several equal buttons are in the record, the position. `undefined` means that the button
  // belongs to no record.
  test.for<[string, string, string | undefined, number?]>([
    ['a link in a card', '<section><div>云溪茶庄</div><div><a href="#" data-target>编辑</a></div></section>', '云溪茶庄'],
    ['a tick box in the head of a card', '<section><input type=checkbox data-target> <b>云溪茶庄</b></section>', '云溪茶庄'],
    ['a button in a row', '<table><tr><td>杭州<td>云溪茶庄<td><button data-target>编辑</button></table>', '云溪茶庄'],
    [
      'one of two buttons in a row',
      '<table><tr><td>云溪茶庄<td><button>确认</button><td><button data-target>确认</button></table>',
      '云溪茶庄',
      2,
    ],
    ['no button above a card', '<section><span data-target>新增</span><div><b>云溪茶庄</b></div></section>', undefined],
    ['no button above the table', '<section><button data-target>新增</button><table><tr><td>云溪茶庄</table></section>', undefined],
    ['no button below the cards', '<section><div><p>云溪茶庄</p><a>编辑</a></div><button data-target>下一页</button></section>', undefined],
  ])('what was searched for tells its record: %s', async ([, results, name, place], { page }) => {
    // Two fields are filled in, so a record may contain both terms. In the row with both, the
    // customer is expected and not the city.
    const { events } = await record(page, `<form onsubmit="return false"><input id=city><input id=customer></form>${results}`);
    await page.locator('#city').pressSequentially('杭州');
    await page.locator('#customer').pressSequentially('云溪茶庄');
    await page.locator('[data-target]').click();
    // The typing has sent events too; the click is the last one.
    const { element } = (await events()).at(-1) ?? {};
    // The position counts from 1 and is given only where the name leaves two buttons to choose
    // from.
    expect([element?.anchors?.[0].locator.domText, element?.matchIndex]).toEqual([name, place]);
  });

  test('a choice that was searched for doesn’t tell the other fields of its form', async ({ page }) => {
    // The page takes the choice over into `#chosen` and empties the field. The term now stands in
    // the form like a search result, but it is merely a value of that form.
    const takesCustomer = `if (value === '云溪茶庄') { chosen.textContent = value; value = '' }`;
    const { events } = await record(
      page,
      `<form onsubmit="return false">客户 <input id=customer oninput="${takesCustomer}"> <b id=chosen></b> 备注 <input id=note><button>保存</button></form>`,
    );
    await page.locator('#customer').pressSequentially('云溪茶庄');
    await page.locator('#note').pressSequentially('x');
    await page.getByText('保存', { exact: true }).click();
    await page.locator('#customer').pressSequentially('y');
    // Neither the other field, nor the button, nor the search field itself may be tied to the
    // chosen customer, or the steps would fail for the next one.
    expect((await events()).filter(({ element }) => element?.anchors)).toEqual([]);
  });

  test('content that was present before a hover does not count as opened by it', async ({ page }) => {
    // Both targets look like an opened menu, one by its class and the other by its absolute
    // position, but they were visible all along.
    const { events } = await record(
      page,
      `<button id=h>刷新</button><ul class=el-menu><li id=one>订单</ul><div style="position:absolute;inset:100px 0 0"><button id=two>保存</button></div>`,
    );
    for (const target of ['#one', '#two']) {
      await page.locator('#h').hover();
      await page.waitForTimeout(200); // the pointer must rest for 160 ms to count as a hover
      await page.locator(target).click();
    }
    // The pointer rested on `#h` each time, yet no hover step comes before the clicks, because the
    // hover opened nothing.
    expect((await events()).map(({ element }) => element?.id)).toEqual(['one', 'two']);
  });

  test('of two identical buttons in each row, one is identified by its row’s name and its position in the row', async ({ page }) => {
    const row = (name: string) => `<tr class=row><td>${name}</td><td><button class=icon></button><button class=icon></button></td></tr>`;
    const { events } = await record(page, `<style>.icon { width: 20px; height: 20px }</style><table>${row('华兴')}${row('大成')}</table>`);
    // The buttons count 0 and 1 in the first row, 2 and 3 in the second, so this is the second one
    // of `大成`.
    await page.locator('.icon').nth(3).click();
    // The name picks the row and `matchIndex` picks the button within it, counted from 1. The
    // position in the whole page would be 4 and would change with the number of rows.
    expect(await events()).toMatchObject([
      { element: { anchors: [{ relation: 'sameRow', locator: { domText: '大成' } }], matchPolicy: 'nth', matchIndex: 2 } },
    ]);
  });

  test('keys, scrolling and dragging', async ({ page }) => {
    const { brief, events } = await record(
      page,
      `<div><section id=a draggable=true style="width:90px;height:40px">甲</section><ul id=b style="width:90px;height:40px" ondragover="event.preventDefault()"></ul></div><div style="height:3000px">`,
    );
    // The focus is in no field, so `x` and `Shift+X` are mere typing and leave no step. The
    // shortcut and the arrow key do.
    for (const key of ['x', 'Shift+X', 'Control+c', 'ArrowDown']) await page.keyboard.press(key);
    // `#b` accepts the drop only because its `dragover` is prevented; otherwise the browser would
    // fire no `drop`.
    await page.locator('#a').dragTo(page.locator('#b'));
    // A scroll ends after 300 ms without movement, by the page's own clock.
    await page.evaluate(
      `new Promise(done => { addEventListener('scroll', () => setTimeout(done, 350), { once: true }); scrollTo(0, 40); })`,
    );
    // The short scroll before this one gives no step of its own, but the next starts where it
    // ended: from 40 to 300 is 260.
    await page.evaluate('scrollTo(0, 300)');
    await expect.poll(async () => (await events()).filter(({ type }) => type === 'scroll').length).toBe(1);
    const [copy, down, drag, scroll] = (await events()).filter(({ type }) => type !== 'click');
    expect([copy.key, copy.ctrlKey, down.key]).toEqual(['c', true, 'ArrowDown']);
    expect(drag).toMatchObject({ type: 'drag', from: { id: 'a' }, to: { id: 'b' } });
    expect(scroll).toMatchObject({ from: { x: 0, y: 40 }, to: { x: 0, y: 300 }, deltaY: 260 });
    // All events together are these four, so the drag has left no click behind that the filter
    // above would hide.
    expect((await brief()).length).toBe(4);
  });
});

test('a page on standby shows its bar and records nothing', async ({ page }) => {
  const { events, flush } = await record(page, '<button>开始</button>', { captures: false });
  await expect.poll(() => page.locator('#__qiwu_rec_hud .status').textContent()).toBe('录制待命 · 打开网页后开始');
  await page.getByRole('button', { name: '开始' }).click();
  await flush();
  // A flush is answered on standby too, so whoever waits for it isn't left hanging, but the click
  // before it is missing.
  expect(await events()).toEqual([{ type: 'flushed', token: 't' }]);
  // An inactive state takes the bar away altogether, unlike standby, which only changes its text.
  await page.evaluate('heard.toggle({ active: false, count: 0, nodes: [] })');
  expect(await page.locator('#__qiwu_rec_hud').count()).toBe(0);
});

test('a button is told by its icon, unless the page draws another one under the pointer', async ({ page }) => {
  const { events } = await record(page, '<div></div>');
  // This function runs inside the page and can't use variables of the test, so the icons are built
  // within it.
  await page.evaluate(() => {
    const draw = (outline: string) => `<svg width=20 height=20><path d="${outline}"></path></svg>`;
    const icons = [['M1 1h9'], ['M2 2v7'], ['M3 3h5', 'M3 3h5v5z']];
    // An icon without a second outline stays as it is under the pointer; only the third button is
    // drawn anew.
    for (const [icon, hovered = icon] of icons) {
      const button = document.createElement('button');
      button.innerHTML = draw(icon);
      if (hovered !== icon) button.onmouseenter = () => void (button.innerHTML = draw(hovered));
      button.onmouseleave = () => void (button.innerHTML = draw(icon));
      document.querySelector('div')?.append(button);
    }
  });
  const buttons = page.locator('button');
  await buttons.nth(1).click();
  // Hovering first swaps the icon, so the click meets the outline that is there only while the
  // pointer is.
  await buttons.nth(2).hover({ position: { x: 15, y: 15 } });
  await buttons.nth(2).click();
  // With the pointer away, the third button shows its resting icon again, which is what a later
  // run finds.
  await page.mouse.move(300, 300);
  const [steady, changing] = (await events()).map(({ element }) => element?.cssSelector ?? '');
  expect(steady).toContain('M2');
  // The selector is tried against the page as it is now: it must find this very button, so it
  // can't rest on the hovered outline.
  expect(await buttons.nth(2).evaluate((own, css) => own === document.querySelector(css), changing)).toBe(true);
});

test('a check box is recorded with its state, also by a click on a text that has an element of its own', async ({ page }) => {
  const { events } = await record(page, '<label><input type=checkbox><div>加急</div></label>');
  await page.getByText('加急').click();
  // The click hits the inner `div`, but the step names the label, because the label leads to the
  // box. `false` is the state in which the click met the box.
  expect((await events()).map(({ element }) => [element?.tag, element?.text, element?.checked])).toEqual([['label', '加急', false]]);
});

test('a text is clicked through the empty layer over it, but not by a mark beside it', async ({ page }) => {
  const day = (text: string, css: string) =>
    `<div style="position:relative;width:60px"><span style="position:absolute;${css}"></span>${text}</div>`;
  // The first mark reaches 4 pixels beyond its text on each side and so covers it. The second is
  // an 8 pixel square at the right edge, beside the text.
  const { events } = await record(page, day('15', 'inset:-4px') + day('张三', 'right:0;width:8px;height:8px'));
  for (const mark of await page.locator('div > span').all()) await mark.click();
  // The covering layer is only in the way, so the text beneath it is the target. The small mark is
  // something of its own and stays the target though it has no text.
  expect((await events()).map(({ element }) => [element?.tag, element?.text])).toEqual([
    ['div', '15'],
    ['span', ''],
  ]);
});

/**
 * 30 pixels from the corner puts the button under the bar, which starts 16 pixels from it and is
 * 44 high.
 */
const covered = '<button style="position:fixed;right:30px;bottom:30px">提交</button>';
test.for([
  ['the page', covered],
  ['a frame', `<iframe srcdoc='${covered}' style="position:fixed;inset:0;width:100%;height:100%;border:0"></iframe>`],
])('the bar moves away from a button of %s', async ([, html], { page }) => {
  await record(page, html);
  // The last frame is the page itself in the first case and the embedded one in the second.
  const [frame] = page.frames().slice(-1);
  await frame.getByText('提交').click({ trial: true }); // waits until the pointer would reach it
});

test('a tab shows the steps of all tabs when the user comes back to it', async ({ page }) => {
  const { status } = await record(page, '');
  // The count comes with the message and replaces the tab's own, which has recorded nothing here.
  await page.evaluate('heard.toggle({ active: true, count: 11 })');
  expect(await status()).toBe('录制中 · 已记录 11 步');
});

test('a page’s script can neither forge steps nor operate the bar', async ({ page }) => {
  const { brief } = await record(page, '<input id="field" value="假的"><p id="from">甲</p><p id="to">乙</p>');
  // Events made by a script have `isTrusted` set to false, and so have those of `click()`. The
  // value is changed in a focused field and between two composition events, so that it looks like
  // typing just before the flush.
  await page.evaluate(`
    for (const type of ['compositionstart', 'compositionend']) field.dispatchEvent(new CompositionEvent(type, { bubbles: true }));
    field.focus();
    field.value = '种下的';
    heard.flush('t');
    from.dispatchEvent(new DragEvent('dragstart', { bubbles: true }));
    to.dispatchEvent(new DragEvent('drop', { bubbles: true }));
    for (const button of document.querySelector('#__qiwu_rec_hud').shadowRoot.querySelectorAll('.finish, .cancel')) {
      button.click();
      document.body.append(button);
      button.click();
    }`);
  // The flush itself is answered and nothing else is sent: no value, no drag, no press of the
  // bar's buttons, even once they have been moved into the page.
  expect(await brief()).toEqual([['flushed']]);
});

test('a slider that the page draws is set by the main mouse button only', async ({ page }) => {
  const track =
    '<div id=track style="width:300px;height:20px;background:#ccc"><div role=slider style="width:20px;height:20px"></div></div>';
  const { brief } = await record(page, track);
  // The right button doesn't set the slider, so this click at 90 must leave no step.
  await page.locator('#track').click({ button: 'right', position: { x: 90, y: 10 } });
  await page.locator('#track').click({ position: { x: 150, y: 10 } });
  // Only the second click remains: 150 of 300 and 10 of 20 both give 0.5.
  expect(await brief('point')).toEqual([['visualClick', { xRatio: 0.5, yRatio: 0.5 }]]);
});

test('the user is told what can’t be recorded, and the page still gets it', async ({ page }) => {
  // The page has three parts: a form inside a shadow root, a shadow root into which ordinary
  // content is slotted, and a card that follows the pointer by its own script.
  const { brief, menu } = await record(
    page,
    `<my-form></my-form><my-page><p id=text>正文</p></my-page><div id=card style="position:absolute;top:200px;left:20px;width:90px;height:40px">甲</div><script>
      done = [];
      const root = document.querySelector('my-form').attachShadow({ mode: 'open' });
      root.innerHTML = '<input id=name><button id=save>保存</button>';
      root.lastChild.onclick = () => done.push(root.firstChild.value);
      document.querySelector('my-page').attachShadow({ mode: 'open' }).innerHTML = '<button>甲</button><button>乙</button><slot></slot>';
      card.onpointerdown = down => {
        const move = ({ clientX }) => { card.style.left = 20 + clientX - down.clientX + 'px'; };
        addEventListener('pointermove', move);
        addEventListener('pointerup', () => { removeEventListener('pointermove', move); done.push(card.style.left); }, { once: true });
      };</script>`,
    { annotates: true },
  );
  const notice = page.locator('#__qiwu_rec_notice .notice');
  await page.locator('#name').click();
  await page.keyboard.type('x');
  expect(await notice.textContent()).toContain('网页的这个部分无法录制');
  // This click isn't recorded either, but it isn't held back: its handler notes the `x` that was
  // typed before.
  await page.locator('#save').click();
  const { x, y } = (await page.locator('#card').boundingBox())!;
  await page.mouse.move(x + 10, y + 10);
  await page.mouse.down();
  // The pointer goes from 10 to 210, so the card moves by 200, from 20 to 220 pixels.
  await page.mouse.move(x + 210, y + 10, { steps: 4 });
  await page.mouse.up();
  expect(await notice.textContent()).toContain('录制不能记下这种拖动');
  // The page has received both actions in full, while the recording is empty; the notices are all
  // that the user gets.
  expect([await page.evaluate('done'), await brief()]).toEqual([['x', '220px'], []]);
  // The paragraph is shown through a slot but belongs to the page's own document, so it can be
  // recorded and the menu opens as usual.
  await page.locator('#text').click();
  expect(await menu.count()).toBe(1);
});
