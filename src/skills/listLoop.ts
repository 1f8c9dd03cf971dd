import type { ListSelector, StepLocator } from '../../common/skill/pageOperations';
import { failurePolicyOf, isBlockingFailure, type TraceEntry } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { execControlStep, isControlStep } from './controlFlow';
import { maybeEscalateFailedStep } from './escalation';
import { progressIntent } from './progress';
import type { Flow, Narrowing, SkillRun } from './skillRun';
import { beginEvidence, pauseAfterDebugStep, reachBreakpoint } from './stepFrame';
import { execStep } from './steps';
import { entryOf } from './steps/entry';
import type { ListItem } from './steps/handler';
import { dialogMissing, dialogStillOpen, isToggleForInput, operationOf, unanswered, usesDialog } from './steps/interact';
import { resolveStepInputs, subst } from './variables';
import {
  askDialog,
  limitOf,
  retryUntilOptionExists,
  type ShownList,
  stateBefore,
  waitForDialog,
  waitForDialogClosed,
  waitForList,
  waitForListChange,
  waitForTarget,
} from './waits';

const mostItems = 200;
const mostPages = 100;
const pageNumber = (value: unknown) => Math.max(1, Math.floor(Number(value) || 1));

/** The zero-based indices of a page's items to process, in processing order. */
export function pickIndices(step: BrowserSkillStep, count: number, only: Narrowing = {}): number[] {
  const chosen = (indexes: unknown[]) => indexes.map(index => Number(index) - 1).filter(index => index >= 0 && index < count);
  if (Array.isArray(only.indexes) && only.indexes.length > 0) return chosen(only.indexes);
  if (step.mode === 'nth' && Array.isArray(step.indexes)) return chosen(step.indexes);
  const isStride = step.mode === 'stride';
  const start = isStride ? pageNumber(step.startIndex) - 1 : 0;
  const stride = isStride ? pageNumber(step.stride) : 1;
  const picked: number[] = [];
  for (let index = start; index < count; index += stride) picked.push(index);
  return picked;
}

/** The target of the next top-level step that has one. */
export function nextLocatorAfter({ spec, byId, bodyIds }: Flow, current: BrowserSkillStep): StepLocator | undefined {
  const place = spec.steps.indexOf(current);
  if (place < 0) return undefined;
  for (const step of spec.steps.slice(place + 1)) {
    if (!step || bodyIds.has(String(step.id))) continue;
    if (step.action === 'forEach') {
      const first = byId.get(String(step.body?.[0]))?.locator;
      if (first) return first;
      if (step.over?.css || step.over?.text) return { css: step.over.css, text: step.over.text };
    } else if (step.locator?.text || step.locator?.css || step.locator?.xpath) return step.locator;
  }
  return undefined;
}

