/** State that one operation leaves for the next in the same document. */
interface Memory {
  /** The element that the replayed pointer is over. */
  hovered?: Element;
  /** The elements that have shown a hidden target when the real pointer was on them. */
  openers: Element[];
  /** The target that was scrolled into view for the next action, by its locator and item. */
  prepared?: { target: string; element: Element };
  /** The elements of listed items, by the ids under which the runner knows them. */
  items: { document: string; last: number; ids: WeakMap<Element, string>; elements: Map<string, WeakRef<Element>> };
}

const key = Symbol.for('qiwu.operations');

export function memory(): Memory {
  const page = window as unknown as { [key]?: Memory };
  page[key] ??= { openers: [], items: { document: Math.random().toString(36).slice(2), last: 0, ids: new WeakMap(), elements: new Map() } };
  return page[key];
}
