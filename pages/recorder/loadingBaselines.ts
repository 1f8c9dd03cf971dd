/*
 * Keeps, per element, what captureLoadingBaseline returned just before a press or a focus, so that
 * a step reported later still gets that state and not the one after the page has reacted.
 */
import type { LoadingBaseline } from '../../common/locator';
import { captureLoadingBaseline } from '../locator';

/** The loading indicators that were there before the page reacted to an action. */
export function createLoadingBaselines() {
  const loadingBaselines = new WeakMap<Element, LoadingBaseline>();
  const control = 'a, button, [role], input, select, textarea, label, li, td, th, div, span';
  return {
    baselineFor: (element: Element) => loadingBaselines.get(element) ?? captureLoadingBaseline(element),
    beforePress(target: Element) {
      const baseline = captureLoadingBaseline(target);
      loadingBaselines.set(target, baseline);
      // A press on an icon in a button is stored for the button too, because the step may be
      // described on either.
      const owner = target.closest(control);
      if (owner) loadingBaselines.set(owner, baseline);
    },
    beforeFocus(target: Element) {
      // Focus usually follows a press, whose earlier baseline must stay.
      if (!loadingBaselines.has(target)) loadingBaselines.set(target, captureLoadingBaseline(target));
    },
  };
}