/** Iterates over a list, page by page, and runs the body for each item. Every result is added to `trace`. */
export async function runOneFilter(
  step: BrowserSkillStep,
  run: SkillRun,
  trace: TraceEntry[],
  counter: { iterations: number },
): Promise<void> {
  const entry = entryOf(step);
  const next: StepLocator | undefined = step.until?.next;
  const { only } = run;
  const mayPage = next && step.mode !== 'nth' && !(Array.isArray(only.indexes) && only.indexes.length > 0);
  const fail = async (failure: TraceEntry, locator?: StepLocator) => {
    const outcome = locator ? await maybeEscalateFailedStep({ ...step, locator }, failure, run) : failure;
    run.appendTrace(trace, { ...outcome, failurePolicy: failurePolicyOf(step) });
  };
  const signature = async () => {
    const answer = await run.operate(run.page(), { kind: 'listSig', ...shownList(step, run) });
    return answer.status === 'ok' ? answer.sig : '';
  };
  const countItems = async () => {
    const answer = await run.operate(run.page(), { kind: 'count', ...shownList(step, run) });
    return answer.status === 'ok' ? Math.min(mostItems, answer.count) : 0;
  };
  const turnPage = () => run.operate(run.page(), { kind: 'clickNext', locator: next });

  /** Goes to the run's starting page; returns false if it can't be reached. */
  async function jumpToStart(): Promise<boolean> {
    for (let page = 1; next && page < pageNumber(only.page); page++) {
      await run.gate();
      run.progress({ stage: 'foreach-paging', stepId: step.id, toPage: page + 1 });
      const before = await signature();
      const turned = await turnPage();
      if (turned.status !== 'ok') {
        await fail(entry({ ok: false, reason: turned.status, error: `翻到第 ${page + 1} 页失败（找不到「下一页」）` }), next);
        return false;
      }
      if (!(await waitForListChange(run, run.page(), step, shownList(step, run), before))) {
        const error = `点击下一页后列表没有变化，已停止，避免重复处理第 ${page} 页`;
        await fail(entry({ ok: false, reason: 'page-not-changed', error }));
        return false;
      }
    }
    return true;
  }

  /** Rechecks a list that seems empty, then searches for the list around the first body step's target. */
  async function recoverItems(): Promise<number> {
    for (let attempt = 0; attempt < 3; attempt++) {
      await run.waitDuration(1200);
      const count = await countItems();
      if (count > 0) return count;
    }
    const target = bodyOf(step, run).find(({ locator }) => locator)?.locator;
    if (!target) return 0;
    const found = await run.operate(run.page(), { kind: 'deriveItems', locator: { ...target, scope: undefined } });
    if (found.status !== 'ok' || !found.sel || !(found.count >= 1)) return 0;
    const count = Math.min(mostItems, found.count);
    step.over = { ...step.over, css: found.sel };
    run.progress({ stage: 'foreach-recovered', stepId: step.id, sel: found.sel, count });
    const note = `原列表选择器失效，已现场反推为「${found.sel}」并继续执行；建议更新技能。`;
    run.appendTrace(trace, entry({ path: 'recovered', ok: true, note, items: count }));
    return count;
  }

  if (!(await jumpToStart())) return;
  const processed = new Set<string>();
  for (let page = 1; page <= mostPages; page++) {
    const isFirst = page === 1;
    await run.gate();
    await waitForList(run, run.page(), step, shownList(step, run));
    const count = (await countItems()) || (isFirst ? await recoverItems() : 0);
    const shown = await signature();
    if (shown && processed.has(shown)) {
      const note = '检测到已经处理过的列表页，已停止以避免重复操作。';
      run.appendTrace(trace, entry({ path: 'guard', ok: true, skipped: true, reason: 'duplicate-page', note }));
      return;
    }
    processed.add(shown);
    run.progress({ stage: 'foreach', stepId: step.id, page, count });
    if (count === 0) {
      if (!isFirst) return;
      const over: ListSelector = step.over ?? {};
      run.progress({ stage: 'foreach-empty', stepId: step.id, over: over.text || over.css || '' });
      const error = `列表一条都没匹配到（列表特征：${over.text || over.css || '未指定'}）。可能是：①筛选后确实没有符合条件的数据；②页面结构变了，列表项定位失效。`;
      await fail(entry({ ok: false, reason: 'miss', error, items: 0 }), over);
      return;
    }

    if (await runItems(step, run, trace, counter, { page, picked: pickIndices(step, count, only) })) return;
    if (!mayPage || (await turnPage()).status !== 'ok') return;
    if (!(await waitForListChange(run, run.page(), step, shownList(step, run), shown))) {
      const note = '点击下一页后列表没有变化，已按末页处理并停止，避免重复操作。';
      run.appendTrace(trace, entry({ path: 'guard', ok: true, skipped: true, reason: 'page-not-changed', note }));
      return;
    }
  }
}

const bodyOf = (step: BrowserSkillStep, run: SkillRun) => (step.body ?? []).flatMap(id => run.flow.byId.get(String(id)) ?? []);

/** A list's locator has no frame information, so take it from the body's first target. */
function shownList(step: BrowserSkillStep, run: SkillRun): ShownList {
  const [target] = bodyOf(step, run).flatMap(({ locator, fields }): StepLocator[] => locator ?? fields?.[0]?.locator ?? []);
  return { over: step.over ?? {}, ...(target?.frameUrl && { locator: { inFrame: true, frameUrl: target.frameUrl } }) };
}

/** Runs the body for a page's selected items; returns true if the loop should end. */
async function runItems(
  step: BrowserSkillStep,
  run: SkillRun,
  trace: TraceEntry[],
  counter: { iterations: number },
  { page, picked }: { page: number; picked: number[] },
): Promise<boolean> {
  const body = bodyOf(step, run);
  for (const [place, index] of picked.entries()) {
    await run.taskBoundaryGate();
    await run.gate();
    counter.iterations++;
    const at = { index: run.index, total: run.total, item: place + 1, itemCount: picked.length, page };
    run.progress({ stage: 'foreach-item', stepId: step.id, ...at, iteration: counter.iterations });
    Object.assign(run.vars, { loopIndex: counter.iterations, loopItemIndex: index + 1, loopPage: page, loopCount: picked.length });
    // Clear the variables left by the previous item.
    for (const { into } of body) if (typeof into === 'string' && into.trim()) delete run.vars[into.trim()];

    let end: 'failed' | 'break' | 'continue' | undefined;
    for (const child of body) {
      const result = await runBodyStep(child, run, { over: step.over ?? {}, index }, at, child === body.at(-1));
      run.appendTrace(trace, result);
      end = isBlockingFailure(result) ? 'failed' : result.control;
      if (end) break;
    }
    await closeLeftDialogs(step, run, place + 1, end === 'failed');
    if (end === 'failed' || end === 'break') return true;
  }
  return false;
}

