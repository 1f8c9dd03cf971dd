import { useEffect, useState } from 'react';
import type { DueSkillSchedule } from '../../../common/bridge/browser';
import { messageOf } from '../../../common/looseValues';
import type { EnterpriseSession } from '../api';
import { type AutomationApi, automationApi, type BrowserSkill } from '../api/browser';
import { qiwu } from '../host/desktop';
import { addDesktopNotice } from '../host/notices/store';
import { repeat } from '../host/repeat';
import { statusOf } from '../kit';

const reconcileEveryMs = 600_000;
const pageSize = 100;
const maxPages = 100;

/** The last queued run of each site. It survives a change of account, so that two runs never use a site at once. */
export type SiteRunChains = Map<string, Promise<void>>;

/** Runs scheduled skills when they are due, while this user is signed in. */
export function useScheduledSkills(session?: EnterpriseSession) {
  const [siteRunChains] = useState<SiteRunChains>(() => new Map());
  const enterpriseId = session?.enterpriseId ?? '';
  const userId = session?.user.id ?? '';
  useEffect(() => runScheduledSkills({ enterpriseId, userId }, siteRunChains), [enterpriseId, userId, siteRunChains]);
}

/** Tells the main process which user's schedules are active and runs those that fall due, until the returned function is called. */
export function runScheduledSkills(
  account: { enterpriseId: string; userId: string },
  siteRunChains: SiteRunChains,
  browser = qiwu?.browser,
  api = automationApi,
): () => void {
  if (!browser?.scheduleSetContext) return () => {};
  const ignore = () => {}; // the schedules are fetched again later
  browser.scheduleSetContext(account).catch(ignore);
  if (!account.enterpriseId || !account.userId) return () => {};

  let stopped = false;
  const stopReconciling = repeat(reconcileEveryMs, async ended => {
    const skillIds = await listUsableSkillIds(api);
    const schedules = ended() ? [] : await browser.scheduleList();
    if (ended()) return;
    await browser.scheduleReconcile(skillIds);
    for (const schedule of schedules) if (schedule.enabled && !skillIds.includes(schedule.skillId)) reportGone(schedule);
  });
  const stopListening = browser.onScheduleDue(due => void start(due).catch(ignore));
  return () => {
    stopped = true;
    stopReconciling();
    stopListening();
  };

  async function start(due: DueSkillSchedule) {
    if (stopped) return;
    const { skillId, runId } = due;
    let skill: BrowserSkill;
    try {
      skill = await api.getBrowserSkill(skillId);
      if (!skill?.spec) throw new Error('自动化内容为空，请先完成流程配置');
    } catch (error) {
      const isGone = statusOf(error) === 403 || statusOf(error) === 404;
      if (isGone) reportGone(due);
      else reportNotStarted(due, error);
      await (isGone ? browser!.scheduleRemove(skillId) : browser!.scheduleComplete(skillId, 'failed', runId));
      return;
    }
    const job = async () => {
      await browser!.scheduleComplete(skillId, await carryOut(due, skill), runId);
    };
    if (due.concurrencyMode === 'parallel') return job();
    const key = due.siteOrigin || skill.siteOrigin || `skill:${skillId}`;
    const queued = (siteRunChains.get(key) ?? Promise.resolve()).then(job).catch(ignore);
    siteRunChains.set(key, queued);
    await queued;
    if (siteRunChains.get(key) === queued) siteRunChains.delete(key);
  }

  /** Such a run has no window and no entry in the history. */
  function reportNotStarted(due: DueSkillSchedule, error: unknown) {
    report(due, `没有执行：${messageOf(error)}。可在“自动化技能”里手动执行`);
  }
  function reportGone(schedule: Pick<DueSkillSchedule, 'skillName'>) {
    report(schedule, '技能已被删除或不再对你开放，定时执行已取消');
  }
  function report({ skillName }: Pick<DueSkillSchedule, 'skillName'>, problem: string) {
    if (!stopped) addDesktopNotice({ type: 'task', failed: true, title: '定时任务未完成', body: `${skillName} · ${problem}` });
  }

  async function carryOut(due: DueSkillSchedule, skill: BrowserSkill): Promise<'success' | 'failed' | 'cancelled'> {
    const { skillId, enabled } = due;
    const isCancelled = () => stopped || enabled === false || skill.isEnabled === false;
    if (enabled !== false && skill.isEnabled === false) report(due, '没有执行：这个技能已被设为不允许定时任务调用');
    if (isCancelled()) return 'cancelled';
    try {
      const { buildScheduledRun, createUnreportedRuns, readRunReply } = await import('../sections/browser/run/scheduledRun');
      const { spec, leftOut } = await buildScheduledRun(skillId, skill, api);
      // While the run was waiting for its turn, the schedule can have been switched off or deleted, or its user has signed out.
      const schedule = await browser!.scheduleGet(skillId);
      if (!schedule?.enabled || isCancelled()) return 'cancelled';
      if (leftOut > 0) report(due, `方案中有 ${leftOut} 条内容不完整，没有执行。请补充后手动执行`);
      const unreported = createUnreportedRuns(`${account.userId}:${account.enterpriseId}`, browser!, api);
      const endNote = unreported.begin(skillId);
      let isReported = false;
      try {
        const result = readRunReply(await browser!.runSkillInWindow(spec, { skillId, canManageSkill: skill.canManage, isScheduled: true }));
        // After an account change it must not be reported under the new account, but once this one is back.
        if (!stopped) isReported = (await api.reportBrowserSkillRun(skillId, result).catch(ignore)) !== undefined;
        return result.ok === true ? 'success' : 'failed';
      } finally {
        endNote(isReported);
        if (!stopped) void unreported.reportLeft();
      }
    } catch (error) {
      reportNotStarted(due, error);
      return 'failed';
    }
  }
}

/** Rejects if any part fails to load, because a skill missing from the list would lose its schedule. */
async function listUsableSkillIds(api: Pick<AutomationApi, 'listBrowserSkills'>): Promise<string[]> {
  const ids = new Set<string>();
  for (const source of ['enterprise', 'platform']) {
    for (let page = 1, isMore = true; isMore; page++) {
      if (page > maxPages) throw new Error('技能太多，无法核对定时任务');
      const { skills, hasMore } = await api.listBrowserSkills({ page, pageSize, source });
      for (const { id } of skills) ids.add(id);
      isMore = hasMore;
    }
  }
  return [...ids];
}
