/*
 * Opens a separate window in which the user picks an element of a web page, and answers the
 * request with that pick, a cancellation or an error. A request first settles on an address, then
 * gets a window with a toolbar page on top and the browsed page in a view below it, loaded in that
 * order. The two pages report back over ipc, and their messages count only while the sender
 * belongs to the one `current` picker. Once a picker exists, every ending goes through its
 * `close`, which answers the request before it tears down the page and the window.
 */
import { join } from 'node:path';
import { BrowserWindow, screen, type WebContents, WebContentsView } from 'electron';
import { browserBridge, type PickerResult } from '../../common/bridge/browser';
import { isWebAddress } from '../../common/browser/address';
import {
  elementPickerHost,
  elementPickerPage,
  type PickerContext,
  type PickerSelection,
  pickerContextArgument,
} from '../../common/browser/elementPicker';
import { clamp } from '../../common/clamp';
import { isRecord } from '../../common/looseValues';
import { type BrowserViewFacade, browsedPagePreferences, createPageStack, watchBrowsedPage, windowPage } from '../browser';
import type { Ipc } from '../ipc';
import { appRoot } from '../paths';
import type { Log } from '../shell';

interface Deps {
  ipc: Ipc;
  log: Log;
  iconPath: string;
  browser: Pick<BrowserViewFacade, 'getActiveTabUrl'>;
  /**
   * Asked anew for each request, since the main window may be absent or already destroyed by then.
   */
  mainWindow(): BrowserWindow | undefined;
}

/** One pick request, with its window and page. It is resolved once. */
interface Picker {
  window: BrowserWindow;
  page: WebContents;
  /** Resolves the request and closes the window. */
  close(result?: PickerResult): void;
  /** Set when a new request replaces this one and takes the focus. */
  replaced: boolean;
}

/**
 * The page's view starts at this height. A content height of 800 leaves 732 for the page.
 */
const PICKER_TOOLBAR_HEIGHT = 68;
const toolbarPage = windowPage('element-picker');
/**
 * The default of `close`, so the cancel messages, the window's own close button and a replacement
 * give the same answer.
 */
const cancelled: PickerResult = { ok: false, cancelled: true };

/** The normalized address of a web page; empty for anything else. */
export function validPageUrl(value: unknown): string {
  // Anything but a string becomes empty text, which `canParse` rejects, so the function returns ''
  // instead of throwing.
  const text = typeof value === 'string' ? value.trim() : '';
  const url = URL.canParse(text) ? new URL(text) : undefined;
  return url && /^https?:$/.test(url.protocol) ? url.href : '';
}

/** The error with which a redirect aborts a page's first load. */
export function isNavigationAbort(error: unknown): boolean {
  // The fallback object lets null and undefined be taken apart like any other thrown value.
  const { code, errno, message } = (error ?? {}) as { code?: unknown; errno?: unknown; message?: unknown };
  // The reason may be the name or the number. The message is tested as well, for errors that carry
  // neither field.
  const reason = code ?? errno;
  return reason === 'ERR_ABORTED' || reason === -3 || /ERR_ABORTED\s*\(-3\)/.test(String(message ?? ''));
}

/** The part of a request that is sent to the page. */
export function toPickerContext(options: Record<string, unknown>): PickerContext {
  // Keys that don't apply are left out rather than set to false, because spreading `false` adds
  // nothing. The flags need a literal `true`: a 1 or 'yes' is dropped.
  const { targetLocator, allowListIteration, resolveTargetDuplicates, selectionMode } = options;
  return {
    ...(isRecord(targetLocator) && { targetLocator }),
    ...(allowListIteration === true && { allowListIteration }),
    ...(resolveTargetDuplicates === true && { resolveTargetDuplicates }),
    ...(selectionMode === 'region' && { selectionMode }),
  };
}

/**
 * Keeps 48 pixels of the work area free where the limits allow it. An area of 1920 by 1040 gives
 * 1280 by 820 with minimums of 900 and 600. An area of 800 by 600 gives 752 by 552, and the
 * minimums shrink to the same values so that they never exceed the size.
 */
export function pickerWindowSize(area: { width: number; height: number } | undefined) {
  const width = area ? clamp(area.width - 48, 720, 1280) : 1280;
  const height = area ? clamp(area.height - 48, 520, 820) : 820;
  return { width, height, minWidth: Math.min(900, width), minHeight: Math.min(600, height) };
}

