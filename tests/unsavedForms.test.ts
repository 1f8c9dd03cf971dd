/*
 * Checks that forms don't lose what was typed. The first test tours the product, presses buttons
 * whose labels suggest a form, types into the first text field of each newly found dialog and
 * tries to leave by Escape, by a click beside it and by its own buttons: a question must appear,
 * and declining it must leave the text as it was. The second test goes from a form to another
 * section and expects the text to survive. Both work with the locators of dialogsOf, which are
 * resolved anew at each use, and wait with settled first, because a count taken while a dialog
 * still opens or closes would be wrong.
 */
import { join } from 'node:path';
import type { Locator, Page } from 'playwright';
import { expect, test } from 'vitest';
import { newPage } from './support/page';
import { openServer } from './support/server';
import { tourOf, watchLoading } from './support/tour';

/** Buttons that may open a form. Their first words are listed, so that nothing is deleted, sent or switched on the way. */
const openers =
  /^(新增|新建|添加|创建|编辑|修改|登记|导入|录入|上传|设置|配置|绑定|申请|发起|发布|分享|开票|核销|收款|付款|结算|调整|补|写|领用|归还|办理|审批|变更|智能|AI ?(识别|创建))/;
/** Their dialogs keep what was entered for the next opening, and so don't ask. */
const keptForms = ['新建销售订单', 'AI 辅助录入'];
/**
 * Read-only fields, search boxes and comboboxes don't count as form fields, so a dialog that has
 * nothing else is not treated as a form.
 */
const textFields =
  ':is(input:is(:not([type]), [type=text], [type=tel], [type=number], [type=email], [type=password], [type=url]), textarea, [contenteditable=true])' +
  ':not([readonly], [disabled], [aria-hidden=true], [role=combobox], [placeholder*=搜索], [aria-label*=搜索])';

/** Opens the product at the development server as the owner of its company. */
async function openProduct(address = '') {
  const server = await openServer({ ui: join(import.meta.dirname, '../build/ui') });
  // Several hundred dialogs open and close; without their transitions they do so at once.
  const page = await newPage({ reducedMotion: 'reduce' });
  // An init script runs before the page's own scripts, so the product finds the token on its very
  // first load.
  await page.addInitScript(() => localStorage.setItem('qiwuhe-enterprise-auth-token', 'development-sign-in'));
  await page.goto(`${server.origin}/${address}`);
  return page;
}

function dialogsOf(page: Page) {
  const loaded = watchLoading(page);
  const dialogs = page.locator('[role=dialog]').filter({ visible: true });
  // The question is recognised by its confirming button. It is a dialog itself, so `dialogs`
  // counts it too, and `top`, the last in document order, may be the question while it is shown.
  const question = dialogs.filter({ has: page.getByRole('button', { name: /^(放弃修改|放弃更改|确认关闭)$/ }) });
  const top = dialogs.last();
  return {
    dialogs,
    question,
    top,
    /** Waits until nothing loads or moves any more. */
    async settled(path: string[]) {
      await loaded(path);
      // Animations that repeat forever, such as a spinner's, are ignored; waiting for them would
      // never end.
      await page.waitForFunction(() =>
        document.getAnimations().every(({ effect, playState }) => playState !== 'running' || effect?.getTiming().iterations === Infinity),
      );
    },
    keepEditing: () => question.getByRole('button', { name: /^(取消|继续编辑)$/ }).click(),
    discard: () => question.getByRole('button', { name: /^(放弃修改|放弃更改|确认关闭)$/ }).click(),
  };
}

