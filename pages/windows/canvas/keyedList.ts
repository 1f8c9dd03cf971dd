/** Renders a list, reusing each item's element, so that a press during a redraw still becomes a click and the keyboard focus is kept. */
export function drawKeyed<Item extends { id: string }>(
  list: HTMLElement,
  items: readonly Item[],
  create: (id: string) => HTMLElement,
  update: (element: HTMLElement, item: Item) => void,
) {
  const known = new Map([...list.children].map(child => [(child as HTMLElement).dataset.id, child as HTMLElement]));
  for (const [index, item] of items.entries()) {
    let entry = known.get(item.id);
    if (!entry) {
      entry = create(item.id);
      entry.dataset.id = item.id;
    }
    known.delete(item.id);
    if (list.children[index] !== entry) list.insertBefore(entry, list.children[index] ?? null);
    update(entry, item);
  }
  for (const gone of known.values()) gone.remove();
}

/** An element of this kind with a class and children. */
export function make<Name extends keyof HTMLElementTagNameMap>(name: Name, className = '', ...children: (Node | string)[]) {
  const made = document.createElement(name);
  made.className = className;
  made.append(...children);
  return made;
}

/** Handles a click, and Enter or Space while the element itself has the focus. */
export function onPress(target: HTMLElement, press: () => void) {
  target.addEventListener('click', press);
  target.addEventListener('keydown', event => {
    if (event.target !== target || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    press();
  });
}
