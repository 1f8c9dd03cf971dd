// How a site accepts what a step sends. Its demonstration shows it once, and each run is compared with that.
import { digestOf } from '../digest';
import { outcomeCounts } from './siteWords';
import { isRecord, listOf, recordOf } from './values';

/**
 * What a page does when its site has accepted something: it goes elsewhere, closes the form or empties it, or loads data. A form that is refused
 * stays as it was filled in.
 */
export type PageEffect = (typeof pageEffects)[number];
const pageEffects = ['left', 'closed', 'emptied', 'loaded'] as const;

export interface Acceptance {
  /** The codes and flags in the answer to each request, by its address; null if the page left before they could be read. */
  answers: Record<string, Codes | null>;
  effects: PageEffect[];
  /**
   * A digest of what the site said, if the page or a dialog was nothing but a message, or if nothing else tells that it was done. Empty if it then said
   * nothing at all.
   */
  message?: string;
  /** Digests of what came up beside the form, as long as it stood there. */
  beside?: string[];
  /** How long after the answer the page was done with its form, if that took it a while. */
  afterMs?: number;
  /** How many questions the page had asked with `confirm` by then, if it asked the last one only after the answer. */
  questions?: number;
}
type Codes = Record<string, string>;

/** What a recorded step keeps of it; undefined for steps of older tasks, or if the page didn't clearly accept anything. */
export function acceptanceOf(ui: unknown): Acceptance | undefined {
  const { answers, effects, message, beside, afterMs, questions } = recordOf<Acceptance>(recordOf<{ accepted: unknown }>(ui).accepted);
  if (!isRecord(answers)) return undefined;
  return {
    answers: Object.fromEntries(Object.entries(answers).map(([address, codes]) => [address, isRecord(codes) ? codes : null])),
    effects: pageEffects.filter(effect => listOf(effects).includes(effect)),
    ...(typeof message === 'string' && { message }),
    ...(Array.isArray(beside) && { beside: beside.filter(text => typeof text === 'string') }),
    ...(typeof afterMs === 'number' && { afterMs }),
    ...(typeof questions === 'number' && { questions }),
  };
}

/** A hint such as 有 3 张发票已过期 counts on with each submission. */
export const uncounted = (text: string) => text.replace(/\d+/g, '0');

/** The address of a request without what changes from record to record. */
export function addressFamily(address: string): string {
  const [method, url = ''] = address.split(' ');
  return `${method} ${url.replace(/^\w+:\/\/[^/]*/, '').replace(/[^/]*\d[^/]*/g, '0')}`;
}

/** A digest, with what the text counts as done or failed. Digests of older tasks lack that. */
function digestWithCounts(text: string, general: string): string {
  const counts = outcomeCounts(text);
  return digestOf(general) + (counts && `:${counts}`);
}

/**
 * Compares what is said now with what was said in the demonstration, both as digests. `worse`: the same sentence now counts a failure, or no success,
 * where it didn't then.
 */
export function compareDigests(taught = '', now = ''): 'same' | 'worse' | 'other' {
  const [[before, shown = ''], [general, counts = '']] = [taught.split(':'), now.split(':')];
  if (before !== general) return 'other';
  return [...shown].some((sign, at) => sign === '+' && counts[at] === '-') ? 'worse' : 'same';
}

/** A digest of a message without numbers and without what was typed into the form. */
export function messageDigest(text: string, typed: string[]): string {
  const general = typed
    .filter(value => value.length > 1)
    .toSorted((one, other) => other.length - one.length)
    .reduce((rest, value) => rest.replaceAll(value, ''), text);
  return digestWithCounts(general, general.replace(/[\d\s]+/g, ''));
}

/** The names of codes and flags, as `code`, `errcode`, `IsSuccess` or `state`. */
const codeName =
  /^(is_?)?(success|succeed|succeeded|successful|ok|valid|passed)$|^(err(or)?|ret(urn)?|resp?(onse)?|result|biz|sub|api|sys|status)?_?(code|status|state|flag|result|type)$|^(err(or)?|ret)_?(no)?$/i;
/** What such a name may also mean in a record. */
const recordState = /^(status|state|type|flag)$/i;
const maxCodes = 20;
const maxLevels = 5;

/** A code as it is, and a digest of anything longer. */
const codeOf = (value: string | number | boolean) =>
  /^[\w.-]{0,24}$/.test(String(value)) ? String(value) : digestWithCounts(String(value), uncounted(String(value)));
const isCode = (value: unknown): value is string | number | boolean =>
  typeof value === 'boolean' || typeof value === 'number' || (typeof value === 'string' && /^[\w.-]{1,24}$/.test(value));
/** What may be the id of a new record, or is encrypted, says only that there is something. */
const isId = (value: unknown) =>
  (/^\d+$/.test(String(value)) && Number(value) > 1) || (typeof value === 'string' && /^(?=.*\d)[\w.+/=-]{10,}$/.test(value));
const withoutId = (value: unknown) => (isId(value) ? 'id' : value);

function readCodes(data: unknown, path: string, codes: Codes) {
  if (!isRecord(data) || path.split('.').length > maxLevels) return;
  const isOfRecord = Object.keys(data).some(name => name.toLowerCase() === 'id');
  for (const [name, value] of Object.entries(data)) {
    const isNamed = codeName.test(name) && !(isOfRecord && recordState.test(name));
    const counts = isNamed || (typeof value === 'boolean' && !isOfRecord);
    if (Object.keys(codes).length >= maxCodes) return;
    if (counts && isCode(value)) codes[path + name] = codeOf(value);
    else if (name.toLowerCase() === 'id') codes[path + name] = value === null ? 'none' : 'id'; // whether there is a record
    readCodes(value, `${path}${name}.`, codes);
  }
}

/** The codes and flags in the data with which a site has answered, at any depth, but none of lists; a bare value is one. Null if it wasn't read. */
export function codesOf(body: string | undefined): Codes | null {
  if (body === undefined) return null;
  let data: unknown;
  try {
    data = JSON.parse(body);
  } catch {
    data = /^\s*</.test(body) ? undefined : body.trim(); // a part of a page says nothing by itself
  }
  const codes: Codes = {};
  readCodes(data, '', codes);
  if (Object.keys(codes).length > 0) return codes;
  const [only, ...others] = isRecord(data) ? Object.values(data) : [data];
  const bare = others.length === 0 ? withoutId(only) : undefined;
  return typeof bare === 'boolean' || typeof bare === 'number' || (typeof bare === 'string' && bare && bare.length <= 200)
    ? { '': codeOf(bare) }
    : {};
}

/** Whether two bare values are different sentences or numbers of records, which say nothing by themselves. */
function areOnlyTexts(...codes: [string?, string?]) {
  const [one, other] = codes.map((code = '') => code.split(':')[0]);
  return one !== other && ((isId(one) && isId(other)) || (/[a-z]/i.test(one) && uncounted(one) === uncounted(other)));
}

/** Undefined if there is nothing to compare. */
export function haveSameCodes(one: Codes | null | undefined, other: Codes | null): boolean | undefined {
  if (!one || !other) return undefined;
  const names = Object.keys(one);
  if (names.length === 0 && Object.keys(other).length === 0) return undefined;
  if (areOnlyTexts(one[''], other[''])) return undefined;
  return names.length === Object.keys(other).length && names.every(name => compareDigests(one[name], other[name]) === 'same');
}
