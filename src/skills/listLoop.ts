import { readsData, runsOtherSteps } from '../../common/skill/actions';
import { type Fate, fateOf, itemsMovedUp, seemsToChange, sharesItem } from '../../common/skill/listItems';
import type { ListItem, StepLocator } from '../../common/skill/pageOperations';
import { failurePolicyOf, isBlockingFailure, type TraceEntry } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { maybeEscalateFailedStep } from './escalation';
import { createListMemory, type ListMemory } from './listMemory';
import { createListPages, note, type Pass, pageNumber, type RunStep } from './listPages';
import { progressIntent } from './progress';
import { hasUsableLocator, isMissingInItem } from './ready';
import { bodyOf, createShownList, listOfStep, maxItems, mayChangePage } from './shownList';
import { finalAnswer, isRefused } from './siteAnswer';
import type { Flow, Narrowing, SkillRun } from './skillRun';
import { beginEvidence, pauseAfterDebugStep, reachBreakpoint } from './stepFrame';
import { execStep } from './steps';
import { entryOf } from './steps/entry';
import { placeOf } from './tabs';
import { addressOf } from './transport';
import { awaitTypedSearch } from './typedFields';
import { resolveStepInputs } from './variables';
import { waitMs } from './waitTimes';

const maxPages = 100;

/** The one-based numbers of the items that the run or the step names; undefined if it takes the list as it is. */
function namedItems({ mode, indexes }: BrowserSkillStep, only: Narrowing): unknown[] | undefined {
  if (Array.isArray(only.indexes) && only.indexes.length > 0) return only.indexes;
  return mode === 'nth' && Array.isArray(indexes) ? indexes : undefined;
}

/** The zero-based indices of a page's items to process, in processing order. */
export function pickIndices(step: BrowserSkillStep, count: number, only: Narrowing = {}): number[] {
  const named = namedItems(step, only);
  if (named) return named.map(index => Number(index) - 1).filter(index => index >= 0 && index < count);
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
    } else if (hasUsableLocator(step.locator)) return step.locator;
  }
  return undefined;
}

/** Iterates over a list, page by page, and runs the body for each item. */
export async function runOneFilter(pass: Pass): Promise<void> {
  const list = createShownList(pass.step, pass.run);
  const memory = createListMemory(list.counts);
  const readBefore = pass.counter.iterations;
  await runPages(pass, list, memory);
  const { first, now } = list.counts();
  // What moves up to a page that has been read already isn't seen.
  const mayLackSome = memory.pages() > 0 && now < first && pass.counter.iterations - readBefore < first;
  if (mayLackSome && !mayChangePage(bodyOf(pass.step, pass.run))) {
    const doubt = `读取期间列表少了 ${first - now} 条，可能有没读到的`;
    note(pass, 'shrunk', '读取期间列表变短了', { intent: progressIntent(pass.step), doubt });
  }
  const similar = memory.similar();
  if (similar > 0 && pass.step.until?.next) note(pass, 'similar', '和处理过的只差数字，没有处理', { similar });
}

