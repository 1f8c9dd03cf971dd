/*
 * Turns a step's condition into one shape with an explicit type, and rebuilds that condition when
 * the type changes. The conditionOf function derives the type from the fields that are set. The
 * withConditionType function clears those fields and fills in the starting values of the new type,
 * so that conditionOf reads the same type back.
 */
import type { StepLocator } from '../../../../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../../../../common/skill/spec';
import { isRecord } from '../../../../../common/skill/values';
import { withoutKeys } from './dynamicValues';

export type ConditionType = 'variable' | 'exists' | 'text' | 'url';

export interface Condition {
  type: ConditionType;
  operator?: string;
  variable?: string;
  value?: unknown;
  text?: unknown;
  url?: unknown;
  locator?: StepLocator;
}

export const conditionOperators = {
  equals: '等于',
  notEquals: '不等于',
  contains: '包含',
  notContains: '不包含',
  startsWith: '开头是',
  endsWith: '结尾是',
  matches: '正则匹配',
  greaterThan: '大于',
  greaterThanOrEquals: '大于等于',
  lessThan: '小于',
  lessThanOrEquals: '小于等于',
  truthy: '为真',
  falsy: '为假',
  empty: '为空',
  notEmpty: '不为空',
};
export const operatorsWithoutValue = new Set(['truthy', 'falsy', 'empty', 'notEmpty']);

/**
 * Every field that belongs to some type. A field missing here would survive a change of type and
 * could decide the result of conditionOf.
 */
const conditionFields = ['operator', 'variable', 'value', 'text', 'url', 'locator'];
const starts: Record<ConditionType, Partial<Condition>> = {
  variable: { operator: 'equals', variable: '', value: '' },
  exists: { operator: 'exists', locator: {} },
  text: { operator: 'contains', text: '' },
  url: { operator: 'contains', url: '' },
};

/** A step's condition as the runner reads it: the type follows from the fields present. Older steps hold these fields directly. */
export function conditionOf(step: BrowserSkillStep): Condition {
  const own = ['type', ...conditionFields].filter(field => step[field] !== undefined).map(field => [field, step[field]]);
  const condition: Partial<Condition> = isRecord(step.condition) ? step.condition : Object.fromEntries(own);
  // A locator may sit on the step itself even when the condition is a record of its own.
  const locator = condition.locator ?? step.locator;
  // The order of these checks decides when several fields are set: a variable wins over a locator,
  // and a locator over a text.
  if (condition.variable) return { ...condition, type: 'variable' };
  if (locator) return { ...condition, locator, type: 'exists' };
  if (condition.text) return { ...condition, type: 'text' };
  // The address may be stored under value, so { type: 'url', value: '/list' } comes back with url
  // '/list'.
  if (condition.type === 'url' || 'url' in condition) return { ...condition, url: condition.url ?? condition.value, type: 'url' };
  // Reached when the deciding fields are empty, as in a text condition just started with text ''.
  // Its stored type is kept if known.
  return { ...condition, type: condition.type && condition.type in starts ? condition.type : 'variable' };
}

/** The runner ignores `type`, so the fields of the old type must be removed. */
export const withConditionType = (condition: Condition, type: ConditionType): Condition => ({
  ...withoutKeys(condition, ...conditionFields),
  ...starts[type],
  type,
});
