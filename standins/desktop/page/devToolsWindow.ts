import type { DevtoolsSession } from '../chromium/devtools';
import type { Protocol } from '../chromium/protocol';
import { BrowserWindow, toolWindow } from '../window/browserWindow';
import { withSettings } from './scripts';
import type { WebContents } from './webContents';

const frontend = 'devtools://devtools/bundled/devtools_app.html?ws=desktop';
const binding = 'tellInspectedPage';
const windows = new WeakMap<WebContents, BrowserWindow>();

/** Chromium's own developer tools for a page, in a window of their own; a page still being loaded gets them minimised. */
export function openDevTools(page: WebContents) {
  const known = windows.get(page);
  if (known) return known.show();
  const window = new BrowserWindow({ width: 1100, height: 640, show: false, title: '开发者工具', type: toolWindow });
  window.on('page-title-updated', event => event.preventDefault());
  windows.set(page, window);
  const close = () => window.destroy();
  page.once('destroyed', close);
  window.once('closed', () => {
    windows.delete(page);
    page.off('destroyed', close);
  });
  // the tools cost as much as another page, so they start only when their window is shown
  window.once('show', () => void connect(page, window.webContents));
  if (page.isLoading()) window.minimize();
  else window.show();
}
export const isDevToolsOpened = (page: WebContents) => windows.has(page);
export const closeDevTools = (page: WebContents) => windows.get(page)?.destroy();

/** The tools expect a WebSocket; this connects their fake socket to a protocol session of the page. */
async function connect(page: WebContents, tools: WebContents) {
  const [inspected, session] = await Promise.all([page.openSession(), tools.opened()]);
  const answer = (message: object) =>
    session.trySend('Runtime.callFunctionOn', {
      executionContextId: tools.frames.main.contexts.get(''),
      functionDeclaration: 'text => globalThis.hearInspectedPage(text)',
      arguments: [{ value: JSON.stringify(message) }],
    });
  const follow = (target: DevtoolsSession, sessionId?: string) => {
    target.onAny = (method, params) => {
      answer({ method, params, sessionId });
      if (method !== 'Target.attachedToTarget') return;
      const child = (params as Protocol.Target.attachedToTargetPayload).sessionId;
      follow(target.sibling(child), child);
    };
  };
  follow(inspected);
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== binding) return;
    const { id, method, params, sessionId } = JSON.parse(payload) as {
      id: number;
      method: 'Page.enable';
      params: object;
      sessionId?: string;
    };
    const target = sessionId ? inspected.sibling(sessionId) : inspected;
    target.send(method, params).then(
      result => answer({ id, result, sessionId }),
      (error: Error) => answer({ id, error: { code: -32000, message: error.message }, sessionId }),
    );
  });
  tools.once('destroyed', () => page.closeSession(inspected.id!));
  session.trySend('Runtime.addBinding', { name: binding });
  session.trySend('Page.addScriptToEvaluateOnNewDocument', { source: withSettings('devToolsSocket', { binding }) });
  await tools.loadURL(frontend).catch(() => {}); // the window has been closed
}
