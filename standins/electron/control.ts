// The tests' control interface inside Electron itself: the same as the stand-in desktop's, with the real mouse and keyboard.
import { readFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { app, BrowserWindow, clipboard, type Menu, Notification, type Point, type Rectangle, screen, Tray, webContents } from 'electron';
import type { Control } from '../desktop/desk/control';
import { describeDialog } from '../desktop/desk/describeDialog';
import { describeWindow } from '../desktop/desk/describeWindow';
import type { Desk } from '../desktop/desk/deskMessages';
import { answerDialog, openDialogs } from '../desktop/system/dialogs';
import { openedOutside } from '../desktop/system/shell';
import { surfacesOf } from '../desktop/window/surfaces';

interface Hand {
  setMouseDelay(ms: number): void;
  setKeyboardDelay(ms: number): void;
  moveMouse(x: number, y: number): void;
  mouseToggle(state: 'down' | 'up', button: 'left' | 'right'): void;
  keyTap(key: string, modifiers: string[]): void;
}
/** A connection to the display, made on first use. */
let opened: Hand | undefined;
/**
 * Loads the native library on the first call and returns the same object afterwards. Its own
 * delays are set to zero, so the pacing comes from the pauses in this module.
 */
function hand(): Hand {
  if (!opened) {
    opened = require(`@nut-tree-fork/libnut-${process.platform}`) as Hand;
    opened.setMouseDelay(0);
    opened.setKeyboardDelay(0);
  }
  return opened;
}
const pause = (ms: number) => new Promise(done => setTimeout(done, ms));

// This machine has no notification service and nothing that shows tray icons, so both are kept here.
const notifications: Notification[] = [];
/**
 * Trays in the order in which they were first given a menu. A tray that never gets one isn't known
 * here.
 */
const trays = new Map<Tray, Menu | null>();

/**
 * Has to run before the application shows notifications or sets tray menus, since earlier ones
 * aren't recorded. The replaced show only stores the notification, while setContextMenu also calls
 * the original, which is therefore fetched before it is overwritten.
 */
export function keepNotificationsAndTrays() {
  Notification.isSupported = () => true;
  Notification.prototype.show = function (this: Notification) {
    notifications.push(this);
  };
  const setContextMenu = Tray.prototype.setContextMenu;
  Tray.prototype.setContextMenu = function (this: Tray, menu) {
    trays.set(this, menu);
    setContextMenu.call(this, menu);
  };
}
const liveTrays = () => [...trays].filter(([tray]) => !tray.isDestroyed());

function windowOf(id: number): BrowserWindow {
  const window = BrowserWindow.fromId(id);
  if (!window) throw new Error(`There is no window ${id}`);
  return window;
}

/** Waits up to three seconds for what a person would see before going on. */
async function until(condition: () => boolean | Promise<boolean>) {
  // The condition is checked at once and then about every 20 ms. Running out of time isn't an
  // error: the caller simply goes on and can't tell the difference.
  for (const since = Date.now(); Date.now() - since < 3_000 && !(await condition()); ) await pause(20);
}

/** After a click the field gets the focus a moment later, on a loaded machine some seconds later. */
async function pageWithFocusedField() {
  for (const since = Date.now(); Date.now() - since < 20_000; await pause(20)) {
    const page = webContents.getFocusedWebContents();
    // With no focused page the optional call yields undefined, so the loop keeps waiting just as
    // it does while the body is the active element.
    if (await page?.executeJavaScript('document.activeElement !== document.body')) return page!;
  }
  throw new Error('No field has the focus');
}

/** The page at a point of the window's content. */
function pageAt(window: BrowserWindow, { x, y }: Point) {
  const isInside = ({ bounds }: { bounds: Rectangle }) =>
    x >= bounds.x && y >= bounds.y && x < bounds.x + bounds.width && y < bounds.y + bounds.height;
  // Surfaces are listed from the lowest to the topmost, so the last match is the one the mouse
  // would hit. Right and lower edges are outside: with x 100 and width 50, 149 is inside and 150
  // is not.
  return surfacesOf(window).findLast(isInside)?.page;
}

/** Brings the window to the front, since only then the mouse reaches it, and moves the mouse there. */
async function pointAt(window: BrowserWindow, { x, y }: Point) {
  // Points are relative to the window's content, the mouse moves on the screen. With content at
  // 200, 100 the point 10, 20 becomes 210, 120.
  const { x: left, y: top } = window.getContentBounds();
  window.moveTop();
  hand().moveMouse(Math.round(left + x), Math.round(top + y));
  await pause(50);
}

/**
 * Reads the debugging port from the first line of the file in the user data folder, asks that port
 * for its targets and maps each page's id to its target id. Targets that belong to no page share
 * the key 0.
 */
async function targets(): Promise<{ port: number; pages: Map<number, string> }> {
  const port = Number(readFileSync(join(app.getPath('userData'), 'DevToolsActivePort'), 'utf8').split('\n')[0]);
  const text = await new Promise<string>((done, failed) => {
    get(`http://127.0.0.1:${port}/json/list`, answer => {
      let text = '';
      answer.on('data', part => (text += part)).on('end', () => done(text));
    }).on('error', failed);
  });
  const list = JSON.parse(text) as { id: string }[];
  return { port, pages: new Map(list.map(({ id }) => [webContents.fromDevToolsTargetId(id)?.id ?? 0, id])) };
}

export const control: Control = {
  desk: (): Desk => ({
    size: screen.getPrimaryDisplay().size,
    trayHeight: 0,
    windows: BrowserWindow.getAllWindows().map(window => describeWindow(window, { background: window.getBackgroundColor() })),
    trays: liveTrays().map(([tray, menu]) => ({
      icon: '',
      toolTip: '',
      bounds: tray.getBounds(),
      menu: menu?.items.map(({ label }) => label),
    })),
    notifications: notifications.map(({ title, body }) => ({ title, body })),
    dialogs: openDialogs().map(dialog => describeDialog(dialog, app)),
  }),
  userData: () => app.getPath('userData'),
  async pages() {
    const { port, pages } = await targets();
    return webContents
      .getAllWebContents()
      .filter(page => !page.isDestroyed() && pages.has(page.id))
      .sort((one, other) => one.id - other.id)
      .map(page => ({
        id: page.id,
        url: page.getURL(),
        title: page.getTitle(),
        target: pages.get(page.id)!,
        devtools: port,
        window: BrowserWindow.getAllWindows().find(window => surfacesOf(window).some(surface => surface.page === page))?.id,
      }));
  },
  picture: async id => (await windowOf(id).webContents.capturePage()).toPNG().toString('base64'),
  async click(id, x, y, button = 'left', clicks = 1) {
    const window = windowOf(id);
    await pointAt(window, { x, y });
    let arrived = 0;
    const page = pageAt(window, { x, y });
    // Counts the releases that reach the page. The listener is attached before the first press so
    // that none is missed; a double click is finished when two have arrived.
    const onInput = (_event: object, { type }: { type: string }) => void (arrived += type === 'mouseUp' ? 1 : 0);
    page?.on('input-event', onInput);
    for (let count = 1; count <= clicks; count++) {
      hand().mouseToggle('down', button);
      hand().mouseToggle('up', button);
    }
    // A click may close its own page, and then no more releases come, so destruction ends the wait
    // too. If no page lies at the point, nothing is counted and the wait runs its full time.
    await until(() => arrived === clicks || Boolean(page?.isDestroyed()));
    if (page && !page.isDestroyed()) page.off('input-event', onInput);
  },
  async drag(id, from, to) {
    const steps = 8;
    const window = windowOf(id);
    await pointAt(window, from);
    hand().mouseToggle('down', 'left');
    // Moves in equal parts so that the page sees movement and not one jump: from x 0 to 80 the
    // stops are 10, 20 and so on up to 80. Each stop includes the pause in pointAt.
    for (let step = 1; step <= steps; step++) {
      const part = step / steps;
      await pointAt(window, { x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part });
    }
    hand().mouseToggle('up', 'left');
  },
  async press(accelerator) {
    // The last name is the key and those before it are modifiers: “Control+Shift+P” taps p with
    // control and shift.
    const names = accelerator.toLowerCase().split('+');
    hand().keyTap(names.at(-1)!, names.slice(0, -1));
  },
  async type(text) {
    // Waiting for a focused field matters because text inserted earlier would have nowhere to go.
    const page = await pageWithFocusedField();
    await page.insertText(text);
  },
  clickTray(kind = 'click') {
    // Takes the first live tray, so one must exist; with none, the destructuring throws. The event
    // is emitted on the object itself and doesn't involve the mouse.
    const [[tray]] = liveTrays();
    tray.emit(kind, {}, tray.getBounds(), { x: 0, y: 0 });
  },
  chooseInTrayMenu(label) {
    const [[, menu]] = liveTrays();
    const entry = menu?.items.find(item => item.label === label);
    if (!entry) throw new Error(`The tray's menu has no entry “${label}”`);
    entry.click();
  },
  isInDock: () => true,
  clickNotification(title) {
    const at = notifications.findIndex(shown => shown.title === title);
    if (at < 0) throw new Error(`There is no notification “${title}”`);
    // Removed before its click is emitted, so each notification can be clicked once. Among several
    // with the same title the oldest goes first.
    notifications.splice(at, 1)[0].emit('click', {});
  },
  answerDialog,
  closeWindow: id => windowOf(id).close(),
  quit: () => app.quit(),
  clipboard: () => clipboard.readText(),
  openedOutside,
};
