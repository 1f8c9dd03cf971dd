import type { WebContents } from 'electron';
import { callInPage, ERR_ABORTED, nextLoadEnd } from '../callInPage';
import { pageCall } from '../pageScript';
import { withTimeout } from '../withTimeout';

interface OpeningView {
  getActiveWebContents(): WebContents | null | undefined;
  navigateActiveOrNew(url: string, newTab?: boolean): Promise<string>;
}

interface OpenOptions {
  url?: string;
  timeoutMs: number;
  report(event: { stage: string; url: string }): void;
}

const answerLimitMs = 5000;
const internal = /^(about:|chrome:|devtools:|data:|file:)/i;

/** Opens the page to extract from, or takes the current one, and returns its address. Fails if it shows no page of the site. */
export async function openTarget(view: OpeningView, { url, timeoutMs, report }: OpenOptions): Promise<string> {
  if (url) {
    report({ stage: 'navigate', url });
    try {
      const asked = await navigate(view, url, timeoutMs);
      // The sidecar finds the page by its address, which a redirect may have changed.
      return view.getActiveWebContents()?.getURL() || asked;
    } catch (error) {
      throw new Error(`打开目标页失败：${(error as Error).message}`);
    }
  }
  const page = view.getActiveWebContents();
  const current = page && !page.isDestroyed() ? page.getURL() : '';
  if (!page || !current || internal.test(current)) throw new Error('当前没有可抽取的网页（请先在内嵌浏览器打开目标页，或给出 url）');
  const failure = await loadFailureOf(page);
  if (failure) throw new Error(`打开目标页失败：${failure}`);
  return current;
}

async function navigate(view: OpeningView, url: string, timeoutMs: number) {
  const before = view.getActiveWebContents();
  const replaced = watchReplacement(before);
  try {
    const asked = await view.navigateActiveOrNew(url, false);
    const page = view.getActiveWebContents();
    if (!page) return asked;
    const isOpen = () => (page === before ? replaced.isTrue() : page.getURL() !== '');
    // A slow site may still be opening when the view stops waiting; until then the page shows the previous document.
    if (!isOpen() && page.isLoading()) await withTimeout(nextLoadEnd(page), timeoutMs, { sentence: '网站没有响应' });
    if (!isOpen()) throw new Error('这个地址没有打开网页，可能是一个下载文件');
    const failure = await loadFailureOf(page);
    if (failure) throw new Error(failure);
    return asked;
  } finally {
    replaced.stop();
  }
}

/** Observes whether the page's document or its address within the document changes. */
function watchReplacement(page: WebContents | null | undefined) {
  let isReplaced = false;
  const note = () => {
    isReplaced = true;
  };
  const noteFailure = (_event: unknown, code: number, _reason: string, _url: string, isMainFrame: boolean) => {
    if (isMainFrame && code !== ERR_ABORTED) isReplaced = true;
  };
  page?.on('did-navigate', note).on('did-navigate-in-page', note).on('did-fail-load', noteFailure);
  return {
    isTrue: () => isReplaced,
    stop: () => page?.off('did-navigate', note).off('did-navigate-in-page', note).off('did-fail-load', noteFailure),
  };
}

/** A page that doesn't answer, for example because it shows a dialog, has been opened. */
const loadFailureOf = (page: WebContents) =>
  withTimeout(callInPage<string | null>(page, pageCall('readLoadFailure', undefined)), answerLimitMs).catch(() => null);
