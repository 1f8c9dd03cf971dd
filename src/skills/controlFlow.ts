/*
 * Runs the steps that contain other steps (branches, `while` rounds, embedded flows and list
 * loops) and hands the rest to `execStep`. `runAnyStep` chooses the way; containers pass ids to
 * `execReferencedSteps`, which finds the steps in `run.flow` and calls `runAnyStep` again, so
 * nesting is recursion. Results come back as trace entries with `children`, and a `break` or
 * `continue` marker climbs through branches until a loop takes it. Steps share `run.vars`, except
 * that an embedded flow works on its own variables and flow until its outputs are copied back.
 */
import { isRecord } from '../../common/looseValues';
import { runsOtherSteps } from '../../common/skill/actions';
import type { StepLocator } from '../../common/skill/pageOperations';
import { controlChildrenSucceeded, failurePolicyOf, isBlockingFailure, type TraceEntry } from '../../common/skill/run';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../common/skill/spec';
import { stoppedSentence } from '../../common/skill/verdict';
import { matchesCondition, NoPageError } from './conditions';
import { escalateFailedStep, maybeEscalateFailedStep } from './escalation';
import { readInItem, runOneFilter } from './lists/loop';
import { awaitResume } from './lists/pause';
import { perRun } from './perRun';
import { progressIntent } from './progress';
import { type SkillRun, toFlow } from './skillRun';
import { executeStepWithDiagnostics } from './stepFrame';
import { execStep, skippedEntry } from './steps';
import { entryOf } from './steps/entry';
import { createListTabs } from './tabs';
import { resolveStepInputs, variableValue, withValues } from './variables';
import { waitMs } from './waitTimes';

/**
 * Counts `if`, `while` and embedded flows that are open inside each other; a `forEach` adds
 * nothing itself.
 */
const deepestNesting = 50;
const nesting = perRun(() => ({ depth: 0 }));

/** Runs any step, including containers. */
export async function runAnyStep(step: BrowserSkillStep, run: SkillRun): Promise<TraceEntry> {
  if (step.enabled === false) return skippedEntry(step);
  if (step.action === 'forEach') return execForEach(step, run);
  if (isControlStep(step)) return execControlStep(step, run);
  return execStep(run.listItem && targetsListItem(step) ? readInItem(step) : step, run);
}

/** In a branch inside a list loop, only steps that opt in act on the current item; the others act on the whole page. */
const targetsListItem = ({ locator, fields }: BrowserSkillStep) =>
  [locator, ...(Array.isArray(fields) ? fields.map(field => field?.locator) : [])].some(target => target?.scope === 'loopItem');

const isControlStep = ({ action }: BrowserSkillStep) => runsOtherSteps(action) && action !== 'forEach';

/** Runs the steps with these ids until one fails fatally or leaves the loop. */
async function execReferencedSteps(ids: unknown, run: SkillRun): Promise<TraceEntry[]> {
  const entries: TraceEntry[] = [];
  for (const id of Array.isArray(ids) ? ids : []) {
    const changed = await awaitResume(run);
    await run.gate();
    const child = run.flow.byId.get(String(id));
    // An unknown id is recorded as a failure, but the steps after it still run.
    if (!child) {
      run.appendTrace(entries, { stepId: String(id), action: 'missing', path: 'fast', ok: false, error: '引用的子步骤不存在' });
      continue;
    }
    // Something changed during a pause, so the step isn't run. The change is recorded as its
    // result, with a policy that stops the flow whatever the step's own policy says.
    if (changed) {
      run.appendTrace(entries, { ...entryOf(child)(changed), intent: progressIntent(child), failurePolicy: 'stop' });
      break;
    }
    const result = await executeStepWithDiagnostics(child, run, () => runAnyStep(child, run));
    const outcome = await maybeEscalateFailedStep(child, result, run);
    const entry = run.appendTrace(entries, { ...outcome, intent: progressIntent(child), failurePolicy: failurePolicyOf(child) });
    // A failure that isn't blocking stays in the trace and the next step runs.
    if (entry.control || isBlockingFailure(entry)) break;
  }
  return entries;
}

