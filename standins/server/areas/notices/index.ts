/*
 * Keeps the users' notices and serves them to the desktop app. All notices share one stored list
 * with the newest first: notify adds to its front, and the handlers read it through mine, which
 * narrows it to the caller. The operator page has a form that sends a notice by way of notify.
 */
import { randomUUID } from 'node:crypto';
import { collaborationTable, type ServerNotice } from '../../../../common/api/collaboration';
import { type Caller, company } from '../../company';
import { type Area, html, type ServerKit } from '../../kit';

/**
 * The userId says whose notice it is. It is removed before notices are sent out.
 */
type StoredNotice = ServerNotice & { userId: string };

/** Adds a notice to a user's list; their desktop shows it after its next poll. */
export function notify(kit: ServerKit, userId: string, notice: Partial<ServerNotice> & Pick<ServerNotice, 'title' | 'enterpriseId'>) {
  // Adding at the front lets a limited request return the newest notices. The given fields replace
  // the defaults, and userId comes last so that the notice cannot override it.
  kit.records.list<StoredNotice>('notices').unshift({
    id: randomUUID(),
    type: 'system',
    body: '',
    createdAt: new Date().toISOString(),
    isRead: false,
    desktopNotification: true,
    targetId: '',
    targetAppKey: '',
    targetUrl: '',
    ...notice,
    userId,
  });
  kit.records.save();
}

/** The link targets that the operator can choose for a notice. */
const places = { 'legal-compliance': '法务合规', 'asset-management': '资产管理', finance: '财务管理' };

export const notices: Area = kit => {
  const people = company(kit);
  const all = kit.records.list<StoredNotice>('notices');
  const mine = ({ user }: Caller) => all.filter(notice => notice.userId === user.id);

  kit.serve(collaborationTable, {
    notifications(call) {
      const known = call.filters.knownIds?.split(',') ?? [];
      // A missing, zero or non-numeric limit means 50.
      const notifications = mine(people.caller(call))
        .slice(0, Number(call.filters.limit) || 50)
        .map(({ userId: _owner, ...notice }) => notice);
      // Known ids are compared with the whole list and not with the returned page, so a notice
      // beyond the limit is not reported as deleted. If the client knows a and b and only b is
      // stored, the answer is a.
      return { notifications, deletedIds: known.filter(id => !all.some(notice => notice.id === id)) };
    },
    markNotificationRead(call) {
      // An id that is unknown or belongs to someone else changes nothing and still gets an empty
      // answer.
      for (const notice of mine(people.caller(call))) if (notice.id === call.params.id) notice.isRead = true;
      kit.records.save();
      return {};
    },
    markNotificationsRead(call) {
      for (const notice of mine(people.caller(call))) notice.isRead = true;
      kit.records.save();
      return {};
    },
  });

  kit.serve(collaborationTable, {
    /** Returns the team that a notice's target belongs to. */
    resolveNotificationTarget(call) {
      const caller = people.caller(call);
      const { notificationId, section, appKey, targetId } = call.body ?? {};
      // Only the caller's own notices are searched. If no notice or team is found, the caller's
      // current team is used.
      const notice = mine(caller).find(entry => entry.id === notificationId);
      const team = people.teamOf(notice?.enterpriseId ?? '') ?? caller.team;
      // This section opens a session, while the others open a task within an app, so the target id
      // is returned under a different key.
      const place = section === 'wubao' ? { sessionId: targetId } : { appKey, taskId: targetId };
      return { target: { section, enterpriseId: team.id, enterpriseName: team.name, ...place } };
    },
  });

  kit.operator.section('通知', () => {
    const options = people.accounts.map(({ id, displayName }) => html`<option value="${id}">${displayName}</option>`);
    const targets = Object.entries(places).map(([appKey, name]) => html`<option value="${appKey}">点开${name}</option>`);
    return html`<form method="post" action="/operator/notices"><select name="userId">${options}</select>
<input name="title" placeholder="标题" required><input name="body" placeholder="内容" size="34">
<select name="appKey">${targets}<option value="">没有去处</option></select><button>发送通知</button></form>`;
  });
  kit.operator.action('notices', ({ userId, title, body, appKey }) => {
    // The notice is filed under the first team the user belongs to. A user without a team cannot
    // be notified here.
    const [member] = people.membershipsOf(userId);
    if (!member || !title?.trim()) return '请选择接收人并填写标题';
    const about = { title: title.trim(), body, type: 'application_message', targetAppKey: appKey };
    notify(kit, userId, { ...about, enterpriseId: member.enterpriseId });
    return `已通知${member.displayName}，桌面端会在 15 秒内显示`;
  });
};
