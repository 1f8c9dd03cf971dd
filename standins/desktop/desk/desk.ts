import { basename, dirname, isAbsolute } from 'node:path';
import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron';
import { app } from '../app/app';
import { type OpenDialog, openDialogs } from '../system/dialogs';
import { allTrays, shownNotifications } from '../system/tray';
import { type BrowserWindow, stackedWindows } from '../window/browserWindow';
import { screenSize, trayHeight } from '../window/display';
import { surfacesOf } from '../window/pictures';
import type { Desk, DrawnDialog, DrawnWindow } from './deskMessages';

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
    dialogs: openDialogs().map(describeDialog),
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

function describeDialog({ id, kind, options }: OpenDialog): DrawnDialog {
  const message = kind === 'message' ? (options as MessageBoxOptions) : undefined;
  const file = options as OpenDialogOptions & SaveDialogOptions;
  const properties: string[] = file.properties ?? [];
  const start = file.defaultPath ?? '';
  const folders = properties.includes('openDirectory');
  return {
    id,
    kind,
    title: options.title ?? (kind === 'open' ? '打开' : kind === 'save' ? '保存' : app.getName()),
    message: message?.message ?? file.message ?? '',
    detail: message?.detail ?? '',
    buttons: message?.buttons?.length ? message.buttons : ['确定'],
    defaultButton: message?.defaultId ?? 0,
    cancelButton: message?.cancelId,
    checkbox: message?.checkboxLabel,
    folder: isAbsolute(start) ? (kind === 'save' ? dirname(start) : start) : app.getPath('home'),
    fileName: kind === 'save' ? basename(start) : '',
    extensions: (message ? [] : (file.filters ?? [])).flatMap(({ extensions }) => extensions).filter(name => name !== '*'),
    files: kind === 'save' || properties.length === 0 || properties.includes('openFile') || !folders,
    folders,
    several: properties.includes('multiSelections'),
    createFolder: kind === 'save' || properties.includes('createDirectory'),
    confirmLabel: (!message && file.buttonLabel) || (kind === 'save' ? '保存' : folders ? '选择' : '打开'),
  };
}
