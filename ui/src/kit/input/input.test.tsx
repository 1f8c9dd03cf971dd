import { useRef, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, render, until, userEvent } from '../../testing/render';
import { type DropPlace, moveKey } from './moveKey';
import { useDragReorder } from './useDragReorder';
import { useWindowShortcut } from './windowHooks';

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
const order = () => [...document.querySelectorAll('[data-drag-item]')].map(item => item.textContent).join('');

test('entries are moved by dragging and by keys, never to a refused place', async () => {
  const onDrop = vi.fn();
  render(<List onDrop={onDrop} />);
  const handle = (key: string) => page.getByRole('button', { name: `拖动${key}` });
  await userEvent.dragAndDrop(handle('C'), handle('A'), { targetPosition: { x: 2, y: 2 } });
  await until(() => order() === 'CAB');
  await userEvent.dragAndDrop(handle('A'), handle('C'));
  expect(onDrop.mock.calls).toEqual([['C', 'A']]);

  (handle('A').element() as HTMLElement).focus();
  await userEvent.keyboard('{Alt>}{ArrowDown}{/Alt}');
  await until(() => order() === 'CBA');
  expect(document.activeElement).toBe(handle('A').element());
  await userEvent.keyboard('{Alt>}{ArrowUp}{/Alt}{Alt>}{ArrowUp}{/Alt}');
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
  await userEvent.keyboard('{Enter}{Control>}{Enter}{/Control}');
  expect(run.mock.calls).toEqual([['shown']]);
});
