import type { BlockedFileChooser } from '../../common/browser/pageBridge';
import { clip, cssPath, renderedTextOf, tagOf } from '../locator';

/** Reports each file chooser that the guard in the page's main world has blocked. */
export function relayBlockedFileChoosers(report: (chooser: Partial<BlockedFileChooser>) => void) {
  window.addEventListener('qiwu-file-chooser-blocked', ({ target }) => {
    // Any script can send this event, so its element may become a recorded step only after a user gesture.
    report(target instanceof Element && navigator.userActivation.isActive ? { url: location.href, element: describe(target) } : {});
  });
}

const describe = (element: Element): BlockedFileChooser['element'] => ({
  tag: tagOf(element),
  type: (element.getAttribute('type') ?? '').toLowerCase(),
  text: clip(renderedTextOf(element), 80),
  ariaLabel: clip(element.getAttribute('aria-label'), 60),
  placeholder: clip(element.getAttribute('placeholder'), 60),
  cssSelector: cssPath(element),
});
