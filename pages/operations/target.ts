import { isInCalendar, isInPopup, isListEntry, recordedKinds } from '../../common/locator/listEntries';
import type { ListItem, StepLocator } from '../../common/skill/pageOperations';
import { isReachable, isVisible, modalSurfaceOf, partsOfRow, type Root } from '../locator';
import { candidates, type Pick, pick } from './candidates';
import { topDialog } from './dialogs';
import { findItem } from './items';
import { memory } from './memory';

/** What an operation looks for. */
export interface Sought {
  locator?: StepLocator | null;
  item?: ListItem;
}

/** Whether a locator may describe an entry of a list that a field opens, or a day of its calendar. */
function mayBeChosen(locator: StepLocator): boolean {
  const kinds = recordedKinds(locator);
  const [own] = kinds;
  // The path of a calendar's button can be so short that only the button itself names the calendar.
  return isListEntry([own], true) || isInPopup(kinds) || isInCalendar([own, ...kinds]);
}

/** The dialog of the field that is being filled in, if what lies over it is only opened by the field, as a calendar is, and leaves it in reach. */
function dialogBelow(opened: Element): Element | null {
  const field = memory().filled ?? document.activeElement;
  const isInUse = field?.matches(':read-write') && !opened.contains(field) && isReachable(field);
  return isInUse ? modalSurfaceOf(field) : null;
}

const isHidden = (row: Element): boolean => !isVisible(row);
function rowBelow(row: Element): Element | null {
  let next = row.nextElementSibling;
  while (next && isHidden(next)) next = next.nextElementSibling;
  return next;
}

/** The row that a table shows below a record once it is opened. It has a single cell, as the heading of a group has, which was there before. */
function openedBelow(record: Element): Element[] {
  const { rowsBelow } = memory();
  const next = rowBelow(record);
  if (!rowsBelow.has(record)) rowsBelow.set(record, next);
  if (!next?.matches('tr:has(> td[colspan]:only-child)')) return [];
  const before = rowsBelow.get(record);
  const hasComeBetween = next !== before && rowBelow(next) === before;
  return hasComeBetween || next.matches('[class*="expand"], :has(> [class*="expand"])') ? [next] : [];
}

/** The root in which a locator is looked for; none when it belongs to a dialog or a list item that isn't there. */
export function rootFor({ locator, item }: Sought): Root | undefined {
  if (locator?.scope === 'dialog') {
    const dialog = topDialog();
    // The list of a dialog's field is often outside the dialog, which older recordings don't say.
    const elsewhere = dialog && (mayBeChosen(locator) ? document : dialogBelow(dialog));
    return elsewhere && !candidates(locator, dialog).length ? elsewhere : dialog;
  }
  if (!item || locator?.scope !== 'loopItem') return document;
  const found = findItem(item);
  const parts = found ? [...partsOfRow(found), ...openedBelow(found)] : [];
  return parts.length > 1 ? (parts.find(part => candidates(locator, part).length) ?? found) : found;
}

/** A target in the current list item if that is its scope, else anywhere on the page. */
export function pickIn(operation: Sought): Pick {
  const root = operation.locator?.scope === 'loopItem' ? rootFor(operation) : document;
  return root ? pick(operation.locator, root) : { status: 'miss' };
}

export const notPicked = ({ status }: Pick) => ({ status: status as 'miss' | 'ambiguous' });
