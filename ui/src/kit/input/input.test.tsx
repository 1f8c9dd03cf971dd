/*
 * Checks reordering, window shortcuts and mouse clicks in a real browser, since they depend on
 * layout, focus and native event order. The table for `moveKey` is pure; the drag tests feed the
 * same function from `useDragReorder` through a small list and read the result back from the DOM.
 * The click test sends mouse input through the browser's debugging protocol, so that the browser
 * itself decides whether a click follows. Rendering and native events settle later, hence the
 * waits between steps.
 */
import { useRef, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { page, render, until, userEvent } from '../../testing/render';
import { type DropPlace, moveKey } from './moveKey';
import { useDragReorder } from './useDragReorder';
import { useWindowShortcut } from './windowHooks';

// For A on C, 'there' inserts at C's old index 2 in the remaining BCD and gives BCAD, while
// 'before' uses C's index 1 in that rest and gives BACD. Equal or unknown keys leave the order
// alone.
test.each<[dragged: string, target: string, place: DropPlace, order: string]>([
  ['A', 'C', 'there', 'BCAD'],
  ['D', 'B', 'there', 'ADBC'],
  ['A', 'C', 'before', 'BACD'],
  ['A', 'C', 'after', 'BCAD'],
  ['D', 'A', 'before', 'DABC'],
  ['A', 'A', 'after', 'ABCD'],
  ['X', 'A', 'there', 'ABCD'],
])('%s dropped on %s (%s) gives %s', (dragged, target, place, order) =>
  expect(moveKey([...'ABCD'], dragged, target, place).join('')).toBe(order),
);

function List({ onDrop }: { onDrop?(dragged: string, target: string): void }) {
  const [keys, setKeys] = useState([...'ABC']);
  const drag = useDragReorder({
    type: 'application/x-list',
    halves: true,
    // C refuses others as a target but can itself be dragged, so one list covers both outcomes.
    accepts: (_, target) => target !== 'C',
    onDrop: (dragged, target, place) => {
      onDrop?.(dragged, target);
      setKeys(old => moveKey(old, dragged, target, place));
    },
  });
  return keys.map(key => (
    <div key={key} {...drag.item(key)} style={{ height: 40 }}>
      <button type="button" {...drag.handle(key)} aria-label={`拖动${key}`}>
        {key}
      </button>
    </div>
  ));
}
/**
 * Reads the order from the DOM: the button's text is the key, and its label isn't part of
 * `textContent`.
 */
const order = () => [...document.querySelectorAll('[data-drag-item]')].map(item => item.textContent).join('');

test('entries are moved by dragging and by keys, never to a refused place', async () => {
  const onDrop = vi.fn();
  render(<List onDrop={onDrop} />);
  const handle = (key: string) => page.getByRole('button', { name: `拖动${key}` });
  // Two pixels from the top is in the upper half of A's row, so C lands before A.
  await userEvent.dragAndDrop(handle('C'), handle('A'), { targetPosition: { x: 2, y: 2 } });
  await until(() => order() === 'CAB');
  await userEvent.dragAndDrop(handle('A'), handle('C'));
  // Still only the first drop: C refused A, so the callback wasn't reached.
  expect(onDrop.mock.calls).toEqual([['C', 'A']]);

  (handle('A').element() as HTMLElement).focus();
  await userEvent.keyboard('{Alt>}{ArrowDown}{/Alt}');
  await until(() => order() === 'CBA');
  // The row moved in the DOM, yet its handle must keep the focus, or the next key press would go
  // nowhere.
  expect(document.activeElement).toBe(handle('A').element());
  // The first press takes CBA to CAB; the second finds only C above A, which refuses, so the order
  // stays.
  await userEvent.keyboard('{Alt>}{ArrowUp}{/Alt}{Alt>}{ArrowUp}{/Alt}');
  await until(() => order() === 'CAB');
});

test('a quick drag, over before the page is drawn again, moves its entry too', async () => {
  render(<List />);
  await until(() => order() === 'ABC');
  const dataTransfer = new DataTransfer();
  // Dispatched in one go, the events leave no time for the timer that sets the `dragged` state;
  // the drag must be known from the ref alone.
  const fire = (type: string, key: string) => {
    const event = new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer });
    page
      .getByRole('button', { name: `拖动${key}` })
      .element()
      .dispatchEvent(event);
    return event.defaultPrevented;
  };
  fire('dragstart', 'C');
  expect(fire('dragenter', 'A'), 'the browser drops only where the last event was accepted').toBe(true);
  fire('drop', 'A');
  await until(() => order() === 'CAB');
});

