import { app } from '../app/app';
import { openDialogs } from '../system/dialogs';
import { allTrays, shownNotifications } from '../system/tray';
import { type BrowserWindow, stackedWindows } from '../window/browserWindow';
import { screenSize, trayHeight } from '../window/display';
import { surfacesOf } from '../window/pictures';
import { describeDialog } from './describeDialog';
import type { Desk, DrawnWindow } from './deskMessages';

/** The whole desktop as plain data, for the page that draws it and for tests. */
export function describeDesk(): Desk {
  return {
    size: screenSize(),
    trayHeight,
    windows: stackedWindows().map(describeWindow),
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

function describeWindow(window: BrowserWindow): DrawnWindow {
  const bounds = window.getBounds();
  const [minWidth, minHeight] = window.getMinimumSize();
  return {
    id: window.id,
    title: window.getTitle(),
    bounds,
    bar: window.getContentBounds().y - bounds.y,
    background: window.options.backgroundColor ?? '#fff',
    rounded: window.options.roundedCorners !== false,
    focused: window.isFocused(),
    visible: window.isVisible(),
    minimized: window.isMinimized(),
    maximized: window.isMaximized(),
    fullscreen: window.isFullScreen(),
    inTaskbar: !window.options.skipTaskbar && (window.isVisible() || window.isMinimized()),
    can: {
      move: window.isMovable(),
      resize: window.isResizable(),
      minimize: window.isMinimizable(),
      maximize: window.isMaximizable() && window.isResizable(),
      close: window.isClosable(),
    },
    least: [minWidth, minHeight],
    surfaces: surfacesOf(window).map(({ page, bounds, radius }) => ({ page: page.id, bounds, radius })),
  };
}
