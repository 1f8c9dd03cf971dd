// The toolbar of the window for links.
import '../../toolbar.css';
import './styles.css';
import type { BridgeApi } from '../../../common/bridge/contract';
import type { LinkWindowState, linkWindowBridge } from '../../../common/browser/linkWindow';
import { element } from '../elements';

const { link } = window as unknown as { link: BridgeApi<typeof linkWindowBridge> };

/**
 * Sets each part from one complete state, so it works the same for the first state and for later
 * ones and keeps nothing in between.
 */
function show({ title, url, loading, canGoBack, canGoForward }: LinkWindowState) {
  element('title').textContent = title;
  element('url').textContent = element('url').title = url;
  element('loading').hidden = !loading;
  element<HTMLButtonElement>('back').disabled = !canGoBack;
  element<HTMLButtonElement>('forward').disabled = !canGoForward;
}

element('back').onclick = () => link.goBack();
element('forward').onclick = () => link.goForward();
element('reload').onclick = () => link.reload();
element('outside').onclick = () => link.openSystemBrowser();
// Listen first, then ask: a change during the request would otherwise be lost. Asking is needed as
// well, since the window may have reported its state before this script ran.
link.onState(show);
void link.getState().then(show);
