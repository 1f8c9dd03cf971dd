/** State that one operation leaves for the next in the same document. */
interface Memory {
  /** The element that the replayed pointer is over. */
  hovered?: Element;
  /** The target that was scrolled into view for the next action, with its locator as JSON. */
  prepared?: { locator: string; element: Element };
}

const key = Symbol.for('qiwu.operations');

export function memory(): Memory {
  const page = window as unknown as { [key]?: Memory };
  page[key] ??= {};
  return page[key];
}
