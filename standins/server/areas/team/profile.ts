/*
 * Shows and changes the profile of a team and lists the industries it can choose from. The
 * editable fields are kept on the shared team object, while `profileOf` works out contact and size
 * from the current members at each request. An update needs a manager of a real team, writes to
 * that object and saves it.
 */
import { type IndustryCategory, type TeamProfile, teamTable } from '../../../../common/api/team';
import { company, type Team } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { teamManager } from './teamManager';

const industries: IndustryCategory[] = [
  {
    id: 'food',
    name: '食品饮料',
    children: [
      { id: 'food-tea', name: '茶饮与茶叶' },
      { id: 'food-snack', name: '休闲食品' },
    ],
  },
  {
    id: 'retail',
    name: '零售批发',
    children: [
      { id: 'retail-online', name: '电子商务' },
      { id: 'retail-shop', name: '连锁门店' },
    ],
  },
  { id: 'service', name: '企业服务' },
];

export function serveProfile(kit: ServerKit) {
  const people = company(kit);

  /** The owner is the team's contact. */
  function profileOf(team: Team): TeamProfile {
    const members = people.members.filter(({ enterpriseId }) => enterpriseId === team.id);
    const owner = people.accountOf(members.find(({ role }) => role === 'owner')?.userId ?? '');
    // 19 members still give `micro`, 20 give `small`.
    const companySize = members.length < 20 ? 'micro' : 'small';
    return { ...team, contactName: owner?.displayName, contactPhone: owner?.phone, companySize, status: 'active' };
  }

  kit.serve(teamTable, {
    getProfile(call) {
      const { team, isManager } = people.caller(call);
      // Being a manager isn't enough: `teamManager` refuses updates for a personal team, so
      // editing isn't offered there.
      return { enterprise: profileOf(team), canEdit: isManager && !team.personal };
    },
    updateProfile(call) {
      const { team } = teamManager(kit, call);
      // An absent field falls back to the stored value, which makes partial updates possible.
      const {
        name = team.name,
        logoUrl = team.logoUrl,
        industryCategoryIds = team.industryCategoryIds,
        publicLibraryEnabled = team.publicLibraryEnabled,
      } = call.body ?? {};
      if (!name.trim()) throw new Refusal(400, '请输入团队名称', 'INVALID_NAME');
      Object.assign(team, { name: name.trim(), logoUrl, industryCategoryIds, publicLibraryEnabled });
      kit.records.save();
      return { enterprise: profileOf(team) };
    },
    listIndustryCategories(call) {
      people.caller(call);
      return { categories: industries };
    },
  });
}