/** Builds the result from the page's selection. Only known fields are copied, because the page's script is untrusted. */
function toResult(selection: PickerSelection, url: string): PickerResult {
  const result: PickerResult = { ok: true, locator: { ...selection.locator }, url };
  for (const name of ['matchCount', 'selectedMatchIndex', 'remainingMatchCount'] as const) {
    const value = selection[name];
    // Null is excluded by hand because `Number(null)` is 0, which would pass as a real count. The
    // text '3' becomes 3, while 'x' and Infinity are dropped.
    if (value !== undefined && value !== null && Number.isFinite(Number(value))) result[name] = Number(value);
  }
  if (selection.listIterationRequested === true) result.listIterationRequested = true;
  for (const name of ['listIteration', 'suggestedAuxiliary', 'resolvedTargetLocator', 'ui'] as const)
    if (isRecord(selection[name])) result[name] = selection[name];
  if (selection.suggestedRelation) result.suggestedRelation = String(selection.suggestedRelation);
  return result;
}

/** The picker's window, with its toolbar and the page below. Neither is loaded. */
function createPickerWindow(
  { ipc, log, iconPath }: Pick<Deps, 'ipc' | 'log' | 'iconPath'>,
  options: Record<string, unknown>,
  owner: BrowserWindow | undefined,
) {
  // Opens the picker on the screen that shows its owner, or on the primary one without an owner.
  const display = owner ? screen.getDisplayMatching(owner.getBounds()) : screen.getPrimaryDisplay();
  const window = new BrowserWindow({
    ...pickerWindowSize(display.workArea),
    show: false,
    title: `选择元素 · ${options.title || '栖梧AI'}`,
    icon: iconPath,
    backgroundColor: '#FFFFFF',
    parent: owner,
    autoHideMenuBar: true,
    webPreferences: { preload: join(appRoot, 'build/bridges/elementPickerToolbar.js'), contextIsolation: true, sandbox: true },
  });
  ipc.admit(window.webContents, 'picker', [toolbarPage]);
  // The browsed page gets a view and a preload of its own, apart from the toolbar's. The context
  // is fixed when the view is created, because it travels as a process argument of the renderer.
  const view = new WebContentsView({
    webPreferences: {
      ...browsedPagePreferences,
      preload: join(appRoot, 'build/bridges/elementPicker.js'),
      additionalArguments: [pickerContextArgument(toPickerContext(options))],
    },
  });
  const page = view.webContents;
  watchBrowsedPage(page, { ipc, log });
  const stack = createPageStack();
  const browsed = { view, contents: page };
  const arrange = () => {
    const [width, height] = window.getContentSize();
    // A window lower than the toolbar gives the page a height of 0, not a negative one.
    const area = { x: 0, y: PICKER_TOOLBAR_HEIGHT, width, height: Math.max(0, height - PICKER_TOOLBAR_HEIGHT) };
    stack.arrange({ window, area }, browsed);
  };
  stack.add(browsed);
  // Needed once by hand, since `resize` fires only on later changes.
  arrange();
  window.on('resize', arrange);
  // Keeps the title set above; otherwise the toolbar page's own title would replace it.
  window.on('page-title-updated', event => event.preventDefault());
  return { window, page };
}

