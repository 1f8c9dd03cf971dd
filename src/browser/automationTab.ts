import type { WebContents } from 'electron';
import { originOf } from '../../common/originOf';
import { callInFrame } from '../callInPage';
import { pageCall } from '../pageScript';
import { addDocumentScript } from '../withDebugger';
import { leaveFreely } from './leaving';
import type { BrowsedPage } from './pages';
import type { Tabs } from './tabs';
import { isTaskPage } from './taskPage';
import { isKeyDown } from './userInput';
import { loadWithin, within } from './waiting';

/** The page in front doesn’t answer while it shows a dialog; one on a slow computer takes its time. */
const answerMs = 10_000;

/** The tab that was in front when automation moved to this one. */
const frontBefore = new WeakMap<WebContents, WebContents>();

/**
 * The tab in which automation opens addresses. What the user types elsewhere would be lost if it loaded them there, so it has a tab of its own,
 * until the user types in that one too. An empty tab will do.
 */
export function createTabForAutomation(tabs: Tabs) {
  let own: BrowsedPage | undefined;
  let isTypedIn = false;
  return (open: () => BrowsedPage): WebContents => {
    const active = tabs.active();
    if (own && !isTypedIn && tabs.all().includes(own)) {
      if (own !== active) tabs.activate(own);
    } else {
      const page = active?.url === '' ? active : open();
      own = page;
      isTypedIn = false;
      page.contents.on('input-event', (_event, { type }) => {
        if (own === page && isKeyDown(type)) isTypedIn = true;
      });
      page.contents.on('did-navigate', () => {
        // A sign-in during the task, for example: nothing of it is left to lose.
        if (own === page && isTaskPage(page.contents)) isTypedIn = false;
      });
    }
    if (active && active !== own) frontBefore.set(own.contents, active.contents);
    return own.contents;
  };
}

/** Loads an address for automation. A sign-in that the site keeps for each tab comes along from the tab that was in front. */
export async function loadSignedIn(limitMs: number, page: WebContents, address: string) {
  const load = () => {
    leaveFreely(page);
    return loadWithin(limitMs, page, address);
  };
  const front = frontBefore.get(page);
  frontBefore.delete(page);
  const origin = originOf(address);
  const entries =
    front && !front.isDestroyed() && origin && (await within(answerMs, callInFrame(front, pageCall('readSessionStorage', origin))));
  if (!entries) return load();
  const added = addDocumentScript(page, pageCall('fillSessionStorage', { origin, entries }));
  const remove = () => void added.then(end => end()).catch(() => {}); // the page has closed
  // Only the site's first document gets the entries: the next ones may have changed them.
  const arrived = (_event: unknown, url: string) => void (originOf(url) === origin && remove());
  page.on('did-navigate', arrived);
  try {
    await within(answerMs, added);
    await load();
  } finally {
    page.off('did-navigate', arrived);
    remove();
  }
}
