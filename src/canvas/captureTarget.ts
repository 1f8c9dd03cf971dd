/*
 * Collects the tabs of the folder's canvases that have a live http(s) page and picks the page and
 * address to capture. With a requested URL, only pages of its origin stay in the running; without
 * one, the requested path, or else the page's own path and query, is resolved against the chosen
 * page.
 */
import { resolve } from 'node:path';
import type { CaptureTarget } from '../tools';
import { type CanvasContext, livePage } from './canvasContext';

/** Finds the page to take a screenshot of, always one in the application's own canvas. A page that already shows the address is reused. */
export function resolvePreviewCaptureTarget(
  contexts: Iterable<Pick<CanvasContext, 'projectCwd' | 'activeTabId' | 'tabs'>>,
  folder: string,
  requestedUrl: string,
  requestedPath: string,
): CaptureTarget | undefined {
  const wanted = requestedUrl ? new URL(requestedUrl) : undefined;
  const candidates = [...contexts]
    .filter(({ projectCwd }) => projectCwd && resolve(projectCwd) === resolve(folder))
    .flatMap(({ tabs, activeTabId }) =>
      tabs.flatMap(tab => {
        const contents = livePage(tab);
        const address = contents?.getURL() ?? '';
        if (!contents || !/^https?:/i.test(address) || !URL.canParse(address)) return [];
        return [{ contents, url: new URL(address), isActive: tab.id === activeTabId }];
      }),
    )
    .filter(({ url }) => !wanted || url.origin === wanted.origin);
  const selected = candidates.find(({ isActive }) => isActive) ?? candidates[0];
  if (!selected) return undefined;

  const { origin, pathname, search } = selected.url;
  const target = wanted ?? new URL(requestedPath || pathname + search, origin);
  // Resolving a path can still leave the origin: `//other/x` or a full URL replaces the host.
  if (target.origin !== origin) throw new Error('截图路径不能切换应用来源');
  // The whole address must match, hash included, so a page at `/a#top` is not reused for `/a`.
  const exact = candidates.find(({ url }) => url.href === target.href);
  return { url: target.href, contents: (exact ?? selected).contents, reusePage: Boolean(exact) };
}
