import { type ElementLocator, pathInRecords } from '../../../../common/locator';
import type { StepLocator } from '../../../../common/skill/pageOperations';

/** How a step uses its element. The content of a filled or read element can't identify it. */
export type Use = 'act' | 'fill' | 'read';

const fold = (text: unknown) =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();
/** Counts that change between runs: "(3)", "共 128 条", "5 分钟前". */
const countedText = /[(（[【]\s*\d+\+?\s*[)）\]】]|共\s*\d+|\d+\s*(条|个|位|项|人|次|份|件|笔|分钟|小时|天|秒)/;
const pushButtons = new Set(['button', 'submit', 'reset', 'image']);

/** Whether an element's text is a changing value rather than its name. */
export const isField = ({ tag, type, role }: ElementLocator) =>
  /^(textarea|select)$/.test(tag) || (tag === 'input' && !pushButtons.has(type)) || /^(combobox|textbox|searchbox|spinbutton)$/.test(role);

/** The recorder truncates texts, so a text at the limit is unusable for an exact match. */
const whole = (text: string | undefined, limit: number) => (text && text.length < limit ? fold(text) : '');
/** Drops empty and false fields. */
const withoutEmpty = <Fields extends object>(fields: Fields): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== '' && value !== undefined && value !== false),
  ) as Partial<Fields>;

/** The longest part of a text that is unaffected when its numbers change. */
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

/** Selectors that don't depend on the element's position in the page. */
function nameSelectors({ tag, id, name, title, alt, href, type }: ElementLocator, holdsValue: boolean): string[] {
  const selectors: string[] = [];
  if (id && !/\d{4,}|[0-9a-f]{12,}|^(el-id-|rc-|mui-|_r_)|[:.]/i.test(id)) selectors.push(`[id=${quoted(id)}]`);
  if (holdsValue && name && type !== 'radio') selectors.push(`${tag}[name=${quoted(name)}]`);
  if (!holdsValue && title) selectors.push(`${tag}[title=${quoted(title)}]`);
  if (!holdsValue && alt) selectors.push(`${tag}[alt=${quoted(alt)}]`);
  if (!holdsValue && tag === 'a' && href && !/^(#|javascript:)/i.test(href)) selectors.push(`a[href=${quoted(href)}]`);
  return selectors;
}

/**
 * Builds a step's locator from the recorded element: first by its text and attributes, then fallbacks for pages that
 * have been sorted, translated or rebuilt since.
 */
export function toStepLocator(element: ElementLocator, use: Use = 'act'): StepLocator {
  const { tag, scope, inFrame, frameUrl, matchPolicy, matchIndex, xpath } = element;
  const css = element.cssSelector || element.css || '';
  const holdsValue = use === 'fill' || isField(element);
  const place = {
    ...withoutEmpty({ scope: scope === 'dialog' ? scope : undefined, inFrame, frameUrl, matchPolicy, matchIndex }),
    ...(element.anchors?.length && {
      anchors: element.anchors.map(anchor => ({ ...anchor, locator: toAnchorLocator(anchor.locator) })),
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
  // `matchIndex` refers to the matches of the CSS path, so other selectors can't be used with a match policy.
  const names = matchPolicy ? [] : nameSelectors(element, holdsValue).map(selector => ({ css: selector }));
  const path = withoutEmpty({ css, xpath });

  let candidates: StepLocator[];
  if (domText)
    candidates = [
      { ...kind, domText, text: whole(element.text, 80), ...attributes, ...path },
      { ...kind, domText, ...attributes },
    ];
  else if (textStable) candidates = [{ textVolatile: true, textStable }, ...names, path];
  else if (Object.keys(attributes).length) candidates = [{ ...kind, ...attributes, ...path }, { ...kind, ...attributes }, ...names, path];
  // An element without text is located by position: within its row when an anchor identifies the row, else by its path.
  else candidates = [...names, ...(element.anchors?.length ? [{ css: pathInRecords(css) }] : []), path];
  const [first, ...fallbacks] = candidates;
  return { ...first, ...place, ...(fallbacks.length && { fallbacks }) };
}

/** Whether a locator identifies its element by text, not only by position. */
const hasIdentifyingText = ({ domText, textStable, ariaLabel, placeholder, labelText }: StepLocator) =>
  [domText, textStable, ariaLabel, placeholder, labelText].some(Boolean);

/** The locator of an anchor. It moves with the target, so its path is dropped when it has identifying text. */
function toAnchorLocator(element: ElementLocator): ElementLocator {
  const { fallbacks: _fallbacks, css, xpath, ...identity } = toStepLocator(element);
  return (hasIdentifyingText(identity) ? identity : { ...identity, css, xpath }) as ElementLocator;
}

const firstLine = (text: string) => (text ?? '').split('\n').find(line => line.trim().length > 1) ?? '';

/** Locates the element within each list item; its page-wide path would match only one item. */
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
  const css = hasIdentifyingText(own) ? kind : pathInRecords(element.cssSelector) || kind;
  return { ...own, css, scope: 'loopItem' };
}
