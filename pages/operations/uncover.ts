import { modalSurfaceOf } from '../locator';
import { moveFocus, pressAt } from './pointer';
import { fieldInUse } from './target';

/** Lists fade away within this time after their field was left. */
const closingMs = 500;

/** Closes what the field in use shows over the next target: by leaving the field and, if that isn't enough, by a press beside it. */
export async function uncover(isCovered: () => boolean) {
  const field = fieldInUse();
  if (!field || !isCovered()) return;
  moveFocus(document.body);
  await new Promise(done => setTimeout(done, closingMs));
  if (isCovered()) pressBeside(field);
}

/** Presses the page itself, which does nothing else. That could close the dialog of the field, so there the part with the field is pressed. */
export function pressBeside(field: Element) {
  const dialog = modalSurfaceOf(field);
  const place = dialog ? Array.from(dialog.children).find(part => part.contains(field)) : document.body;
  if (!place || place === field || place.matches('label')) return;
  const { left: x, top: y } = place.getBoundingClientRect();
  pressAt(place, { x, y });
}
