/*
 * Answers requests about a team's programming projects, their members, development sessions and
 * allowed domains. Members' requests come through the shared API table and requests from bound
 * computers through separate device routes, but both find the project and check the role with the
 * helpers of codeProjects. Changes go into the team records, and an answer about a project is
 * shaped for the caller who asked. The operator page can mark a project as deleted, which also
 * notifies the team's devices.
 */
import { type CodeAllowedDomain, type CodeApiGroup, type CodeProject, codeTable } from '../../../../common/api/code';
import { type Caller, company } from '../../company';
import { type Area, html, Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { deviceHub } from '../device/hub';
import { codeAccess } from '../team/codeAccess';
import { developmentSessions } from './preview';
import { codeProjects, type StoredProject } from './projects';
import { codeRepositories } from './repositories';
import { serveSessions } from './sessions';

/** AI programming: projects with their members and sessions, and the team rules that are passed to a task. */
export const code: Area = kit => {
  const { records } = kit;
  const people = company(kit);
  const { projects, roleOf, ofCaller, ofDevice } = codeProjects(kit);
  const domains = teamRecords<CodeAllowedDomain>(kit, 'codeDomains', '域名');

  const now = () => new Date().toISOString();
  // Shapes a stored project for one caller: the member list and the deletion time are left out,
  // and the role is worked out anew. The members are put back for roleOf because the destructuring
  // has taken them out of the rest.
  const toProject = ({ members, deletedAt: _deletedAt, ...project }: StoredProject, caller: Caller): CodeProject => ({
    ...project,
    // The path is valid only on the computer of the project's creator.
    localPath: members[0]?.userId === caller.user.id ? project.localPath : '',
    accessRole: roleOf({ ...project, members: members }, caller) ?? 'collaborator',
  });

  serveSessions(kit);
  serveDeletion(kit);
  kit.serve(codeTable, {
    listCodeProjects(call) {
      const caller = people.caller(call);
      codeAccess(kit).require(caller.member);
      // One role check serves both lists, so a caller hears of a deletion only for projects in
      // which they have a role.
      const mine = projects.all(caller.team).filter(project => roleOf(project, caller));
      return {
        projects: mine.filter(({ deletedAt }) => !deletedAt).map(project => toProject(project, caller)),
        deletedProjects: mine.flatMap(({ id, name, deletedAt }) => (deletedAt ? [{ id, name, deletedAt }] : [])),
      };
    },
    listCollaborativeCodeProjects(call) {
      const caller = people.caller(call);
      codeAccess(kit).require(caller.member);
      const isOffered = (project: StoredProject) =>
        !project.deletedAt && roleOf(project, caller) && matches(call.filters.search, project.name);
      // Filtering comes before paging. Otherwise deleted or foreign projects would take up places
      // on a page and count in the pagination.
      const { items, pagination } = pageOf(projects.all(caller.team).filter(isOffered), call);
      return { projects: items.map(project => toProject(project, caller)), pagination };
    },
    createCodeProject(call) {
      const caller = people.caller(call);
      codeAccess(kit).require(caller.member);
      const name = String(call.body?.name ?? '').trim();
      // A missing body, a missing name and a name of spaces all end up as an empty string and are
      // refused here. The next line can therefore read the body without a check.
      if (!name) throw new Refusal(400, '请输入应用名称', 'INVALID_NAME');
      const fields = { name, description: '', iconUrl: '', localPath: call.body.localPath ?? '', updatedAt: now() };
      // The creator must be the first member, because toProject shows the local path to that
      // member alone. The admin role lets a plain team member manage the project they made.
      return { project: toProject(projects.add(caller.team, { ...fields, members: [{ userId: caller.user.id, role: 'admin' }] }), caller) };
    },
    updateCodeProject(call) {
      const { project, role, ...caller } = ofCaller(call);
      if (role === 'collaborator') throw new Refusal(403, '只有应用管理员可以修改应用信息', 'FORBIDDEN');
      const { name, description, iconUrl } = call.body ?? {};
      // Only these three fields are taken from the body, so a client can't set members, the local
      // path or the deletion time this way.
      return { project: toProject(projects.change(caller.team, project.id, { name, description, iconUrl, updatedAt: now() }), caller) };
    },
    async getCodeProjectCollaboration(call) {
      const { project, role, team } = ofCaller(call);
      // A person can belong to several teams, so the name is taken from the membership in this
      // team. Without one, the member stays in the list under a placeholder name.
      const nameOf = (userId: string) => people.membershipsOf(userId).find(({ enterpriseId }) => enterpriseId === team.id)?.displayName;
      return {
        access: { canManageMembers: role !== 'collaborator' },
        members: project.members.map(member => ({ ...member, displayName: nameOf(member.userId) ?? '已离开的成员' })),
        headCommitSha: (await codeRepositories(kit).headOf(project.id)) || undefined,
      };
    },
    addCodeProjectMember(call) {
      const { project, role, team } = ofCaller(call);
      if (role === 'collaborator') throw new Refusal(403, '只有应用管理员可以添加成员', 'FORBIDDEN');
      // Any role other than 'admin' becomes 'collaborator', so a request can't hand out
      // 'enterprise_owner', which comes from the team role alone.
      const member = {
        userId: String(call.body?.userId),
        role: call.body?.role === 'admin' ? ('admin' as const) : ('collaborator' as const),
      };
      if (!people.membershipsOf(member.userId).some(({ enterpriseId }) => enterpriseId === team.id))
        throw new Refusal(400, '请选择团队成员');
      // The old entry is removed first, so a user has one entry at most. A collaborator who is
      // added again as admin ends up with just the admin entry.
      project.members = [...project.members.filter(({ userId }) => userId !== member.userId), member];
      // The line above changes the project record directly instead of through projects.change, so
      // it has to be saved here.
      records.save();
      return { member };
    },
    listCodeProjectMemberCandidates(call) {
      const { project, team } = ofCaller(call);
      const isIn = (userId: string) => project.members.some(member => member.userId === userId);
      const free = people.members.filter(member => member.enterpriseId === team.id && member.status === 'active' && !isIn(member.userId));
      return { members: free.map(({ userId, displayName }) => ({ userId, displayName })) };
    },

    createCodeDevelopmentSession(call) {
      const { project, user } = ofCaller(call);
      // Asking again returns the same token until the sessions are ended, so reloading a client
      // doesn't invalidate a running preview.
      return { session: developmentSessions(kit).of(project.id, user.id) };
    },
    getCodeAssistantConfig(call) {
      people.caller(call);
      return {};
    },
    listCodeApiGroups(call) {
      people.caller(call);
      return { groups };
    },
    // Reading the list needs only a team member, while adding, changing and deleting domains go
    // through people.manager.
    listCodeAllowedDomains: call => ({ domains: domains.all(people.caller(call).team) }),
    createCodeAllowedDomain(call) {
      const { team } = people.manager(call);
      const { hostname = '', includeSubdomains = false, allowEnterpriseData = false, credential } = call.body ?? {};
      checkHostname(domains.all(team), hostname);
      return {
        domain: domains.add(team, { hostname, includeSubdomains, allowEnterpriseData, isEnabled: true, hasCredential: !!credential }),
      };
    },
    /** This server has no gateway, so it stores only whether a key was given, not the key. */
    updateCodeAllowedDomain(call) {
      const { team } = people.manager(call);
      const { credential, ...changes } = call.body ?? {};
      // The domain being changed is left out of the comparison, or saving it with its own hostname
      // would be refused as a duplicate.
      const others = domains.all(team).filter(({ id }) => id !== call.params.id);
      if (changes.hostname !== undefined) checkHostname(others, changes.hostname);
      // A credential that wasn't sent must stay distinct from one that was cleared: a missing
      // field gives undefined, null gives false, and a text such as 'abc' gives true.
      return {
        domain: domains.change(team, call.params.id, { ...changes, hasCredential: credential === undefined ? undefined : !!credential }),
      };
    },
    deleteCodeAllowedDomain(call) {
      domains.remove(people.manager(call).team, call.params.id);
      return {};
    },
  });

  const device = '/api/desktop-agent/code/projects/:projectId';
  kit.on(`POST ${device}/development-session`, call => {
    const { project, user } = ofDevice(call);
    // Uses the same user and project as createCodeDevelopmentSession, so the computer and the
    // browser of one user share a token.
    return { session: developmentSessions(kit).of(project.id, user.id) };
  });
  kit.on(`GET ${device}/openapi-context`, call => {
    const { id, name } = ofDevice(call).project;
    const specId = call.query.get('specId');
    const specs = groups.flatMap(group => group.specs);
    const chosen = specs.find(spec => spec.id === specId);
    // Without a specId all documents are returned. An id that matches none is an error, so that
    // the caller doesn't mistake the full list for the requested document.
    if (specId && !chosen) throw new Refusal(404, '没有这份接口文档', 'NOT_FOUND');
    // The invokeUrl is in single quotes, so its ${...} is sent as literal text and not filled in
    // here. Operations are left out of the specs unless includeDocument has a non-empty value.
    return {
      project: { id, name },
      application: { appId: `app-${id}`, status: 'administrator_action_required', credential: { configured: false } },
      integration: { invokeUrl: '${QIWU_RUNTIME_API_BASE_URL}/invoke' },
      specs: (chosen ? [chosen] : specs).map(({ operations, ...spec }) =>
        call.query.get('includeDocument') ? { ...spec, operations } : spec,
      ),
    };
  });
};

/** Projects are deleted on the operator page; the product has no screen for it. */
function serveDeletion(kit: ServerKit) {
  const { projects } = codeProjects(kit);
  // Collected anew on each call, so the form and the action both work with the projects that exist
  // at that moment.
  const living = () =>
    company(kit).teams.flatMap(team =>
      projects
        .all(team)
        .filter(({ deletedAt }) => !deletedAt)
        .map(project => ({ team, project })),
    );
  kit.operator.section('编程应用', () => {
    const options = living().map(
      ({ team, project }) => html`<option value="${team.id}/${project.id}">${team.name} · ${project.name}</option>`,
    );
    return html`<form method="post" action="/operator/code-project/delete"><select name="id" aria-label="编程应用">${options}</select><button class="quiet">删除应用</button></form>`;
  });
  kit.operator.action('code-project/delete', ({ id }) => {
    // The seeded projects have the same ids in different teams, so a project id alone would be
    // ambiguous. A form that is sent twice finds nothing the second time, because the project is
    // no longer among the living ones.
    const found = living().find(({ team, project }) => `${team.id}/${project.id}` === id);
    if (!found) return '应用不存在';
    const deletedAt = Date.now();
    // The record is only marked, not removed, so listCodeProjects can still report the deletion.
    // The devices get the same time as the record.
    projects.change(found.team, found.project.id, { deletedAt });
    const message = { type: 'code_project_deleted', projectId: found.project.id, projectName: found.project.name, deletedAt };
    const hub = deviceHub(kit);
    for (const device of hub.devices) if (device.teamId === found.team.id) hub.send(device.id, message);
    return `“${found.project.name}”已删除`;
  });
}

/**
 * Served in full by listCodeApiGroups and, spec by spec, by the device route for API documents. A
 * spec's id is what the specId query is compared with, so it must be unique across the groups.
 */
const groups: CodeApiGroup[] = [
  {
    name: '平台能力',
    scope: 'platform',
    dataClassification: 'internal',
    egressPolicy: 'platform_only',
    specs: [
      {
        id: 'wechat-pay',
        name: '微信支付',
        baseUrl: '',
        isEnabled: true,
        isBillable: true,
        operations: [{ operationId: 'createPayment', method: 'POST', path: '/payments', summary: '创建一笔收款' }],
      },
    ],
  },
];

function checkHostname(others: CodeAllowedDomain[], hostname: string) {
  if (!/^[\w-]+(\.[\w-]+)+$/.test(hostname)) throw new Refusal(400, '请输入有效的域名', 'INVALID_HOSTNAME');
  if (others.some(domain => domain.hostname === hostname)) throw new Refusal(409, '该域名已在列表中', 'DUPLICATE_HOSTNAME');
}
