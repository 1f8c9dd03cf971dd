/** An element of the page by its id. */
export function element<Kind extends HTMLElement = HTMLElement>(id: string): Kind {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no element ${id}`);
  return found as Kind;
}

export function showView(view: 'loading' | 'binding' | 'bound') {
  for (const id of ['loading', 'binding', 'bound']) element(id).hidden = id !== view;
}

/** Shows a message below the views; an empty one hides the line. */
export function showError(message: string) {
  element('error').textContent = message;
  element('error').hidden = !message;
}

/** The sentence of a failed call, without what the message channel puts before it. */
export const reasonOf = (error: unknown) =>
  String((error as Error)?.message ?? error).replace(/^Error invoking remote method '[^']*': (Error: )?/, '');
