/*
 * Opens real pages in a test browser and lets them call alert, confirm and prompt, while a mocked
 * message box plays the user. The boxes shown are collected in one list and answered from another.
 * The first test covers a page that the user browses alone; the others attach a run, which answers
 * in the user's place, asks through the same box or refuses. Stored answers live in one folder for
 * the whole file, so the wording of a question matters across tests.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { dialog, type MessageBoxOptions } from 'electron';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import { type Site, startSite } from '../../tests/support/site';
import { createDialogAnswers } from './dialogAnswers';
import { dialogClosed } from './pageDialogs';
import { startTestBrowser, type TestBrowser } from './testing/browser';

const userDataDir = mkdtempSync(join(tmpdir(), 'page-dialogs-'));
let site: Site;
let browser: TestBrowser;
/** What the user sees, in order. */
const shown: MessageBoxOptions[] = [];
/** How the user answers; the last answer holds for all later boxes. */
let answers: { response: number; checkboxChecked?: boolean }[] = [];
beforeAll(async () => {
  site = await startSite({ '/': '<title>主界面</title>', '/orders': '<title>订单</title>', '/greeting': "<script>alert('欢迎')</script>" });
  browser = await startTestBrowser(`${site.origin}/`);
  // The options are the last argument, since a window may precede them. With two or more answers
  // left the first is used up; a single one stays for later boxes.
  vi.spyOn(dialog, 'showMessageBox').mockImplementation(async (...given: unknown[]) => {
    shown.push(given.at(-1) as MessageBoxOptions);
    return { checkboxChecked: false, ...(answers.length > 1 ? answers.shift()! : answers[0]) };
  });
});
// Emptied in place, because the mock pushes to this same array. The answers aren't reset, so a
// test that expects boxes sets its own.
beforeEach(() => {
  shown.length = 0;
});
afterAll(async () => {
  browser.close();
  await site.close();
  rmSync(userDataDir, { recursive: true, force: true });
});

async function openOrders() {
  await browser.ask(browserBridge.newTab, `${site.origin}/orders`);
  const page = browser.browserView.getActiveWebContents()!;
  await expect.poll(() => page.getTitle()).toBe('订单');
  return { page, see: (code: string) => page.executeJavaScript(code) };
}
/**
 * Each call builds the answers anew from the folder, so whatever one run knows of an earlier one
 * must have been stored there.
 */
const run = (isAttended: boolean, { task = 's-1', userId = 'lin', signal = new AbortController().signal } = {}) =>
  createDialogAnswers({ userDataDir, account: () => ({ enterpriseId: 'e-1', userId }), log() {} })({ task, isAttended, signal });

test('a user who silences a series of dialogs is asked again after using the page', async () => {
  const { page, see } = await openOrders();
  answers = [{ response: 0 }, { response: 0, checkboxChecked: true }, { response: 0 }];
  // The second box from the same site offers the checkbox, and ticking it silences the site: 三 and
  // 四 are refused without a box, which leaves the third answer for 保存？.
  expect(await see("[confirm('一'), confirm('二'), confirm('三'), confirm('四')]")).toEqual([true, true, false, false]);
  page.sendInputEvent({ type: 'mouseDown', x: 5, y: 5, button: 'left', clickCount: 1 });
  page.sendInputEvent({ type: 'mouseUp', x: 5, y: 5, button: 'left', clickCount: 1 });
  // The click may arrive after the script runs. Until then the site is still silenced and confirm
  // gives false without a box, so asking repeatedly doesn't disturb the list.
  await expect.poll(() => see("confirm('保存？')")).toBe(true);
  expect(shown.map(({ message, buttons, checkboxLabel }) => [message, buttons, Boolean(checkboxLabel)])).toEqual([
    ['一', ['确定', '取消'], false],
    ['二', ['确定', '取消'], true],
    ['保存？', ['确定', '取消'], false],
  ]);
});

