import { isEqual } from './isEqual';

/** A value that the user and somebody else have changed in different ways. An `undefined` side has removed the entry. */
export interface Clash {
  /** Names of fields and keys of list entries, from the outside in. */
  path: string[];
  typed: unknown;
  current: unknown;
}

export interface MergeOptions {
  /** Takes the stored value of a clash instead of the user's. */
  takesTheirs?(clash: Clash): boolean;
  /** Lists that hold at most one entry, so that two different ones clash. */
  single?: readonly string[];
  /** Fields that identify the entries of a list besides `id`, `clientKey` and `key`. */
  entryKeys?: readonly string[];
  /** Lists whose entries have no key at all: they are told apart by what they hold. */
  keyless?: readonly string[];
}

export interface Merged<Value> {
  value: Value;
  clashes: Clash[];
  /** The paths that only somebody else has changed. */
  others: string[][];
}

/** What the server sets with every save of a record: it is taken over and is no change in itself. */
const isSetByServer = (record: Fields, name: string): boolean =>
  name === 'updatedAt' || (name === 'version' && typeof record.version === 'number');

/**
 * Lays the user's changes over the record as it is stored now. `opened` is what the user started from, `typed` what they want to
 * save. Lists are merged by entry: what each side has added, removed or changed.
 */
export function mergeChanges<Value>(
  opened: Value,
  typed: Value,
  current: Value,
  { takesTheirs, single = [], entryKeys = [], keyless = [] }: MergeOptions = {},
) {
  const identity = ['id', 'clientKey', 'key', ...entryKeys];
  const clashes: Clash[] = [];
  const others: string[][] = [];
  const value = merge(opened, typed, current, []);
  return { value, clashes, others } as Merged<Value>;

  function decide(path: string[], typed: unknown, current: unknown): unknown {
    const clash = { path, typed, current };
    clashes.push(clash);
    return takesTheirs?.(clash) ? current : typed;
  }

  function merge(opened: unknown, typed: unknown, current: unknown, path: string[]): unknown {
    // Nobody else has changed it, so the user's value counts as it stands, also where it looks the same: an added empty entry, or 5 as text.
    if (isEqual(opened, current)) return typed;
    if (isFields(typed) && isFields(current)) return mergeFields(isFields(opened) ? opened : {}, typed, current, path);
    const isSingle = single.includes(path.join('.'));
    if (!isSingle && Array.isArray(typed) && Array.isArray(current)) {
      const start = Array.isArray(opened) ? opened : [];
      const isKeyless = keyless.includes(path.join('.'));
      const lists = [start, typed, current].map((list, side) => (isKeyless ? keyedByContent(start, list) : keyed(list, side, identity)));
      if (lists.every(list => list !== undefined)) return mergeLists(lists as [Entries, Entries, Entries], path);
    }
    if (isSame(typed, current)) return current;
    if (isSame(opened, current)) return typed;
    if (!isSame(opened, typed)) return decide(path, typed, current);
    others.push(path);
    return current;
  }

  function mergeFields(opened: Fields, typed: Fields, current: Fields, path: string[]): Fields {
    const names = [...new Set([...Object.keys(typed), ...Object.keys(current)])];
    const merged = names.map(name => {
      const value = isSetByServer(current, name) ? current[name] : merge(opened[name], typed[name], current[name], [...path, name]);
      return [name, value] as const;
    });
    return Object.fromEntries(merged.filter(([name, value]) => value !== undefined || name in typed));
  }

  function mergeLists([opened, typed, current]: [Entries, Entries, Entries], path: string[]): unknown[] {
    const stored = storedAlready(opened, typed, current, identity);
    const moved = !isEqual(commonKeys(opened, typed), commonKeys(typed, opened));
    const movedByOthers = !isEqual(commonKeys(opened, current), commonKeys(current, opened));
    if (movedByOthers && !moved) others.push(path);
    const keys = inOrder(moved ? typed : current, moved ? current : typed).filter(key => !stored.has(key));
    return keys.map(key => mergeEntry(key)).filter(entry => entry !== undefined);

    function mergeEntry(key: string): unknown {
      const [before, mine, theirs] = [opened.get(key), typed.get(key), current.get(key)];
      const place = [...path, key];
      if (mine !== undefined && theirs !== undefined) return merge(before, mine, theirs, place);
      const left = mine ?? theirs;
      if (before === undefined) {
        if (theirs !== undefined && ![...stored.values()].includes(key)) others.push(place);
        return left;
      }
      // One side has removed the entry; that counts unless the other one has changed it.
      if (!isSame(before, left)) return decide(place, mine, theirs);
      if (theirs === undefined) others.push(place);
      return undefined;
    }
  }
}

/**
 * What the user started from, after an earlier save whose outcome is unknown: where the record now holds what that save has `sent`, the
 * change was the user's own.
 */
