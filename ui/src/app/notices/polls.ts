/*
 * Feeds the notice store by polling two sources: the team's notices every 15 seconds and the runs
 * of scheduled tasks every minute. Both followers return the function that stops them, and both
 * check after each request whether they were stopped meanwhile. Team notices are told apart by ids
 * held in memory, while scheduled runs use a time cursor kept in the account's storage, which
 * outlives a restart.
 */
import { feedbackTargetKey } from '../../../../common/api/collaboration';
import { collaborationApi, type EnterpriseSession, type ServerNotice, scheduledTaskApi } from '../../api';
import { connection } from '../../host/connection';
import { type NewNotice, noticeStore } from '../../host/notices/store';
import { repeat } from '../../host/repeat';
import { accountStorage } from '../../kit';

const teamEveryMs = 15_000;
const runsEveryMs = 60_000;
const seenKey = 'qiwu-scheduled-runs-seen';

interface Team {
  userId: string;
  enterpriseId: string;
  enterpriseName: string;
}
export const teamOf = ({ user, enterpriseId, enterpriseName }: EnterpriseSession): Team => ({
  userId: user.id,
  enterpriseId,
  enterpriseName,
});

/** Polls the team's notices. The first response only fills the list; later ones also raise system notifications. */
export function followTeamNotices(team: Team, store = noticeStore, api = collaborationApi): () => void {
  // Belongs to one follower, as does answered: a new follower starts empty, so its first response
  // is silent again.
  const seen = new Set<string>();
  let answered = false;
  return repeat(teamEveryMs, async ended => {
    const known = store.knownServerNoticeIds(team.enterpriseId);
    const { notifications = [], deletedIds = [] } = await connection.watch(api.notifications(50, known));
    // The follower may have been stopped during the request; going on would put the notices of a
    // team that was left into the store.
    if (ended()) return;
    store.pruneServerNotices(team.userId, team.enterpriseId, deletedIds);
    // The store lists the latest addition first, so adding from the back keeps the response's
    // order. The copy is there because reverse() changes its array.
    for (const notice of [...notifications].reverse()) {
      const { isRead, desktopNotification } = notice;
      // A system notification needs all four: not the first response, an id not seen before, still
      // unread, and the server's explicit wish.
      const system = answered && !seen.has(notice.id) && !isRead && desktopNotification === true;
      seen.add(notice.id);
      store.addDesktopNotice({ ...toDesktopNotice(notice, team), system });
    }
    answered = true;
  });
}

/**
 * The prefix keeps tasks and messages apart: id "7" becomes "enterprise-task-7" or
 * "enterprise-notification-7".
 */
function toDesktopNotice(notice: ServerNotice, team: Team): NewNotice {
  const { id, title, body, isRead, targetAppKey, targetUrl, targetId } = notice;
  const place = { enterpriseId: notice.enterpriseId || team.enterpriseId, enterpriseName: team.enterpriseName, section: 'apps' } as const;
  // A date that can't be parsed gives NaN, which falls back to the current time.
  const common = { title, body, read: isRead, at: Date.parse(notice.createdAt) || Date.now() };
  if (notice.type !== 'application_message')
    return {
      ...common,
      id: `enterprise-task-${id}`,
      type: 'task',
      target: { ...place, appKey: 'task-collaboration', taskId: targetId },
    };
  const application = targetAppKey ? { ...place, appKey: targetAppKey, applicationUrl: targetUrl } : undefined;
  const isFeedback = targetAppKey === feedbackTargetKey;
  // Feedback wins over the application link. A message without an app key gets no target, and its
  // row can't be clicked.
  const target = isFeedback ? { ...place, section: 'settings' as const, feedbackId: targetId } : application;
  return { ...common, id: `enterprise-notification-${id}`, type: 'message', target };
}

const endings: Record<string, string> = { success: '执行成功', skipped: '本次已跳过' };

/** Posts a notice for each finished run of a scheduled task. */
export function followScheduledRuns(
  store = noticeStore,
  api: Pick<typeof scheduledTaskApi, 'listRunsSince'> = scheduledTaskApi,
): () => void {
  const storage = accountStorage();
  // On first use the cursor starts at the present, so older runs aren't reported in bulk.
  if (!storage.get(seenKey, '')) storage.set(seenKey, new Date().toISOString());
  return repeat(runsEveryMs, async ended => {
    const since = storage.get(seenKey, '') || new Date().toISOString();
    const { runs = [] } = await connection.watch(api.listRunsSince(since));
    if (ended()) return;
    const finished = runs.filter(run => run.status !== 'running');
    for (const { id, status, taskTitle } of finished)
      store.addDesktopNotice({
        id: `scheduled-run-${id}`,
        type: 'task',
        failed: status !== 'success' && status !== 'skipped',
        title: status === 'success' ? '定时任务已完成' : '定时任务未完成',
        body: `${taskTitle || '定时任务'} · ${endings[status] ?? '执行失败'}`,
        target: { section: 'tasks' },
      });
    const last = finished.at(-1);
    // With nothing finished the cursor stays, and the next poll asks for the same span again.
    if (!last) return;
    // The cursor never moves past a running run, whose end has yet to be reported.
    const stillRunning = runs.filter(run => run.status === 'running').map(run => Date.parse(run.createdAt) - 1);
    // If the last finished run ended at 10:04 while another, created at 10:01, still runs, the
    // cursor becomes 10:00:59.999, so that the running one is fetched again.
    const next = Math.min(Date.parse(last.finishedAt || last.createdAt), ...stillRunning);
    // The cursor only moves forward. An unreadable date makes next NaN, the comparison fails, and
    // the cursor stays.
    if (next > Date.parse(since)) storage.set(seenKey, new Date(next).toISOString());
  });
}
