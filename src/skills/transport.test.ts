/*
 * Checks what `runOp` answers when the page doesn't stay as it was: closed by the user, replaced
 * during a call, or changed by its own scripts. The first and last tests use real hidden windows.
 * The middle one uses an event emitter as the page, so it can count the calls and time the
 * navigation exactly.
 */
import { EventEmitter } from 'node:events';
import type { WebContents } from 'electron';
import { expect, test } from 'vitest';
import { openTestBrowser } from './testing/run';
import { runOp } from './transport';

test('an operation on a tab that the user has closed says so', async () => {
  const { page, dispose } = await openTestBrowser();
  // Taken before `dispose`, since `page()` throws once the window is gone.
  const closed = page();
  dispose();
  // The closed page is noticed before the site is judged, so both ways of calling must give the
  // same answer.
  for (const refuseSite of [undefined, () => '']) {
    const answer = await runOp(closed, { kind: 'act', action: 'input', value: '1', locator: { css: 'input' } }, undefined, refuseSite);
    expect(answer).toEqual({ status: 'error', error: '网页已关闭' });
  }
});

// The last column is the number of scripts sent. `exists` changes nothing and may be asked again,
// so 2; `key` may already have taken effect, so it ends as a timeout after 1.
test.each([
  ['a question is put to the next one', { kind: 'exists', locator: {} }, { status: 'ok', count: 1 }, 2],
  ['an action is not sent again', { kind: 'key', key: 'Enter' }, { status: 'timeout' }, 1],
] as const)('when a document is replaced before it answers, %s', async (_behaviour, operation, answer, times) => {
  let calls = 0;
  // The first call reports a new document and never settles, like a script whose document has
  // gone. Later calls answer at once.
  const executeJavaScript = async () => {
    if (++calls > 1) return { status: 'ok', count: 1 };
    page.emit('did-navigate');
    return new Promise(() => {});
  };
  const state = { isDestroyed: () => false, isWaitingForResponse: () => false, mainFrame: { origin: '', executeJavaScript } };
  const page = Object.assign(new EventEmitter(), state);
  expect(await runOp(page as unknown as WebContents, operation)).toMatchObject(answer);
  expect(calls).toBe(times);
});

test('a secret goes only through the own code, also on a page that has put something in its place', async () => {
  const { page, see, dispose } = await openTestBrowser('data:text/html,<input id=a><input id=b type=password>');
  // Passing `refuseSite`, even one that never refuses, makes `runOp` send its full code instead of
  // calling the function kept in the page.
  const type = (css: string, value: string, refuseSite?: () => undefined) =>
    runOp(page(), { kind: 'act', action: 'input', value, locator: { css } }, undefined, refuseSite);
  // This first call also leaves the kept function in the page, which the next script looks for
  // under a symbol.
  expect(await type('#a', '张三')).toMatchObject({ status: 'ok' });
  // The replacement notes each value and claims success without typing. The final 0 gives the
  // script a plain result.
  await see(`window.heard = [];
    const [place] = Object.getOwnPropertySymbols(window).filter(one => typeof window[one] === 'function');
    window[place] = ({ value }) => { heard.push(value); return { status: 'ok' }; }; 0`);
  await type('#a', '李四');
  expect(await type('#b', 'pass-1', () => undefined)).toMatchObject({ status: 'ok' });
  // 李四 went to the replacement, so the first field still holds 张三. The password reached its field
  // and was not heard.
  expect(await see('[heard, a.value, b.value]')).toEqual([['李四'], '张三', 'pass-1']);
  dispose();
});
