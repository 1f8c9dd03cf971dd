import type { BrowserWindowConstructorOptions, HandlerDetails, WindowOpenHandlerResponse } from 'electron';
import type { PageTarget } from '../chromium/chromiumProcess';
import type { Protocol } from '../chromium/protocol';
import { onPopup } from '../session/session';
import { WebContents } from './webContents';

type Handler = (details: HandlerDetails) => WindowOpenHandlerResponse;
type Adopt = (options: BrowserWindowConstructorOptions, page: WebContents) => unknown;

const handlers = new WeakMap<WebContents, Handler>();
/** As in Electron, a window's name belongs to the whole application: whatever is opened under it later is loaded in that window too. */
const named = new Map<string, WebContents>();
const asked = new WeakMap<WebContents, Protocol.Page.windowOpenPayload[]>();

export function setWindowOpenHandler(page: WebContents, handler: Handler) {
  handlers.set(page, handler);
}

/** The page is about to open another; its target arrives a moment later. */
export function noteWindowOpen(page: WebContents, opening: Protocol.Page.windowOpenPayload) {
  asked.set(page, [...(asked.get(page) ?? []), opening]);
}

/**
 * Chromium creates the new page before it can be denied. A denied page is resumed offline, so that it sends no request, and then closed;
 * closing it while still paused would freeze its opener permanently.
 */
function refuse({ id, session }: PageTarget, close: (targetId: string) => void) {
  session.trySend('Network.enable');
  session.trySend('Network.emulateNetworkConditions', { offline: true, latency: 0, downloadThroughput: 0, uploadThroughput: 0 });
  session
    .send('Runtime.runIfWaitingForDebugger')
    .finally(() => close(id))
    .catch(() => {});
}

/** Decides for every popup whether to deny it, give it to the application, or open a new window. */
export function decidePopups(adopt: Adopt) {
  onPopup((target, close) => {
    const opener = target.openerId ? WebContents.ofTarget(target.openerId) : undefined;
    const opening = opener && asked.get(opener)?.shift();
    if (!opener || !opening) return refuse(target, close);
    const features = opening.windowFeatures.join(',');
    const details = {
      url: opening.url,
      frameName: opening.windowName === '_blank' ? '' : opening.windowName,
      features,
      disposition: /width|height/.test(features) ? 'new-window' : 'foreground-tab',
      referrer: { url: opener.navigation.url, policy: 'strict-origin-when-cross-origin' },
    } as HandlerDetails;
    const answer = handlers.get(opener)?.(details) ?? { action: 'allow' };
    if (answer.action === 'deny') return refuse(target, close);
    const options = answer.overrideBrowserWindowOptions ?? {};
    const webPreferences = { ...opener.preferences, ...options.webPreferences };
    const page = new WebContents(webPreferences, target);
    const { frameName } = details;
    const known = named.get(frameName);
    if (known) return void known.loadURL(details.url).catch(() => {}); // the page shows what went wrong
    const window = answer.createWindow ? undefined : adopt({ ...options, webPreferences }, page);
    answer.createWindow?.({ ...options, webPreferences, webContents: page } as BrowserWindowConstructorOptions);
    if (frameName) {
      named.set(frameName, page);
      page.once('destroyed', () => named.delete(frameName));
    }
    if (window) opener.emit('did-create-window', window, details);
  });
}
