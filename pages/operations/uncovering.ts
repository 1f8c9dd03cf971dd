import type { PageOperations } from '../../common/skill/pageOperations';
import { modalSurfaceOf } from '../locator';
import { covered } from './candidates';
import { topDialog } from './dialogs';
import { memory } from './memory';
import { pressAt } from './pointer';
import { rootFor } from './target';

/** Whether an element lies in a layer of its own, as the entries of a list do that a field has opened. */
function isInOwnLayer(element: Element, field: Element): boolean {
  for (let node: Element | null = element; node && !node.contains(field); node = node.parentElement)
    if (/absolute|fixed/.test(getComputedStyle(node).position)) return true;
  return false;
}

/**
 * Closes what the last field has opened over the next one or a button, if that closes only when something else is pressed. The press goes to the page itself, or
 * to the part of its dialog that holds the field: it means nothing there.
 */
export function uncoverField(operation: PageOperations['uncoverField'][0]): PageOperations['uncoverField'][1] {
  const { filled } = memory();
  const root = rootFor(operation);
  const next = root && filled && covered(operation.locator ?? {}, root).find(element => element.closest('input, select, textarea, button'));
  if (!next || next === filled || isInOwnLayer(next, filled)) return { status: 'miss' };
  const dialog = modalSurfaceOf(filled);
  // A dialog that lies over both has something to say.
  if (dialog !== modalSurfaceOf(next) || !(topDialog() ?? document).contains(filled)) return { status: 'miss' };
  const place = dialog ? Array.from(dialog.children).find(part => part.contains(filled)) : document.body;
  if (!place || place === filled) return { status: 'miss' };
  const { left: x, top: y } = place.getBoundingClientRect();
  pressAt(place, { x, y });
  return { status: 'ok' };
}
