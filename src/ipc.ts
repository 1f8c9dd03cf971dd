import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron';
import { bridgeWindows, type InvokeMethod, type ListenMethod, type SendMethod, type WindowKind } from '../common/bridge/contract';
import { isOwnPage } from '../common/ownPages';

// biome-ignore lint/suspicious/noExplicitAny: a method of any kind
type Any = any;
type AnyInvoke = InvokeMethod<Any, Any, Any>;
type SentOf<Method> = Method extends { pack(...args: Any): infer Sent extends unknown[] } ? Sent : never;
type AnswerOf<Method> = Method extends InvokeMethod<Any, Any, infer Answer> ? Answer | Promise<Answer> : never;
type PayloadOf<Method> = Method extends ListenMethod<infer Payload, Any, unknown> ? Payload : never;

interface Options {
  ipcMain: Pick<IpcMain, 'handle' | 'on'>;
  log(level: string, message: string): void;
  /** Receives the http(s) addresses that one of the application's pages tried to navigate to or open. */
  openLink?(url: string): void;
  /** Receives the `mailto:` addresses. */
  openMail?(url: string): void;
}

const isWeb = (url: string) => /^https?:/i.test(url);
/** What a page makes itself. Any other document, such as a local file, would share the application's origin and its sign-in. */
const isOwnContent = (url: string) => /^(about:blank|blob:.*)?$/i.test(url);
const refusals: Partial<Record<WindowKind, string>> = { canvas: '该操作只能在 AI编程预览窗口中执行' };

/** The message channel between pages and the main process. Only messages from admitted pages are accepted. */
export function createIpc({ ipcMain, log, openLink, openMail }: Options) {
  /** Opens what may not be shown in one of the application's own windows, if there is a place for it. */
  function openElsewhere(url: string) {
    if (isWeb(url)) openLink?.(url);
    else if (/^mailto:/i.test(url)) openMail?.(url);
  }

  const admitted = new Map<WebContents, { kind: WindowKind; pages?: readonly string[] }>();

  function check(event: IpcMainEvent | IpcMainInvokeEvent, { channel, from }: { channel: string; from?: readonly WindowKind[] }) {
    const page = admitted.get(event.sender);
    const frame = event.senderFrame;
    const atHome = page && (!page.pages || (frame && !frame.parent && isOwnPage(frame.url, page.pages)));
    const allowed: readonly WindowKind[] = from ?? bridgeWindows;
    if (atHome && allowed.includes(page.kind)) return;
    if (page?.kind === 'page' && frame && !frame.parent && allowed.includes('pageMainFrame')) return;
    log('warn', `[ipc] 拒绝 ${channel}：${frame?.url.replace(/[?#].*$/s, '') ?? '页面已关闭'}`);
    throw new Error((from?.length === 1 && refusals[from[0]]) || '此页面不能使用该功能');
  }

  const ipc = {
    /**
     * Lets a window's page send messages as `kind` while it shows one of `pages`, and keeps it from navigating elsewhere. Web links and new
     * windows go to `openLink`. Without `pages` it is a browsed page: any address and frame may call the methods that name its kind.
     */
    admit(contents: WebContents, kind: WindowKind, pages?: readonly string[]) {
      admitted.set(contents, { kind, pages });
      contents.once('destroyed', () => admitted.delete(contents));
      if (pages) keepOn(pages, contents, openElsewhere);
    },

    /** Handles a method. An error thrown by the handler rejects the page's call with the same message. */
    handle<Method extends AnyInvoke>(method: Method, handler: (...sent: SentOf<Method>) => AnswerOf<Method>) {
      ipc.handleFrom(method, (_caller, ...sent) => handler(...sent));
    },

    /** Like `handle`, and also passes the calling page. */
    handleFrom<Method extends AnyInvoke>(method: Method, handler: (caller: WebContents, ...sent: SentOf<Method>) => AnswerOf<Method>) {
      ipcMain.handle(method.channel, async (event, ...sent) => {
        check(event, method);
        return handler(event.sender, ...(sent as SentOf<Method>));
      });
    },

    /** Like `handle`, and also passes the origin of the calling document, which may be in a frame: "null" for a sandboxed one. */
    handleAt<Method extends AnyInvoke>(method: Method, handler: (origin: string, ...sent: SentOf<Method>) => AnswerOf<Method>) {
      ipcMain.handle(method.channel, async (event, ...sent) => {
        check(event, method);
        return handler(event.senderFrame?.origin ?? 'null', ...(sent as SentOf<Method>));
      });
    },

    /** Listens for a one-way message; one from a page that may not send it is dropped. */
    listen<Method extends SendMethod<Any, Any>>(method: Method, listener: (...sent: SentOf<Method>) => void) {
      ipc.listenFrom(method, (_caller, ...sent) => listener(...sent));
    },

    /** Like `listen`, and also passes the sending page. */
    listenFrom<Method extends SendMethod<Any, Any>>(method: Method, listener: (caller: WebContents, ...sent: SentOf<Method>) => void) {
      ipcMain.on(method.channel, (event, ...sent) => {
        try {
          check(event, method);
        } catch {
          return; // `check` has logged it
        }
        listener(event.sender, ...(sent as SentOf<Method>));
      });
    },

    /** Answers a page that has sent its message with `sendSync`, and stands still until then. */
    answerFrom<Method extends SendMethod<Any, Any>>(
      method: Method,
      answer: (caller: WebContents, ...sent: SentOf<Method>) => Promise<unknown>,
    ) {
      ipcMain.on(method.channel, async (event, ...sent) => {
        try {
          check(event, method);
          event.returnValue = await answer(event.sender, ...(sent as SentOf<Method>));
        } catch {
          event.returnValue = null; // else the page would never go on
        }
      });
    },

    /** Sends to one page, or to every open window of a kind. */
    push<Method extends ListenMethod<Any, Any, unknown>>(to: WebContents | WindowKind, method: Method, payload: PayloadOf<Method>) {
      const targets = typeof to === 'string' ? [...admitted].filter(([, page]) => page.kind === to).map(([contents]) => contents) : [to];
      for (const contents of targets) if (!contents.isDestroyed()) contents.send(method.channel, payload);
    },
  };
  return ipc;
}
export type Ipc = ReturnType<typeof createIpc>;

/** Keeps a page on the given addresses, its frames off local files, and the windows that it opens on its own content. */
function keepOn(pages: readonly string[], contents: WebContents, openElsewhere: (url: string) => void) {
  contents.on('will-navigate', (event, address) => {
    const url = event.url ?? address;
    if (isOwnPage(url, pages)) return;
    event.preventDefault();
    openElsewhere(url);
  });
  contents.on('will-frame-navigate', event => {
    if (!event.isMainFrame && /^file:/i.test(event.url)) event.preventDefault();
  });
  contents.setWindowOpenHandler(({ url }) => {
    if (isOwnContent(url)) return { action: 'allow' };
    openElsewhere(url);
    return { action: 'deny' };
  });
  contents.on('did-create-window', window => {
    const opened = window.webContents;
    opened.on('will-navigate', event => {
      if (isOwnContent(event.url)) return;
      event.preventDefault();
      openElsewhere(event.url);
      // The window was opened only for this link and would stay empty.
      if (/^(about:blank)?$/.test(opened.getURL())) setImmediate(() => window.isDestroyed() || window.close());
    });
    opened.setWindowOpenHandler(({ url }) => {
      openElsewhere(url);
      return { action: 'deny' };
    });
  });
}
