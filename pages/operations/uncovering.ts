import type { PageOperations } from '../../common/skill/pageOperations';
import { isModalSurface, modalSurfaceOf } from '../locator';
import { covered } from './candidates';
import { isLayer, topDialog } from './dialogs';
import { memory } from './memory';
import { pressAt } from './pointer';
import { rootFor } from './target';

/** What a form is filled in and sent with, also where the page draws it. */
const controls = 'input, select, textarea, button, label, [role="combobox"], [role="checkbox"], [role="radio"], [role="switch"]';

/** Whether an element lies in a layer of its own, as the entries of a list do that a field has opened. */
function isInOwnLayer(element: Element, field: Element): boolean {
  for (let node: Element | null = element; node && !node.contains(field); node = node.parentElement) if (isLayer(node)) return true;
  return false;
}

function fillsWindow(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  return width >= innerWidth && height >= innerHeight;
}

/**
 * Where a press means nothing: on the page itself or, since many dialogs, drawers and panels close at a press outside, on the part of the innermost one
 * around both fields that holds the last. What fills the window there is outside, too.
 */
function placeBeside(field: Element, next: Element): Element {
  const { body } = field.ownerDocument;
  let layer = field.parentElement;
  while (layer && layer !== body && !(layer.contains(next) && (isLayer(layer) || isModalSurface(layer)))) layer = layer.parentElement;
  if (!layer || layer === body) return body;
  let part = field;
  while (part.parentElement && part.parentElement !== layer && !fillsWindow(part.parentElement)) part = part.parentElement;
  return part;
}

/** Closes what the last field has opened over the next one or a button, if that closes only when something else is pressed. */
export function uncoverField(operation: PageOperations['uncoverField'][0]): PageOperations['uncoverField'][1] {
  const { filled } = memory();
  const root = rootFor(operation);
  const next = root && filled && covered(operation.locator ?? {}, root).find(element => element.closest(controls));
  if (!next || next === filled || isInOwnLayer(next, filled)) return { status: 'miss' };
  // A dialog that lies over both has something to say.
  if (modalSurfaceOf(filled) !== modalSurfaceOf(next) || !(topDialog() ?? document).contains(filled)) return { status: 'miss' };
  const place = placeBeside(filled, next);
  if (place === filled) return { status: 'miss' };
  const { left: x, top: y } = place.getBoundingClientRect();
  pressAt(place, { x, y });
  return { status: 'ok' };
}
