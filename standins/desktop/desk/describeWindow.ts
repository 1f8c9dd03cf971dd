/*
 * Reads a window through its public getters and returns a snapshot that shares no window or page
 * objects: pages are reduced to their ids. What the getters can't tell, such as the background,
 * comes in as a second argument from the caller.
 */
import type { BrowserWindow } from 'electron';
import { type ShownWindow, surfacesOf } from '../window/surfaces';
import type { DrawnWindow } from './deskMessages';

/**
 * Limited to the getters read below, so any object with these methods can be described.
 */
type Told = Pick<
  BrowserWindow,
  | 'id'
  | 'getTitle'
  | 'getBounds'
  | 'isFocused'
  | 'isVisible'
  | 'isMinimized'
  | 'isMaximized'
  | 'isFullScreen'
  | 'isMovable'
  | 'isResizable'
  | 'isMinimizable'
  | 'isMaximizable'
  | 'isClosable'
> & { getMinimumSize(): number[] };
/** What only the runtime that drew the window knows. */
type Look = Pick<DrawnWindow, 'background'> & { rounded?: boolean; skipTaskbar?: boolean };

/** A window as plain data, of the stand-in or of Electron itself. */
export function describeWindow(
  window: Told & ShownWindow<{ id: number }>,
  { background, rounded = true, skipTaskbar = false }: Look,
): DrawnWindow {
  const bounds = window.getBounds();
  const [minWidth, minHeight] = window.getMinimumSize();
  // `bar` is the distance from the window's top to its content's: 100 and 132 give 32, and a
  // window without a title bar gives 0. A minimized window stays in the taskbar even if it isn't
  // visible, and maximizing also requires that the window can be resized.
  return {
    id: window.id,
    title: window.getTitle(),
    bounds,
    bar: window.getContentBounds().y - bounds.y,
    background,
    rounded,
    focused: window.isFocused(),
    visible: window.isVisible(),
    minimized: window.isMinimized(),
    maximized: window.isMaximized(),
    fullscreen: window.isFullScreen(),
    inTaskbar: !skipTaskbar && (window.isVisible() || window.isMinimized()),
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
