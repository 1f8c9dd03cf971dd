import type { WebContents } from 'electron';
import type { StepLocator, TypedField } from '../../common/skill/pageOperations';
import { perRun } from './perRun';
import { askUntil } from './settle';
import type { SkillRun } from './skillRun';
import { waitMs } from './waitTimes';

/** A field that a step has filled, with what is needed to fill it again. */
interface RetypedField extends TypedField {
  intent: string;
  /** Whether a key that leaves the field is part of filling it: it has to show the value afterwards. */
  isConfirmed?: boolean;
  /** Whether the value is one that the field's own picker gives. */
  isPicked?: boolean;
}

const stateOf = perRun(() => ({
  /** What may not have been submitted yet. */
  fields: [] as RetypedField[],
  lastTypedAt: 0,
}));

/** Call after typing, without a field for a text that can't be compared later. */
export function noteTyped(run: SkillRun, field?: RetypedField) {
  const state = stateOf(run);
  state.lastTypedAt = Date.now();
  if (field) state.fields.push(field);
}

/** Call when a form is done with, or when a key has only left a field of it. */
export function forgetTypedFields(run: SkillRun, isOnlyLeft = false) {
  const state = stateOf(run);
  state.fields = isOnlyLeft ? state.fields.filter(({ isConfirmed }) => isConfirmed) : [];
}

/** Whether the run's last step has typed into this field. */
export function isLastTyped({ css, frameUrl }: StepLocator, run: SkillRun): boolean {
  const typed = stateOf(run).fields.at(-1)?.locator;
  return !!css && typed?.css === css && typed.frameUrl === frameUrl;
}

/** Waits until the page has searched for what was typed last, filtered its list or shown its suggestions, which begins when typing stops. */
export async function awaitTypedSearch(run: SkillRun, page: WebContents) {
  const leftMs = stateOf(run).lastTypedAt + waitMs.suggestions - Date.now();
  if (leftMs <= 0) return;
  await run.waitDuration(leftMs);
  await run.requests.settled(page);
}

/** A calendar that was never open shows a typed date also if it doesn't take it. */
export const openCalendar = (locator: TypedField['locator'], item: TypedField['item']) =>
  ({ kind: 'act', action: 'click', locator, item }) as const;

type NextTarget = Omit<TypedField, 'value'>;

/** Fields in the same frame are compared together. */
const frameOf = ({ locator }: NextTarget) => (locator?.inFrame ? (locator.frameUrl ?? '') : '');

/** Pages disable a button while the site checks the field that was left. */
const awaitEnabled = (run: SkillRun, page: WebContents, { locator, item }: NextTarget) =>
  askUntil(run, {
    limitMs: waitMs.target,
    everyMs: waitMs.look,
    ask: () => run.operate(page, { kind: 'targetState', locator, item }),
    isGood: answer => answer.status !== 'ok' || answer.count > 0,
  });

async function overwritten(run: SkillRun, page: WebContents, fields: RetypedField[], next?: NextTarget): Promise<RetypedField[]> {
  const changed: RetypedField[] = [];
  for (const frame of new Set(fields.map(frameOf))) {
    const group = fields.filter(field => frameOf(field) === frame);
    const isLeft = next !== undefined && frameOf(next) === frame;
    const compare = () => run.operate(page, { kind: 'changedFields', locator: group[0].locator, fields: group });
    const left = isLeft ? await run.operate(page, { kind: 'leaveField', ...next, fields: group }) : undefined;
    const isDisabled = left?.status === 'ok' && left.isDisabled;
    if (isDisabled) await awaitEnabled(run, page, next!);
    const answer = left && !isDisabled ? left : await compare();
    if (answer.status === 'ok') changed.push(...answer.changed.map(place => group[place]));
  }
  return changed;
}

/**
 * Compares what was typed since the last submission once more, because pages that load their own data late overwrite it, and fields drop what they
 * don't understand when they are left for `next`. Types it again, and returns an error message if it is lost a second time.
 */
export async function keepTypedFields(run: SkillRun, page: WebContents, next?: NextTarget): Promise<string> {
  const { fields, lastTypedAt } = stateOf(run);
  if (fields.length === 0) return '';
  const leftMs = lastTypedAt + waitMs.overwriting - Date.now();
  if (leftMs > 0) await run.waitDuration(leftMs); // most steps have waited longer for their target
  const changed = await overwritten(run, page, fields, next);
  if (changed.length === 0) return '';
  for (const { locator, item, value, isConfirmed, isPicked } of changed) {
    if (isConfirmed) await run.operate(page, openCalendar(locator, item));
    await run.operate(page, { kind: 'act', action: 'input', locator, item, value, isPicked });
    if (!isConfirmed) continue;
    await run.operate(page, { kind: 'key', locator, item, key: 'Enter', isForField: true });
    await run.operate(page, { kind: 'key', locator, item, key: 'Tab' });
  }
  await run.waitDuration(waitMs.overwriting);
  const [lost] = await overwritten(run, page, changed, next);
  return lost ? `「${lost.intent}」填写的内容被网页改掉了，已停止，避免提交错误的内容` : '';
}