/** Lets the user pick an element of a real page, in a separate window. Only one picker is open at a time. */
export function createBrowserElementPicker({ ipc, log: writeLog, iconPath, browser, mainWindow }: Deps) {
  const log = (message: string) => writeLog('info', `[element-picker] ${message}`);
  let current: Picker | undefined;

  async function open(options: Record<string, unknown>, callerWindow?: BrowserWindow | null): Promise<PickerResult> {
    // Must be set before `close`, because the `closed` handler reads it to decide whether the old
    // owner takes the focus from the new picker.
    if (current) current.replaced = true;
    current?.close();
    // The window that asked comes first, then the main window. Without either, the picker has no
    // owner.
    const owner = [callerWindow, mainWindow()].find(window => window && !window.isDestroyed()) ?? undefined;
    // An unusable address in the request falls back to that of the active tab. The earlier picker
    // is closed by now, even if neither address works.
    const url = validPageUrl(options.url) || validPageUrl(browser.getActiveTabUrl());
    if (!url) return { ok: false, error: '当前流程没有可打开的网页地址，请先在流程中添加“打开网页”步骤。' };
    return new Promise(settle => {
      const picker = createPicker(options, owner, settle);
      // Set before loading starts, since messages of the page are matched against `current`.
      current = picker;
      void load(picker, url);
    });
  }

  function createPicker(options: Record<string, unknown>, owner: BrowserWindow | undefined, settle: (result: PickerResult) => void) {
    const { window, page } = createPickerWindow({ ipc, log: writeLog, iconPath }, options, owner);
    const picker: Picker = {
      window,
      page,
      replaced: false,
      // Runs twice in a normal ending: closing the window fires `closed`, which calls it again.
      // The second `settle` has no effect, as a promise settles once, and the destroyed checks
      // skip the rest.
      close(result = cancelled) {
        settle(result);
        // By the time `closed` fires, a newer picker may be registered, and it must stay.
        if (current === picker) current = undefined;
        // The contents of a view are not destroyed along with the window, so they are closed
        // explicitly.
        if (!page.isDestroyed()) page.close();
        if (!window.isDestroyed()) window.close();
      },
    };
    window.once('ready-to-show', () => show(window));
    window.once('closed', () => {
      picker.close();
      if (!picker.replaced && owner && !owner.isDestroyed()) raise(owner);
    });
    // A link that wants a new window opens in the same view, so the user can go on picking there.
    // No second window is ever created.
    page.setWindowOpenHandler(({ url }) => {
      if (isWebAddress(url)) loadPickerUrl(page, url).catch(error => log(`打开新页面失败：${error.message}`));
      return { action: 'deny' };
    });
    // A crashed page can't send a selection or a cancellation, so the request is answered here.
    page.on('render-process-gone', (_event, details) => {
      log(`元素选择页面异常退出：reason=${details?.reason || 'unknown'} exitCode=${details?.exitCode ?? ''}`);
      picker.close({ ok: false, error: '元素选择页面异常退出，请重新打开后再试。' });
    });
    return picker;
  }

  async function load(picker: Picker, url: string) {
    const { window, page } = picker;
    try {
      await window.loadURL(toolbarPage);
      // The toolbar is loaded by now, so the user can cancel while a slow page is still loading.
      const { redirected } = await loadPickerUrl(page, url);
      log(`已打开元素选择窗口：${url}`);
      // A redirected page may never emit `ready-to-show`.
      if (redirected && !window.isDestroyed()) show(window);
    } catch (error) {
      if (page.isDestroyed()) return; // it was closed meanwhile
      log(`打开元素选择窗口失败：${(error as Error).message}`);
      picker.close({ ok: false, error: '网页打开失败，请检查当前步骤的网址后重试。' });
    }
  }

  // A redirect makes `loadURL` reject although the page goes on loading, so that case is returned
  // as a value. With a destroyed page nothing will follow, and the error is passed on.
  async function loadPickerUrl(page: WebContents, url: string): Promise<{ redirected: boolean }> {
    try {
      await page.loadURL(url);
      return { redirected: false };
    } catch (error) {
      if (!isNavigationAbort(error) || page.isDestroyed()) throw error;
      log(`网页正在跳转，继续等待最终页面：${url}`);
      return { redirected: true };
    }
  }

  function select(picker: Picker, selection: PickerSelection) {
    const { locator, listIteration } = selection;
    // The address reported with the selection wins; the view's own address is the fallback.
    const result = toResult(selection, validPageUrl(selection.url) || validPageUrl(picker.page.getURL()));
    log(`已选择元素：${locator.tag} ${String(locator.text || locator.ariaLabel || locator.css || '').slice(0, 80)}`);
    if (result.listIterationRequested) {
      // Affects the log line only. The result is returned either way.
      const isComplete = listIteration?.over && listIteration.locator;
      log(isComplete ? `已返回批量操作配置：${String(listIteration.over.css).slice(0, 120)}` : '批量操作请求缺少列表定位信息');
    }
    picker.close(result);
  }

  // The sender decides which picker a message belongs to. Late messages from a replaced picker
  // find no match and are dropped.
  const ofPage = (caller: WebContents) => (current?.page === caller ? current : undefined);
  const ofToolbar = (caller: WebContents) => (current?.window.webContents === caller ? current : undefined);

  ipc.handleFrom(browserBridge.pickElement, (caller, options) =>
    open(isRecord(options) ? options : {}, BrowserWindow.fromWebContents(caller)),
  );
  ipc.listenFrom(elementPickerPage.selected, (caller, selection) => {
    const picker = ofPage(caller);
    // A selection without a locator object is ignored, and the picker stays open.
    if (picker && isRecord(selection?.locator)) select(picker, selection);
  });
  ipc.listenFrom(elementPickerPage.cancel, caller => ofPage(caller)?.close());
  ipc.listenFrom(elementPickerPage.modeChanged, (caller, mode) => {
    const picker = ofPage(caller);
    if (picker) ipc.push(picker.window.webContents, elementPickerHost.onState, mode ?? {});
  });
  // The toolbar and the page never talk directly: each message is checked here and passed on to
  // the other side.
  ipc.listenFrom(elementPickerHost.setMode, (caller, selecting) => {
    const picker = ofToolbar(caller);
    if (picker) ipc.push(picker.page, elementPickerPage.onSetMode, Boolean(selecting));
  });
  ipc.listenFrom(elementPickerHost.cancel, caller => ofToolbar(caller)?.close());

  return {
    /** For requests without a window of their own. */
    openPicker: (options: Record<string, unknown>) => open(options),
    close: () => current?.close(),
  };
}
export type BrowserElementPicker = ReturnType<typeof createBrowserElementPicker>;

function raise(window: BrowserWindow) {
  // A minimized window has to be restored first for the focus to bring it into view.
  if (window.isMinimized()) window.restore();
  window.focus();
}
function show(window: BrowserWindow) {
  window.show();
  raise(window);
}
