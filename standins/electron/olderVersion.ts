// Supplies what the product uses and an older version of Electron lacks. What is there already is left alone.
import { join } from 'node:path';
import electron, { app, BrowserWindow, nativeImage, webContents } from 'electron';

type Content = Record<string, Blob | string>;
/** The clipboard before it could hold several representations of a content at once. */
interface OlderClipboard {
  readText(): string;
  readImage(): Electron.NativeImage;
  clear(): void;
  write(data: { text?: string; html?: string; image?: Electron.NativeImage }): void;
}

class ClipboardItem {
  readonly types: string[];
  readonly #content: Content;
  constructor(content: Content) {
    this.#content = content;
    this.types = Object.keys(content);
  }
  async getType(type: string): Promise<Blob> {
    const part = this.#content[type];
    return typeof part === 'string' ? new Blob([part], { type }) : part;
  }
}

function addClipboardItems() {
  const clipboard = electron.clipboard as unknown as OlderClipboard;
  const write = clipboard.write.bind(clipboard);
  Object.defineProperty(electron, 'ClipboardItem', { value: ClipboardItem, enumerable: true, configurable: true });
  Object.assign(clipboard, {
    async read() {
      const content: Content = {};
      const [text, image] = [clipboard.readText(), clipboard.readImage()];
      if (text) content['text/plain'] = text;
      if (!image.isEmpty()) content['image/png'] = new Blob([new Uint8Array(image.toPNG())], { type: 'image/png' });
      return Object.keys(content).length > 0 ? [new ClipboardItem(content)] : [];
    },
    async write(items: ClipboardItem[]) {
      const data: Parameters<OlderClipboard['write']>[0] = {};
      for (const item of items)
        for (const type of item.types) {
          const part = await item.getType(type);
          if (type === 'text/plain') data.text = await part.text();
          if (type === 'text/html') data.html = await part.text();
          if (type.startsWith('image/')) data.image = nativeImage.createFromBuffer(Buffer.from(await part.arrayBuffer()));
        }
      clipboard.clear();
      write(data);
    },
  });
}

/** Console messages used to arrive as separate arguments. */
function joinConsoleMessages(page: Electron.WebContents) {
  const emit = page.emit.bind(page) as (name: string | symbol, ...values: unknown[]) => boolean;
  page.emit = ((name: string, event: object, ...rest: unknown[]) => {
    const [level, message, lineNumber, sourceId] = rest;
    if (name === 'console-message' && typeof level === 'number')
      Object.assign(event, { level: ['debug', 'info', 'warning', 'error'][level], message, lineNumber, sourceId });
    return emit(name, event, ...rest);
  }) as typeof page.emit;
}

/** Views didn't say whether they are visible. */
function addGetVisible() {
  const views = electron.View.prototype as Partial<Electron.View>;
  if (views.getVisible) return;
  const hidden = new WeakSet<object>();
  const setVisible = views.setVisible!;
  views.setVisible = function (this: Electron.View, visible) {
    if (visible) hidden.delete(this);
    else hidden.add(this);
    setVisible.call(this, visible);
  };
  views.getVisible = function (this: Electron.View) {
    return !hidden.has(this);
  };
}

/** Requests of the application's own schemes didn't name the origin that made them. */
function addInitiators(session: Electron.Session) {
  const handle = session.protocol.handle.bind(session.protocol);
  session.protocol.handle = (scheme, handler) =>
    handle(scheme, request => {
      const from = request.headers.get('origin') || request.referrer;
      const initiatorOrigin = URL.canParse(from) ? new URL(from).origin : from || undefined;
      return handler(Object.assign(request, { initiatorOrigin }));
    });
}

/** Every navigation moved the keyboard focus to its page. The product wants that for no page in a view. */
function keepFocusOnNavigation(page: Electron.WebContents) {
  let before: Electron.WebContents | null | undefined;
  const focus = page.focus.bind(page);
  page.focus = () => {
    before = undefined;
    focus();
  };
  page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    const focused = webContents.getFocusedWebContents();
    // A navigation that replaces another one can find the focus where that has moved it.
    const isMoved = before && focused === page;
    if (isMainFrame && !isSameDocument && !isMoved) before = focused;
  });
  page.on('did-navigate', () => {
    before = undefined;
  });
  page.on('focus', () => {
    const [owner, isInView] = [before, !BrowserWindow.getAllWindows().some(window => window.webContents === page)];
    if (!isInView || !owner || owner === page) return;
    // The focus moves only after this event.
    setImmediate(() => {
      if (!owner.isDestroyed()) owner.focus();
    });
  });
}

export function completeOlderVersion() {
  if (!('ClipboardItem' in electron)) addClipboardItems();
  const isOlder = Number.parseInt(process.versions.electron, 10) < 35;
  if (!isOlder) return;
  const preload = join(__dirname, 'electron/executeInMainWorld.js');
  app.on('session-created', session => {
    (session as unknown as { setPreloads(paths: string[]): void }).setPreloads([preload]);
    addInitiators(session);
  });
  addGetVisible();
  app.on('web-contents-created', (_event, page) => {
    (page as Partial<Electron.WebContents>).setZoomMode ??= () => {}; // the pages of a site share their zoom
    joinConsoleMessages(page);
    keepFocusOnNavigation(page);
  });
}
