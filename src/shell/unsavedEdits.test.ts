/*
 * Checks when quitting, updating or reloading asks the user first, and what follows the answer.
 * `typedIn` builds the guard with a fixed answer and logs its effects in `calls` and the
 * questions' details in `asked`. Answers arrive asynchronously, so the tests that quit or reload
 * wait for `settled` before they read these lists.
 */
import { EventEmitter } from 'node:events';
import type { WebContents } from 'electron';
import { expect, test } from 'vitest';
import { createUnsavedEdits } from './unsavedEdits';

function typedIn(answer: boolean, work: string[] = [], pages?: string[]) {
  const calls: string[] = [];
  const asked: string[] = [];
  const call = (name: string) => () => void calls.push(name);
  // Replaced during `createUnsavedEdits`, which registers its listener at once; calling it then
  // acts as the page reporting its edits.
  let report: (unsaved: boolean) => void = () => {};
  const guard = createUnsavedEdits({
    ipc: { listen: (_method: unknown, listener: unknown) => void (report = listener as typeof report) } as never,
    mainWindow: { get: () => undefined, show: call('show') },
    workToStop: () => work,
    unsavedPages: () => pages && Promise.resolve(pages),
    ask: async (_window, { detail }) => {
      asked.push(detail);
      return answer;
    },
  });
  const page = Object.assign(new EventEmitter(), { reload: call('reload') });
  guard.guardReload(page as unknown as WebContents);
  // Edits are reported only if neither work nor pages were given, so that a test starts with one
  // reason to ask. An empty list of pages counts as given.
  report(work.length === 0 && !pages);
  const event = { preventDefault: call('prevented') };
  return {
    calls,
    asked,
    page,
    event,
    mayQuit: () => guard.mayQuit(call('quit')),
    quitAfter: guard.quitAfter,
    type: () => report(true),
    // `setImmediate` fires after the pending promise callbacks, by which time the answer has been
    // handled.
    settled: () => new Promise(resolve => setImmediate(resolve)),
  };
}

test('quitting waits for the answer and starts again only if the edits may be discarded', async () => {
  const kept = typedIn(false);
  expect(kept.mayQuit()).toBe(false);
  await kept.settled();
  expect(kept.calls).toEqual(['show']);

  const discarded = typedIn(true);
  // The second attempt comes while the question is open and counts as refused, so there is one
  // `show` and one `quit`.
  expect([discarded.mayQuit(), discarded.mayQuit()]).toEqual([false, false]);
  await discarded.settled();
  expect(discarded.calls).toEqual(['show', 'quit']);
  expect(discarded.mayQuit()).toBe(true);
});

test('quitting names the work that it stops, which may still run when quitting starts again', async () => {
  const { calls, asked, mayQuit, settled } = typedIn(true, ['AI 编程任务', '应用预览']);
  expect(mayQuit()).toBe(false);
  await settled();
  expect([asked, calls]).toEqual([['正在进行：AI 编程任务、应用预览。退出后会停止。'], ['show', 'quit']]);
  // The work is still listed, but the earlier agreement covers it.
  expect(mayQuit()).toBe(true);
});

test.each([
  ['nothing to keep', [], []],
  ['something to keep', ['写邮件', '报销单'], ['“写邮件”、“报销单”上填写的内容可能还没有保存，退出后会丢失。']],
])('quitting waits for the web pages, which have %s', async (_what, pages, questions) => {
  const { calls, asked, mayQuit, settled } = typedIn(true, [], pages);
  // Even with nothing to keep the first attempt returns false, because the pages' reply is a
  // promise; `quit` then follows without a question.
  expect(mayQuit()).toBe(false);
  await settled();
  expect([asked, calls.at(-1)]).toEqual([questions, 'quit']);
  expect(mayQuit()).toBe(true);
});

test('an update begins only if the work may be stopped, and quits without asking again unless it fails', async () => {
  const kept = typedIn(false, ['AI 编程任务']);
  expect(await kept.quitAfter(async () => kept.calls.push('install'))).toBe(undefined);
  expect(kept.calls).toEqual(['show']);

  const stopped = typedIn(true, ['AI 编程任务']);
  // Typing after the agreement must not stop the update: `mayQuit` returns true and forgets the
  // edits, so the page's objection to unloading is overridden without another question.
  const typeAndQuit = async () => {
    stopped.type();
    return stopped.mayQuit();
  };
  expect(await stopped.quitAfter(typeAndQuit)).toBe(true);
  stopped.page.emit('will-prevent-unload', stopped.event);
  expect(stopped.calls).toEqual(['show', 'prevented']);
  await expect(stopped.quitAfter(() => Promise.reject(new Error('damaged')))).rejects.toThrow('damaged');
  // The failure ends the leaving state, and `quitAfter` keeps no lasting agreement, so the running
  // work is asked about again.
  expect(stopped.mayQuit()).toBe(false);
});

test('a reload that the page prevented is repeated after the confirmation; a new page has no edits', async () => {
  const { calls, page, event, mayQuit, settled } = typedIn(true);
  page.emit('will-prevent-unload', event);
  await settled();
  expect(calls).toEqual(['show', 'reload']);
  // The confirmed reload makes the page object once more. The edits are already given up, so this
  // time the event is prevented, which lets the page unload.
  page.emit('will-prevent-unload', event);
  expect(calls).toEqual(['show', 'reload', 'prevented']);
  page.emit('did-navigate');
  expect(mayQuit()).toBe(true);
});
