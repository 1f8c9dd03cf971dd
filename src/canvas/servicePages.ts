import { TimeoutError, withTimeout } from '../withTimeout';
import { type CanvasContext, type CanvasTab, livePage } from './canvasContext';
import { canvasTabUrl } from './canvasTabUrl';
import { loadPage } from './loadPage';
import type { PreviewService } from './previewServices';
import { statusPage } from './statusPage';

const signInLimitMs = 10_000;

async function load(tab: CanvasTab, url: string) {
  const contents = livePage(tab);
  if (contents) await loadPage(contents, url);
}

/** Loads a started service's page in each of its tabs. */
export async function loadServicePages(context: CanvasContext, service: PreviewService) {
  const pages = context.tabs.filter(({ serviceId }) => serviceId === service.id).map(tab => ({ tab, url: canvasTabUrl(context, tab) }));
  const signIn = service.initialLoginUrl;
  service.initialLoginUrl = '';
  if (signIn && pages.length > 0) {
    // The address is valid only once: one tab opens it, and the others then share its sign-in. It leads to the start page.
    const startPage = new URL('/', service.url).href;
    const first = pages.find(({ url }) => url === startPage) ?? pages[0];
    const isOpening = await withTimeout(load(first.tab, signIn), signInLimitMs).then(
      () => true,
      error => error instanceof TimeoutError,
    );
    if (isOpening && first.url === startPage) pages.splice(pages.indexOf(first), 1);
  }
  await Promise.all(pages.map(({ tab, url }) => load(tab, url)));
}

/** Shows in all tabs of a service why it does not run. */
export async function showServiceFailure({ tabs }: CanvasContext, id: string, title: string, detail: string) {
  const page = statusPage(title, detail, true);
  await Promise.all(tabs.filter(({ serviceId }) => serviceId === id).map(tab => load(tab, page)));
}
