/*
 * Runs the freeze on fake timers with invented pages and checks the order of its effects. Calls to
 * arrange and push land in one list, so a test can tell whether the picture came before the view
 * went. Each test has its own freeze, so request numbers start at 1.
 */
import type { WebContents } from 'electron';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createOverlayFreeze } from './overlayFreeze';

const picture = { isEmpty: () => false, toJPEG: () => Buffer.from('picture') };

function setUp() {
  const events: string[] = [];
  const pageOf = (name: string) => ({ name, capturePage: vi.fn(async () => picture) });
  let shown = pageOf('tab');
  const freeze = createOverlayFreeze({
    shown: () => ({ contents: shown as unknown as WebContents, owner: shown.name }),
    arrange: () => events.push(freeze.isDetached() ? 'detached' : 'attached'),
    focusHost: () => {},
    push({ frozen, requestId, owner }) {
      events.push(frozen ? `picture ${requestId} of ${owner}` : 'no picture');
    },
  });
  return { freeze, events, page: shown, show: (name: string) => (shown = pageOf(name)) };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the screenshot is shown before the view is removed, and the view is restored before the screenshot is removed', async () => {
  const { freeze, events } = setUp();
  const frozen = freeze.setFrozen(true, 'teach');
  // This call finds the first attempt under way and waits for it, so two reasons yield one
  // picture.
  const alsoFrozen = freeze.setFrozen(true, 'shell');
  await vi.advanceTimersByTimeAsync(100);
  expect(freeze.painted(7)).toBe(false);
  expect(freeze.painted(1)).toBe(true);
  await Promise.all([frozen, alsoFrozen]);
  await freeze.setFrozen(false, 'teach');
  await vi.advanceTimersByTimeAsync(1000);
  expect(events).toEqual(['picture 1 of tab', 'detached']);
  await freeze.setFrozen(false, 'shell');
  // The view returns 220 ms after the last reason is gone: nothing has happened at 219 ms, and the
  // picture goes 90 ms after the view is back.
  await vi.advanceTimersByTimeAsync(219);
  expect(events).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(1);
  await vi.advanceTimersByTimeAsync(90);
  expect(events.slice(2)).toEqual(['attached', 'no picture']);
});

test.each([
  ['a dialog takes precedence over a page without a screenshot', 'browser-dialog:teach', ['detached']],
  ['for other reasons such a page stays', 'teach', []],
])('%s', async (_behaviour, reason, expected) => {
  const { freeze, events, page } = setUp();
  // The capture never settles, so the 800 ms limit ends it without an image, and the reason alone
  // decides whether the view goes.
  page.capturePage.mockReturnValue(new Promise(() => {}));
  const frozen = freeze.setFrozen(true, reason);
  await vi.advanceTimersByTimeAsync(800);
  await frozen;
  expect(events).toEqual(expected);
});

test('a screenshot that is never displayed is withdrawn', async () => {
  const { freeze, events } = setUp();
  const frozen = freeze.setFrozen(true, 'shell');
  await vi.advanceTimersByTimeAsync(600);
  await frozen;
  expect(events).toEqual(['picture 1 of tab', 'no picture', 'detached']);
});

test('a dialog that closes at once leaves the page as it was', async () => {
  const { freeze, events } = setUp();
  const frozen = freeze.setFrozen(true);
  await freeze.setFrozen(false);
  await frozen;
  // The thaw still runs and arranges the views, so the list isn't empty; it must only lack a
  // detached entry.
  await vi.advanceTimersByTimeAsync(1000);
  expect(freeze.isDetached()).toBe(false);
  expect(events).not.toContain('detached');
});

test('another page under the dialog gets a screenshot of its own', async () => {
  const { freeze, events, show } = setUp();
  const frozen = freeze.setFrozen(true, 'shell');
  // Lets the capture settle first, because painted returns false until a picture has been pushed.
  await vi.advanceTimersByTimeAsync(1);
  freeze.painted(1);
  await frozen;
  show('nav:crm');
  freeze.pageChanged();
  await vi.advanceTimersByTimeAsync(1);
  expect(events).toEqual(['picture 1 of tab', 'detached', 'picture 2 of nav:crm']);
});
