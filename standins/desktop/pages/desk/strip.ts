/*
 * Draws the window buttons, tray icons, notifications, tray menus and balloons from the latest
 * desk message. The containers are made once, and each show replaces their whole content, so
 * nothing is remembered between updates. Clicks change nothing here: they send a message, and the
 * result appears with a later desk. Trays and notifications are identified by their position in
 * the desk's lists.
 */
import type { Desk } from '../../desk/deskMessages';
import { make, px } from './dom';
import type { Link } from './link';

/** The strip at the bottom edge: a button for each window, the tray icons, and notifications above it. */
export function createStrip(link: Link, desktop: HTMLElement) {
  const windows = make('nav');
  const icons = make('div', { className: 'icons' });
  const strip = make('footer', { className: 'strip' }, windows, icons);
  const notes = make('aside');
  desktop.append(strip, notes);

  const note = (title: string, body: string, open: () => void, close: () => void) =>
    make(
      'article',
      { onclick: open },
      make('b', {}, title),
      make('p', {}, body),
      make(
        'button',
        {
          title: '关闭',
          onclick: event => {
            // The button lies inside the article, whose own click handler would otherwise open the
            // note as well.
            event.stopPropagation();
            close();
          },
        },
        '×',
      ),
    );

  const trayMenu = (labels: string[], tray: number) =>
    make(
      'menu',
      {
        className: 'choices',
        style: { right: '12px', bottom: notes.style.bottom },
        // Leaving the menu sends the message without a label, meaning that nothing was picked.
        onmouseleave: () => link.send({ do: 'trayMenu', tray }),
      },
      ...labels.map(label => make('button', { onclick: () => link.send({ do: 'trayMenu', tray, label }) }, label)),
    );

  return {
    show(desk: Desk) {
      strip.style.height = px(desk.trayHeight);
      // Must be set before the tray menus are built, as they copy this value. A tray height of 40
      // gives 52px.
      notes.style.bottom = px(desk.trayHeight + 12);
      // Sorting by id keeps each button in its place, whatever order the windows arrive in.
      windows.replaceChildren(
        ...desk.windows
          .filter(({ inTaskbar }) => inTaskbar)
          .toSorted((one, other) => one.id - other.id)
          .map(({ id, title, focused }) =>
            make(
              'button',
              {
                className: focused ? 'focused' : '',
                title,
                // Clicking the focused window's button minimizes it; any other is brought to the
                // front of the user's attention by focusing it.
                onclick: () => link.send({ do: 'window', window: id, action: focused ? 'minimize' : 'focus' }),
              },
              title,
            ),
          ),
      );
      icons.replaceChildren(
        ...desk.trays.map(({ icon, toolTip, bounds }, tray) => {
          // A browser fires two click events before a double-click, so the application receives
          // all three. Preventing the default keeps the browser's own context menu away.
          const press = (kind: 'click' | 'right-click' | 'double-click') => (event: Event) => {
            event.preventDefault();
            link.send({ do: 'tray', tray, kind });
          };
          // The strip starts at the desktop's left edge, so x is used as it is; the vertical
          // position comes from the styles.
          const style = { left: px(bounds.x), width: px(bounds.width), height: px(bounds.height) };
          return make(
            'button',
            { title: toolTip, style, onclick: press('click'), oncontextmenu: press('right-click'), ondblclick: press('double-click') },
            icon ? make('img', { src: icon, alt: toolTip }) : '●',
          );
        }),
      );
      // flatMap skips trays without a menu or balloon but still counts them: if only the second
      // tray has a menu, it is sent as tray 1. Filtering first would shift the numbers.
      notes.replaceChildren(
        ...desk.notifications.map(({ title, body }, at) =>
          note(
            title,
            body,
            () => link.send({ do: 'notification', at, open: true }),
            () => link.send({ do: 'notification', at, open: false }),
          ),
        ),
        ...desk.trays.flatMap(({ menu }, tray) => (menu ? [trayMenu(menu, tray)] : [])),
        ...desk.trays.flatMap(({ balloon }, tray) => {
          // A balloon has a single message, so clicking it and closing it do the same.
          const close = () => link.send({ do: 'balloon', tray });
          return balloon ? [note(balloon.title, balloon.content, close, close)] : [];
        }),
      );
    },
  };
}
