import { EventEmitter } from 'node:events';
import type { Rectangle, WebContentsViewConstructorOptions } from 'electron';
import { WebContents } from '../page/webContents';
import { deskChanged } from './changes';

/** A rectangle in a window that can contain others; later children are drawn above earlier ones. */
export class View extends EventEmitter {
  readonly children: View[] = [];
  parent?: View;
  visible = true;
  /** Whether it was taken out of its window. */
  removed = false;
  borderRadius = 0;
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

  addChildView(view: View, index = this.children.length) {
    view.parent?.removeChildView(view);
    view.parent = this;
    view.removed = false;
    this.children.splice(index, 0, view);
    deskChanged();
  }
  removeChildView(view: View) {
    const at = this.children.indexOf(view);
    if (at < 0) return;
    this.children.splice(at, 1);
    view.parent = undefined;
    view.removed = true;
    deskChanged();
  }
  setBounds(bounds: Partial<Rectangle>) {
    const before = this.#bounds;
    this.#bounds = { ...before, ...bounds };
    if (JSON.stringify(before) === JSON.stringify(this.#bounds)) return;
    this.emit('bounds-changed');
    deskChanged();
  }
  getBounds = (): Rectangle => ({ ...this.#bounds });
  setVisible(visible: boolean) {
    this.visible = visible;
    deskChanged();
  }
  getVisible = () => this.visible;
  setBorderRadius(radius: number) {
    this.borderRadius = radius;
    deskChanged();
  }
}

/** A page shown in a rectangle of a window. */
export class WebContentsView extends View {
  readonly webContents: WebContents;

  constructor({ webContents, webPreferences }: WebContentsViewConstructorOptions = {}) {
    super();
    this.webContents = (webContents as unknown as WebContents) ?? new WebContents(webPreferences);
    if (webContents) this.webContents.preferences = webPreferences ?? {}; // a view's preferences replace those of the contents it adopts
    this.webContents.isDrawn = () => !this.removed;
    this.webContents.once('destroyed', () => this.parent?.removeChildView(this));
    this.on('bounds-changed', () => {
      const { width, height } = this.getBounds();
      if (width > 0 && height > 0) this.webContents.setSize({ width, height });
    });
  }
}
