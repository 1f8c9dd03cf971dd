/** How far a box has been searched by scrolling. */
export interface BoxSearch {
  /** Where it stood. */
  start: number;
  /** Whether the search has begun again from the top. */
  isAbove: boolean;
  /** What it held in the last view, and in how many views before. */
  text: string;
  sameViews: number;
}

/** State that one operation leaves for the next in the same document. */
interface Memory {
  /** The element that the replayed pointer is over. */
  hovered?: Element;
  /** The elements that have shown a hidden target when the real pointer was on them. */
  openers: Element[];
  /** The target that was scrolled into view for the next action, by its locator and item. */
  prepared?: { target: string; element: Element };
  /**
   * The table cell that was pressed last, if it only showed something then: some become a field, and close when it is left. One with controls may hold
   * a whole form.
   */
  pressedCell?: Element;
  /** The field that was filled last, until the user would have left it. */
  filled?: HTMLInputElement | HTMLTextAreaElement;
  /** What was typed into it. */
  filledWith?: string;
  /** The field that has the focus for its suggestions, which many show only then. */
  suggesting?: Element;
  /** What pages have made of the fields' texts when they were left. */
  formatted: WeakMap<Element, string>;
  /** The boxes that the present search has scrolled. */
  scrolled: Map<Element, BoxSearch>;
  /** How many notices with each of the expected texts have come up. */
  appeared: Map<string, number>;
  /** The rows that stood below the records of tables before a step did anything there. */
  rowsBelow: WeakMap<Element, Element | null>;
  /** The elements of listed items, by the ids under which the runner knows them. */
  items: { document: string; last: number; ids: WeakMap<Element, string>; elements: Map<string, WeakRef<Element>> };
}

const key = Symbol.for('qiwu.operations');

export function memory(): Memory {
  const page = window as unknown as { [key]?: Memory };
  page[key] ??= {
    openers: [],
    formatted: new WeakMap(),
    scrolled: new Map(),
    appeared: new Map(),
    rowsBelow: new WeakMap(),
    items: { document: Math.random().toString(36).slice(2), last: 0, ids: new WeakMap(), elements: new Map() },
  };
  return page[key];
}