/** The `break` or `continue` marker among the steps' results, if any. */
const controlOf = (entries: TraceEntry[]) => entries.find(({ control }) => control)?.control;

async function execControlStep(stored: BrowserSkillStep, run: SkillRun): Promise<TraceEntry> {
  const step = resolveStepInputs(stored, run.vars);
  const entry = (result: Partial<TraceEntry> & Pick<TraceEntry, 'ok'>) => entryOf(step)({ path: 'control', ...result });
  // A container that references itself would recurse forever.
  const state = nesting(run);
  if (state.depth >= deepestNesting) return entry({ ok: false, error: '流程嵌套过深，请检查步骤之间的循环引用' });
  state.depth++;
  try {
    if (step.action === 'if') return entry(await runBranch(step, run));
    if (step.action === 'while') return entry(await runRounds(step, run));
    return entry(await runSubflow(step, stored.spec, run));
  } catch (error) {
    // A missing page becomes a failed entry, which the step's failure policy can handle. Other
    // errors, such as those of a stop, go on to the caller.
    if (error instanceof NoPageError) return entry({ ok: false, reason: 'no-page', error: error.message });
    throw error;
  } finally {
    state.depth--;
  }
}

async function runBranch(step: BrowserSkillStep, run: SkillRun) {
  const matched = await matchesCondition(step, run);
  const branch = matched ? 'body' : 'elseBody';
  const children = await execReferencedSteps(step[branch], run);
  // Pass the marker on to the enclosing loop.
  const control = controlOf(children);
  return { ok: controlChildrenSucceeded(children), matched, branch, children, ...(control && { control }) };
}

async function runRounds(step: BrowserSkillStep, run: SkillRun) {
  // Missing, zero or non-numeric limits give 20; -5 gives 1, 2.7 gives 2 and 50000 gives 10000.
  const maxRounds = Math.min(10_000, Math.max(1, Math.floor(Number(step.maxIterations) || 20)));
  const children: TraceEntry[] = [];
  let iterations = 0;
  let end: 'break' | 'failure' | undefined;
  // The limit is tested first, so the page isn't asked again once the rounds are used up. The
  // step's inputs were filled in once, but a condition's `variable` is read anew before each
  // round.
  while (!end && iterations < maxRounds && (await matchesCondition(step, run))) {
    iterations++;
    const round = await execReferencedSteps(step.body, run);
    children.push(...round);
    const control = controlOf(round);
    // A `continue` has already cut its round short, so the loop just goes on. Without a marker, a
    // failed round ends it.
    if (control === 'break') end = control;
    else if (!control && !controlChildrenSucceeded(round)) end = 'failure';
  }
  // Reaching the limit is a failure only if the condition still holds. With a limit of 3 and a
  // condition that turns false in the third round, the loop ends normally.
  const isExhausted = end !== 'break' && iterations === maxRounds && (await matchesCondition(step, run));
  return {
    ok: !isExhausted && controlChildrenSucceeded(children),
    iterations,
    children,
    error: isExhausted ? '条件循环达到最大次数，已安全停止' : '',
  };
}

/** The embedded flow has its own placeholders: they are filled in when its steps run. */
async function runSubflow(step: BrowserSkillStep, spec: unknown, run: SkillRun) {
  const { subflows } = run.flow.spec;
  const skillId = String(step.skillId ?? '');
  // `hasOwn` keeps an id such as 'constructor' from finding an inherited property. A `spec` on the
  // step itself takes precedence.
  const known = skillId && isRecord(subflows) && Object.hasOwn(subflows, skillId) ? subflows[skillId] : undefined;
  const embedded = isRecord(spec) ? spec : known;
  if (!isRecord(embedded) || !Array.isArray(embedded.steps)) {
    return { ok: false, error: '子流程未内嵌到当前版本，无法保证确定性执行' };
  }

  const { vars } = run;
  const inner = withValues(vars, isRecord(step.inputMap) ? step.inputMap : {});
  const own = toFlow(embedded as BrowserSkillSpec);
  const ids = own.topLevel.map(({ id }) => id);
  // While the work runs, ids are looked up in the embedded flow, so a step with the same id in the
  // outer flow isn't taken. Only top-level steps are started here; their containers start the
  // others.
  const children = await run.at({ vars: inner, flow: own }, () => execReferencedSteps(ids, run));
  const outputs: Record<string, unknown> = {};
  for (const [name, source] of Object.entries(isRecord(step.outputMap) ? step.outputMap : {})) {
    // Names on the left belong to the outer flow, sources to the inner one: `{ total: 'sum' }`
    // with an inner `sum` of 12 sets `total` to 12. A missing source gives an empty text.
    outputs[name] = variableValue(String(source), inner) ?? '';
  }
  Object.assign(vars, outputs);
  // No marker is returned, so a `break` inside the embedded flow doesn't leave a loop around it.
  return { ok: controlChildrenSucceeded(children), children, outputs };
}