export function startAfter<Value>(opened: Value, sent: Value | undefined, current: Value): Value {
  if (sent === undefined) return opened;
  if (!isFields(opened) || !isFields(sent) || !isFields(current)) return isSame(sent, current) ? current : opened;
  const names = [...new Set([...Object.keys(opened), ...Object.keys(current)])];
  return Object.fromEntries(names.map(name => [name, startAfter(opened[name], sent[name], current[name])])) as Value;
}

type Fields = Record<string, unknown>;
type Entries = ReadonlyMap<string, unknown>;

const isFields = (value: unknown): value is Fields => Object.prototype.toString.call(value) === '[object Object]';

/** A list by the keys of its entries. An entry that has not been stored yet may lack one; two entries with one key can't be told apart. */
function keyed(list: unknown[], side: number, identity: string[]): Entries | undefined {
  if (list.some(entry => typeof entry === 'object' && !isFields(entry))) return undefined;
  const entries = list.map((entry, index): [string, unknown] => {
    const own = isFields(entry) ? identity.map(name => entry[name]).find(Boolean) : entry;
    return [own === undefined && side === 1 ? `new ${index}` : String(own ?? ''), entry];
  });
  const known = new Map(entries);
  return known.size === list.length && !known.has('') ? known : undefined;
}

/**
 * A list by the entries that it started from: an entry belongs to the one that it equals or, if it was changed, to the one with which it has
 * most in common. A new entry has its content as key, so that the same one added by two people counts once.
 */
function keyedByContent(start: unknown[], list: unknown[]): Entries {
  const free = new Set(start.keys());
  const keys = new Map<number, string>();
  const take = (index: number, from: number) => {
    free.delete(from);
    keys.set(index, `${from}`);
  };
  for (const [index, entry] of list.entries()) {
    const equal = [...free].find(from => isSame(start[from], entry));
    if (equal !== undefined) take(index, equal);
  }
  const pairs = [...list.keys()]
    .filter(index => !keys.has(index))
    .flatMap(index => [...free].map(from => ({ index, from, common: inCommon(start[from], list[index]) })))
    .filter(({ common }) => common > 0)
    .toSorted((one, other) => other.common - one.common);
  for (const { index, from } of pairs) if (free.has(from) && !keys.has(index)) take(index, from);
  const known = new Set(keys.values());
  return new Map(
    list.map((entry, index) => {
      let key = keys.get(index) ?? JSON.stringify(plain(entry) ?? '');
      while (!keys.has(index) && known.has(key)) key += ' ';
      known.add(key);
      return [key, entry];
    }),
  );
}

/** The number of filled fields that two entries share. */
const inCommon = (one: unknown, other: unknown): number =>
  isFields(one) && isFields(other)
    ? Object.keys(one).filter(name => plain(one[name]) !== undefined && isSame(one[name], other[name])).length
    : 0;

const commonKeys = (one: Entries, other: Entries) => [...one.keys()].filter(key => other.has(key));

/** The entries of both lists: those that only the second has come after the same neighbour as there. */
function inOrder(first: Entries, second: Entries): string[] {
  const keys = [...first.keys()];
  let place = 0;
  for (const key of second.keys()) {
    const known = keys.indexOf(key);
    if (known < 0) keys.splice(place, 0, key);
    place = (known < 0 ? place : known) + 1;
  }
  return keys;
}

/**
 * The user's new and changed entries that are in the stored list already, under a key that the server gave them: the response to an
 * earlier save was lost.
 */
function storedAlready(opened: Entries, typed: Entries, current: Entries, identity: string[]): ReadonlyMap<string, string> {
  const found = new Map<string, string>();
  for (const [key, entry] of typed) {
    if (current.has(key) || !isFields(entry) || isSame(opened.get(key), entry)) continue;
    const twin = [...current].find(([other, stored]) => {
      if (opened.has(other) || typed.has(other) || [...found.values()].includes(other) || !isFields(stored)) return false;
      return Object.entries(entry).every(([name, value]) => identity.includes(name) || isSame(value, stored[name]));
    });
    if (twin) found.set(key, twin[0]);
  }
  return found;
}

/** Equal as the user sees it: without outer spaces, with every kind of empty value the same, and `5` like `"5"`. */
export const isSame = (one: unknown, other: unknown): boolean => isEqual(plain(one), plain(other));

function plain(value: unknown): unknown {
  if (value === null || value === undefined || value === '') return undefined;
  if (typeof value === 'string') return value.trim() || undefined;
  if (typeof value === 'number') return String(value);
  if (Array.isArray(value)) return value.length ? value.map(plain) : undefined;
  if (!isFields(value)) return value;
  const fields = Object.entries(value).flatMap(([name, entry]) => {
    const shown = isSetByServer(value, name) ? undefined : plain(entry);
    return shown === undefined ? [] : [[name, shown]];
  });
  return Object.fromEntries(fields);
}
