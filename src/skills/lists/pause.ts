import { lastingText, nameOf } from '../../../common/skill/listItems';
import type { TraceEntry } from '../../../common/skill/run';
import { askUntil } from '../settle';
import type { SkillRun } from '../skillRun';
import { waitMs } from '../waitTimes';

/**
 * Waits between two steps while the run is paused. Its user may deal with the current list item meanwhile, or turn the list's page: the next step would
 * then find another item in its place. In that case, returns why the run can't go on.
 */
export async function awaitResume(run: SkillRun): Promise<(Partial<TraceEntry> & { ok: false }) | undefined> {
  const { listItem: item } = run;
  const resumed = run.taskBoundaryGate();
  if (!item || run.lastProgress()?.stage !== 'paused') {
    await resumed;
    return undefined;
  }
  const look = async () => run.operate(run.page(), { kind: 'itemText', item });
  const [before] = await Promise.all([look(), resumed]);
  // A step may have led away from the list, to the item's own page.
  if (before.status !== 'ok') return undefined;
  const nameNow = ({ text }: { text: string }) => nameOf({ text: lastingText(item.over, text) });
  const isSame = (now: Awaited<ReturnType<typeof look>>) => now.status === 'ok' && nameNow(now) === nameNow(before);
  // The page may be loading.
  const isUnderWay = () => run.requests.isIncomplete(run.page());
  if (isSame(await askUntil(run, { limitMs: waitMs.dialog, everyMs: waitMs.look, isUnderWay, ask: look, isGood: isSame })))
    return undefined;
  return { ok: false, reason: 'miss', error: '暂停期间列表变了，已找不到要处理的这一条，没有继续' };
}
