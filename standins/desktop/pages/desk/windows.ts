/*
 * Keeps one frame element per window of the desk and redraws it from each new list of windows,
 * whose order sets the stacking. Two maps keyed by window id tie this together: one holds the
 * frames, which outlast a redraw, the other the latest window data, which the mouse handlers read.
 * Presses on the title bar, on a grip at the edge or through the returned drag function share one
 * routine, which moves the frame at once and sends the new bounds over the link. While a window is
 * held this way, redraws leave its position alone.
 */
import type { Desk, DrawnWindow } from '../../desk/deskMessages';
import { make, px } from './dom';
import type { Link } from './link';
import type { Screens } from './screens';

const edges = ['n', 's', 'w', 'e', 'nw', 'ne', 'sw', 'se'];

/** Draws the windows with their frames, in stacking order; the user can move and resize them. */
export function createWindows(link: Link, screens: Screens, desktop: HTMLElement, scale: () => number) {
  const frames = new Map<number, HTMLElement>();
  const known = new Map<number, DrawnWindow>();
  // Id of the window that the mouse is moving or resizing. While it is set, update doesn't place
  // that frame, because bounds arriving from the application may be older than the mouse and would
  // pull the frame back.
  let held: number | undefined;

  /** Follows the mouse until its button is released; the drawn window moves immediately, and the application is updated in steps. */
  function follow(id: number, edge: string, startX: number, startY: number) {
    const window = known.get(id);
    const frame = frames.get(id);
    if (!window || !frame || window.fullscreen || window.maximized) return;
    const start = window.bounds;
    // The window's own minimum applies, but a frame never gets narrower than 120 or lower than 60
    // by dragging an edge.
    const [minWidth, minHeight] = [Math.max(120, window.least[0]), Math.max(60, window.least[1])];
    let planned = false;
    let bounds = start;
    held = id;
    const move = (event: PointerEvent) => {
      // Mouse distances are in page pixels, bounds in desktop units: at a scale of 0.5, moving 10
      // pixels shifts the window by 20.
      const x = (event.clientX - startX) / scale();
      const y = (event.clientY - startY) / scale();
      // Dragging a west or north edge grows the window against the mouse's direction, and the
      // opposite edge must stay put. With x 100, width 300 and the west edge pulled right by 250,
      // the width would be 50, is raised to 120, and x becomes 100 + 300 - 120 = 280, so the right
      // edge stays at 400. An empty edge means a move, which keeps the size and stops at the top
      // of the desktop.
      const width = edge.includes('e') ? start.width + x : edge.includes('w') ? start.width - x : start.width;
      const height = edge.includes('s') ? start.height + y : edge.includes('n') ? start.height - y : start.height;
      const size = { width: edge ? Math.max(minWidth, width) : width, height: edge ? Math.max(minHeight, height) : height };
      bounds = {
        x: Math.round(edge === '' ? start.x + x : edge.includes('w') ? start.x + start.width - size.width : start.x),
        y: Math.round(edge === '' ? Math.max(0, start.y + y) : edge.includes('n') ? start.y + start.height - size.height : start.y),
        width: Math.round(size.width),
        height: Math.round(size.height),
      };
      place(frame, bounds);
      // At most one message is sent per 50 ms. The timer reads the bounds when it fires, so it
      // sends the newest ones, even if the button was released meanwhile.
      if (planned) return;
      planned = true;
      setTimeout(() => {
        planned = false;
        link.send({ do: 'place', window: id, bounds });
      }, 50);
    };
    const end = () => {
      held = undefined;
      // The capture flag must match the one used for adding, or the listeners would stay.
      removeEventListener('pointermove', move, true);
      removeEventListener('pointerup', end, true);
    };
    addEventListener('pointermove', move, true);
    addEventListener('pointerup', end, true);
  }

  function build(window: DrawnWindow): HTMLElement {
    const { id } = window;
    const act = (action: 'minimize' | 'maximize' | 'close') => () => link.send({ do: 'window', window: id, action });
    // A press on a button stops here; otherwise the title bar would take it as the start of a
    // drag.
    const button = (text: string, title: string, action: 'minimize' | 'maximize' | 'close') =>
      make('button', { className: action, title, onclick: act(action), onpointerdown: event => event.stopPropagation() }, text);
    const bar = make(
      'header',
      {
        onpointerdown: event => {
          link.send({ do: 'window', window: id, action: 'focus' });
          follow(id, '', event.clientX, event.clientY);
        },
        ondblclick: () => {
          // Looks the window up again, since the object given to build is only its state at the
          // first drawing.
          if (known.get(id)?.can.maximize) link.send({ do: 'window', window: id, action: 'maximize' });
        },
      },
      make('span'),
      button('—', '最小化', 'minimize'),
      button('□', '最大化', 'maximize'),
      button('×', '关闭', 'close'),
    );
    const grips = edges.map(edge =>
      make('i', { className: `edge ${edge}`, onpointerdown: event => follow(id, edge, event.clientX, event.clientY) }),
    );
    const frame = make('section', { className: 'window' }, bar, make('div', { className: 'content' }), ...grips);
    frame.dataset.id = String(id);
    return frame;
  }

  function update(frame: HTMLElement, window: DrawnWindow, order: number) {
    const { bounds, bar, can } = window;
    if (held !== window.id) place(frame, bounds);
    frame.hidden = !window.visible;
    frame.style.zIndex = String(order);
    frame.classList.toggle('focused', window.focused);
    frame.classList.toggle('rounded', window.rounded && !window.maximized && !window.fullscreen);
    frame.classList.toggle('fixed', !can.resize || window.maximized || window.fullscreen);
    const header = frame.querySelector('header')!;
    header.style.height = px(bar);
    header.hidden = bar === 0;
    header.querySelector('span')!.textContent = window.title;
    for (const action of ['minimize', 'maximize', 'close'] as const) header.querySelector<HTMLElement>(`.${action}`)!.hidden = !can[action];
    const content = frame.querySelector<HTMLElement>('.content')!;
    content.style.background = window.background;
    const pages = window.surfaces.map(({ page, bounds: at, radius }) => {
      const canvas = screens.of(page);
      Object.assign(canvas.style, { left: px(at.x), top: px(at.y), width: px(at.width), height: px(at.height), borderRadius: px(radius) });
      return canvas;
    });
    // The canvases are put in again only if their order or number changed. The length check
    // catches leftovers: children A, B against pages A would pass the first test.
    if (pages.some((page, at) => content.children[at] !== page) || content.children.length !== pages.length)
      content.replaceChildren(...pages);
  }

  return {
    show({ windows }: Desk) {
      // Filled anew each time, so that afterwards a frame whose id is missing here belongs to a
      // window that is gone.
      known.clear();
      for (const [order, window] of windows.entries()) {
        known.set(window.id, window);
        let frame = frames.get(window.id);
        if (!frame) {
          frames.set(window.id, (frame = build(window)));
          desktop.append(frame);
        }
        update(frame, window, order + 1);
      }
      for (const [id, frame] of frames) {
        if (known.has(id)) continue;
        frame.remove();
        frames.delete(id);
      }
      // Pages of hidden windows are in the set too, because it is built from the whole list.
      screens.keep(new Set(windows.flatMap(({ surfaces }) => surfaces.map(({ page }) => page))));
    },
    drag: (id: number, x: number, y: number) => follow(id, '', x, y),
  };
}

function place(frame: HTMLElement, { x, y, width, height }: DrawnWindow['bounds']) {
  Object.assign(frame.style, { transform: `translate(${x}px, ${y}px)`, width: px(width), height: px(height) });
}
