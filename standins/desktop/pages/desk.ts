// Draws the desktop in a browser tab and passes the user's input to the application.
import type { Desk, ToViewer } from '../desk/deskMessages';
import { showChoices } from './desk/choices';
import { createDialogs } from './desk/dialogs';
import { make, px } from './desk/dom';
import { createKeyboard } from './desk/keyboard';
import { connect } from './desk/link';
import { createScreens } from './desk/screens';
import { createStrip } from './desk/strip';
import { styles } from './desk/styles';
import { createWindows } from './desk/windows';

/**
 * The tab holds two siblings: the scaled desktop, and a notice that covers it while the connection
 * is closed. The notice starts hidden, so it doesn't flash up before the first connection.
 */
const desktop = make('div', { id: 'desktop' });
const ended = make('div', { id: 'ended', hidden: true }, '应用已退出');
document.head.append(make('style', {}, styles));
document.body.append(desktop, ended);

/**
 * Only a starting value until the first desk message brings the real size.
 */
let size = { width: 1440, height: 900 };
/**
 * Never above 1, so a large tab doesn't enlarge the desktop. With 1440 × 900, a tab of 720 × 900
 * gives min(1, 0.5, 1) = 0.5.
 */
const scale = () => Math.min(1, innerWidth / size.width, innerHeight / size.height);
/** Scales the desktop down to fit a small tab, and centres it in a large one. */
function fitTab() {
  // A tab of 1640 × 1000 keeps scale 1 and gets left = (1640 - 1440) / 2 = 100 and top = 50.
  const left = Math.max(0, (innerWidth - size.width * scale()) / 2);
  const top = Math.max(0, (innerHeight - size.height * scale()) / 2);
  Object.assign(desktop.style, {
    width: px(size.width),
    height: px(size.height),
    left: px(left),
    top: px(top),
    transform: `scale(${scale()})`,
  });
}
fitTab();

/**
 * The place of the latest press, in tab coordinates. A drag message arrives after a round trip,
 * when the pointer may have moved on, so windows.drag starts from here.
 */
let pressed = { x: 0, y: 0 };
// Listens in the capture phase, so the position is stored before an element's own handler runs or
// stops the event.
addEventListener('pointerdown', event => (pressed = { x: event.clientX, y: event.clientY }), true);

/**
 * The callbacks use constants declared further down. They run from socket events, which can't fire
 * until this script's synchronous part has finished.
 */
const link = connect({
  message: onMessage,
  picture: (page, jpeg) => void screens.draw(page, jpeg),
  // Runs on each connection, so a restarted application learns the tab's size again. On closing,
  // the report is dropped by send.
  state(open) {
    ended.hidden = open;
    reportViewport();
  },
});
const reportViewport = () => link.send({ do: 'room', width: innerWidth, height: innerHeight });
let resized: ReturnType<typeof setTimeout>;
addEventListener('resize', () => {
  fitTab();
  clearTimeout(resized);
  // The desktop is refitted at once, but the new size is reported only after 200 ms without
  // another resize.
  resized = setTimeout(reportViewport, 200);
});
/**
 * The order matters: the screens need the keyboard's focusAt, and the windows need the screens.
 */
const keyboard = createKeyboard(link, desktop);
const screens = createScreens(link, keyboard.focusAt);
const windows = createWindows(link, screens, desktop, scale);
const strip = createStrip(link, desktop);
const dialogs = createDialogs(link);
keyboard.takeBack();

function show(desk: Desk) {
  if (desk.size.width !== size.width || desk.size.height !== size.height) {
    size = desk.size;
    fitTab();
  }
  windows.show(desk);
  strip.show(desk);
  if (dialogs.show(desk.dialogs)) keyboard.takeBack();
  // The last focused window in the list names the tab. The fallback applies if no window is
  // focused; an empty title is kept.
  document.title = desk.windows.findLast(({ focused }) => focused)?.title ?? '桌面';
}

function onMessage(message: ToViewer) {
  switch (message.do) {
    case 'desk':
      return show(message.desk);
    case 'cursor':
      // Creates the page's canvas if it has none yet, so a cursor may arrive before the first
      // picture.
      screens.of(message.page).style.cursor = message.cursor;
      return;
    case 'drag':
      return windows.drag(message.window, pressed.x, pressed.y);
    case 'choose':
      return showChoices(message, screens.of(message.page), link);
    case 'clipboard':
      return void navigator.clipboard?.writeText(message.text).catch(() => {}); // the tab has lost the focus meanwhile
    case 'folder':
      return dialogs.list(message.listing);
    case 'open':
      open(message.link ?? message.target, '_blank', 'noopener');
  }
}
