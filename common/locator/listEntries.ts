// Whether an element is an entry of a list that a field opens: an option of a selection, a suggestion for a typed text. One rule for recorded steps
// and for live pages.
import { listOf, recordOf, trimmed } from '../looseValues';

/** An element as the rule reads it. */
export interface ElementKind {
  tag: string;
  role: string;
  /** Its classes or, if they aren't known, its part of a path. */
  cls: readonly string[];
}

const itemTag = /^(li|dd)$/;
const itemRole = /^(menuitem|menuitemradio|menuitemcheckbox|treeitem)$/;
/** What component libraries call the entries; `options` is the list. */
const entryName = /option(?!s)|suggest|tree-?node/i;
/** What they call the lists, and sometimes also the field that opens one. */
const listName = /option|suggest|autocomplete|dropdown|select|popper|cascader/i;
const calendarName = /(?<![a-z])date|laydate|calendar|picker/i;

const isNamed = (name: RegExp) => (kind: ElementKind) => kind.cls.some(one => name.test(one));

/** Whether an element is in something that is called a list. `kinds` are the element and its containers, innermost first. */
export const isInNamedList = (kinds: ElementKind[]) => kinds.slice(0, 4).some(kind => kind.role === 'listbox' || isNamed(listName)(kind));

/** Whether an element is in a calendar that the page has drawn, rather than the field that opens it. */
export const isInCalendar = ([own, ...containers]: ElementKind[]) =>
  own.tag !== 'input' && containers.slice(0, 6).some(isNamed(calendarName));

/**
 * Whether an element is an entry of an opened list. `kinds` are the element and its containers, innermost first: a click often hits a text inside
 * the entry. `isOpen` says whether a list is known to have opened here; if that isn't known, the names decide.
 */
export function isListEntry(kinds: ElementKind[], isOpen?: boolean): boolean {
  const near = kinds.slice(0, 3);
  if (near.some(({ role }) => role === 'option')) return true;
  if (isOpen === false) return false;
  if (near.some(isNamed(entryName))) return true;
  const item = near.findIndex(({ tag, role }) => itemTag.test(tag) || itemRole.test(role));
  return item >= 0 && (isOpen || isInNamedList(kinds.slice(item)));
}

/** A recorded element with its containers. Their classes are part of the step's context; without it, the element's path names some. */
export function recordedKinds(locator: unknown, ui?: unknown): ElementKind[] {
  const { tag, role, css } = recordOf(locator);
  const [own = '', ...path] = (typeof css === 'string' ? css : '').split(' > ').reverse();
  const ancestors = listOf(recordOf(ui).ancestors).map(one => {
    const { tag, role, cls } = recordOf(one);
    return { tag: trimmed(tag), role: trimmed(role), cls: listOf(cls).map(trimmed) };
  });
  const containers = path.map(part => ({ tag: /^[a-z][\w-]*/i.exec(part)?.[0] ?? '', role: '', cls: [part] }));
  return [{ tag: trimmed(tag), role: trimmed(role), cls: [own] }, ...(ancestors.length ? ancestors : containers)];
}
