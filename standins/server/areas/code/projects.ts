/*
 * Keeps each team's code projects and decides who may work with them. A request from a member or
 * from a bound computer is first resolved to a user, a team and a membership; then the code grant,
 * the project and the role are checked in that order, and the first failure ends the request with
 * a refusal. Both paths share the same lookup and role rule, so a computer can do no more than its
 * user's role allows.
 */
import type { CodeProject, CodeProjectRole, CodeSession, CodeSessionMessage } from '../../../../common/api/code';
import { type Caller, company } from '../../company';
import { type Call, Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { deviceHub } from '../device/hub';
import { codeAccess } from '../team/codeAccess';

export interface StoredProject extends Omit<CodeProject, 'accessRole'> {
  members: { userId: string; role: CodeProjectRole }[];
  /** Set for a deleted project, of which clients get only the id, the name and this time. */
  deletedAt?: number;
}
export type StoredSession = Omit<CodeSession, 'replyStatus'> & { projectId: string; userId: string };
export type StoredMessage = CodeSessionMessage & { key?: string };

/** The teams' code projects, shared by all areas that use them. */
export function codeProjects(kit: ServerKit) {
  const people = company(kit);
  const hub = deviceHub(kit);
  // Seeded times count back from the moment of seeding: 1.9 days are 164,160,000 ms, or 45.6
  // hours. The team's people with a role other than 'member' become project admins.
  const projects = teamRecords<StoredProject>(kit, 'codeProjects', '项目', {
    seed: ({ id }) =>
      [
        { id: 'store-inspection', name: '门店巡检', description: '巡店打分、拍照留证，问题整改到人', daysAgo: 1.9 },
        { id: 'tea-orders', name: '茶叶订货', description: '门店向总仓订货', daysAgo: 6 },
        { id: 'origin-trace', name: '产地溯源', description: '一物一码，从茶园到茶杯全程可查', daysAgo: 37 },
      ].map(({ daysAgo, ...project }) => ({
        ...project,
        iconUrl: '',
        localPath: '',
        updatedAt: new Date(Date.now() - daysAgo * 86_400_000).toISOString(),
        members: people.members.filter(member => member.enterpriseId === id && member.role !== 'member').map(toAdmin),
      })),
  });

  function find(team: { id: string }, id: string) {
    const project = projects.all(team).find(entry => entry.id === id);
    // A deleted project is refused like an unknown one, with the same status and code; only the
    // text tells them apart.
    if (!project || project.deletedAt) throw new Refusal(404, project ? '项目已被删除' : '项目不存在', 'NOT_FOUND');
    return project;
  }

  // The team owner comes first, whatever the project lists. For others, an entry in the project
  // outranks the team role: a team admin listed as collaborator is a collaborator, and an unlisted
  // one is an admin. An unlisted plain member gets undefined, which callers treat as no access.
  function roleOf({ members }: StoredProject, { user, member }: Pick<Caller, 'user' | 'member'>): CodeProjectRole | undefined {
    if (member.role === 'owner') return 'enterprise_owner';
    return members.find(({ userId }) => userId === user.id)?.role ?? (member.role === 'admin' ? 'admin' : undefined);
  }

  return {
    projects,
    roleOf,

    /** The requested project; refused if the caller has no role in it. */
    ofCaller(call: Pick<Call, 'token' | 'params'>) {
      const caller = people.caller(call);
      codeAccess(kit).require(caller.member);
      const project = find(caller.team, call.params.projectId);
      const role = roleOf(project, caller);
      if (!role) throw new Refusal(403, '你不是该应用的成员', 'FORBIDDEN');
      return { ...caller, project, role };
    },

    /** The project that a bound computer requests on behalf of its user. */
    ofDevice({ token, params }: Pick<Call, 'token' | 'params'>) {
      const device = hub.deviceOf(token);
      if (!device) throw new Refusal(401, '设备凭证无效', 'DEVICE_UNAUTHORIZED');
      const user = people.accountOf(device.userId);
      const team = people.teamOf(device.teamId);
      // The membership must be in the team that the device was bound to; belonging to another team
      // doesn't count.
      const member = people.membershipsOf(device.userId).find(({ enterpriseId }) => enterpriseId === device.teamId);
      if (!user || !team || !member) throw new Refusal(403, '设备所属的账号已离开团队', 'FORBIDDEN');
      codeAccess(kit).require(member);
      const project = find(team, params.projectId);
      const role = roleOf(project, { user, member });
      if (!role) throw new Refusal(403, '你不是该应用的成员', 'FORBIDDEN');
      return { device, user, team, member, project, role };
    },
  };
}

const toAdmin = ({ userId }: { userId: string }) => ({ userId, role: 'admin' as const });
