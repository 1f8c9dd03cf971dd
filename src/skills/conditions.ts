import { toAmount } from '../../common/skill/amounts';
import type { PageOperation, StepLocator } from '../../common/skill/pageOperations';
import type { Variables } from '../../common/skill/spec';
import type { SkillRun } from './skillRun';
import { addressOf, awaitPage, notArrived } from './transport';
import { awaitTypedSearch } from './typedFields';
import { readPath } from './variables';

/** A condition on the run or its page. The keys that are present determine what is tested. */
interface StepCondition {
  type?: string;
  variable?: string;
  operator?: string;
  value?: unknown;
  locator?: StepLocator;
  text?: unknown;
  url?: unknown;
}

const isAbsent = (value: unknown) => value === undefined || value === null;
const textOf = (value: unknown) => (isAbsent(value) ? '' : String(value));
const isTruthy = (value: unknown) => Boolean(value);
const isEmpty = (value: unknown) => textOf(value) === '' || (Array.isArray(value) && value.length === 0);
function matchesPattern(text: string, pattern: string): boolean {
  try {
    return new RegExp(pattern).test(text);
  } catch {
    return false; // an invalid pattern matches nothing
  }
}
/** A missing value is not a number. A text must be a number or an amount as a whole. */
function numberOf(value: unknown): number {
  if (typeof value === 'object' && value && !Array.isArray(value)) return Number.NaN;
  const plain = Number(Array.isArray(value) ? textOf(value) : value);
  return Number.isNaN(plain) && !isAbsent(value) ? (toAmount(textOf(value)) ?? Number.NaN) : plain;
}

const comparisons: Record<string, (actual: unknown, expected: unknown) => boolean> = {
  equals: (actual, expected) => textOf(actual) === textOf(expected),
  notEquals: (actual, expected) => textOf(actual) !== textOf(expected),
  contains: (actual, expected) => textOf(actual).includes(textOf(expected)),
  notContains: (actual, expected) => !textOf(actual).includes(textOf(expected)),
  startsWith: (actual, expected) => textOf(actual).startsWith(textOf(expected)),
  endsWith: (actual, expected) => textOf(actual).endsWith(textOf(expected)),
  matches: (actual, expected) => matchesPattern(textOf(actual), textOf(expected)),
  greaterThan: (actual, expected) => numberOf(actual) > numberOf(expected),
  greaterThanOrEquals: (actual, expected) => numberOf(actual) >= numberOf(expected),
  lessThan: (actual, expected) => numberOf(actual) < numberOf(expected),
  lessThanOrEquals: (actual, expected) => numberOf(actual) <= numberOf(expected),
  truthy: isTruthy,
  falsy: actual => !isTruthy(actual),
  empty: isEmpty,
  notEmpty: actual => !isEmpty(actual),
};

export function compareConditionValue(actual: unknown, expected: unknown, operator = 'equals'): boolean {
  return (Object.hasOwn(comparisons, operator) ? comparisons[operator] : comparisons.equals)(actual, expected);
}

/** A variable by its name, or a field of a collected record, as `currentRecord.金额`. */
const valueNamed = (name: string, vars: Variables) => (Object.hasOwn(vars, name) ? vars[name] : readPath(name, vars));

/** A condition on a page that isn't there is neither true nor false. */
export class NoPageError extends Error {}

/** Whether the condition of a step, already filled in, is true now. The condition's keys may also be on the step itself. */
export async function matchesCondition(step: { condition?: unknown } & StepCondition, run: SkillRun): Promise<boolean> {
  const condition: StepCondition = step.condition && typeof step.condition === 'object' ? step.condition : step;
  const { type, variable, operator } = condition;
  const compare = (actual: unknown, expected: unknown, defaultOperator: string) =>
    compareConditionValue(actual, expected, operator || defaultOperator);
  if (variable) return compare(valueNamed(variable, run.vars), condition.value, 'equals');

  const page = run.browser.getActiveWebContents();
  if (!page) return false;
  if (!(await awaitPage(page, run))) throw new NoPageError(notArrived);
  await awaitTypedSearch(run, page);
  await run.requests.complete(page);
  const ask = async <Kind extends 'exists' | 'pageText'>(operation: PageOperation<Kind>) => {
    const answer = await run.operate(page, operation);
    if (answer.status === 'no-page') throw new NoPageError((answer as { error: string }).error);
    return answer;
  };
  const locator = condition.locator ?? step.locator;
  if (locator) {
    const answer = await ask({ kind: 'exists', locator });
    return (answer.status === 'ok' && answer.count > 0) !== (operator === 'notExists');
  }
  if (condition.text) {
    const answer = await ask({ kind: 'pageText' });
    return compare(answer.status === 'ok' ? answer.text : '', condition.text, 'contains');
  }
  if (type === 'url' || 'url' in condition) return compare(addressOf(page), condition.url ?? condition.value, 'contains');
  return false;
}
