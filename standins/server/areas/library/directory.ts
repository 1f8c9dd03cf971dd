/*
 * Lists a team's departments and members from the company data, provided the team's id is in the
 * mirrored-directories list. The operator page toggles that list, and both handlers read the same
 * array on each call, so a change takes effect at once. Departments form a tree through parentId,
 * which the helpers walk to collect the people below a department.
 */
import { type DirectoryMember, directoryTable } from '../../../../common/api/library';
import { company } from '../../company';
import { html, Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';

/** Serves the mirrored member directory. It is disabled until enabled on the operator page, and then lists the team's own departments. */
export function serveDirectory(kit: ServerKit) {
  const people = company(kit);
  const mirroredTeams = kit.records.list<string>('mirrored-directories');
  const departmentsOf = (teamId: string) => people.departments.filter(department => department.teamId === teamId);
  // Returns the department itself and everything below it. The recursion keeps no record of
  // visited ids, so the parent links must not form a cycle.
  const withDescendants = (id: string): string[] => [
    id,
    ...people.departments.filter(({ parentId }) => parentId === id).flatMap(child => withDescendants(child.id)),
  ];
  // The set counts a person once, so someone who belongs to both a department and its child adds 1
  // to the parent's memberCount, not 2.
  const peopleIn = (id: string) =>
    new Set(people.departments.filter(entry => withDescendants(id).includes(entry.id)).flatMap(entry => entry.memberUserIds));

  kit.serve(directoryTable, {
    getVelinDirectory(call) {
      const { team } = people.caller(call);
      // A team that is not mirrored gets a normal answer here, while the member list below refuses
      // it with 404.
      if (!mirroredTeams.includes(team.id)) return { enabled: false, departments: [] };
      const departments = departmentsOf(team.id).map(({ id, name, parentId }) => ({
        id,
        name,
        parentId,
        memberCount: peopleIn(id).size,
      }));
      return { enabled: true, departments };
    },
    listVelinDirectoryMembers(call) {
      const { team } = people.manager(call);
      if (!mirroredTeams.includes(team.id)) throw new Refusal(404, '当前团队未同步通讯录', 'NO_DIRECTORY');
      const { departmentId, includeDescendants, search } = call.filters;
      // Without a departmentId this stays falsy and the department filter is skipped, so members
      // without a department are listed too.
      const asked = departmentId && (includeDescendants ? withDescendants(departmentId) : [departmentId]);
      const members = people.members.flatMap((member): DirectoryMember[] => {
        if (member.enterpriseId !== team.id || !matches(search, member.displayName)) return [];
        // A member can belong to several departments. The first one supplies departmentName, but
        // managing any of them sets isDepartmentManager.
        const own = departmentsOf(team.id).filter(({ memberUserIds }) => memberUserIds.includes(member.userId));
        if (asked && !own.some(({ id }) => asked.includes(id))) return [];
        // The directory returns miniProgramBound under the name wechatBound.
        const { userId, displayName, avatarUrl, role, status, miniProgramBound, dailyCreditQuota, dailyVideoCreditQuota } =
          people.toMember(member);
        const place = {
          organizationName: team.name,
          departmentName: own[0]?.name,
          isDepartmentManager: own.some(entry => entry.managerUserIds.includes(userId)),
        };
        return [
          {
            userId,
            displayName,
            avatarUrl,
            role,
            status,
            wechatBound: miniProgramBound,
            dailyCreditQuota,
            dailyVideoCreditQuota,
            ...place,
          },
        ];
      });
      const { items, pagination } = pageOf(members, call, 30);
      return { members: items, pagination };
    },
  });

  kit.operator.section('通讯录同步', () => {
    const options = people.teams.map(
      ({ id, name }) => html`<option value="${id}">${name}${mirroredTeams.includes(id) && '（已同步）'}</option>`,
    );
    return html`<form method="post" action="/operator/directory"><select name="teamId">${options}</select><button>开启或关闭同步</button></form>`;
  });
  kit.operator.action('directory', ({ teamId }) => {
    // The position decides the direction: -1 adds the team, anything else removes it. It is taken
    // before the change, so the reply below can still tell which happened.
    const at = mirroredTeams.indexOf(teamId);
    if (at < 0) mirroredTeams.push(teamId);
    else mirroredTeams.splice(at, 1);
    kit.records.save();
    return at < 0 ? '已开启通讯录同步' : '已关闭通讯录同步';
  });
}
