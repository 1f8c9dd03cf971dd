import { readsData, runsOtherSteps } from '../../../common/skill/actions';
import { sharesItem } from '../../../common/skill/listItems';
import type { ListItem, StepLocator } from '../../../common/skill/pageOperations';
import { failurePolicyOf, isBlockingFailure, type TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { maybeEscalateFailedStep } from '../escalation';
import { progressIntent } from '../progress';
import { hasUsableLocator, isMissingInItem } from '../ready';
import { finalAnswer, isRefused } from '../site/answer';
import type { Flow, Narrowing, SkillRun } from '../skillRun';
import { beginEvidence, pauseAfterDebugStep, reachBreakpoint } from '../stepFrame';
import { execStep } from '../steps';
import { entryOf } from '../steps/entry';
import { placeOf } from '../tabs';
import { addressOf } from '../transport';
import { awaitTypedSearch } from '../typedFields';
import { resolveStepInputs } from '../variables';
import { waitMs } from '../waitTimes';
import { createListPages, createPatience, note, type Pass, pageNumber, type RunStep } from './pages';
import { awaitResume } from './pause';
import { createListRecords, type KnownRecord, type ListRecords } from './records';
import { bodyOf, createShownList, isElsewhere, listOfStep, maxItems, mayChangePage, type ShownList } from './shown';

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
  const records = createListRecords(list.counts);
  const readBefore = pass.counter.iterations;
  await runPages(pass, list, records);
  const { first, now } = list.counts();
  // What moves up to a page that has been read already isn't seen.
  const mayLackSome = records.turned() > 0 && now < first && pass.counter.iterations - readBefore < first;
  if (mayLackSome && !mayChangePage(bodyOf(pass.step, pass.run))) {
    const doubt = `读取期间列表少了 ${first - now} 条，可能有没读到的`;
    note(pass, 'shrunk', '读取期间列表变短了', { intent: progressIntent(pass.step), doubt });
  }
  const similar = records.similar();
  if (similar > 0 && pass.step.until?.next) note(pass, 'similar', '和处理过的只差数字，没有处理', { similar });
}

