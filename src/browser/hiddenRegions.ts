import type { HideRegionSelection, Rectangle } from '../../common/bridge/browser';
import { addStyle } from '../callInPage';
import type { BrowsedPage } from './pages';

/** Selectors for the navigation that hosted sites usually put around their content. */
const commonNavigation = ['body > header', 'body > nav', 'body > aside', 'body > div > header', 'body > div > nav', 'body > div > aside'];

export interface RegionRules {
  hideSiteNav: boolean;
  hideRules: HideRegionSelection[];
  /** Only pages of this origin are changed. */
  origin: string;
}

/** Height of the draggable row at the top of the main window. */
const dragRowHeight = 32;

/** Manages the single style sheet that the application injects into a hosted page. */
export function createPageStyle(page: BrowsedPage) {
  let removeStyle: (() => Promise<void>) | undefined;
  let work = Promise.resolve();

  function styleFor({ hideSiteNav, hideRules, origin }: RegionRules, isPicked: boolean, area?: Rectangle) {
    const rules: string[] = [];
    const url = page.contents.getURL();
    if (hideSiteNav && !isPicked && URL.canParse(url) && new URL(url).origin === origin) {
      const selectors = hideRules.map(({ selector }) => selector).filter(isSelector);
      for (const selector of hideRules.length ? selectors : commonNavigation) rules.push(`${selector} { display: none !important }`);
    }
    const overlap = area ? dragRowHeight - area.y : 0;
    if (overlap > 0)
      rules.push(
        `html::before { content: ''; position: fixed; inset: 0 0 auto; height: ${overlap}px; z-index: 2147483647; -webkit-app-region: drag }`,
      );
    return rules.join('\n');
  }

  return {
    /** Replaces the style. Overlapping calls are applied in order. */
    apply(rules: RegionRules, isPicked: boolean, area?: Rectangle) {
      work = work
        .then(async () => {
          const removeOld = removeStyle;
          removeStyle = undefined;
          await removeOld?.();
          const css = styleFor(rules, isPicked, area);
          if (css) removeStyle = await addStyle(page.contents, css);
        })
        .catch(() => {}); // the document was unloaded; the next one is styled again
      return work;
    },
    /** Call when the styled document has been unloaded. */
    forget() {
      removeStyle = undefined;
    },
  };
}

/** Rejects text that could close the CSS rule and start another. */
const isSelector = (selector: unknown) => typeof selector === 'string' && selector.trim() !== '' && !/[{}@;]|\/\*/.test(selector);
