/** Caches the layout values that one snapshot reads from the page. */
export function createLayout(expansion: number) {
  // Cached rectangles do not follow later scrolling or layout changes, so a new snapshot needs a
  // new layout object.
  const styles = new WeakMap<Element, CSSStyleDeclaration>();
  const bounds = new WeakMap<Element, DOMRect>();
  const rects = new WeakMap<Element, DOMRectList>();
  const isWhole = expansion === -1;

  const once = <T>(cache: WeakMap<Element, T>, element: Element, read: () => T): T => {
    let value = cache.get(element);
    if (value === undefined) cache.set(element, (value = read()));
    return value;
  };
  const layout = {
    /** Full-page mode: no viewport limits at all. */
    isWhole,
    style: (element: Element) => once(styles, element, () => getComputedStyle(element)),
    bounds: (element: Element) => once(bounds, element, () => element.getBoundingClientRect()),
    rects: (element: Element) => once(rects, element, () => element.getClientRects()),
    // With an expansion of 100 and a window 800 high, a `top` up to 900 and a `bottom` down to
    // -100 are near. The full-page value -1 would shrink the window here instead, so `isWhole` has
    // to be checked separately.
    isNear: (rect: DOMRect) =>
      rect.bottom >= -expansion && rect.top <= innerHeight + expansion && rect.right >= -expansion && rect.left <= innerWidth + expansion,
    isRendered(element: Element): boolean {
      const { offsetWidth, offsetHeight } = element as HTMLElement;
      // Elements without offset sizes, such as SVG ones, give undefined and count as not rendered,
      // because the comparison is negated as a whole.
      if (!(offsetWidth > 0 && offsetHeight > 0)) return false;
      const style = layout.style(element);
      return style.visibility !== 'hidden' && style.display !== 'none';
    },
  };
  return layout;
}

export type Layout = ReturnType<typeof createLayout>;

export const isFilled = ({ width, height }: DOMRect) => width > 0 && height > 0;

export function isEditable(element: Element): boolean {
  return (element as HTMLElement).isContentEditable === true || element.getAttribute('contenteditable') === 'true';
}
