import { type ElementLocator, pathInRecords } from '../../../../common/locator';
import type { StepLocator } from '../../../../common/skill/pageOperations';

/** What a step does with its element. What was typed into a field or read from a place doesn't tell which one it is. */
export type Use = 'act' | 'fill' | 'read';

const fold = (text: unknown) =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();
/** Counts that are another time others: "(3)", "共 128 条", "5 分钟前". */
const countedText = /[(（[【]\s*\d+\+?\s*[)）\]】]|共\s*\d+|\d+\s*(条|个|位|项|人|次|份|件|笔|分钟|小时|天|秒)/;
const pushButtons = new Set(['button', 'submit', 'reset', 'image']);

/** Whether an element shows a value, which is another one another time, and not its name. */
export const isField = ({ tag, type, role }: ElementLocator) =>
  /^(textarea|select)$/.test(tag) || (tag === 'input' && !pushButtons.has(type)) || /^(combobox|textbox|searchbox|spinbutton)$/.test(role);

/** The recorder cuts texts; one that may be cut is no whole text. */
const whole = (text: string | undefined, limit: number) => (text && text.length < limit ? fold(text) : '');
/** Without the fields that say nothing. */
const withoutEmpty = <Fields extends object>(fields: Fields): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== '' && value !== undefined && value !== false),
  ) as Partial<Fields>;

/** The longest piece of a text that stays when its numbers change. */
function stableText(text: string): string {
  const pieces = fold(text)
    .split(/\d+/)
    .map(piece => piece.replace(/^[\s\p{P}]+|[\s\p{P}]+$/gu, ''));
  const longest = pieces.reduce((best, piece) => (piece.length > best.length ? piece : best), '');
  return longest.length > 1 ? longest.slice(0, 40) : '';
}

function roleOf({ tag, role, type }: ElementLocator): string {
  if (role || tag !== 'input') return role;
  if (type === 'checkbox' || type === 'radio') return type;
  return type === 'file' ? 'input' : 'textbox';
}

const quoted = (value: string) => JSON.stringify(value);

/** Selectors that name an element whatever stands around it. */
function nameSelectors({ tag, id, name, title, alt, href, type }: ElementLocator, holdsValue: boolean): string[] {
  const selectors: string[] = [];
  if (id && !/\d{4,}|[0-9a-f]{12,}|^(el-id-|rc-|mui-)|[:.]/i.test(id)) selectors.push(`[id=${quoted(id)}]`);
  if (holdsValue && name && type !== 'radio') selectors.push(`${tag}[name=${quoted(name)}]`);
  if (!holdsValue && title) selectors.push(`${tag}[title=${quoted(title)}]`);
  if (!holdsValue && alt) selectors.push(`${tag}[alt=${quoted(alt)}]`);
  if (!holdsValue && tag === 'a' && href && !/^(#|javascript:)/i.test(href)) selectors.push(`a[href=${quoted(href)}]`);
  return selectors;
}

/**
 * The target of a step, from what was recorded of its element: first by what it is, then by other ways to it for pages that
 * have been sorted, translated or rebuilt since.
 */
export function toStepLocator(element: ElementLocator, use: Use = 'act'): StepLocator {
  const { tag, scope, inFrame, frameUrl, matchPolicy, matchIndex, xpath } = element;
  const css = element.cssSelector || element.css || '';
  const holdsValue = use === 'fill' || isField(element);
  const place = {
    ...withoutEmpty({ scope: scope === 'dialog' ? scope : undefined, inFrame, frameUrl, matchPolicy, matchIndex }),
    ...(element.anchors?.length && {
      anchors: element.anchors.map(anchor => ({ ...anchor, locator: toReference(anchor.locator) })),
    }),
  };
  const ownText = holdsValue || use === 'read' ? '' : element.domText || element.text || '';
  const isVolatile = ownText.length >= 160 || countedText.test(ownText);
  const textStable = isVolatile ? stableText(ownText.length >= 160 ? firstLine(element.text) : ownText) : '';
  const attributes = withoutEmpty({
    ariaLabel: countedText.test(element.ariaLabel ?? '') ? '' : whole(element.ariaLabel, 60),
    placeholder: whole(element.placeholder, 60),
    labelText: holdsValue ? whole(element.labelText, 40) : '',
  });
  const domText = isVolatile ? '' : fold(ownText);
  const kind = withoutEmpty({ tag, role: roleOf(element) });
  // A position counts among what the path leads to.
  const names = matchPolicy ? [] : nameSelectors(element, holdsValue).map(selector => ({ css: selector }));
  const path = withoutEmpty({ css, xpath });

  let ways: StepLocator[];
  if (domText)
    ways = [
      { ...kind, domText, text: whole(element.text, 80), ...attributes, ...path },
      { ...kind, domText, ...attributes },
    ];
  else if (textStable) ways = [{ textVolatile: true, textStable }, ...names, path];
  else if (Object.keys(attributes).length) ways = [{ ...kind, ...attributes, ...path }, { ...kind, ...attributes }, ...names, path];
  // Without any text of its own an element is where it is: in its record, where a neighbour tells which one that is.
  else ways = [...names, ...(element.anchors?.length ? [{ css: pathInRecords(css) }] : []), path];
  const [first, ...fallbacks] = ways;
  return { ...first, ...place, ...(fallbacks.length && { fallbacks }) };
}

/** Whether a locator says what its element is, not only where. */
const isTold = ({ domText, textStable, ariaLabel, placeholder, labelText }: StepLocator) =>
  [domText, textStable, ariaLabel, placeholder, labelText].some(Boolean);

/** An element beside the target. It moves with the target, so a path to it says nothing where a text does. */
function toReference(element: ElementLocator): ElementLocator {
  const { fallbacks: _fallbacks, css, xpath, ...meaning } = toStepLocator(element);
  return (isTold(meaning) ? meaning : { ...meaning, css, xpath }) as ElementLocator;
}

const firstLine = (text: string) => (text ?? '').split('\n').find(line => line.trim().length > 1) ?? '';

/** The same element inside each item of a list: its page-wide path leads to one of them only. */
export function toItemLocator(element: ElementLocator, use: Use = 'act'): StepLocator {
  const {
    css: _css,
    xpath: _xpath,
    anchors: _anchors,
    matchPolicy: _policy,
    matchIndex: _index,
    fallbacks: _fallbacks,
    ...own
  } = toStepLocator(element, use);
  const classes = (element.classes ?? []).filter(
    name => /^[\w-]+$/.test(name) && !/active|focus|hover|selected|disabled|open|\d{4,}/i.test(name),
  );
  const kind = [element.tag, ...classes.slice(0, 2)].join('.');
  const css = isTold(own) ? kind : pathInRecords(element.cssSelector) || kind;
  return { ...own, css, scope: 'loopItem' };
}
