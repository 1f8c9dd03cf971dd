const outline = { outline: '3px solid #FF6B00', 'outline-offset': '2px', cursor: 'crosshair' };

/** Outlines the element under the pointer, and restores its own style afterwards. */
export function createOutline() {
  let highlighted: { style: CSSStyleDeclaration; element: Element; before: [name: string, value: string, priority: string][] } | undefined;

  function unhighlight() {
    for (const [name, value, priority] of highlighted?.before ?? []) highlighted?.style.setProperty(name, value, priority);
    highlighted = undefined;
  }
  return {
    unhighlight,
    highlight(element: Element) {
      if (element === highlighted?.element) return;
      unhighlight();
      const { style } = element as HTMLElement;
      if (typeof style?.setProperty !== 'function') return; // a non-HTML element, or a form with a field named "style"
      const names = Object.keys(outline);
      highlighted = { element, style, before: names.map(name => [name, style.getPropertyValue(name), style.getPropertyPriority(name)]) };
      for (const [name, value] of Object.entries(outline)) style.setProperty(name, value, 'important');
    },
  };
}
