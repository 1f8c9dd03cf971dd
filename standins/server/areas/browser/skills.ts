/*
 * Answers the requests for listing, reading, creating, changing and sharing browser skills. Each
 * handler first identifies the caller and then leaves rights and storage to the skill store:
 * reading needs a usable skill, while changes, versions and shares need one that the caller
 * manages. Handlers that change a stored skill directly have to save the records themselves.
 */
import { browserAgentTable } from '../../../../common/api/browser';
import { listOf } from '../../../../common/skill/values';
import { company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { browserSkills, notShared } from './skillStore';

export function serveSkills(kit: ServerKit) {
  const people = company(kit);
  const skills = browserSkills(kit);
  const departmentsOf = (teamId: string) => people.departments.filter(department => department.teamId === teamId);
  // Used both to offer members for sharing and to check the chosen ones, so someone inactive can
  // be neither offered nor granted.
  const membersOf = (teamId: string) => people.members.filter(({ enterpriseId, status }) => enterpriseId === teamId && status === 'active');

  kit.serve(browserAgentTable, {
    listBrowserSkills(call) {
      const caller = people.caller(call);
      const { source, search } = call.filters;
      const usable = skills.usable(caller);
      const found = usable.filter(
        skill => (!source || skill.source === source) && matches(search, skill.name, skill.description, skill.siteOrigin, skill.memberName),
      );
      const { items, page, pagination } = pageOf(found, call);
      // Looks at all usable skills rather than the found ones, so that a search or source filter
      // doesn't change the answer.
      const hasMarketplace = usable.some(skill => skill.source === 'platform');
      return { skills: items, hasMore: pagination.hasMore, page, canManageAll: caller.isManager, hasMarketplace };
    },
    getBrowserSkill(call) {
      const caller = people.caller(call);
      return { skill: skills.shown(caller, skills.find(caller, call.params.id)) };
    },
    getBrowserSkillByName(call) {
      // `usable` sorts by the latest change, so among skills of the same name the caller's own
      // wins, and otherwise the one changed most recently.
      const named = skills.usable(people.caller(call)).filter(({ name }) => name === call.filters.name?.trim());
      const skill = named.find(({ isCreator }) => isCreator) ?? named[0];
      if (!skill) throw new Refusal(404, `没有找到名为“${call.filters.name ?? ''}”的技能`, 'SKILL_NOT_FOUND');
      return { skill };
    },
    // The duplicate check is skipped just for a literal `true`; a text such as "true" doesn't
    // count.
    createBrowserSkill: call => ({
      skill: skills.add(people.caller(call), call.body ?? {}, '手动创建', call.body?.allowDuplicateName === true),
    }),
    importBrowserSkill: call => ({ skill: skills.importSkill(people.caller(call), call.body ?? {}) }),
    updateBrowserSkill(call) {
      const caller = people.caller(call);
      const skill = skills.findManaged(caller, call.params.id);
      const { spec, reason = '', isEnabled } = call.body ?? {};
      // The flow comes first because it can be refused, and then `isEnabled` must stay unchanged
      // too. An empty text is not `undefined`, so it is refused as a broken flow instead of being
      // ignored.
      if (spec !== undefined) skills.addVersion(caller, skill, spec, reason);
      if (typeof isEnabled === 'boolean') skill.isEnabled = isEnabled;
      // Needed for a change of `isEnabled` alone, when `addVersion` hasn't run.
      kit.records.save();
      return { skill: skills.shown(caller, skill) };
    },
    deleteBrowserSkill(call) {
      skills.remove(skills.findManaged(people.caller(call), call.params.id));
      return {};
    },
    listBrowserSkillVersions(call) {
      // The stored list is newest first, so page one holds the latest versions. A skill that has
      // no list yet gives an empty page.
      const { items, page, pagination } = pageOf(skills.findManaged(people.caller(call), call.params.id).versions ?? [], call);
      return { versions: items, hasMore: pagination.hasMore, page };
    },

    getBrowserSkillShares(call) {
      // Departments and members come from the skill's team, and a skill that was never shared
      // reports the private grant.
      const { grant = notShared, teamId } = skills.findManaged(people.caller(call), call.params.id);
      return {
        ...grant,
        departments: departmentsOf(teamId).map(({ id, name, parentId, memberUserIds }) => ({
          id,
          name,
          parentId,
          memberUserIds,
          source: 'local',
        })),
        members: membersOf(teamId)
          .map(people.toMember)
          .map(({ userId, displayName, avatarUrl = '', departmentNames = [] }) => ({ userId, displayName, avatarUrl, departmentNames })),
      };
    },
    saveBrowserSkillShares(call) {
      const skill = skills.findManaged(people.caller(call), call.params.id);
      const { mode, departmentIds, memberIds } = call.body ?? {};
      if (!['private', 'enterprise', 'department', 'member'].includes(mode)) throw new Refusal(400, '请选择共享范围', 'INVALID_SHARES');
      // Goes through the team's own lists instead of the given IDs, which drops unknown IDs, those
      // of other teams and duplicates: `['d1', 'x', 'd1']` becomes `['d1']` when the team has only
      // `d1`. Both lists are kept whatever the mode; `canUse` reads the one that the mode calls
      // for.
      const grant = {
        mode,
        departmentIds: departmentsOf(skill.teamId).flatMap(({ id }) => (listOf(departmentIds).includes(id) ? id : [])),
        memberIds: membersOf(skill.teamId).flatMap(({ userId }) => (listOf(memberIds).includes(userId) ? userId : [])),
      };
      // Checked after the filtering, so a request with nothing but unknown IDs is refused like an
      // empty one, and the earlier grant stays.
      if (mode === 'department' && !grant.departmentIds.length) throw new Refusal(400, '请至少选择一个部门', 'INVALID_SHARES');
      if (mode === 'member' && !grant.memberIds.length) throw new Refusal(400, '请至少选择一位成员', 'INVALID_SHARES');
      skill.grant = grant;
      kit.records.save();
      return {};
    },
  });
}
