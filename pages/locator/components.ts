// A web component draws its content in a tree of its own. From outside, all of its events come from the component's element.

const controls =
  'a[href], button, input, select, textarea, summary, [contenteditable], [onclick], [role="button"], [role="link"], [role="checkbox"], [role="switch"], [role="radio"], [role="tab"], [role="menuitem"], [role="option"], [role="slider"], [tabindex]:not([tabindex="-1"])';
const takesValue =
  'textarea, select, [contenteditable], [role="slider"], input:not([type="button" i], [type="submit" i], [type="reset" i], [type="checkbox" i], [type="radio" i])';

/** The controls in a component's tree and the trees below it, without those inside another control. */
function controlsIn(root: ShadowRoot): Element[] {
  return Array.from(root.querySelectorAll('*')).flatMap(element => {
    if (element.parentElement?.closest(controls)) return [];
    return element.matches(controls) ? [element] : element.shadowRoot ? controlsIn(element.shadowRoot) : [];
  });
}

/**
 * What a click on an element must reach: the button inside a component that is one, else the element itself. Undefined for a component
 * with several controls or a field, which can't be told from outside.
 */
export function clickTargetOf(element: Element): Element | undefined {
  const found = element.shadowRoot ? controlsIn(element.shadowRoot) : [];
  if (found.length === 0) return element;
  return found.length === 1 && !found[0].matches(takesValue) ? found[0] : undefined;
}
