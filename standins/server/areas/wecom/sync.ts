/*
 * Simulates the organisation behind a WeCom connection and imports it into a team. A sync builds
 * the departments and staff afresh, admits people who are new to the team, disables those who have
 * gone, and then replaces the connection's stored rows. Ids are derived from the connection and a
 * position in the lists, which is what lets a repeated sync recognise the same people.
 */
import { createHash } from 'node:crypto';
import type { WecomDepartment, WecomDirectory, WecomMember } from '../../../../common/api/wecom';
import { company } from '../../company';
import type { ServerKit } from '../../kit';

/** The operator's changes to the simulated organisation behind a connection. */
export interface Upstream {
  /** How many of its staff have left, counted from the end of the list. */
  leavers: number;
  refusesNextSync?: boolean;
}

type Team = { id: string };

/**
 * Their numbers follow from their position: 2 and 3, after the organisation itself.
 */
const departmentsBelowRoot = ['渠道销售部', '茶园基地'];
/** Name and department number; the organisation itself is department 1. */
const staff: [string, number][] = [
  ['钟远山', 1],
  ['卢晓峰', 2],
  ['范静', 2],
  ['茅春生', 3],
  ['戴雨薇', 3],
];

export function directorySync(kit: ServerKit) {
  const people = company(kit);
  const of = (team: Team): WecomDirectory => ({
    departments: kit.records.list<WecomDepartment>(`wecom-departments/${team.id}`),
    members: kit.records.list<WecomMember>(`wecom-members/${team.id}`),
  });
  const memberOf = (team: Team, userId: string) =>
    people.members.find(member => member.enterpriseId === team.id && member.userId === userId);

  // Does nothing for someone already in the team, whatever their status. Repeated syncs therefore
  // neither duplicate people nor enable a disabled member again.
  function admit(team: Team, id: string, displayName: string) {
    if (memberOf(team, id)) return;
    const account = { id, displayName, phone: '', avatarUrl: '' };
    people.accounts.push(account);
    people.join(account, team.id, 'member');
    // The membership exists by now, since `join` has just added it. It starts as `manual` and is
    // marked as imported here.
    memberOf(team, id)!.source = 'wecom';
  }

  return {
    of,
    // The same team and corp id give the same id, so binding again after a removal finds the
    // earlier rows and accounts.
    connectionIdOf: (team: Team, corpId: string) =>
      `wecom-${createHash('sha256').update(`${team.id}/${corpId}`).digest('hex').slice(0, 12)}`,

    /** Imports a connection's directory. Members who have disappeared from it are disabled and marked as having left. */
    sync(team: Team, { id: connectionId, organizationName, leavers }: Upstream & { id: string; organizationName: string }) {
      const stored = of(team);
      // The organisation gets number 1 and parent 0; the two below it get 2 and 3, both with
      // parent 1.
      const departments = [organizationName, ...departmentsBelowRoot].map((name, index) => ({
        id: `${connectionId}-${index + 1}`,
        connectionId,
        wecomDepartmentId: index + 1,
        parentWecomDepartmentId: index === 0 ? 0 : 1,
        name,
        sortOrder: index,
      }));
      // With two leavers the first three remain; with five or more, nobody. People must leave from
      // the end, as the user id contains the position: removing someone from the middle would give
      // their id to the next person.
      const members = staff.slice(0, Math.max(0, staff.length - leavers)).map(([name, department], index) => {
        const systemUserId = `user-${connectionId}-${index + 1}`;
        admit(team, systemUserId, name);
        return { connectionId, systemUserId, departmentIds: [department], enabled: true, status: 'active' };
      });
      // Needs the rows of the previous sync, so it runs before they are replaced. Someone who left
      // earlier is no longer among them, so a manager who enables that person again isn't
      // overruled.
      for (const before of stored.members) {
        const hasLeft = before.connectionId === connectionId && !members.some(({ systemUserId }) => systemUserId === before.systemUserId);
        if (hasLeft) Object.assign(memberOf(team, before.systemUserId) ?? {}, { status: 'disabled', disabledReason: 'source_missing' });
      }
      replaceRows(stored.departments, connectionId, departments);
      replaceRows(stored.members, connectionId, members);
      kit.records.save();
      return { departments: departments.length, members: members.length };
    },
  };
}

/**
 * Changes the list in place, because the records hold on to this very array. The kept rows are
 * collected before `splice` empties it, and rows of other connections stay.
 */
function replaceRows<Row extends { connectionId: string }>(rows: Row[], connectionId: string, synced: Row[]) {
  rows.splice(0, rows.length, ...rows.filter(row => row.connectionId !== connectionId), ...synced);
}
