import type { ListItem, StepLocator } from '../../common/skill/pageOperations';
import { failurePolicyOf, type TraceEntry } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { escalateFailedStep } from './escalation';
import type { ListMemory } from './listMemory';
import { settle } from './settle';
import { bodyOf, type createShownList, mayChangePage } from './shownList';
import type { SkillRun } from './skillRun';
import { entryOf } from './steps/entry';
import type { ListTabs } from './tabs';
import { waitMs } from './waitTimes';
import { whyNoData } from './whyNoData';

export const pageNumber = (value: unknown) => Math.max(1, Math.floor(Number(value) || 1));

export type RunStep = (step: BrowserSkillStep, run: SkillRun) => Promise<TraceEntry>;

/** What one pass over a list shares. */
export interface Pass {
  step: BrowserSkillStep;
  run: SkillRun;
  /** Gets every result. */
  trace: TraceEntry[];
  counter: { iterations: number; passedOver: number };
  tabs: ListTabs;
  /** Runs a branch, a loop or a sub-flow inside the list's body. */
  runContainer: RunStep;
}

/** Tells why items are left out. */
export const note = ({ step, run, trace }: Pass, reason: string, text: string, more: Partial<TraceEntry> = {}) =>
  void run.appendTrace(trace, entryOf(step)({ path: 'guard', ok: true, skipped: true, reason, note: text, ...more }));

/** Turns the pages of a list, also when the site has gone back to the first one, and tells when one hasn't come. */
export function createListPages({ step, run, trace }: Pass, list: ReturnType<typeof createShownList>, memory: ListMemory) {
  const entry = entryOf(step);
  const next: StepLocator | undefined = step.until?.next;
  /** Returns true if the web agent has removed the reason for the failure. */
  const fail = async (failure: Partial<TraceEntry>, locator?: StepLocator) => {
    const given = entry({ ...failure, ok: false });
    const outcome = locator ? await escalateFailedStep({ ...step, locator }, given, run) : given;
    run.appendTrace(trace, { ...outcome, failurePolicy: failurePolicyOf(step) });
    return outcome.ok;
  };
  /** Clicks the pager, again if something covers it for a moment. While a changed list loads, its page may lack it or have switched it off. */
  async function turnPage() {
    const mayComeBack = mayChangePage(bodyOf(step, run));
    const ask = () => run.operate(run.page(), { kind: 'clickNext', locator: next, anyOf: true });
    let turned: Awaited<ReturnType<typeof ask>>;
    await settle(run, {
      limitMs: 5 * waitMs.beforeRetry,
      everyMs: waitMs.beforeRetry,
      isUnderWay: () => run.requests.isIncomplete(run.page()),
      async look() {
        turned = await ask();
        // After a click without an answer, another one could leave out a page.
        if (turned.status !== 'miss' && turned.status !== 'occluded') return { found: true };
        const mayBeLast = turned.status === 'miss' && !run.requests.isIncomplete(run.page());
        return mayBeLast ? { found: true, stableMs: mayComeBack ? waitMs.missingInItem : 0 } : undefined;
      },
    });
    return turned!;
  }

  /** How many changes in a row haven't taken the list back to its first page. */
  let stayed = 0;
  let awaited: ListItem | undefined;

  /**
   * Some sites show their first page again a while after each change; it lacks the given item of this page. Two changes on later pages without it tell
   * that this one doesn't.
   */
  async function awaitReturn(ofThisPage: ListItem): Promise<void> {
    const worked = memory.latest();
    if (!worked || worked === awaited || memory.pages() === 0 || stayed === 2) return;
    awaited = worked;
    const hasReturned = await settle(run, {
      limitMs: waitMs.effects - run.requests.quietMs(run.page()),
      everyMs: waitMs.lookAtLoading,
      isUnderWay: () => run.requests.isPending(run.page()),
      look: async () => (memory.hasGoneBack(ofThisPage, (await list.read()).items) ? { found: true } : undefined),
    });
    stayed = hasReturned ? 0 : stayed + 1;
  }

  /** Whether the list still shows an item. If it has gone back to its first page, this turns to the item's page again. */
  async function holds(item: ListItem): Promise<boolean | undefined> {
    const isThere = await list.holds(item);
    if (memory.pages() === 0 || isThere === undefined) return isThere;
    let { items: shown } = await list.read();
    if (!memory.hasGoneBack(item, shown)) return isThere && !memory.isMistaken(item, shown);
    // Records that have been added meanwhile can have pushed it to the page after its own.
    for (let turn = 0; turn <= memory.pages() && memory.hasGoneBack(item, shown); turn++) {
      const before = await list.fingerprint();
      if ((await turnPage()).status !== 'ok' || !(await list.hasChanged(before, shown))) return false;
      await list.ready();
      shown = (await list.read()).items;
    }
    return (await list.holds(item)) && !memory.isMistaken(item, shown);
  }

  /** Fails the loop if the site hasn't sent a page: its items are not processed. */
  async function isLost(page: number): Promise<boolean> {
    const problem = (await whyNoData(run))?.sentence ?? (run.requests.hasFailed(run.page()) ? '网站没有返回数据' : '');
    if (problem) await fail({ reason: 'no-page', error: `第 ${page} 页没有打开：${problem}` });
    return problem !== '';
  }

  /** Goes to the run's starting page; returns false if it can't be reached. */
  async function jumpToStart(): Promise<boolean> {
    for (let page = 1; next && page < pageNumber(run.only.page); page++) {
      await run.gate();
      run.progress({ stage: 'foreach-paging', stepId: step.id, toPage: page + 1 });
      const [before, { items }] = [await list.fingerprint(), await list.read()];
      const turned = await turnPage();
      if (turned.status !== 'ok') {
        const isThere = await fail({ reason: turned.status, error: `翻到第 ${page + 1} 页失败（找不到「下一页」）` }, next);
        if (!isThere) return false;
      }
      if (!(await list.hasChanged(before, items))) {
        await fail({ reason: 'page-not-changed', error: `点击下一页后列表没有变化，已停止，避免重复处理第 ${page} 页` });
        return false;
      }
    }
    return true;
  }

  /** The first page's items, found again if the stored selector has lost them, or else with the web agent's help. */
  async function readFirstPage() {
    let found = await list.read();
    if (found.total === 0) {
      const recovered = await list.recover();
      found = recovered;
      const { selector: sel, total: count } = recovered;
      if (sel) {
        run.progress({ stage: 'foreach-recovered', stepId: step.id, sel, count });
        const text = `原列表选择器失效，已现场反推为「${sel}」并继续执行；建议更新技能。`;
        run.appendTrace(trace, entry({ path: 'recovered', ok: true, note: text, items: count }));
      }
    }
    if (found.total > 0) return found;
    const over = step.over ?? {};
    const what = over.text || over.css || '';
    run.progress({ stage: 'foreach-empty', stepId: step.id, over: what });
    const error = `列表一条都没匹配到（列表特征：${what || '未指定'}）。可能是：①筛选后确实没有符合条件的数据；②页面结构变了，列表项定位失效。`;
    if (!(await fail({ reason: 'miss', error, items: 0 }, over))) return found;
    found = await list.read();
    if (found.total === 0) await fail({ reason: 'miss', error: 'AI 介入后列表仍然是空的', items: 0 });
    return found;
  }

  return { next, fail, turnPage, awaitReturn, holds, isLost, jumpToStart, readFirstPage };
}
