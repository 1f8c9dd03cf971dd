import type { WebContents } from 'electron';
import { expect, test } from 'vitest';
import { attachDebugger } from './withDebugger';

function createPage() {
  let attached = false;
  const port = { isAttached: () => attached, attach: () => void (attached = true), detach: () => void (attached = false) };
  return { debugger: port, isDestroyed: () => false } as unknown as WebContents;
}

test('a debugger stays attached until its last user gives it back, and one that something else has attached always does', () => {
  const page = createPage();
  const [first, second] = [attachDebugger(page), attachDebugger(page)];
  first();
  first();
  expect(page.debugger.isAttached()).toBe(true);
  second();
  expect(page.debugger.isAttached()).toBe(false);

  page.debugger.attach();
  attachDebugger(page)();
  expect(page.debugger.isAttached()).toBe(true);
});