/** A dialog that stays open would cover the next items. */
async function closeLeftDialogs(step: BrowserSkillStep, run: SkillRun, item: number, hasFailed: boolean) {
  const { locator } = shownList(step, run);
  const dialog = await run.operate(run.page(), { kind: 'waitDialog', locator });
  if (dialog.status !== 'ok' || !dialog.present) return;
  run.progress({ stage: 'foreach-item-cleanup', stepId: step.id, item, reason: hasFailed ? '该条失败，关闭残留弹窗' : '收尾关闭残留弹窗' });
  await run.operate(run.page(), { kind: 'dismissDialogs', locator });
  await run.waitDuration(500);
}

interface Place {
  item: number;
  [field: string]: number;
}

export interface ItemInWork {
  item: ListItem;
  at: Place;
}

async function runBodyStep(stored: BrowserSkillStep, run: SkillRun, item: ListItem, at: Place, isLast: boolean): Promise<TraceEntry> {
  const step = resolveStepInputs(stored, run.vars);
  await run.taskBoundaryGate();
  const evidence = await beginEvidence(step, run, { loopItem: item.index });
  await reachBreakpoint(step, run);
  await evidence.capture('before');
  run.progress({ stage: 'foreach-step', stepId: step.id, ...at, action: step.action, intent: progressIntent(step) });

  const result = await execute();
  const outcome = await maybeEscalateFailedStep(stored, result, run, `（列表第 ${item.index + 1} 项）`);
  const entry = await evidence.complete({ ...outcome, item: item.index, failurePolicy: failurePolicyOf(step) });
  await pauseAfterDebugStep(step, run, entry);
  return entry;

  async function execute() {
    if (step.enabled === false || !isControlStep(step)) return execInItem(stored, run, { item, at }, isLast);
    const outer = run.listItem;
    run.listItem = { item, at };
    try {
      return await execControlStep(stored, run);
    } finally {
      run.listItem = outer;
    }
  }
}

/** Runs a non-container step on one item. */
export function execInItem(stored: BrowserSkillStep, run: SkillRun, { item, at }: ItemInWork, isLast = false): Promise<TraceEntry> {
  const isInteraction = stored.enabled !== false && ['click', 'input', 'select'].includes(stored.action);
  return isInteraction ? interactInItem(resolveStepInputs(stored, run.vars), run, item, at, isLast) : execStep(stored, run, item);
}

/** Clicks, types or selects within one item, or in the dialog that an item has opened. */
async function interactInItem(step: BrowserSkillStep, run: SkillRun, item: ListItem, at: Place, isLast: boolean): Promise<TraceEntry> {
  const entry = entryOf(step);
  const page = run.page();
  const locator: StepLocator = step.locator ?? {};
  const action = operationOf(step.action);
  if (isToggleForInput(step)) {
    const reason = '输入步骤错误指向勾选控件，已阻止跨控件类型执行';
    run.progress({ stage: 'step-skipped', stepId: step.id, intent: step.intent ?? '', reason });
    return entry({ path: 'skipped', ok: true, skipped: true, reason: 'invalid-input-on-toggle' });
  }
  if (usesDialog(step) && !(await waitForDialog(run, page, step))) {
    run.progress({ stage: 'foreach-item-failed', stepId: step.id, item: at.item, reason: '等不到弹窗出现' });
    return entry({ ok: false, error: dialogMissing });
  }

  const isInItem = locator.scope === 'loopItem';
  await waitForTarget(run, page, step, locator, isInItem ? item : undefined);
  const before = await stateBefore(run, page, step, locator);
  const dialogBefore = locator.scope === 'dialog' ? await askDialog(run, page, step, before) : undefined;
  const target = { action, locator, value: subst(step.value, run.vars), optionText: step.optionText ?? '' };
  const act = () => run.operate(page, isInItem ? { kind: 'actItem', ...item, ...target } : { kind: 'act', ...target });
  let answer = await retryUntilOptionExists(run, Date.now() + limitOf(step.waitForMs), act);
  const isUnanswered = () => action === 'click' && answer.status === 'timeout';
  if (answer.status !== 'ok' && !isUnanswered()) {
    await run.waitDuration(600);
    answer = await act();
  }
  if (isUnanswered()) return entry(unanswered);
  if (answer.status !== 'ok') return entry({ ok: false, reason: answer.status, error: `未能完成「${progressIntent(step)}」` });

  const { matchedText } = answer;
  run.pendingLoadingBaseline = before;
  const submitsDialog = isLast && action === 'click' && dialogBefore?.status === 'ok' && dialogBefore.present;
  if (submitsDialog && !(await waitForDialogClosed(run, page, step))) {
    return entry({ ok: false, matchedText, reason: 'dialog-result-timeout', error: dialogStillOpen });
  }
  return entry({ ok: true, matchedText });
}
