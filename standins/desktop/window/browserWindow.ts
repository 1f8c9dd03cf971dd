/*
 * Simulates native windows around real pages. Bounds, placement, visibility and focus are plain
 * state, shared through one stack of windows and one focused window, and visible changes are
 * reported by `deskChanged`. New bounds go through `#move` and new placements through `#place`;
 * `#resized` passes the resulting size on to the content view and the page. Destroying a window
 * also destroys its children and its page and hands the focus to another window.
 */
import { EventEmitter } from 'node:events';
import type { BrowserWindowConstructorOptions, LoadURLOptions, Rectangle, Size, VisibleOnAllWorkspacesOptions } from 'electron';
import { app } from '../app/app';
import { refuseUse } from '../app/destroyed';
import { createEvent } from '../app/event';
import { WebContents } from '../page/webContents';
import { deskChanged } from './changes';
import { onScreenChange, workArea } from './display';
import { View, type WebContentsView } from './views';

/** Height of the title bar that the drawn desktop puts on framed windows. */
export const titleBarHeight = 32;

/** The window type for the stand-in's own windows, as opposed to the application's. */
export const toolWindow = 'devtools';

/**
 * Being minimized is a separate flag, so a maximized window that is minimized comes back
 * maximized.
 */
type Placement = 'normal' | 'maximized' | 'fullscreen';

const usableWhileAlive: (keyof BrowserWindow)[] = [
  ...(['loadURL', 'close', 'show', 'hide', 'focus', 'restore', 'isVisible', 'isFocused', 'isMinimized', 'isFullScreen'] as const),
  ...(['getBounds', 'getContentSize', 'setBounds', 'getTitle', 'setTitle'] as const),
];

let lastId = 0;
/** All windows, the topmost last. */
const stack: BrowserWindow[] = [];
let focused: BrowserWindow | undefined;

/**
 * Sorting is stable, so windows keep their stacking order within both groups. With A always on
 * top, the stack A, B, C is drawn as B, C, A, while `stack` itself stays as it is.
 */
export const stackedWindows = (): readonly BrowserWindow[] =>
  stack.toSorted((one, other) => Number(one.isAlwaysOnTop()) - Number(other.isAlwaysOnTop()));

/** A native window on the drawn desktop: its state is simulated, and the page in it is real. */
export class BrowserWindow extends EventEmitter {
  /**
   * Leaves out tool windows, which therefore neither keep the application open in `destroy` nor
   * count in `closeWindows`.
   */
  static getAllWindows = () => stack.filter(({ options }) => options.type !== toolWindow).toSorted((one, other) => one.id - other.id);
  static fromId = (id: number) => stack.find(window => window.id === id) ?? null;
  /**
   * Finds a window by its own page or by a page in its views, however deeply nested.
   */
  static fromWebContents = (webContents: unknown) =>
    stack.find(window => window.webContents === webContents || pagesIn(window.contentView).includes(webContents as WebContents)) ?? null;

  readonly id = ++lastId;
  readonly webContents: WebContents;
  readonly contentView = new View();
  readonly options: BrowserWindowConstructorOptions;
  #title: string;
  /**
   * Stays unchanged while the window is maximized or in full screen, so that it can return to
   * these bounds.
   */
  #normal: Rectangle;
  /** Its bounds before the desktop shrank. */
  #wanted?: { bounds: Rectangle; screen: Size };
  #placement: Placement = 'normal';
  #minimized = false;
  #visible = false;
  #destroyed = false;
  #alwaysOnTop: boolean;
  #minimum: [number, number];
  /**
   * Zero means no upper limit.
   */
  #maximum: [number, number];
  #parent: BrowserWindow | null;

