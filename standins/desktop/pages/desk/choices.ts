/*
 * Shows a field's options as a floating menu over the page's canvas and reports the user's pick.
 * The field's box comes in page pixels and is converted to tab pixels with the canvas's current
 * scale. The pick is sent as a signed number of steps from the selected option, not as an index. A
 * press outside the menu sends a choice without steps.
 */
import type { ToViewer } from '../../desk/deskMessages';
import { make, px } from './dom';
import type { Link } from './link';

/** Draws the list of a drop-down field, which doesn't appear in its page's picture. */
export function showChoices({ page, at, options, selected }: Extract<ToViewer, { do: 'choose' }>, canvas: HTMLCanvasElement, link: Link) {
  document.querySelector('.choices')?.remove();
  const { left, top, width } = canvas.getBoundingClientRect();
  // offsetWidth ignores the desktop's scaling, while the measured width includes it. A canvas 800
  // wide drawn at 400 gives 0.5, so a field at x 100 lies 50 from the canvas's left edge. A canvas
  // without a layout has width 0, hence the 1.
  const scale = width / (canvas.offsetWidth || 1);
  const choose = (steps?: number) => {
    list.remove();
    removeEventListener('pointerdown', outside, true);
    link.send({ do: 'choice', page, steps });
  };
  const outside = (event: Event) => {
    if (!list.contains(event.target as Node)) choose();
  };
  /** The page's own list skips disabled options. */
  const stepsTo = (option: number) => {
    // Holds the options strictly between the two. From 1 to 4 with option 2 disabled, options 2
    // and 3 lie between, one of them enabled, so the result is 1 + 1 = 2 steps; upwards it is
    // negative, and the selected option itself gives 0.
    const between = options.slice(Math.min(option, selected) + 1, Math.max(option, selected));
    return Math.sign(option - selected) * (between.filter(({ disabled }) => !disabled).length + 1);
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
          onclick: () => choose(stepsTo(option)),
        },
        text || ' ',
      ),
    ),
  );
  document.body.append(list);
  // The menu has a height only once it is in the document. One that would run past the tab's
  // bottom edge is moved up to leave 4 pixels.
  list.style.top = px(Math.min(list.offsetTop, innerHeight - list.offsetHeight - 4));
  addEventListener('pointerdown', outside, true);
}