test('the user of a run answers a question once, for later rows and runs too', async () => {
  const { page, see } = await openOrders();
  const first = run(true);
  first.follow(page);
  // Two answers serve four questions: the second order differs from the first only in its number
  // and amount and reuses the acceptance, and the second 打印？ reuses the refusal.
  answers = [{ response: 0 }, { response: 1 }];
  expect(
    await see("[confirm('提交订单 SF001，共 1,299.00 元？'), confirm('提交订单 SF002，共 5 元？'), confirm('打印？'), confirm('打印？')]"),
  ).toEqual([true, true, false, false]);
  expect(shown.map(({ message }) => message)).toEqual(['提交订单 SF001，共 1,299.00 元？', '打印？']);
  expect(first.take('questions').map(({ text, answer }) => [text, answer])).toEqual([
    ['提交订单 SF001，共 1,299.00 元？', 'accepted'],
    ['提交订单 SF002，共 5 元？', 'accepted'],
    ['打印？', 'refused'],
    ['打印？', 'refused'],
  ]);
  first.end();

  const unattended = run(false);
  unattended.follow(page);
  // Nobody is there to ask, so no box appears: known answers are applied, and the unknown confirm
  // and prompt are refused, which the page sees as false and null.
  expect(await see("[confirm('提交订单 SF003，共 7 元？'), confirm('打印？'), confirm('删除？'), prompt('原因？')]")).toEqual([
    true,
    false,
    false,
    null,
  ]);
  expect(unattended.take('questions').map(({ answer }) => answer)).toEqual(['accepted', 'refused', 'unknown', 'unknown']);
  unattended.end();
  expect(shown).toHaveLength(2);

  const later = run(true);
  later.follow(page);
  answers = [{ response: 0 }];
  expect(await see("confirm('打印？')")).toBe(true); // a refusal by mistake can be put right
  later.end();
  expect(shown).toHaveLength(3);
});

test('an answer counts only for its task and its user; one from before that, only where nobody can be asked', async () => {
  const { page, see } = await openOrders();
  // This older key covers kind, site and text but neither task nor user. It holds 0 where the
  // question below has 3, and must still match it.
  const old = createHash('sha256')
    .update(JSON.stringify(['confirm', site.origin, '作废 0 张发票？']))
    .digest('base64url');
  writeFileSync(join(userDataDir, 'browser-dialog-answers.json'), JSON.stringify({ [old]: true }));
  const answerOf = async (question: string, ...given: Parameters<typeof run>) => {
    const dialogs = run(...given);
    dialogs.follow(page);
    await see(`confirm('${question}')`);
    dialogs.end();
    return dialogs.take('questions')[0].answer;
  };
  // Only three of the nine calls show a box, namely the attended ones. The refusal of 作废 3 张发票？
  // then outweighs the older acceptance, and an answer given without a task isn't reused.
  answers = [{ response: 0 }, { response: 1 }, { response: 0 }];
  expect([
    await answerOf('确定提交 1 条？', true),
    await answerOf('确定提交 500 条？', false),
    await answerOf('确定提交 500 条？', false, { task: 's-2' }),
    await answerOf('确定提交 500 条？', false, { userId: 'chen' }),
    await answerOf('作废 3 张发票？', false),
    await answerOf('作废 3 张发票？', true),
    await answerOf('作废 3 张发票？', false),
    await answerOf('打开？', true, { task: '' }),
    await answerOf('打开？', false, { task: '' }),
  ]).toEqual(['accepted', 'accepted', 'unknown', 'unknown', 'accepted', 'refused', 'refused', 'accepted', 'unknown']);
});

test('a run waits for its user, reads the alerts of the windows that its page opens, and leaves no question behind', async () => {
  const { page, see } = await openOrders();
  const stop = new AbortController();
  const dialogs = run(true, { signal: stop.signal });
  dialogs.follow(page);
  // The new window has no answerer of its own, so its alert reaches the run through its opener.
  // With void, the script doesn't return a window object, which couldn't be passed back.
  await see("void open('/greeting')");
  await expect.poll(() => dialogs.take('notices').map(({ kind, text }) => [kind, text])).toEqual([['alert', '欢迎']]);

  vi.mocked(dialog.showMessageBox).mockImplementationOnce(
    (...given: unknown[]) =>
      new Promise(done => {
        // The box stays open until its signal is aborted, and then reports the cancel button, just
        // as a user's refusal would.
        const { signal } = given.at(-1) as MessageBoxOptions;
        signal!.addEventListener('abort', () => done({ response: 1, checkboxChecked: false }));
      }),
  );
  const asked = see("confirm('清空？')");
  await expect.poll(() => dialogClosed(page) !== undefined).toBe(true);
  const shownAt = Date.now();
  // Lets the clock move on by at least 1 ms, or the waiting time could be measured as zero.
  await expect.poll(Date.now).toBeGreaterThan(shownAt);
  stop.abort();
  expect(await asked).toBe(false);
  expect(dialogClosed(page)).toBeUndefined();
  expect(dialogs.waitedMs()).toBeGreaterThan(0);
  dialogs.end();
  // The aborted box also gave response 1, so a run that stored it would answer refused here
  // instead of unknown.
  const next = run(false);
  next.follow(page);
  await see("confirm('清空？')");
  expect(next.take('questions')).toMatchObject([{ answer: 'unknown' }]); // nobody has answered it
  next.end();
});
