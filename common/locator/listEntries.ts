// Whether an element is an entry of a list that a field opens: an option of a selection, a suggestion for a typed text. One rule for recorded steps
// and for live pages.
import { listOf, recordOf, trimmed } from '../looseValues';

/** An element as the rule reads it. */
export interface ElementKind {
  tag: string;
  role: string;
  /** Its id and classes or, if they aren't known, its part of a path. */
  names: readonly string[];
}

const itemTag = /^(li|dd)$/;
const itemRole = /^(menuitem|menuitemradio|menuitemcheckbox|treeitem)$/;
const itemName = /tree-?node/i;
/** What component libraries call the entries; `options` is the list. */
const entryName = /option(?!s)|suggest/i;
/** What they call the lists, and a few also the field that opens one. */
const popupName = /option|suggest|autocomplete|dropdown|popper|cascader/i;
/** This is what most call the field, too. */
const selectName = /select/i;
const calendarName = /(?<![a-z])date|laydate|calendar|picker/i;

const isNamed = (name: RegExp) => (kind: ElementKind) => kind.names.some(one => name.test(one));
const isItem = (kind: ElementKind) => itemTag.test(kind.tag) || itemRole.test(kind.role) || isNamed(itemName)(kind);

// Each rule takes an element and its containers, innermost first.

/** Whether an element is in something that is called like a list which has opened over the page. */
export const isInPopup = (kinds: ElementKind[]) => kinds.some(isNamed(popupName));

/** Whether an element is in something that is called a list. It may also be the field that opens one. */
export const isInNamedList = (kinds: ElementKind[]) =>
  kinds.slice(0, 4).some(kind => kind.role === 'listbox' || isNamed(popupName)(kind) || isNamed(selectName)(kind));

/** Whether an element is in a calendar that the page has drawn, rather than the field that opens it. */
export const isInCalendar = ([own, ...containers]: ElementKind[]) =>
  own.tag !== 'input' && containers.slice(0, 6).some(isNamed(calendarName));

/**
 * Whether an element is an entry of an opened list, or a text inside one. `isOpen` says whether a list is known to have opened here. If that isn't
 * known, the names decide: any page has lists that are always there, for example its menu.
 */
export function isListEntry(kinds: ElementKind[], isOpen?: boolean): boolean {
  const near = kinds.slice(0, 3);
  if (near.some(({ role }) => role === 'option')) return true;
  if (isOpen === false) return false;
  if (near.some(isNamed(entryName))) return true;
  const item = near.findIndex(isItem);
  if (isOpen) return item >= 0 || near.some(isNamed(/options/i));
  const isLink = near.slice(0, item + 1).some(({ tag }) => tag === 'a' || tag === 'button');
  return item >= 0 && !isLink && isInNamedList(kinds.slice(item + 1));
}

/** A recorded element with its containers. Their names are part of the step's context; without it, the element's path has some. */
export function recordedKinds(locator: unknown, ui?: unknown): ElementKind[] {
  const { tag, role, css, xpath, fallbacks } = recordOf(locator);
  const place = trimmed(xpath ?? recordOf(listOf(fallbacks).at(-1)).xpath);
  const [own = '', ...path] = (typeof css === 'string' ? css : '').split(' > ').reverse();
  const ancestors = listOf(recordOf(ui).ancestors).map(one => {
    const { tag, role, id, cls } = recordOf(one);
    return { tag: trimmed(tag), role: trimmed(role), names: [id, ...listOf(cls)].map(trimmed) };
  });
  const containers = path.map(part => ({ tag: /^[a-z][\w-]*/i.exec(part)?.[0] ?? '', role: '', names: [part] }));
  const ownTag = trimmed(tag) || (/([a-z][\w-]*)(\[\d+\])?$/i.exec(place)?.[1] ?? '');
  return [{ tag: ownTag, role: trimmed(role), names: [own] }, ...(ancestors.length ? ancestors : containers)];
}
