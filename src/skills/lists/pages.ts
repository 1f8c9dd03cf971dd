import type { StepLocator } from '../../../common/skill/pageOperations';
import { failurePolicyOf, type TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { escalateFailedStep } from '../escalation';
import { settle } from '../settle';
import { whyNoData } from '../site/whyNoData';
import type { SkillRun } from '../skillRun';
import { entryOf } from '../steps/entry';
import type { ListTabs } from '../tabs';
import { waitMs } from '../waitTimes';
import type { ListRecords } from './records';
import { bodyOf, isElsewhere, mayChangePage, type ShownList } from './shown';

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

/** Turns the pages of a list, and tells when one hasn't come. */
export function createListPages({ step, run, trace }: Pass, list: ShownList, records: ListRecords) {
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

  /** Whether the pager, if there is one, leads no further. */
  async function isLast(): Promise<boolean> {
    const pager = next && (await run.operate(run.page(), { kind: 'probe', locator: next }));
    return !pager || (pager.status === 'ok' && (pager.count === 0 || pager.isDisabled === true));
  }

  /** Fails the loop if the site hasn't sent a page: its items are not processed. */
  async function isLost(page: number): Promise<boolean> {
    const problem = (await whyNoData(run))?.sentence ?? (run.requests.hasFailed(run.page()) ? '网站没有返回数据' : '');
    if (problem) await fail({ reason: 'no-page', error: `第 ${page} 页没有打开：${problem}` });
    return problem !== '';
  }

  /** Goes to the run's starting page; returns false if it can't be reached. The records before it aren't wanted, wherever they are shown again. */
  async function jumpToStart(): Promise<boolean> {
    for (let page = 1; next && page < pageNumber(run.only.page); page++) {
      await run.gate();
      run.progress({ stage: 'foreach-paging', stepId: step.id, toPage: page + 1 });
      await list.ready(); // otherwise its records would be unknown when the site shows them again
      const [{ items }, before] = [await list.read(), await list.fingerprint()];
      records.see(items, page > 1);
      records.leavePage(before);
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

  return { next, fail, turnPage, isLast, isLost, jumpToStart, readFirstPage };
}

/**
 * Waits after the work on a record until the list shows what it has done, as far as that can change what comes next: some sites draw the list anew only
 * a while later, or show their first page again. Two changes without it tell that this one doesn't. Returns false if the page doesn't show the list.
 */
export function createPatience({ step, run }: Pass, list: ShownList, records: ListRecords) {
  const turns = Boolean(step.until?.next);
  let stayed = 0;
  let unchanged = 0;
  return async (at: string): Promise<boolean> => {
    const isLaterPage = records.turned() > 0;
    const hadMore = records.open().length > 0;
    let isThere = false;
    function isClear(): boolean {
      if (isLaterPage && stayed < 2) return records.isBack();
      const isSettled = records.hasReacted() || unchanged >= 2;
      // On the first page nothing tells that the site shows it again, which would undo the turn.
      return records.open().length > 0 ? isSettled : !turns || (isLaterPage && isSettled);
    }
    await settle(run, {
      limitMs: waitMs.effects,
      everyMs: waitMs.lookAtLoading,
      isUnderWay: () => run.requests.isIncomplete(run.page()),
      async look() {
        const { items } = await list.read();
        isThere = items.length > 0 && !isElsewhere(run, at, items, records.items());
        if (isThere) records.see(items);
        return isThere && isClear() ? { found: true } : undefined;
      },
    });
    if (isLaterPage && hadMore) stayed = records.isBack() ? 0 : stayed + 1;
    unchanged = records.hasReacted() ? 0 : unchanged + 1;
    return isThere;
  };
}
