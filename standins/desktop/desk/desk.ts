/*
 * Collects the current state of windows, trays, notifications and dialogs into one new object on
 * each call. It keeps nothing between calls, so a caller sees later changes only by calling again.
 */
import { app } from '../app/app';
import { openDialogs } from '../system/dialogs';
import { allTrays, shownNotifications } from '../system/tray';
import { stackedWindows } from '../window/browserWindow';
import { screenSize, trayHeight } from '../window/display';
import { describeDialog } from './describeDialog';
import { describeWindow } from './describeWindow';
import type { Desk } from './deskMessages';

/** The whole desktop as plain data, for the page that draws it and for tests. */
export function describeDesk(): Desk {
  // Windows keep their stacking order. Trays and notifications carry no id, so their place in the
  // list is what tells them apart.
  return {
    size: screenSize(),
    trayHeight,
    windows: stackedWindows().map(window => {
      // An unset `roundedCorners` or `skipTaskbar` is passed on as undefined, which lets the
      // defaults in describeWindow apply: rounded, and shown in the taskbar.
      const { backgroundColor = '#fff', roundedCorners, skipTaskbar } = window.options;
      return describeWindow(window, { background: backgroundColor, rounded: roundedCorners, skipTaskbar });
    }),
    trays: allTrays().map(({ image, toolTip, balloon, place, openMenu }) => ({
      icon: image.isEmpty() ? '' : image.toDataURL(),
      toolTip,
      bounds: place,
      menu: openMenu?.map(({ label = '' }) => label),
      balloon: balloon && { title: balloon.title, content: balloon.content },
    })),
    notifications: shownNotifications().map(({ title, body }) => ({ title, body })),
    dialogs: openDialogs().map(dialog => describeDialog(dialog, app)),
  };
}
