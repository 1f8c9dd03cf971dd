import type { RegionRatios } from '../../common/locator';
import type { PageOperations, ReadingRules, ReadValue } from '../../common/skill/pageOperations';
import { contentOf, partsWithin, type Root, type ShownPart, withRoot } from '../locator';
import { pick } from './candidates';
import { renderedText } from './meaning';
import { rootFor } from './target';

function shownValue(element: Element): string {
  const { value } = element as HTMLInputElement;
  // Buttons and list items without their own value return an empty string or 0.
  const hasNone = element.matches('button, li') && !element.hasAttribute('value');
  return value !== undefined && value !== null && !hasNone ? String(value) : renderedText(element);
}

function keepMatch(text: string, { regex, regexFlags, group }: ReadingRules, nothing: string): { text: string } | ReadValue {
  if (!regex) return { text };
  let expression: RegExp;
  try {
    expression = new RegExp(regex, regexFlags || '');
  } catch {
    return { status: 'error', reason: 'invalid-regex', error: '“只保留符合规则的部分”不是有效的正则表达式' };
  }
  const match = text.match(expression);
  if (!match) return { status: 'error', reason: 'regex-no-match', error: nothing };
  return { text: match[Number(group) || 0] ?? '' };
}

function extractValue(element: Element, rules: ReadingRules): ReadValue {
  const { attribute } = rules;
  if (attribute && !element.hasAttribute(attribute))
    return {
      status: 'error',
      reason: 'attribute-missing',
      error: `已找到字段，但元素没有“${attribute}”属性；普通文字请把“读取元素属性”留空`,
    };
  const text = attribute ? (element.getAttribute(attribute) ?? '') : shownValue(element);
  const kept = keepMatch(text, rules, '已读取字段内容，但没有匹配“只保留符合规则的部分”；请检查规则或将其留空');
  if ('status' in kept) return kept;
  const value = kept.text.trim();
  return { status: 'ok', value, empty: !value };
}

/** A line for each part; a text and the marked words in it are one. */
function joined(parts: ShownPart[]): string {
  const isSameText = (one: ShownPart, other: ShownPart) => one.text !== undefined && other.element.parentElement === one.element;
  return parts
    .map((part, index) => {
      const before = parts[index - 1];
      const shown = part.text ?? shownValue(part.element);
      return (before && shown && !isSameText(part, before) && !isSameText(before, part) ? '\n' : '') + shown;
    })
    .join('')
    .trim();
}

/** The text inside a rectangle of an element, in reading order. */
function extractRegionValue(element: Element, region: RegionRatios, rules: ReadingRules): ReadValue {
  const ratio = (value: unknown) => Math.min(1, Math.max(0, Number(value) || 0));
  const box = element.getBoundingClientRect();
  const left = box.left + box.width * ratio(region.xRatio);
  const top = box.top + box.height * ratio(region.yRatio);
  const right = left + box.width * ratio(region.widthRatio);
  const bottom = top + box.height * ratio(region.heightRatio);
  const descendants = Array.from(element.querySelectorAll('*')).slice(0, 6000);
  // The taught part of a single text has another length in each record.
  const parts = descendants.length ? partsWithin({ left, top, right, bottom }, [element, ...descendants]) : [{ element }];
  const text = joined(parts);
  const kept = keepMatch(text, rules, '已读取框选区域，但没有匹配“只保留符合规则的部分”');
  return 'status' in kept ? kept : { status: 'ok', value: kept.text, empty: !kept.text, selectedElements: parts.length };
}

/** An element without text has no size, so it is not found as a target; when it is read as a field, it counts as empty. */
function isEmptyField(css: string | undefined, root: Root): boolean {
  const [element, ...others] = css ? withRoot(root, css) : [];
  return !!element && others.length === 0 && !contentOf(element).trim() && element.checkVisibility({ visibilityProperty: true });
}

/** Reads one value of a picked element, or of the rectangle inside it that the operation names. */
export function extract(operation: PageOperations['extractRegion'][0]): PageOperations['extractRegion'][1] {
  const root = operation.locator?.scope === 'loopItem' ? rootFor(operation) : document;
  if (!root) return { status: 'miss' };
  const target = pick(operation.locator, root);
  if (target.status !== 'hit') {
    const isEmpty = target.status === 'miss' && !operation.attribute && !operation.regex && isEmptyField(operation.locator?.css, root);
    return { status: target.status, ...(isEmpty && { reason: 'empty-field' }) };
  }
  const { region } = operation;
  return region ? extractRegionValue(target.element, region, operation) : extractValue(target.element, operation);
}