  constructor(options: BrowserWindowConstructorOptions = {}, webContents?: WebContents) {
    super();
    this.setMaxListeners(0);
    this.options = options;
    this.#title = options.title ?? app.getName();
    this.#alwaysOnTop = options.alwaysOnTop ?? false;
    this.#minimum = [options.minWidth ?? 0, options.minHeight ?? 0];
    this.#maximum = [options.maxWidth ?? 0, options.maxHeight ?? 0];
    this.#parent = (options.parent as unknown as BrowserWindow) ?? null;
    const area = workArea();
    const width = options.width ?? 800;
    // The requested height is for the content here, so the title bar is added: 600 becomes 632 on
    // a framed window. `#bar` reads `options`, which must be set before.
    const height = (options.height ?? 600) + (options.useContentSize ? this.#bar : 0);
    // Without a position the window is centred: 800 wide on an area of 1280 starting at 0 gives x
    // = 240. A window higher than the area starts at its top edge, which keeps the title bar on
    // the screen.
    this.#normal = {
      x: options.x ?? Math.round(area.x + (area.width - width) / 2),
      y: options.y ?? Math.round(area.y + Math.max(0, area.height - height) / 2),
      width,
      height,
    };
    this.webContents = webContents ?? new WebContents(options.webPreferences);
    // The page and the window end each other: `destroy` also destroys the page, and the
    // `#destroyed` checks on both sides stop the circle.
    this.webContents.once('destroyed', () => this.destroy());
    this.webContents.once('dom-ready', () => this.emit('ready-to-show'));
    this.webContents.on('page-title-updated', (_event: unknown, title: string, explicitSet: boolean) => {
      const ask = createEvent();
      this.emit('page-title-updated', ask, title, explicitSet);
      // A listener may keep the old title by preventing the event, or may destroy the window,
      // hence both checks.
      if (!ask.defaultPrevented && !this.#destroyed) this.setTitle(title);
    });
    this.#resized();
    // The window joins the stack before the application hears of it, so that listeners can find it
    // among the others.
    stack.push(this);
    app.emit('browser-window-created', createEvent(), this);
    if (options.fullscreen) this.#placement = 'fullscreen';
    if (options.show !== false) this.show();
  }

  loadURL = (url: string, options?: LoadURLOptions) => this.webContents.loadURL(url, options);
  reload = () => this.webContents.reload();

  // ---- life cycle

  isDestroyed = () => this.#destroyed;
  /** Listeners may prevent this, unlike `destroy`. */
  close() {
    if (this.#destroyed) return;
    const event = createEvent();
    this.emit('close', event);
    if (!event.defaultPrevented) this.destroy();
  }
  destroy() {
    if (this.#destroyed) return;
    // Set first, because destroying the page below emits the event that calls this method again.
    this.#destroyed = true;
    this.#visible = false;
    stack.splice(stack.indexOf(this), 1);
    // `filter` returns a new array, which the loop needs because each destroyed child removes
    // itself from `stack`.
    for (const child of stack.filter(window => window.#parent === this)) child.destroy();
    if (focused === this) this.#giveFocusAway();
    // Fetched before `refuseUse`, which is given `webContents` as one of the members to block.
    const page = this.webContents;
    refuseUse<BrowserWindow>(this, usableWhileAlive, ['webContents', 'contentView']);
    page.destroy();
    this.emit('closed');
    deskChanged();
    if (BrowserWindow.getAllWindows().length === 0) app.windowsClosed();
  }

  // ---- shown, focused, stacked

  isVisible = () => this.#visible && !this.#minimized;
  show() {
    this.#reveal();
    this.focus();
  }
  showInactive() {
    this.#reveal();
  }
  hide() {
    if (!this.#visible) return;
    this.#visible = false;
    if (focused === this) this.#giveFocusAway();
    this.emit('hide');
    deskChanged();
  }
  focus() {
    if (this.#destroyed || !this.#visible || this.#minimized || this.options.focusable === false) return;
    this.moveTop();
    // A window that already has the focus is still moved to the top, but emits no events.
    if (focused === this) return;
    this.webContents.focus(); // also if one of its views had the keyboard before
    const before = focused;
    // Changed before the events, so a listener that asks `isFocused` gets the new state. The old
    // window's 'blur' comes before this one's 'focus'.
    focused = this;
    before?.emit('blur');
    if (before) app.emit('browser-window-blur', createEvent(), before);
    this.emit('focus');
    app.emit('browser-window-focus', createEvent(), this);
  }
  isFocused = () => focused === this;
  moveTop() {
    // Takes the window out of its place and appends it, since the last one is the topmost.
    stack.push(...stack.splice(stack.indexOf(this), 1));
    deskChanged();
  }
  isAlwaysOnTop = () => this.#alwaysOnTop;

  // ---- placement

  minimize() {
    if (this.#minimized) return;
    this.#minimized = true;
    if (focused === this) this.#giveFocusAway();
    this.emit('minimize');
    deskChanged();
  }
  restore() {
    // A window that isn't minimized leaves the maximized state instead, and otherwise nothing
    // happens.
    if (!this.#minimized) return this.unmaximize();
    this.#reveal();
    this.emit('restore');
    this.focus();
  }
  isMinimized = () => this.#minimized;
  maximize() {
    if (!this.#visible) this.show();
    this.#place('maximized');
  }
  unmaximize() {
    if (this.#placement === 'maximized') this.#place('normal');
  }
  isMaximized = () => this.#placement === 'maximized';
  setFullScreen(flag: boolean) {
    if (flag !== this.isFullScreen()) this.#place(flag ? 'fullscreen' : 'normal');
  }
  isFullScreen = () => this.#placement === 'fullscreen';

  getBounds(): Rectangle {
    if (this.#placement === 'fullscreen') return workArea(true);
    // Returns a copy, so callers can't change the window's bounds through the result.
    return this.#placement === 'maximized' ? workArea() : { ...this.#normal };
  }
  setBounds(bounds: Partial<Rectangle>) {
    // Explicit bounds replace those that `fitScreen` would bring back.
    this.#wanted = undefined;
    const { width, height } = this.getBounds();
    // If the window can't shrink, a width of 400 stays 400 when 300 is asked for but becomes 500
    // when 500 is. A length that is left out stays as it is.
    const least = (length: number, next = length) => (canShrink(this) ? next : Math.max(length, next));
    this.#move({ ...bounds, width: least(width, bounds.width), height: least(height, bounds.height) });
  }
  #move(bounds: Partial<Rectangle>) {
    const next = { ...this.getBounds(), ...bounds };
    // With the limits 200 and 500, 600 becomes 500 and 100 becomes 200. The minimum is applied
    // last and wins if the two contradict each other.
    const limit = (value: number, least: number, most: number) => Math.round(Math.max(least, most > 0 ? Math.min(value, most) : value));
    const width = limit(next.width, this.#minimum[0], this.#maximum[0]);
    const height = limit(next.height, this.#minimum[1], this.#maximum[1]);
    const before = this.#normal;
    this.#normal = { x: Math.round(next.x), y: Math.round(next.y), width, height };
    // A maximized or full-screen window that gets bounds becomes a normal one; `#place` then
    // resizes the page and emits the events.
    if (this.#placement !== 'normal') return this.#place('normal');
    if (width !== before.width || height !== before.height) this.#resized(true);
    if (this.#normal.x !== before.x || this.#normal.y !== before.y) this.emit('move');
    deskChanged();
  }
  /** Keeps the window visible when the desktop is resized, and restores its bounds when there is space again. */
  fitScreen(before: Size) {
    // These windows take their bounds from the desktop, so just their content has to follow.
    if (this.#placement !== 'normal') return this.#resized(true);
    // Set at the first change and kept, so that several changes in a row all start from the
    // original bounds and not from ones already cut down.
    this.#wanted ??= { bounds: this.#normal, screen: before };
    const { bounds, screen } = this.#wanted;
    const area = workArea();
    const width = Math.min(bounds.width, area.width);
    const height = Math.min(bounds.height, area.height);
    // Moves a place back so that the length fits, but not below 0: place 300 and length 800 in
    // 1000 gives 200.
    const within = (place: number, length: number, available: number) => Math.max(0, Math.min(place, available - length));
    const whole = workArea(true);
    // Shifting by half the change keeps the distance to the desktop's centre: from 1280 to 1000
    // wide, x = 240 becomes 100. `setBounds` wouldn't do here, as it forgets `#wanted` and doesn't
    // shrink windows of a fixed size.
    this.#move({
      x: within(bounds.x + (whole.width - screen.width) / 2, width, area.width),
      y: within(bounds.y + (whole.height - screen.height) / 2, height, area.height),
      width,
      height,
    });
  }
  getSize = () => sizeOf(this.getBounds());
  setSize = (width: number, height: number) => this.setBounds({ width, height });
  getPosition = () => [this.getBounds().x, this.getBounds().y];
  setPosition = (x: number, y: number) => this.setBounds({ x, y });
  getContentBounds(): Rectangle {
    const { x, y, width, height } = this.getBounds();
    return { x, y: y + this.#bar, width, height: height - this.#bar };
  }
  getContentSize = () => sizeOf(this.getContentBounds());
  /**
   * The opposite of `getContentBounds`: the title bar is added to the requested height.
   */
  setContentSize = (width: number, height: number) => this.setBounds({ width, height: height + this.#bar });
  getMinimumSize = () => [...this.#minimum];

  // ---- appearance

  getTitle = () => this.#title;
  setTitle(title: string) {
    this.#title = title;
    deskChanged();
  }
  setResizable = (flag: boolean) => this.#option('resizable', flag);
  isResizable = () => this.options.resizable !== false;
  isMovable = () => this.options.movable !== false;
  isMinimizable = () => this.options.minimizable !== false;
  isMaximizable = () => this.options.maximizable !== false;
  isClosable = () => this.options.closable !== false;
  setSkipTaskbar = (flag: boolean) => this.#option('skipTaskbar', flag);
  /** The drawn desktop has one workspace. On macOS this call removes the application from the Dock, unless told not to. */
  setVisibleOnAllWorkspaces(_visible: boolean, { visibleOnFullScreen, skipTransformProcessType }: VisibleOnAllWorkspacesOptions = {}) {
    if (visibleOnFullScreen && !skipTransformProcessType) app.isInDock = false;
  }
  setIcon = (icon: BrowserWindowConstructorOptions['icon']) => this.#option('icon', icon);

  get #bar() {
    return this.options.frame === false || this.options.titleBarStyle === 'hidden' ? 0 : titleBarHeight;
  }
  /**
   * Writes into `options`, where the getters look, so `setResizable` also decides whether
   * `setBounds` may shrink the window.
   */
  #option<Name extends keyof BrowserWindowConstructorOptions>(name: Name, value: BrowserWindowConstructorOptions[Name]) {
    this.options[name] = value;
    deskChanged();
  }
  #reveal() {
    if (this.#destroyed) return;
    // Remembered so that a window that was merely minimized or covered emits no second 'show'.
    const shown = this.#visible;
    this.#visible = true;
    this.#minimized = false;
    this.moveTop();
    if (!shown) this.emit('show');
  }
  #giveFocusAway() {
    // Cleared before the next window gets the focus, or `focus` would emit 'blur' for this window
    // a second time.
    focused = undefined;
    if (!this.#destroyed) {
      this.emit('blur');
      app.emit('browser-window-blur', createEvent(), this);
    }
    // Picks the topmost other window that is visible. If that one isn't focusable, no window has
    // the focus.
    stack.findLast(window => window !== this && window.isVisible())?.focus();
  }
  #place(placement: Placement) {
    const before = this.#placement;
    // Without a change there are no events, so repeated calls stay silent.
    if (before === placement) return;
    this.#placement = placement;
    this.#resized(true);
    // The event for leaving comes before the one for entering. Going from maximized to full screen
    // emits no 'unmaximize'.
    if (before === 'fullscreen') this.emit('leave-full-screen');
    if (before === 'maximized' && placement === 'normal') this.emit('unmaximize');
    if (placement === 'maximized') this.emit('maximize');
    if (placement === 'fullscreen') this.emit('enter-full-screen');
    deskChanged();
  }
  #resized(emitEvents = false) {
    const { width, height } = this.getContentBounds();
    this.contentView.setBounds({ x: 0, y: 0, width, height });
    this.webContents.setSize({ width, height });
    // The constructor sets the first size without events.
    if (!emitEvents) return;
    this.emit('resize');
    this.emit('resized');
  }
}

/** Except on macOS, a window that users can't resize grows but never gets smaller. */
const canShrink = (window: BrowserWindow) => process.platform === 'darwin' || window.isResizable();

const sizeOf = ({ width, height }: Rectangle) => [width, height];

function pagesIn(view: View): WebContents[] {
  // Collects pages from nested views too, each view's own page before those of its children.
  return view.children.flatMap(child => [...('webContents' in child ? [(child as WebContentsView).webContents] : []), ...pagesIn(child)]);
}

/** Asks every window to close; returns false if one stays open. */
export function closeWindows(): boolean {
  // `getAllWindows` returns a new array, so windows may leave the stack during the loop. A window
  // stays if one of its listeners prevents 'close'.
  for (const window of BrowserWindow.getAllWindows()) window.close();
  return BrowserWindow.getAllWindows().length === 0;
}

// Goes through the whole stack, so tool windows are fitted to the new desktop as well.
onScreenChange(before => {
  for (const window of stack) window.fitScreen(before);
  deskChanged();
});
