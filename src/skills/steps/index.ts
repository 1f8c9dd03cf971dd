/*
 * Maps the actions that aren't containers to their handlers and takes one step through a fixed
 * order of checks. Placeholders are filled first; then come the address, the page and whatever the
 * action needs from the computer, and the handler runs last. A check that refuses ends the step
 * with a failed entry, so a handler can rely on the earlier ones having passed.
 */
import { type ContainerAction, nestedLoop } from '../../../common/skill/actions';
import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep, StepAction } from '../../../common/skill/spec';
import { takeFromComputer } from '../access/computerUse';
import { refuseAddress } from '../access/secretSites';
import { progressIntent } from '../progress';
import { ready } from '../ready';
import { takeQuestions } from '../site/answer';
import type { SkillRun } from '../skillRun';
import { resolveStepInputs } from '../variables';
import { assign } from './assign';
import { browser } from './browser';
import { check } from './check';
import { download } from './download';
import { entryOf } from './entry';
import { extract } from './extract';
import { extractRecord } from './extractRecord';
import type { HandlerOf } from './handler';
import { hover } from './hover';
import { interact } from './interact';
import { key } from './key';
import { leaveLoop } from './leaveLoop';
import { navigate } from './navigate';
import { drag, visualClick } from './pointer';
import { script } from './script';
import { scroll } from './scroll';
import { tab } from './tab';
import { upload } from './upload';
import { verify } from './verify';
import { wait } from './wait';
import { waitFor } from './waitFor';

type Container = ContainerAction | 'subflow';

/**
 * The mapped type asks for a handler for each action outside `Container` and ties its signature to
 * what that action needs, so an action without an entry here fails type checking.
 */
const handlers: { [Action in Exclude<StepAction, Container>]: HandlerOf<Action> } = {
  navigate,
  click: interact,
  check,
  hover,
  input: interact,
  select: interact,
  upload,
  download,
  extract,
  extractRecord,
  verify,
  assign,
  wait,
  waitFor,
  break: leaveLoop,
  continue: leaveLoop,
  drag,
  visualClick,
  scroll,
  key,
  tab,
  browser,
  script,
};

/**
 * Own keys only, so that an action named `toString` isn't taken for a handler.
 */
const isSingle = (action: string): action is keyof typeof handlers => Object.hasOwn(handlers, action);

/**
 * Marked ok as well as skipped, so that a disabled step doesn't read as a failure.
 */
export const skippedEntry = (step: BrowserSkillStep): TraceEntry =>
  entryOf(step)({ path: 'skipped', ok: true, skipped: true, reason: 'disabled' });

/** Without an address, `navigate` clicks its link. */
const toClick = (step: BrowserSkillStep): BrowserSkillStep => ({ ...step, action: 'click', intent: progressIntent(step) });

/** Runs one step that isn't a container. */
export async function execStep(stored: BrowserSkillStep, run: SkillRun): Promise<TraceEntry> {
  await run.gate();
  const filled = resolveStepInputs(stored, run.vars);
  if (filled.enabled === false) return skippedEntry(filled);
  const { action } = filled;
  // `step` may now be a click, while `action` keeps the configured name for progress and messages.
  const step = action === 'navigate' && !filled.url ? toClick(filled) : filled;
  const entry = entryOf(filled);
  if (!isSingle(step.action)) {
    run.page(); // without a page, that is the reason
    return entry({ ok: false, error: action === 'forEach' ? nestedLoop : `不支持的确定性步骤类型：${action}` });
  }
  // Gets the stored step as well, because the filled one no longer shows which parts came from
  // placeholders.
  const refusal = refuseAddress(step, stored, run);
  if (refusal) return entry({ ok: false, reason: 'foreign-site', error: refusal });
  const { url, durationMs } = step;
  run.progress({ stage: 'step', stepId: step.id, action, intent: progressIntent(step), url, durationMs });
  const { page, error } = await ready(step, run);
  if (error) return entry({ ok: false, reason: 'no-page', error });
  // The error is caught as a value: it becomes a failed entry, unless the run was stopped, in
  // which case it is thrown again.
  const taken = await takeFromComputer(step, run).catch((error: Error) => error);
  if (taken instanceof Error) {
    if (run.signal.aborted) throw taken;
    return entry({ ok: false, error: taken.message });
  }
  // The cast gives up the signature of the single action, so the compiler no longer checks the
  // arguments; their order must stay that of `HandlerOf`.
  const handler = handlers[step.action] as (...given: unknown[]) => Promise<TraceEntry>;
  // `action` comes last to replace the handler's own: a `navigate` without an address runs as
  // `click` but is recorded as `navigate`. `takeQuestions` is called only after the handler has
  // finished.
  return { ...(await handler(step, run, page, taken)), ...takeQuestions(run), action };
}
