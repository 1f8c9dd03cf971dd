/*
 * Simulates tray icons and notifications as lists of live objects that the drawn desktop can show.
 * The application's calls change their state and report it through `deskChanged`. The `press` and
 * `choose` methods play the user and turn an action into the events or the menu handler that the
 * application expects.
 */
import { EventEmitter } from 'node:events';
import type { DisplayBalloonOptions, MenuItemConstructorOptions, Rectangle } from 'electron';
import { app } from '../app/app';
import { createEvent } from '../app/event';
import { deskChanged } from '../window/changes';
import { trayIconBounds } from '../window/display';
import { type NativeImage, nativeImage } from './nativeImage';

const trays: Tray[] = [];
export const allTrays = (): readonly Tray[] => trays;

/** On Linux an application only gets left clicks and doesn't know its icon's position; a right click opens its menu. */
const isLinux = process.platform === 'linux';

/** An icon at the drawn desktop's lower edge. */
export class Tray extends EventEmitter {
  image: NativeImage;
  toolTip = '';
  balloon?: DisplayBalloonOptions;
  /** The entries of its menu while that is open. */
  openMenu?: MenuItemConstructorOptions[];
  #menu?: MenuItemConstructorOptions[];
  #destroyed = false;

  constructor(image: NativeImage | string) {
    super();
    this.image = typeof image === 'string' ? nativeImage.createFromPath(image) : image;
    trays.push(this);
    deskChanged();
  }

  setToolTip(text: string) {
    this.toolTip = text;
    deskChanged();
  }
  get place(): Rectangle {
    // The position follows from the index in the list, so it can change when an earlier icon is
    // destroyed.
    return trayIconBounds(trays.indexOf(this));
  }
  getBounds = (): Rectangle => (isLinux ? { x: 0, y: 0, width: 0, height: 0 } : this.place);
  setContextMenu(menu: { items: MenuItemConstructorOptions[] } | null) {
    // Entries without a label, such as separators, are dropped, since `choose` finds entries by
    // their label. The filtered list is a copy: entries added to the menu later are missing until
    // it is set again.
    this.#menu = menu?.items.filter(({ label }) => label);
  }
  displayBalloon(balloon: DisplayBalloonOptions) {
    this.balloon = balloon;
    deskChanged();
  }
  removeBalloon() {
    this.balloon = undefined;
    deskChanged();
  }
  isDestroyed = () => this.#destroyed;
  destroy() {
    this.#destroyed = true;
    trays.splice(trays.indexOf(this), 1);
    deskChanged();
  }

  /** Simulates a user's click. */
  press(kind: 'click' | 'right-click' | 'double-click') {
    // A right click opens the menu or closes it if it is open; the other clicks close it.
    this.openMenu = kind === 'right-click' && !this.openMenu ? this.#menu : undefined;
    deskChanged();
    // The menu has already changed at this point, so a right click on Linux still opens it
    // although no event is emitted.
    if (isLinux && kind !== 'click') return;
    const modifiers = createEvent({ altKey: false, shiftKey: false, ctrlKey: false, metaKey: false });
    this.emit(kind, modifiers, this.getBounds(), { x: 0, y: 0 });
  }
  /** Simulates a click in the open menu; without a label the menu just closes. */
  choose(label?: string) {
    // The entry is looked up before the menu closes, and its handler runs last, when the desktop
    // already knows that the menu is gone.
    const item = this.openMenu?.find(entry => entry.label === label);
    this.openMenu = undefined;
    deskChanged();
    (item?.click as (() => void) | undefined)?.();
  }
}

const notifications: Notification[] = [];
export const shownNotifications = (): readonly Notification[] => notifications;

export class Notification extends EventEmitter {
  static isSupported = () => true;
  readonly title: string;
  readonly body: string;

  constructor(readonly options: Electron.NotificationConstructorOptions = {}) {
    super();
    this.title = options.title ?? app.getName();
    this.body = options.body ?? '';
  }

  show() {
    // Showing a notification again emits the event again but doesn't list it twice.
    if (!notifications.includes(this)) notifications.push(this);
    this.emit('show', createEvent());
    deskChanged();
  }
  close() {
    const at = notifications.indexOf(this);
    // A notification that isn't shown emits no 'close', so closing it twice does no harm.
    if (at < 0) return;
    notifications.splice(at, 1);
    this.emit('close', createEvent());
    deskChanged();
  }
  /** Simulates a user's click. */
  press() {
    this.emit('click', createEvent());
    // If a listener for the click has already closed the notification, this call does nothing.
    this.close();
  }
}
