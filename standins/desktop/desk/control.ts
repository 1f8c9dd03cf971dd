/*
 * Drives the desktop from a test by going through the same windows, pages, trays and dialogs that
 * the application created. Mouse actions look up a window by id, find the surface under the point,
 * convert window coordinates to that surface's own and pass the events on one after another.
 * Methods that need a window, surface, tray icon, menu entry or notification throw a descriptive
 * error when it isn't there, so a test fails at the action itself. The rest read state or forward
 * to the module that owns it.
 */
import type { Point } from 'electron';
import { app } from '../app/app';
import { type Key, namedKey } from '../page/input';
import { WebContents } from '../page/webContents';
import { clipboard } from '../system/clipboard';
import { answerDialog, type DialogAnswer } from '../system/dialogs';
import { openedOutside } from '../system/shell';
import { allTrays, shownNotifications } from '../system/tray';
import { BrowserWindow } from '../window/browserWindow';
import { windowPicture } from '../window/pictures';
import { surfacesOf } from '../window/surfaces';
import { describeDesk } from './desk';
import { moveMouse, typeKey, writeText } from './hand';

/**
 * The neutral values of a mouse event; each event spreads this first and overrides what differs.
 */
const still = { buttons: 0, clicks: 0, deltaX: 0, deltaY: 0, modifiers: 0 };

function windowOf(id: number): BrowserWindow {
  const window = BrowserWindow.fromId(id);
  if (!window) throw new Error(`There is no window ${id}`);
  return window;
}

/**
 * Surfaces are listed from the lowest to the topmost, so the last match is the one a user would
 * hit. The right and bottom edges are exclusive: with x 0 and width 100, a point at 99 hits and
 * one at 100 doesn't, so adjoining surfaces never both claim a point.
 */
function surfaceAt(window: BrowserWindow, { x, y }: Point) {
  const surface = surfacesOf(window).findLast(
    ({ bounds }) => x >= bounds.x && y >= bounds.y && x < bounds.x + bounds.width && y < bounds.y + bounds.height,
  );
  if (!surface) throw new Error(`Nothing lies at ${x}, ${y} of window ${window.id}`);
  return surface;
}

/** Lets a test act as the user at the desktop. Window coordinates are relative to the window's content. */
export const control = {
  desk: describeDesk,
  userData: () => app.getPath('userData'),
  /** Every page with its address, and where its protocol can be reached. */
  async pages() {
    return Promise.all(
      WebContents.getAllWebContents().map(async page => {
        // Address and title are taken before the first wait, so they describe the moment of the
        // call; the target is read once the page has opened.
        const [url, title] = [page.getURL(), page.getTitle()];
        await page.opened();
        const { chromium } = await page.session.home();
        const window = BrowserWindow.fromWebContents(page);
        return {
          id: page.id,
          url,
          title,
          target: page.targetId,
          devtools: chromium.port(),
          window: window?.id,
        };
      }),
    );
  },
  /** The window's content as a person sees it, as PNG in base64. */
  picture: async (window: number) => (await windowPicture(windowOf(window))).toPNG().toString('base64'),

  async click(id: number, x: number, y: number, button: 'left' | 'right' = 'left', clicks = 1) {
    const window = windowOf(id);
    const { page, bounds } = surfaceAt(window, { x, y });
    const at = { ...still, x: x - bounds.x, y: y - bounds.y };
    // The pointer arrives without a button first, so the page sees it over the spot before the
    // press.
    await moveMouse(window, page, { ...at, kind: 'move', button: 'none' });
    // A double click is two full pairs, the first with a click count of 1 and the second with 2.
    // `buttons` is the mask of held buttons, 1 for left and 2 for right, and falls back to 0 on
    // release.
    for (let count = 1; count <= clicks; count++) {
      await moveMouse(window, page, { ...at, kind: 'press', button, buttons: button === 'left' ? 1 : 2, clicks: count });
      await moveMouse(window, page, { ...at, kind: 'release', button, clicks: count });
    }
  },
  /** Drags with the left button held, in several steps. */
  async drag(id: number, from: Point, to: Point) {
    const steps = 8;
    // The page under the starting point gets the whole drag, even where the path leaves its
    // bounds.
    const { page, bounds } = surfaceAt(windowOf(id), from);
    // Position after a fraction of the way, relative to the surface. Dragging from x 100 to 180 on
    // a surface that starts at x 20 gives 80 at the start, 120 after step 4 of 8 and 160 at the
    // end.
    const at = (part: number) => ({
      ...still,
      x: from.x + (to.x - from.x) * part - bounds.x,
      y: from.y + (to.y - from.y) * part - bounds.y,
    });
    await moveMouse(windowOf(id), page, { ...at(0), kind: 'move', button: 'none' });
    await moveMouse(windowOf(id), page, { ...at(0), kind: 'press', button: 'left', buttons: 1, clicks: 1 });
    for (let step = 1; step <= steps; step++) {
      // The window is looked up again for each event, so a drag fails with an error if its window
      // can no longer be found.
      await moveMouse(windowOf(id), page, { ...at(step / steps), kind: 'move', button: 'left', buttons: 1 });
      await new Promise(done => setTimeout(done, 20));
    }
    await moveMouse(windowOf(id), page, { ...at(1), kind: 'release', button: 'left', clicks: 1 });
  },
  /** A key as in an accelerator: `Enter`, `F12`, `Control+R`. */
  async press(accelerator: string) {
    // The last part is the key and those before it are modifiers: `Control+R` becomes the key `R`
    // with `control`. Both events carry the same modifiers, and no separate events are sent for
    // the modifier keys.
    const names = accelerator.split('+');
    const modifiers = names.slice(0, -1).map(name => name.toLowerCase()) as Key['modifiers'];
    const key = { ...namedKey(names.at(-1)!), location: 0, repeat: false, modifiers } as Parameters<typeof typeKey>[0];
    await typeKey({ ...key, type: 'keyDown' });
    await typeKey({ ...key, type: 'keyUp' });
  },
  type: (text: string) => writeText(text, false),

  clickTray(kind: 'click' | 'right-click' | 'double-click' = 'click') {
    // Only the first tray icon is used.
    const [tray] = allTrays();
    if (!tray) throw new Error('There is no tray icon');
    tray.press(kind);
  },
  /** Opens the tray's menu and clicks an entry. */
  chooseInTrayMenu(label: string) {
    // The right click has to come first, since `openMenu` is read afterwards and the label is
    // checked against it before choosing.
    control.clickTray('right-click');
    const [tray] = allTrays();
    if (!tray.openMenu?.some(item => item.label === label)) throw new Error(`The tray's menu has no entry “${label}”`);
    tray.choose(label);
  },
  isInDock: () => app.isInDock,
  clickNotification(title: string) {
    const notification = shownNotifications().find(shown => shown.title === title);
    if (!notification) throw new Error(`There is no notification “${title}”`);
    notification.press();
  },
  answerDialog: (id: number, answer: DialogAnswer) => answerDialog(id, answer),
  closeWindow: (id: number) => windowOf(id).close(),
  quit: () => app.quit(),
  clipboard: async () => clipboard.readText(),
  /** Addresses and files handed to the system. */
  openedOutside: () => openedOutside(),
};

/** Stops the Chromiums of a test that runs the application's modules in its own process. Call it before the process exits. */
export const dispose = () => app.dispose();

/**
 * Derived from the object, so a changed method changes the type with it.
 */
export type Control = typeof control;
