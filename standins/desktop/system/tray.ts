import { EventEmitter } from 'node:events';
import type { DisplayBalloonOptions, Rectangle } from 'electron';
import { app } from '../app/app';
import { createEvent } from '../app/event';
import { deskChanged } from '../window/changes';
import { trayIconBounds } from '../window/display';
import { type NativeImage, nativeImage } from './nativeImage';

const trays: Tray[] = [];
export const allTrays = (): readonly Tray[] => trays;

/** An icon at the drawn desktop's lower edge. */
export class Tray extends EventEmitter {
  image: NativeImage;
  toolTip = '';
  balloon?: DisplayBalloonOptions;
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
  getBounds = (): Rectangle => trayIconBounds(trays.indexOf(this));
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

  /** What a person's click does. */
  press(kind: 'click' | 'right-click' | 'double-click') {
    const modifiers = createEvent({ altKey: false, shiftKey: false, ctrlKey: false, metaKey: false });
    this.emit(kind, modifiers, this.getBounds(), { x: 0, y: 0 });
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
    if (!notifications.includes(this)) notifications.push(this);
    this.emit('show', createEvent());
    deskChanged();
  }
  close() {
    const at = notifications.indexOf(this);
    if (at < 0) return;
    notifications.splice(at, 1);
    this.emit('close', createEvent());
    deskChanged();
  }
  /** What a person's click does. */
  press() {
    this.emit('click', createEvent());
    this.close();
  }
}