test('every form dialog asks before it discards a change, on each way out, and only then', { timeout: 1_200_000 }, async () => {
  const page = await openProduct();
  const { dialogs, question, top, settled, keepEditing, discard } = dialogsOf(page);
  // These three collections span the whole tour: places whose button was pressed, names of dialogs
  // already checked, and the faults found in them.
  const pressed = new Set<string>();
  const checked: string[] = [];
  const findings: string[] = [];

  async function closeAll(path: string[]) {
    const open = dialogs.or(page.locator('[role=menu], [role=listbox]').filter({ visible: true }));
    // One Escape may close only a menu or bring up the question, so the state is looked at again
    // in each round. After six rounds the tour goes on instead of hanging at something that won't
    // close.
    for (let tries = 0; (await open.count()) > 0 && tries < 6; tries++) {
      if ((await question.count()) > 0) await discard();
      else await page.keyboard.press('Escape');
      await settled(path);
    }
  }

  /** Returns the name of the dialog that the button opens, if it holds a form that was not checked yet. */
  async function openForm(button: Locator, path: string[]) {
    await button.click();
    await settled(path);
    // No dialog, several at once, or one without a text field all give undefined, and the caller
    // then just closes what is open.
    if ((await dialogs.count()) !== 1 || (await top.locator(textFields).count()) === 0) return undefined;
    return (await top.getAttribute('aria-label')) || (await top.getByRole('heading').first().innerText());
  }

  // Expects the dialog to be open and untouched. It must close with a single Escape and is then
  // opened again for the change. The result is a description of the first fault, or undefined if
  // there is none.
  async function check(button: Locator, path: string[]) {
    await page.keyboard.press('Escape');
    await settled(path);
    if ((await dialogs.count()) > 0) return 'can’t be left without a question although nothing was changed';
    await openForm(button, path);
    const field = top.locator(textFields).first();
    // An editable element that isn't an input has no `value`, so its text content is read instead.
    const read = () => field.evaluate(element => (element as HTMLInputElement).value ?? element.textContent);
    const before = await read();
    await field.focus();
    // With the caret at the end, 12 becomes 127, so the text differs from before whatever the
    // field held.
    await page.keyboard.press('End');
    await page.keyboard.type('7');
    if ((await read()) === before) return 'takes no text';
    const changed = await read();

    // The buttons are listed while no question is shown, so the question's own 取消 is not among
    // them.
    const buttons = await top.getByRole('button', { name: /^(取消|关闭)/ }).all();
    const ways = {
      'the Escape key': () => page.keyboard.press('Escape'),
      'a click beside it': () => page.mouse.click(4, 400),
      ...Object.fromEntries(buttons.map((close, index) => [`its button ${index + 1}`, () => close.click()])),
    };
    // Each way needs the changed form still open, which is why the question is declined after each
    // one and a failed way ends the check at once.
    for (const [way, leave] of Object.entries(ways)) {
      await leave();
      await settled(path);
      if ((await question.count()) === 0) return `${way} doesn’t ask`;
      await keepEditing();
      await settled(path);
      // Comparing with the changed text catches a form that stays open but was reset.
      if ((await read()) !== changed) return `${way} changes the form`;
    }
    return undefined;
  }

  await tourOf(page)(async path => {
    const buttons = page.getByRole('main').getByRole('button').filter({ visible: true });
    const labels = await buttons.evaluateAll(all =>
      all.filter(one => !one.closest('nav, [role=tablist], :disabled')).map(one => one.getAttribute('aria-label') || one.textContent || ''),
    );
    // What follows a full-width colon is cut off: '编辑：甲' and '编辑：乙' both become '编辑', which is
    // pressed once per place.
    for (const label of new Set(labels.map(label => label.split('：')[0].trim()).filter(label => openers.test(label)))) {
      // The button is located again for each label, as the dialogs opened before may have changed
      // the page; the label can be its text or its accessible name.
      const button = buttons
        .filter({ hasText: label })
        .or(page.getByRole('main').getByRole('button', { name: label }))
        .first();
      // Only three levels of the path count. For a path A, B, C, D the button 新增 gives 'A › B › C
      // › 新增', so pages below the same third level share one press.
      const place = [...path.slice(0, 3), label].join(' › ');
      if (pressed.has(place) || !(await button.isVisible())) continue;
      pressed.add(place);
      const name = await openForm(button, path);
      if (name && !checked.includes(name) && !keptForms.includes(name)) {
        checked.push(name);
        const finding = await check(button, path);
        if (finding) findings.push(`${path.join(' › ')} › ${name}: ${finding}`);
      }
      // Runs whether or not a form was found, so that neither the next button nor the tour's next
      // step is covered by a dialog.
      await closeAll(path);
    }
  });
  expect(findings).toEqual([]);
  // Without this the test would also pass if no form had opened; these names show that the tour
  // reached forms in different areas.
  expect(checked).toEqual(expect.arrayContaining(['新建合同', '新建采购订单', '编辑岗位', '新建定时任务', '添加菜单']));
});

// The columns are the application, the button that opens the form, its field, the section to go
// to, and the outcome: 'asks' means a question holds the user back, 'stays' means the form is left
// silently and still has its text on return.
test.each([
  ['设置', '企业信息', '企业名称', '算力明细', 'asks'],
  ['财务管理', '记一笔', '金额', '记账记录', 'stays'],
  ['供应链', '记出入库', '备注', '出入库明细', 'stays'],
  ['资产管理', '录资产', '资产名称', '资产台账', 'stays'],
  ['人事管理', '录档案', '姓名', '员工档案', 'stays'],
] as const)('in %s, %s keeps what was typed when the user goes elsewhere', async (place, own, field, other, outcome) => {
  const page = await openProduct();
  const { dialogs, question, settled, keepEditing } = dialogsOf(page);
  // A dialog other than the question is taken for the guide and closed. Escape is not sent while
  // the question alone is open, since the test answers that itself.
  const press = async (name: string) => {
    await page.getByRole('main').getByRole('button', { name }).first().click();
    await settled([place, name]);
    // An application can open with its guide.
    if ((await dialogs.count()) > (await question.count())) await page.keyboard.press('Escape');
  };
  const section = (name: string) => page.getByRole('navigation', { name: '主导航' }).getByRole('button', { name });
  await section(place === '设置' ? place : 'AI应用').click();
  if (place !== '设置') await press(`打开${place}`);
  await press(own);
  const input = page.getByRole('textbox', { name: field, exact: true });
  await input.fill('7');
  await press(other);
  if (outcome === 'asks') await keepEditing();
  else {
    // Both conditions matter: leaving raised no question, and the form really was left, so the
    // text found later comes from reopening it.
    expect(await question.count()).toBe(0);
    expect(await input.isVisible()).toBe(false);
    await press(own);
  }
  expect(await input.inputValue()).toBe('7');
  // The page can't be closed without a question either.
  expect(await page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })))).toBe(false);
});
