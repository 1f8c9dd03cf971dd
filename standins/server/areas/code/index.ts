import { randomBytes, randomUUID } from 'node:crypto';
import {
  type CodeAllowedDomain,
  type CodeApiGroup,
  type CodeProject,
  type CodeReplyStatus,
  type CodeSession,
  codeTable,
} from '../../../../common/api/code';
import { type Caller, company } from '../../company';
import { type Area, type Call, Refusal } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { deviceHub } from '../device/hub';
import { codeProjects, type StoredMessage, type StoredProject, type StoredSession } from './projects';

/** AI programming: projects with their members and sessions, and what a task is told of the team's rules. */
export const code: Area = kit => {
  const { records } = kit;
  const people = company(kit);
  const hub = deviceHub(kit);
  const { projects, roleOf, ofCaller, ofDevice } = codeProjects(kit);
  const sessions = records.list<StoredSession>('codeSessions');
  const messages = records.list<StoredMessage>('codeMessages');
  const domains = teamRecords<CodeAllowedDomain>(kit, 'codeDomains', '域名');

  const now = () => new Date().toISOString();
  const toProject = ({ members: _members, deletedAt: _deletedAt, ...project }: StoredProject, caller: Caller): CodeProject => ({
    ...project,
    accessRole: roleOf({ ...project, members: _members }, caller) ?? 'collaborator',
  });
  const messagesOf = (sessionId: string) => messages.filter(message => message.sessionId === sessionId);

  function replyStatus(sessionId: string): CodeReplyStatus {
    const last = messagesOf(sessionId).at(-1);
    if (!last) return 'idle';
    return last.role === 'user' ? 'replying' : last.status;
  }
  const toSession = ({ projectId: _project, userId: _user, ...session }: StoredSession): CodeSession => ({
    ...session,
    replyStatus: replyStatus(session.id),
  });
  const sessionsOf = (projectId: string, userId: string) =>
    sessions
      .filter(session => session.projectId === projectId && session.userId === userId)
      .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt));

  /** A session is its user's own. */
  function sessionOf(call: Pick<Call, 'token' | 'params'>) {
    const { user, project } = ofCaller(call);
    const session = sessionsOf(project.id, user.id).find(({ id }) => id === call.params.sessionId);
    if (!session) throw new Refusal(404, '会话不存在或已被删除', 'NOT_FOUND');
    return session;
  }
  const toMessage = ({ key: _key, ...message }: StoredMessage) => message;

  kit.serve(codeTable, {
    listCodeProjects(call) {
      const caller = people.caller(call);
      const mine = projects.all(caller.team).filter(project => roleOf(project, caller));
      return {
        projects: mine.filter(({ deletedAt }) => !deletedAt).map(project => toProject(project, caller)),
        deletedProjects: mine.flatMap(({ id, name, deletedAt }) => (deletedAt ? [{ id, name, deletedAt }] : [])),
      };
    },
    createCodeProject(call) {
      const caller = people.caller(call);
      const name = String(call.body?.name ?? '').trim();
      if (!name) throw new Refusal(400, '请输入应用名称', 'INVALID_NAME');
      const fields = { name, description: '', iconUrl: '', localPath: call.body.localPath ?? '', updatedAt: now() };
      return { project: toProject(projects.add(caller.team, { ...fields, members: [{ userId: caller.user.id, role: 'admin' }] }), caller) };
    },
    updateCodeProject(call) {
      const { project, role, ...caller } = ofCaller(call);
      if (role === 'collaborator') throw new Refusal(403, '只有应用管理员可以修改应用信息', 'FORBIDDEN');
      const { name, description, iconUrl } = call.body ?? {};
      return { project: toProject(projects.change(caller.team, project.id, { name, description, iconUrl, updatedAt: now() }), caller) };
    },
    getCodeProjectCollaboration(call) {
      const { project, role } = ofCaller(call);
      return { access: { canManageMembers: role !== 'collaborator' }, members: project.members };
    },
    addCodeProjectMember(call) {
      const { project, role, team } = ofCaller(call);
      if (role === 'collaborator') throw new Refusal(403, '只有应用管理员可以添加成员', 'FORBIDDEN');
      const member = {
        userId: String(call.body?.userId),
        role: call.body?.role === 'admin' ? ('admin' as const) : ('collaborator' as const),
      };
      if (!people.membershipsOf(member.userId).some(({ enterpriseId }) => enterpriseId === team.id))
        throw new Refusal(400, '请选择团队成员');
      project.members = [...project.members.filter(({ userId }) => userId !== member.userId), member];
      records.save();
      return { member };
    },
    listCodeProjectMemberCandidates(call) {
      const { project, team } = ofCaller(call);
      const isIn = (userId: string) => project.members.some(member => member.userId === userId);
      const free = people.members.filter(member => member.enterpriseId === team.id && member.status === 'active' && !isIn(member.userId));
      return { members: free.map(({ userId, displayName }) => ({ userId, displayName })) };
    },
    listCodeProjectActivity(call) {
      const caller = people.caller(call);
      return {
        projects: projects.all(caller.team).map(({ id }) => {
          const own = sessionsOf(id, caller.user.id).map(toSession);
          const ids = (isMeant: (session: CodeSession) => boolean) => own.filter(isMeant).map(session => session.id);
          return {
            projectId: id,
            replyingSessionIds: ids(session => session.replyStatus === 'replying'),
            unreadSessionIds: ids(session => session.hasUnread),
            failedSessionIds: ids(session => session.replyStatus === 'failed'),
          };
        }),
      };
    },

    listCodeSessions(call) {
      const { user, project } = ofCaller(call);
      const all = sessionsOf(project.id, user.id);
      const start = Number(call.filters.cursor) || 0;
      const end = start + (Number(call.filters.limit) || 20);
      return { sessions: all.slice(start, end).map(toSession), nextCursor: end < all.length ? String(end) : '', hasMore: end < all.length };
    },
    createCodeSession(call) {
      const { user, project } = ofCaller(call);
      const title = call.body?.title?.trim() || '新会话';
      const session = { id: randomUUID(), projectId: project.id, userId: user.id, title, updatedAt: now(), hasUnread: false };
      sessions.push(session);
      records.save();
      return { session: toSession(session) };
    },
    updateCodeSessionTitle(call) {
      sessionOf(call).title = String(call.body?.title ?? '').trim() || '新会话';
      records.save();
      return {};
    },
    deleteCodeSession(call) {
      const { id } = sessionOf(call);
      sessions.splice(0, sessions.length, ...sessions.filter(session => session.id !== id));
      messages.splice(0, messages.length, ...messages.filter(({ sessionId }) => sessionId !== id));
      records.save();
      return {};
    },
    markCodeSessionRead(call) {
      sessionOf(call).hasUnread = false;
      records.save();
      return {};
    },
    listCodeSessionMessages(call) {
      const all = messagesOf(sessionOf(call).id);
      const { beforeId, beforeCreatedAt = '', limit } = call.filters;
      const at = beforeId ? all.findIndex(({ id }) => id === beforeId) : -1;
      const earlier = at >= 0 ? all.slice(0, at) : all.filter(({ createdAt }) => !beforeCreatedAt || createdAt < beforeCreatedAt);
      return { messages: earlier.slice(-(Number(limit) || 40)).map(toMessage) };
    },
    appendCodeSessionMessage(call) {
      const session = sessionOf(call);
      const { role, content, status = 'completed', metadata = {}, idempotencyKey: key } = call.body ?? {};
      const known = key ? messagesOf(session.id).find(message => message.key === key) : undefined;
      if (known) return { message: toMessage(known) };
      if (!['user', 'assistant', 'system'].includes(role)) throw new Refusal(400, '消息内容不合法');
      const message = {
        id: randomUUID(),
        sessionId: session.id,
        role,
        content: String(content ?? ''),
        status,
        metadata,
        createdAt: now(),
        key,
      };
      const isFirst = role === 'user' && messagesOf(session.id).length === 0 && session.title === '新会话';
      messages.push(message);
      Object.assign(session, { updatedAt: message.createdAt, hasUnread: role !== 'user' });
      if (isFirst) session.title = message.content.slice(0, 20) || session.title;
      records.save();
      return { message: toMessage(message), ...(isFirst && { sessionTitle: session.title }) };
    },
    getCodeSessionTaskState(call) {
      const { id } = sessionOf(call);
      const last = messagesOf(id).at(-1);
      return { replyStatus: replyStatus(id), ...(last && last.role !== 'user' && { message: toMessage(last) }) };
    },
    async stopCodeSessionTask(call) {
      const { id, userId } = sessionOf(call);
      const online = hub.devices.filter(device => device.userId === userId && hub.isOnline(device.id));
      await Promise.all(online.map(device => hub.ask(device.id, { type: 'code_stop_task', sessionId: id, executionId: '' })));
      return { available: online.length > 0 };
    },

    createCodeDevelopmentSession: call => ({ session: developmentSession(ofCaller(call).project.id) }),
    getCodeAssistantConfig(call) {
      people.caller(call);
      return {};
    },
    listCodeApiGroups(call) {
      people.caller(call);
      return { groups };
    },
    listCodeAllowedDomains: call => ({ domains: domains.all(people.caller(call).team) }),
    createCodeAllowedDomain(call) {
      const { team } = people.manager(call);
      const { hostname = '', includeSubdomains = false, allowEnterpriseData = false, credential } = call.body ?? {};
      checkHostname(domains.all(team), hostname);
      return {
        domain: domains.add(team, { hostname, includeSubdomains, allowEnterpriseData, isEnabled: true, hasCredential: !!credential }),
      };
    },
    /** No gateway runs here, so of a key only the fact that there is one is kept. */
    updateCodeAllowedDomain(call) {
      const { team } = people.manager(call);
      const { credential, ...changes } = call.body ?? {};
      const others = domains.all(team).filter(({ id }) => id !== call.params.id);
      if (changes.hostname !== undefined) checkHostname(others, changes.hostname);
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
  kit.on(`POST ${device}/development-session`, call => ({ session: developmentSession(ofDevice(call).project.id) }));
  kit.on(`GET ${device}/openapi-context`, call => {
    const { id, name } = ofDevice(call).project;
    const specId = call.query.get('specId');
    const specs = groups.flatMap(group => group.specs);
    const chosen = specs.find(spec => spec.id === specId);
    if (specId && !chosen) throw new Refusal(404, '没有这份接口文档', 'NOT_FOUND');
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

const developmentSession = (projectId: string) => ({ token: randomBytes(24).toString('base64url'), appId: `app-${projectId}` });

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
