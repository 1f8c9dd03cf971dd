/*
 * Derives a team's API applications from its code projects and lets callers adjust them.
 * applicationsOf builds each one from the project and default values, then lays the stored changes
 * on top. Listing and updating both go through it, so a caller reaches only applications of
 * undeleted projects in which they have a role. An update writes to the change record alone and
 * reads the application again for its answer.
 */
import { type ApiApplication, apiApplicationsTable } from '../../../../common/api/apps';
import { type Caller, company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { codeProjects } from '../code/projects';
import { codeAccess } from '../team/codeAccess';
import { capabilityGroups } from './seed';

/** Every code project has one API application; only what was changed about it is stored. */
export function serveApiApplications(kit: ServerKit) {
  const people = company(kit);
  const { projects, roleOf } = codeProjects(kit);
  const changes = teamRecords<Partial<ApiApplication> & { id: string }>(kit, 'apiApplications', '应用');
  const changesOf = ({ team }: Caller, projectId: string) => changes.all(team).find(({ codeProjectId }) => codeProjectId === projectId);
  const grantable = new Set(capabilityGroups.flatMap(({ specs }) => specs.map(({ id }) => id)));

  function applicationsOf(caller: Caller): ApiApplication[] {
    // Managers skip this requirement; other callers must meet it before any project is looked at.
    if (!caller.isManager) codeAccess(kit).require(caller.member);
    const mine = projects.all(caller.team).filter(project => !project.deletedAt && roleOf(project, caller));
    return mine.map(({ id, name, description }) => {
      // The change record's own id is dropped because it identifies neither the project nor the
      // application. The rest is spread last below, so a stored value wins over the project's name
      // or a default.
      const { id: _id, ...changed } = changesOf(caller, id) ?? {};
      return {
        appId: `qiwu_app_${id}`,
        name,
        description,
        codeProjectId: id,
        specIds: ['members'],
        dailyCreditBudget: null,
        aiAssistantTool: { enabled: false, path: '/api/tools', riskLevel: 'low' },
        keys: [{ status: 'active', managed: true }],
        ...changed,
      };
    });
  }
  function find(caller: Caller, id: string) {
    const application = applicationsOf(caller).find(({ appId }) => appId === id);
    if (!application) throw new Refusal(404, '应用不存在或已被删除', 'NOT_FOUND');
    return application;
  }

  kit.serve(apiApplicationsTable, {
    listApiApplications(call) {
      const found = applicationsOf(people.caller(call)).filter(({ name, appId }) => matches(call.filters.search, name, appId));
      const { items, pagination } = pageOf(found, call);
      return { applications: items, pagination };
    },
    listApiApplicationCapabilities(call) {
      people.caller(call);
      return { groups: capabilityGroups };
    },
    updateApiApplication(call) {
      const caller = people.caller(call);
      const { appId, codeProjectId, aiAssistantTool: tool } = find(caller, call.params.appId);
      const { name, description, specIds, dailyCreditBudget, ...rest } = call.body ?? {};
      // The tool settings are stored as one object, so whatever the request omits is filled from
      // the current state. Sending only a new path keeps enabled and riskLevel, and ?? lets an
      // explicit false through.
      const aiAssistantTool = {
        enabled: rest.aiAssistantToolEnabled ?? tool.enabled,
        path: rest.aiAssistantToolPath ?? tool.path,
        riskLevel: rest.aiAssistantToolRiskLevel ?? tool.riskLevel,
      };
      // Judges the merged result, so switching the tool on also checks a path stored earlier while
      // it was off. '/api/tools' passes; 'api/tools' and '/api/../x' do not.
      if (aiAssistantTool.enabled && (!aiAssistantTool.path.startsWith('/') || aiAssistantTool.path.includes('..')))
        throw new Refusal(400, 'Tool 服务路径必须以 / 开头，且不能包含 ..', 'INVALID_PATH');
      const { id } = changesOf(caller, codeProjectId) ?? changes.add(caller.team, { codeProjectId });
      // Ids that no capability group offers are dropped without an error. An omitted list stays
      // undefined instead of becoming an empty one.
      const granted = specIds?.filter(specId => grantable.has(specId));
      changes.change(caller.team, id, { name, description, specIds: granted, dailyCreditBudget, aiAssistantTool });
      return { application: find(caller, appId) };
    },
  });
}