test('a shortcut belongs to the panel that is on screen', async () => {
  const run = vi.fn();
  const Panel = ({ name }: { name: string }) => {
    const panel = useRef<HTMLDivElement>(null);
    useWindowShortcut(panel, 'ctrl+enter', () => run(name));
    return <div ref={panel}>{name}</div>;
  };
  render(
    <>
      <Panel name="shown" />
      <div style={{ display: 'none' }}>
        <Panel name="in a hidden tab" />
      </div>
      <div aria-hidden="true">
        <Panel name="below a dialog" />
      </div>
    </>,
  );
  await expect.element(page.getByText('shown')).toBeVisible();
  // The plain Enter must not count, as the shortcut requires Ctrl; a single call proves that and
  // the silence of both hidden panels.
  await userEvent.keyboard('{Enter}{Control>}{Enter}{/Control}');
  expect(run.mock.calls).toEqual([['shown']]);
});

test('a shortcut works from the moment at which its panel appears', async () => {
  const run = vi.fn();
  const Panel = () => {
    const panel = useRef<HTMLDivElement>(null);
    useWindowShortcut(panel, 'alt+n', run);
    return <div ref={panel} data-panel="" />;
  };
  // The observer's callback runs right after the DOM change, so the key arrives at the earliest
  // moment; a listener added in a later, passive effect could miss it.
  const appeared = new Promise<void>(done => {
    const observer = new MutationObserver(() => {
      if (!document.querySelector('[data-panel]')) return;
      observer.disconnect();
      window.dispatchEvent(new KeyboardEvent('keydown', { key: 'n', altKey: true }));
      done();
    });
    observer.observe(document.body, { childList: true, subtree: true });
  });
  render(<Panel />);
  await appeared;
  expect(run).toHaveBeenCalledOnce();
});

/** The mouse at the middle of an element, or `by` pixels to its right. */
function mouseAt(element: Element) {
  // Measured once, before the row changes, so the release hits the old place even if the button
  // has moved.
  const { left, top, width, height } = element.getBoundingClientRect();
  // The browser shows the test's page at a smaller scale.
  const scale = window.frameElement!.getBoundingClientRect().width / innerWidth;
  const input = cdp() as unknown as { send(method: string, parameters: object): Promise<unknown> };
  return (type: 'mousePressed' | 'mouseReleased', by = 0) => {
    const [x, y] = [(left + width / 2 + by) * scale, (top + height / 2) * scale];
    return input.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
  };
}

interface RowState {
  above?: number;
  text?: string;
  disabled?: boolean;
  covered?: boolean;
}

// Moving by 40 pixels takes the 30-pixel-high button out from under the pointer. Releasing 400
// pixels to the right is beyond the 300-pixel row too, so neither may react.
test.each<[meanwhile: string, state: RowState, presses: number, releasedBy?: number]>([
  ['nothing happens', {}, 1],
  ['the button moves', { above: 40 }, 1],
  ['its text is replaced', { text: '提交' }, 1],
  ['it moves, and its text is replaced', { above: 40, text: '提交' }, 1],
  ['it moves, and so does the mouse', { above: 40 }, 0, 400],
  ['it moves and is disabled', { above: 40, disabled: true }, 0],
  ['it moves and is covered by a dialog', { above: 40, covered: true }, 0],
])('a button gets the click of its press, and what is around it gets none, if meanwhile %s', async (_, state, presses, releasedBy) => {
  const [press, open] = [vi.fn(), vi.fn()];
  // The text's key makes React replace the pressed `<b>` instead of updating it. The button stops
  // its own clicks, so any call of `open` comes from a click that landed on the row.
  const Row = ({ above = 0, text = '保存', disabled, covered }: RowState) => (
    // biome-ignore lint/a11y: only the mouse matters here
    <div data-above={above} inert={covered} onClick={open} style={{ width: 300, paddingTop: above }}>
      <button type="button" disabled={disabled} style={{ width: 100, height: 30 }} onClick={event => press(event.stopPropagation())}>
        <b key={text}>{text}</b>
      </button>
    </div>
  );
  const { rerender } = render(<Row />);
  await expect.element(page.getByRole('button')).toBeVisible();
  const mouse = mouseAt(page.getByRole('button').element());
  await mouse('mousePressed');
  rerender(<Row {...state} />);
  // The new state must be in the DOM before the release, or the browser would see an ordinary
  // click.
  await until(() => document.querySelector(`[data-above="${state.above ?? 0}"]`)?.textContent === (state.text ?? '保存'));
  await mouse('mouseReleased', releasedBy);
  await new Promise(done => setTimeout(done)); // a click that was lost comes in a task of its own
  expect([press.mock.calls.length, open.mock.calls.length]).toEqual([presses, 0]);
});