/** Runs the body for the items of a list, once for each of its filters. */
async function execForEach(stored: BrowserSkillStep, run: SkillRun): Promise<TraceEntry> {
  const step = resolveStepInputs(stored, run.vars);
  const children: TraceEntry[] = [];
  // Shared by all filters, so the counts are totals for the whole step.
  const counter = { iterations: 0, passedOver: 0 };
  // Without filters, one empty filter makes the list run once with nothing clicked.
  const filters: (StepLocator & { desc?: string })[] = Array.isArray(step.filters) && step.filters.length > 0 ? step.filters : [{}];
  const tabs = createListTabs(run);
  for (const filter of filters) {
    await run.gate();
    await tabs.toList();
    if (filter?.text || filter?.css || filter?.xpath) {
      const switched = await switchFilter(step, filter, run);
      // The `break` still reaches `tabs.end()` below. A failure that isn't blocking lets the list
      // run anyway.
      if (isBlockingFailure(run.appendTrace(children, switched))) break;
      await run.waitDuration(waitMs.afterFilter);
    }
    await runOneFilter({ step, run, trace: children, counter, tabs, runContainer: execControlStep }).catch(error => {
      // A stopped step leaves no result, so nobody would know how many items were processed.
      const isStopped = run.signal.aborted && counter.iterations > 0;
      throw isStopped ? new Error(`${stoppedSentence}：列表处理到第 ${counter.iterations} 条`) : error;
    });
  }
  await tabs.end();
  const { iterations, passedOver } = counter;
  // Without this entry, a list whose items were all passed over would look like a success: 5
  // passed over and 0 processed must fail. An empty list has 0 of both and adds no failure.
  if (passedOver > 0 && iterations === 0) {
    const error = `列表有 ${passedOver} 条，都没有找到要操作的内容`;
    run.appendTrace(children, entryOf(step)({ path: 'guard', ok: false, reason: 'miss', error, failurePolicy: failurePolicyOf(step) }));
  }
  return entryOf(step)({
    path: 'loop',
    ok: controlChildrenSucceeded(children),
    reason: children.find(({ ok }) => ok === false)?.reason,
    items: iterations,
    iterations,
    ...(passedOver > 0 && { passedOver }),
    children,
  });
}

async function switchFilter(step: BrowserSkillStep, filter: StepLocator & { desc?: string }, run: SkillRun): Promise<TraceEntry> {
  run.progress({ stage: 'foreach-filter', stepId: step.id, filter: filter.text || filter.css || '' });
  const answer = await run.operate(run.page(), { kind: 'clickNext', locator: filter });
  const { failurePolicy } = step;
  // Describes the filter click as an ordinary step, so that a failed one can be escalated like any
  // other.
  const click: BrowserSkillStep = {
    id: `${step.id}-filter`,
    action: 'click',
    intent: `切换筛选项到「${filter.text || filter.desc || ''}」`,
    locator: filter,
    failurePolicy,
  };
  const entry = entryOf(click);
  if (answer.status === 'ok') return entry({ ok: true, matchedText: answer.matchedText ?? '' });
  const failure = entry({ ok: false, reason: answer.status, error: '未能切换筛选项' });
  // The policy comes last so that the loop's own policy decides whether the remaining filters run.
  return { ...(await escalateFailedStep(click, failure, run)), failurePolicy: failurePolicyOf(step) };
}