async function runPages(pass: Pass, list: ShownList, records: ListRecords): Promise<void> {
  const { step, run } = pass;
  const pages = createListPages(pass, list, records);
  const { next, fail, turnPage, isLost, jumpToStart, readFirstPage } = pages;
  const { only } = run;
  const named = namedItems(step, only);
  const mayPage = next && step.mode !== 'nth' && !(Array.isArray(only.indexes) && only.indexes.length > 0);
  const isStride = step.mode === 'stride';
  /** Whether the list changes while its items are worked on. */
  const isWorkedThrough = mayChangePage(bodyOf(step, run));
  const startsLater = Boolean(next) && pageNumber(only.page) > 1;
  const awaitReaction = createPatience(pass, list, records);
  await awaitTypedSearch(run, run.page());
  if (!(await jumpToStart())) return;
  records.startNumbers();
  for (let page = 1, isTurned = false; ; isTurned = true) {
    await run.gate();
    await list.ready();
    const found = isTurned ? await list.read() : await readFirstPage();
    const { items, total, isCut = false, whole } = isWorkedThrough && !next && !isStride && !named ? await list.readWhole(found) : found;
    if (isTurned && total === 0 && (await isLost(page + 1))) return;
    const sig = await list.fingerprint();
    if (records.isVisited(sig, items)) return note(pass, 'duplicate-page', '检测到已经处理过的列表页，已停止以避免重复操作。');
    const added = records.see(items, isTurned || startsLater);
    if (isTurned && added.length > 0) page++;
    if (page > maxPages) return note(pass, 'limit', `列表超过 ${maxPages} 页，后面的没有处理`, { leftOut: total });
    const at = placeOf(addressOf(run.page()));
    // After a change, pages that have been dealt with can lie on the way to the next records.
    if (added.length > 0 || total === 0 || records.open().length > 0) {
      run.progress({ stage: 'foreach', stepId: step.id, page, count: items.length });
      if (total === 0) return;
      const picked = pickIndices(step, items.length, only).map(index => items[index]);
      if (named && picked.length === 0) {
        await fail({ reason: 'miss', error: `列表只有 ${total} 条，没有第 ${named.join('、')} 条`, items: 0 });
        return;
      }
      const chosen = named && picked.flatMap(item => records.of(item) ?? []);
      if (isStride || named) for (const record of added) if (!picked.includes(record.item)) records.leave(record);
      const ended =
        isWorkedThrough && !whole
          ? await workThrough(pass, list, records, { page, at, awaitReaction, pages, chosen })
          : await takeEach(pass, list, records, {
              page,
              whole,
              picked: whole ? items.slice(0, 1) : picked.filter(item => named || records.isOpen(item)),
            });
      if (isCut) note(pass, 'limit', '列表还有更多，后面的没有处理', { isCut });
      else if (total > maxItems && !named) {
        const leftOut = Math.min(total, (await list.read()).total) - maxItems;
        if (leftOut > 0) note(pass, 'limit', `列表有 ${total} 条，只处理了前 ${maxItems} 条`, { leftOut });
      }
      if (ended) return;
    }
    if (!mayPage) return;

    await pass.tabs.toList();
    const asLeft = (await list.read()).items;
    records.leavePage(sig);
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

interface EachItem {
  page: number;
  picked: ListItem[];
  /** What the list holds, if it draws only what is in view. */
  whole?: readonly ListItem[];
}

/** Runs the body for items that are only read, or of which only some are drawn; returns true if the loop should end. */
async function takeEach(pass: Pass, list: ShownList, records: ListRecords, { page, picked, whole }: EachItem): Promise<boolean> {
  const { step, run, tabs } = pass;
  const isNamed = Boolean(namedItems(step, run.only)) || step.mode === 'stride';
  const known = [...picked];
  let number = 0;
  for (let work = picked; work.length > 0; ) {
    for (const [place, item] of work.entries()) {
      number = records.of(item)?.number ?? number + 1;
      await tabs.beforeItem();
      if (await isPassedOver(pass, list, item)) pass.counter.passedOver++;
      else if (await runItem(pass, { item, index: item.index, number }, { item: place + 1, itemCount: work.length, page })) return true;
    }
    if (isNamed || known.length >= maxItems) return false;
    await tabs.toList();
    const next = whole && (await list.readNext(known, whole));
    const { items: more, isCut } = whole ? { items: next ? [next] : [] } : await list.readOn(known);
    if (isCut) note(pass, 'limit', `列表还在加载更多，只处理了前 ${maxItems} 条`, { isCut });
    work = more;
    known.push(...more);
  }
  // Records that say something else each second, and have no name or number before that, can't be found again.
  if (whole && 2 * known.length < whole.length && (await list.read()).total > 0)
    note(pass, 'limit', '列表还有更多，后面的没有处理', { isCut: true });
  return false;
}

interface ChangingPage {
  page: number;
  /** Its address, without the query. */
  at: string;
  awaitReaction: ReturnType<typeof createPatience>;
  pages: ReturnType<typeof createListPages>;
  /** The records that the run or the step names, in their order. */
  chosen?: KnownRecord[];
}

/** Runs the body for each record of a page that changes meanwhile; returns true if the loop should end. */
async function workThrough(pass: Pass, list: ShownList, records: ListRecords, changing: ChangingPage): Promise<boolean> {
  const { step, run, tabs, counter } = pass;
  const { page, at, awaitReaction, pages, chosen } = changing;
  const isStride = step.mode === 'stride';
  /** Whether records that move up are wanted. Otherwise, and without further pages, only those that were there at the beginning are. */
  const refills = Boolean(step.until?.next) && !isStride && !chosen;
  const first = records.open();
  const findNext = async () =>
    chosen ? findChosen(chosen) : records.open().find(record => (refills || first.includes(record)) && records.isWanted(record));
  const lost: number[] = [];
  /** Takes the next of the chosen records that is still there. A site that has shown its first page again is led back to theirs. */
  async function findChosen(queue: KnownRecord[]): Promise<KnownRecord | undefined> {
    let isLedBack = false;
    for (let record = queue.shift(); record; record = queue.shift()) {
      if (!isLedBack && !records.isShown(record) && records.isBack()) {
        isLedBack = true;
        if (await pages.jumpToStart()) {
          await list.ready();
          records.see((await list.read()).items, true);
        }
      }
      if (records.isShown(record)) return record;
      lost.push(record.number);
    }
  }
  for (let place = 1, record = await findNext(); record; place++) {
    const { item } = record;
    const left = chosen ? chosen.length + 1 : records.open().length;
    let changed: Awaited<ReturnType<typeof awaitResume>>;
    await tabs.beforeItem();
    if (await isPassedOver(pass, list, item)) {
      records.leave(record);
      if (!records.seemsWorked(item)) counter.passedOver++;
    } else if ((changed = await run.at({ listItem: item }, () => awaitResume(run)))) {
      const { items } = await list.read();
      // The user has dealt with this one if the list still shows others.
      const others = records.items().filter(other => other !== item);
      if (!sharesItem(others, items)) {
        // The user may also have finished all that was left.
        const isEmpty = !isElsewhere(run, at, items, []) && (await list.ready()) === 0;
        if (isEmpty && (await pages.isLast())) {
          const doubt = `暂停期间列表空了，剩下的 ${left} 条没有再处理`;
          note(pass, 'emptied', '暂停期间列表空了', { intent: progressIntent(step), doubt });
          return true;
        }
        const rest = `还有 ${left} 条没有处理：网页上已经找不到`;
        const emptied = { reason: 'miss', error: step.until?.next && !chosen ? `本页${rest}，没有继续翻页` : rest };
        await pages.fail(items.length === 0 ? emptied : { ...changed, item: record.number - 1 });
        return true;
      }
      records.see(items);
      if (records.isShown(record)) records.leave(record);
    } else {
      records.work(record);
      if (await runItem(pass, record, { item: place, itemCount: place - 1 + left, page })) return true;
      if (chosen?.length === 0) break;
      await tabs.toList();
      const isHere = (await awaitReaction(at)) || records.open().length === 0 || (await isStillThere(pass, list, records, at));
      if (!isHere) {
        const left = (chosen ?? records.open()).length;
        await pages.fail({ reason: 'left-list', error: `处理完一条后，网页离开了列表，还有 ${left} 条没有处理` });
        return true;
      }
    }
    record = await findNext();
    if (!record && refills && (await list.readOn(records.items(), true)).items.length > 0) {
      records.see((await list.read()).items);
      record = await findNext();
    }
  }
  if (lost.length > 0) await pages.fail({ reason: 'miss', error: `第 ${lost.join('、')} 条没有处理：网页上已经找不到` });
  // Finished ones that have moved up aren't worth a word.
  const movedUp = refills || chosen ? [] : records.open().filter(records.isWanted);
  if (movedUp.length > 0 && !(await isMissing(pass, movedUp[0].item)))
    note(pass, 'moved-up', '后来移到本页的没有处理', { movedUp: movedUp.length });
  return false;
}

/** Whether a page that shows none of a list's records for a while still is the list's; the steps may also do without it. */
async function isStillThere(pass: Pass, list: ShownList, records: ListRecords, at: string): Promise<boolean> {
  const [{ item }] = records.open();
  const isShown = await list.holds(item);
  if (isShown === undefined) return !(await isMissing(pass, item));
  const { items } = await list.read();
  if (!isShown && isElsewhere(pass.run, at, items, records.items())) return false;
  records.see(items);
  return true;
}

/** Whether an item lacks what the first step acts on. */
async function isMissing({ step, run }: Pass, item: ListItem): Promise<boolean> {
  const [first] = bodyOf(step, run);
  return first !== undefined && (await run.at({ listItem: item }, () => isMissingInItem(resolveStepInputs(first, run.vars), run)));
}

/** Whether an item is still there but lacks what the first step acts on. */
const isPassedOver = async (pass: Pass, list: ShownList, item: ListItem): Promise<boolean> =>
  (await isMissing(pass, item)) && (await list.holds(item)) !== false;

interface Place {
  item: number;
  itemCount: number;
  page: number;
}

/** Runs the body for one item; returns true if the loop should end. An item that the site refuses says nothing about the others. */
async function runItem(
  { step, run, trace, counter, runContainer }: Pass,
  { item, index, number }: Pick<KnownRecord, 'item' | 'index' | 'number'>,
  place: Place,
): Promise<boolean> {
  const body = bodyOf(step, run);
  const changed = await run.at({ listItem: item }, () => awaitResume(run));
  if (changed) {
    run.appendTrace(trace, { ...entryOf(step)(changed), item: number - 1, failurePolicy: failurePolicyOf(step) });
    return true;
  }
  await run.gate();
  counter.iterations++;
  run.progress({ stage: 'foreach-item', stepId: step.id, ...place, iteration: counter.iterations });
  const { page: loopPage, itemCount: loopCount } = place;
  Object.assign(run.vars, { loopIndex: counter.iterations, loopItemIndex: index + 1, loopPage, loopCount });
  // Clear the variables left by the previous item.
  for (const { into } of body) if (typeof into === 'string' && into.trim()) delete run.vars[into.trim()];

  let end: 'failed' | 'refused' | 'break' | 'continue' | undefined;
  const failure = (result: TraceEntry) => (isRefused(result) ? 'refused' : 'failed');
  await run.at({ listItem: item }, async () => {
    for (const [at, child] of body.entries()) {
      // The last step of an item has to wait until its dialog has closed.
      const nextLocator = at === body.length - 1 ? undefined : (body.slice(at + 1).find(({ locator }) => locator)?.locator ?? {});
      const result = await run.at({ nextLocator }, () => runBodyStep(child, run, number - 1, place, runContainer));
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
      item: number - 1,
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

async function runBodyStep(stored: BrowserSkillStep, run: SkillRun, item: number, at: Place, runContainer: RunStep): Promise<TraceEntry> {
  const step = resolveStepInputs(stored, run.vars);
  const changed = await awaitResume(run);
  if (changed)
    return { ...entryOf(step)(changed), item, iteration: run.vars.loopIndex, intent: progressIntent(step), failurePolicy: 'stop' };
  const evidence = await beginEvidence(step, run, { loopItem: item });
  await reachBreakpoint(step, run);
  await evidence.capture('before');
  run.progress({ stage: 'foreach-step', stepId: step.id, ...at, action: step.action, intent: progressIntent(step) });

  const isContainer = runsOtherSteps(step.action) && step.action !== 'forEach' && step.enabled !== false;
  const result = await (isContainer ? runContainer(stored, run) : execStep(readInItem(stored), run));
  const outcome = await maybeEscalateFailedStep(stored, result, run, `（列表第 ${item + 1} 项）`);
  const entry = await evidence.complete({
    ...outcome,
    ...{ item, iteration: run.vars.loopIndex, intent: progressIntent(step), failurePolicy: failurePolicyOf(step) },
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