async function runPages(pass: Pass, list: ReturnType<typeof createShownList>, memory: ListMemory): Promise<void> {
  const { step, run } = pass;
  const pages = createListPages(pass, list, memory);
  const { next, fail, turnPage, isLost, jumpToStart, readFirstPage } = pages;
  const { only } = run;
  const mayPage = next && step.mode !== 'nth' && !(Array.isArray(only.indexes) && only.indexes.length > 0);
  await awaitTypedSearch(run, run.page());
  if (!(await jumpToStart())) return;
  for (let page = 1; ; page++) {
    await run.gate();
    await list.ready();
    const found = page === 1 ? await readFirstPage() : await list.read();
    const named = namedItems(step, only);
    const loadsOn = !next && !named && step.mode !== 'stride' && mayChangePage(bodyOf(step, run));
    const { items, total, isCut = false, whole } = loadsOn ? await list.readWhole(found) : found;
    if (page > 1 && total === 0 && (await isLost(page))) return;
    const sig = await list.fingerprint();
    if (memory.isEarlierPage(sig, items)) return note(pass, 'duplicate-page', '检测到已经处理过的列表页，已停止以避免重复操作。');
    if (page > maxPages) return note(pass, 'limit', `列表超过 ${maxPages} 页，后面的没有处理`, { leftOut: total });
    run.progress({ stage: 'foreach', stepId: step.id, page, count: items.length });
    if (total === 0) return;

    const toDo = memory.toDo(items);
    const picked = pickIndices(step, items.length, only).map(index => items[index]);
    if (named && picked.length === 0) {
      await fail({ reason: 'miss', error: `列表只有 ${total} 条，没有第 ${named.join('、')} 条`, items: 0 });
      return;
    }
    const at = placeOf(addressOf(run.page()));
    const ended = await runPage(pass, list, {
      page,
      at,
      items,
      whole,
      picked: picked.filter(item => toDo.includes(item)),
      refills: !named && step.mode !== 'stride',
      turns: Boolean(next),
      memory,
      pages,
      isFull: total > maxItems,
    });
    if (isCut) note(pass, 'limit', '列表还有更多，后面的没有处理', { isCut });
    else if (total > maxItems && !named)
      note(pass, 'limit', `列表有 ${total} 条，只处理了前 ${maxItems} 条`, { leftOut: total - maxItems });
    if (ended || !mayPage) return;

    await pass.tabs.toList();
    // A site may show its first page again a while after the last change, which would undo the turn.
    if (page === 1 && mayChangePage(bodyOf(step, run)))
      await run.waitDuration(Math.max(0, waitMs.effects - run.requests.quietMs(run.page())));
    const asLeft = (await list.read()).items;
    memory.leave(sig, items, asLeft);
    const before = await list.fingerprint();
    const turned = await turnPage();
    if (turned.status === 'miss') {
      // It is the last page, unless the work on an item has opened another one.
      if (isElsewhere(run, at, asLeft, items))
        note(pass, 'left-list', '没有翻页', { intent: progressIntent(step), doubt: '处理后网页离开了列表，没能翻到下一页' });
      return;
    }
    if (turned.status !== 'ok') {
      await fail({ reason: turned.status, error: `第 ${page} 页处理完后没能翻页：下一页按钮被遮挡或网页没有回应` });
      return;
    }
    if (await list.hasChanged(before, asLeft)) continue;
    if (await isLost(page + 1)) return;
    return note(pass, 'page-not-changed', '点击下一页后列表没有变化，已按末页处理并停止，避免重复操作。');
  }
}

/** Whether the run's page has left the address of a list and shows none of its items. */
const isElsewhere = (run: SkillRun, at: string, shown: ListItem[], items: ListItem[]) =>
  placeOf(addressOf(run.page())) !== at && !sharesItem(shown, items);

interface PageWork {
  page: number;
  /** Its address, without the query. */
  at: string;
  items: ListItem[];
  /** What the list holds, if it draws only what is in view. */
  whole?: readonly ListItem[];
  picked: ListItem[];
  /** Whether items that move up while others disappear are processed too. */
  refills: boolean;
  /** Whether the pages after it are wanted too. */
  turns: boolean;
  memory: ListMemory;
  pages: Pick<ReturnType<typeof createListPages>, 'awaitReturn' | 'holds'>;
  /** Whether the limit has already left out some. */
  isFull: boolean;
}

