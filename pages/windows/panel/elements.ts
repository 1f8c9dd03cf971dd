import { element } from '../elements';

export { element, reasonOf } from '../elements';

export function showView(view: 'loading' | 'binding' | 'bound') {
  for (const id of ['loading', 'binding', 'bound']) element(id).hidden = id !== view;
}

/** Shows a message below the views; an empty one hides the line. */
export function showError(message: string) {
  element('error').textContent = message;
  element('error').hidden = !message;
}
