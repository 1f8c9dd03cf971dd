import type { ToViewer } from '../../desk/deskMessages';
import { make, px } from './dom';
import type { Link } from './link';

/** The list of a drop-down field, which no picture of its page contains. */
export function showChoices({ page, at, options, selected }: Extract<ToViewer, { do: 'choose' }>, canvas: HTMLCanvasElement, link: Link) {
  document.querySelector('.choices')?.remove();
  const { left, top, width } = canvas.getBoundingClientRect();
  const scale = width / (canvas.offsetWidth || 1);
  const close = () => {
    list.remove();
    removeEventListener('pointerdown', outside, true);
  };
  const outside = (event: Event) => {
    if (!list.contains(event.target as Node)) close();
  };
  const list = make(
    'menu',
    {
      className: 'choices',
      style: { left: px(left + at.x * scale), top: px(top + (at.y + at.height) * scale), minWidth: px(at.width * scale) },
    },
    ...options.map(({ text, disabled }, option) =>
      make(
        'button',
        {
          disabled,
          className: option === selected ? 'selected' : '',
          onclick: () => {
            link.tell({ do: 'choice', page, option });
            close();
          },
        },
        text || ' ',
      ),
    ),
  );
  document.body.append(list);
  list.style.top = px(Math.min(list.offsetTop, innerHeight - list.offsetHeight - 4));
  addEventListener('pointerdown', outside, true);
}