/** Runs the body for a page's selected items; returns true if the loop should end. */
async function runPage(
  pass: Pass,
  list: ReturnType<typeof createShownList>,
  { page, at, items, whole, picked, refills, turns, memory, pages: { awaitReturn, holds }, isFull }: PageWork,
): Promise<boolean> {
  const { step, run, tabs, trace } = pass;
  // Working on one item can take the others out of view.
  const known = whole ? items.slice(0, 1) : [...items];
  // A list that is only read doesn't change because of it. Of one that draws only what is in view, it can't be seen.
  const mayChange = !whole && mayChangePage(bodyOf(step, run));
  let fate: Fate | undefined;
  let work = whole ? [...known] : picked;
  while (work.length > 0) {
    for (const [place, item] of work.entries()) {
      await tabs.beforeItem();
      if (mayChange && place > 0) await awaitReturn(item);
      const isThere = !mayChange || place === 0 || (await holds(item));
      const rest = work.slice(place);
      const hasLeft = isThere === false ? isElsewhere(run, at, (await list.read()).items, rest) : !isThere && (await isMissing(pass, item));
      if (hasLeft) {
        const error = `处理完一条后，网页离开了列表，还有 ${rest.length} 条没有处理`;
        run.appendTrace(trace, { ...entryOf(step)({ ok: false, reason: 'left-list', error }), failurePolicy: failurePolicyOf(step) });
        return true;
      }
      if (isThere === false) continue; // it has gone with an earlier one
      if (await isPassedOver(pass, list, item)) {
        if (!memory.seemsWorked(item)) pass.counter.passedOver++;
        continue;
      }
      if (!fate && mayChange && place > 0 && place < 4) fate = fateOf(work.slice(0, place), item, known, (await list.read()).items);
      if (mayChange) memory.work(item);
      if (await runItem(pass, item, { item: place + 1, itemCount: work.length, page })) return true;
    }
    if (!refills || known.length >= maxItems * maxPages || (!mayChange && isFull)) return false;
    await tabs.toList();
    if (!mayChange) {
      const next = whole && (await list.readNext(known, whole));
      const { items: more, isCut } = whole ? { items: next ? [next] : [] } : await list.readOn(known);
      if (isCut) note(pass, 'limit', `列表还在加载更多，只处理了前 ${maxItems} 条`, { isCut });
      work = more;
      known.push(...more);
      continue;
    }
    await run.requests.settled(run.page());
    const last = work[work.length - 1];
    await awaitReturn(last);
    let { items: shown } = await list.read();
    const hasReturned = memory.hasGoneBack(last, shown);
    const isNextPage = hasReturned && (await holds(last)) === false;
    if (hasReturned) shown = (await list.read()).items;
    if (isElsewhere(run, at, shown, known)) return false;
    let movedUp = memory.newIn(isNextPage ? shown : itemsMovedUp(known, shown, fate));
    // Without further pages, only the records that were there at the beginning are wanted. Finished ones that have moved up aren't worth a word.
    if (!turns) {
      if (movedUp.length > 0 && !(await isMissing(pass, movedUp[0])))
        note(pass, 'moved-up', '后来移到本页的没有处理', { movedUp: movedUp.length });
      return false;
    }
    if (!isNextPage && shown.length > 0 && movedUp.length === shown.length) fate = 'leave'; // nothing else is left of them
    if (movedUp.length === 0) movedUp = memory.newIn((await list.readOn(shown, true)).items);
    work = movedUp.filter(item => !seemsToChange(known, item));
    known.push(...work);
    const leftOut = movedUp.length - work.length;
    if (leftOut > 0 && work.length === 0) note(pass, 'limit', `有 ${leftOut} 条的内容一直在变，没有再处理`, { leftOut });
  }
  return false;
}

/** Whether an item lacks what the first step acts on. */
async function isMissing({ step, run }: Pass, item: ListItem): Promise<boolean> {
  const [first] = bodyOf(step, run);
  return first !== undefined && (await run.at({ listItem: item }, () => isMissingInItem(resolveStepInputs(first, run.vars), run)));
}

/** Whether an item is still there but lacks what the first step acts on. */
const isPassedOver = async (pass: Pass, list: ReturnType<typeof createShownList>, item: ListItem): Promise<boolean> =>
  (await isMissing(pass, item)) && (await list.holds(item)) !== false;

interface Place {
  item: number;
  itemCount: number;
  page: number;
}

