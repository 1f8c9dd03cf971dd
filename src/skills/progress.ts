/*
 * Turns the steps of a run into short texts for the user and sends the run's events to its
 * listeners. `createProgress` remembers which step is under way, so that an event about, say,
 * waiting still reaches the listeners with that step's fields. A 'start' event empties this
 * memory. Each event is merged with it and passed through `conceal` before it is stored as the
 * last one or sent.
 */
import type { SkillProgressEvent } from '../../common/bridge/browser';
import { describeAction, isStepAction } from '../../common/skill/actions';
import type { BrowserSkillStep } from '../../common/skill/spec';

const activityOf = (action: string) => {
  if (!isStepAction(action)) return action || '执行步骤';
  const { activity, label } = describeAction(action);
  return activity ?? label;
};

/** A description of the step for the user. */
export function progressIntent(step: BrowserSkillStep): string {
  const locator = step.condition?.locator ?? step.locator;
  const placeholder = String(locator?.placeholder ?? '').trim();
  const isTextbox = String(locator?.role ?? '').toLowerCase() === 'textbox';
  const saved = typeof step.intent === 'string' ? step.intent.trim() : '';
  if (saved) {
    // Older skills name a text field by its placeholder, which is meaningless once the field is filled.
    if (isTextbox && placeholder) {
      if (step.action === 'click' && saved === `点击「${placeholder}」`) return '点击输入框';
      if (step.action === 'input' && saved === `在「${placeholder}」填入内容`) return '在输入框填入内容';
    }
    // Both patterns match the whole saved text, so other wording that merely begins with 遍历 stays
    // as it is. For example, 遍历「合同」所在列表 becomes 批量操作「合同」所在列表, since the lookahead checks the rest
    // without consuming it.
    if (step.action === 'forEach') return saved.replace(/^遍历列表$/, '批量操作').replace(/^遍历(?=「.*」所在列表$)/s, '批量操作');
    return saved;
  }
  const words = activityOf(step.action);
  const target = locator?.text || locator?.ariaLabel || locator?.labelText || (isTextbox ? '输入框' : locator?.placeholder);
  return target ? `${words}「${String(target).trim().slice(0, 48)}」` : words;
}

const boundaries = new Set(['start', 'done', 'stopped', 'error']);
const contextFields = ['stepId', 'index', 'total', 'action', 'intent', 'batchItem', 'batchCount'];

interface Options {
  runId: string;
  conceal<Value>(value: Value): Value;
  onProgress?(event: SkillProgressEvent): void;
  broadcast?(event: SkillProgressEvent): void;
}

/** Emits all of a run's events, adding the current step to each. */
export function createProgress({ runId, conceal, onProgress, broadcast }: Options) {
  let context: Record<string, unknown> = {};
  let last: SkillProgressEvent | undefined;

  function progress(given: Omit<SkillProgressEvent, 'runId'>) {
    const event = given as SkillProgressEvent;
    if (event.stage === 'start') context = {};
    if (event.stage === 'step' || event.stage === 'foreach-step') {
      for (const field of contextFields) if (event[field] !== undefined) context[field] = event[field];
    }
    // The event's own fields win over the remembered ones, and runId wins over both. Boundary
    // events get no context, as they concern the run and not a step.
    last = conceal({ ...(boundaries.has(event.stage) ? {} : context), ...event, runId });
    for (const listener of [onProgress, broadcast]) {
      try {
        listener?.(last);
      } catch {
        // a listener's error must not affect the run
      }
    }
  }
  return { progress, lastProgress: () => last };
}
