import type { Rectangle } from 'electron';

interface ShownView {
  readonly children: ShownView[];
  getVisible(): boolean;
  getBounds(): Rectangle;
}
/** A window of the stand-in or of Electron itself. */
export interface ShownWindow<Page> {
  readonly webContents: Page;
  readonly contentView: ShownView;
  getContentBounds(): Rectangle;
}
interface Surface<Page> {
  page: Page;
  /** Relative to the window's content. */
  bounds: Rectangle;
  radius: number;
}

/** What a window shows, from the lowest to the topmost: its own page, then its views. */
export function surfacesOf<Page>(window: ShownWindow<Page>): Surface<Page>[] {
  const { width, height } = window.getContentBounds();
  const within = (view: ShownView, left: number, top: number): Surface<Page>[] =>
    view.children
      .filter(child => child.getVisible())
      .flatMap(child => {
        const { x, y, width, height } = child.getBounds();
        const bounds = { x: left + x, y: top + y, width, height };
        const { webContents: page, borderRadius: radius = 0 } = child as { webContents?: Page; borderRadius?: number };
        // Electron lists the window's own page among the views.
        return [...(page && page !== window.webContents ? [{ page, bounds, radius }] : []), ...within(child, bounds.x, bounds.y)];
      });
  return [
    { page: window.webContents, bounds: { x: 0, y: 0, width, height }, radius: 0 },
    ...within(window.contentView, 0, 0).filter(({ bounds }) => bounds.width > 0 && bounds.height > 0),
  ];
}