/** Runs the body for one item; returns true if the loop should end. An item that the site refuses says nothing about the others. */
async function runItem({ step, run, trace, counter, runContainer }: Pass, item: ListItem, place: Place): Promise<boolean> {
  const body = bodyOf(step, run);
  await run.taskBoundaryGate();
  await run.gate();
  counter.iterations++;
  run.progress({ stage: 'foreach-item', stepId: step.id, ...place, iteration: counter.iterations });
  const { page: loopPage, itemCount: loopCount } = place;
  Object.assign(run.vars, { loopIndex: counter.iterations, loopItemIndex: item.index + 1, loopPage, loopCount });
  // Clear the variables left by the previous item.
  for (const { into } of body) if (typeof into === 'string' && into.trim()) delete run.vars[into.trim()];

  let end: 'failed' | 'refused' | 'break' | 'continue' | undefined;
  const failure = (result: TraceEntry) => (isRefused(result) ? 'refused' : 'failed');
  await run.at({ listItem: item }, async () => {
    for (const [index, child] of body.entries()) {
      // The last step of an item has to wait until its dialog has closed.
      const nextLocator = index === body.length - 1 ? undefined : (body.slice(index + 1).find(({ locator }) => locator)?.locator ?? {});
      const result = await run.at({ nextLocator }, () => runBodyStep(child, run, item, place, runContainer));
      run.appendTrace(trace, result);
      end = isBlockingFailure(result) ? failure(result) : result.control;
      if (end) break;
    }
    const last = trace.at(-1);
    const answer = end ? undefined : await finalAnswer(run, last);
    if (!answer || !last) return;
    const { stepId, action, intent, iteration } = last;
    const entry = run.appendTrace(trace, {
      stepId,
      action,
      intent,
      iteration,
      path: 'effect',
      ...answer,
      item: item.index,
      failurePolicy: 'stop',
    });
    if (!entry.ok) end = failure(entry);
  });
  // Steps that only read open no dialogs; before the page is turned, any dialog is closed.
  if (place.item === place.itemCount || mayChangePage(body))
    await closeLeftDialogs(step, run, place.item, end === 'failed' || end === 'refused');
  return end === 'failed' || end === 'break';
}

/** A dialog that stays open would cover the next items. */
async function closeLeftDialogs(step: BrowserSkillStep, run: SkillRun, item: number, hasFailed: boolean) {
  const { locator } = listOfStep(step, run);
  const dialog = await run.operate(run.page(), { kind: 'waitDialog', locator });
  if (dialog.status !== 'ok' || !dialog.present) return;
  run.progress({ stage: 'foreach-item-cleanup', stepId: step.id, item, reason: hasFailed ? '该条失败，关闭残留弹窗' : '收尾关闭残留弹窗' });
  await run.operate(run.page(), { kind: 'dismissDialogs', locator });
  await run.waitDuration(waitMs.afterDismissing);
}

async function runBodyStep(stored: BrowserSkillStep, run: SkillRun, item: ListItem, at: Place, runContainer: RunStep): Promise<TraceEntry> {
  const step = resolveStepInputs(stored, run.vars);
  await run.taskBoundaryGate();
  const evidence = await beginEvidence(step, run, { loopItem: item.index });
  await reachBreakpoint(step, run);
  await evidence.capture('before');
  run.progress({ stage: 'foreach-step', stepId: step.id, ...at, action: step.action, intent: progressIntent(step) });

  const isContainer = runsOtherSteps(step.action) && step.action !== 'forEach' && step.enabled !== false;
  const result = await (isContainer ? runContainer(stored, run) : execStep(readInItem(stored), run));
  const outcome = await maybeEscalateFailedStep(stored, result, run, `（列表第 ${item.index + 1} 项）`);
  const entry = await evidence.complete({
    ...outcome,
    ...{ item: item.index, iteration: run.vars.loopIndex, intent: progressIntent(step), failurePolicy: failurePolicyOf(step) },
  });
  await pauseAfterDebugStep(step, run, entry);
  return entry;
}

/** Data is read from the current item unless it is in a dialog, whatever the scope of the other locators. */
export function readInItem(step: BrowserSkillStep): BrowserSkillStep {
  if (!readsData(step.action)) return step;
  const inItem = <Part extends { locator?: StepLocator }>(part: Part): Part =>
    part?.locator && part.locator.scope !== 'dialog' ? { ...part, locator: { ...part.locator, scope: 'loopItem' } } : part;
  return { ...inItem(step), ...(Array.isArray(step.fields) && { fields: step.fields.map(inItem) }) };
}
