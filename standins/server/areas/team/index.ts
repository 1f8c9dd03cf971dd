import { toDataURL } from 'qrcode';
import { type Department, type IndustryCategory, type TeamProfile, teamTable } from '../../../../common/api/team';
import { type Caller, company, type Team } from '../../company';
import { type Area, Refusal } from '../../kit';
import { matches, pageOf } from '../../paging';
import { serveCodeAccess } from './codeAccess';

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

/** Members, departments, invites and the record of a team. */
export const team: Area = kit => {
  const people = company(kit);
  const departmentsOf = ({ team }: Caller) => people.departments.filter(entry => entry.teamId === team.id);
  const toDepartment = ({ id, name, parentId, memberUserIds, managerUserIds }: Department): Department => ({
    id,
    name,
    parentId,
    memberUserIds,
    managerUserIds,
  });

  function findDepartment(caller: Caller, id: string) {
    const found = departmentsOf(caller).find(entry => entry.id === id);
    if (!found) throw new Refusal(404, '部门不存在或已被删除', 'NOT_FOUND');
    return found;
  }

  /** The fields of a department as they may be stored; a department below itself would be in no tree. */
  function readDepartment(caller: Caller, { name, parentId, memberUserIds, managerUserIds }: Partial<Department>, id?: string) {
    if (name !== undefined && !name.trim()) throw new Refusal(400, '请输入部门名称', 'INVALID_NAME');
    const all = departmentsOf(caller);
    for (let above = parentId; above; above = all.find(entry => entry.id === above)?.parentId)
      if (above === id) throw new Refusal(400, '不能把部门移到它自己或下级部门里', 'INVALID_PARENT');
    if (parentId) findDepartment(caller, parentId);
    // Whoever leads a department is one of its members.
    const members = memberUserIds ?? (managerUserIds && (all.find(entry => entry.id === id)?.memberUserIds ?? []));
    const fields = {
      name: name?.trim(),
      parentId: parentId === '' ? null : parentId,
      managerUserIds,
      memberUserIds: members && [...new Set([...members, ...(managerUserIds ?? [])])],
    };
    return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Department>;
  }

  function findMember(caller: Caller, userId: string) {
    const member = people.members.find(entry => entry.enterpriseId === caller.team.id && entry.userId === userId);
    if (!member) throw new Refusal(404, '成员不存在', 'NOT_FOUND');
    return member;
  }

  /** The owner is the team's contact. */
  function profileOf(team: Team): TeamProfile {
    const members = people.members.filter(({ enterpriseId }) => enterpriseId === team.id);
    const owner = people.accountOf(members.find(({ role }) => role === 'owner')?.userId ?? '');
    const companySize = members.length < 20 ? 'micro' : 'small';
    return { ...team, contactName: owner?.displayName, contactPhone: owner?.phone, companySize, status: 'active' };
  }

  kit.serve(teamTable, {
    listMembers(call) {
      const caller = people.caller(call);
      const all = people.members.filter(member => member.enterpriseId === caller.team.id).map(people.toMember);
      const members = all.filter(member => matches(call.filters.search, member.displayName, member.loginPhone, ...member.departmentNames));
      if (!call.filters.page) return { members };
      const { items, pagination } = pageOf(members, call);
      return { members: items, pagination };
    },

    updateMember(call) {
      const caller = people.caller(call);
      const member = findMember(caller, call.params.userId);
      const { displayName, role, status, dailyCreditQuota, dailyVideoCreditQuota } = call.body ?? {};
      const ownNickname = member.userId === caller.user.id && Object.keys(call.body ?? {}).join() === 'displayName';
      if (!ownNickname && !caller.isManager) throw new Refusal(403, '只有团队负责人和管理员可以修改成员', 'FORBIDDEN');
      if (!ownNickname && member.role === 'owner' && member.userId !== caller.user.id)
        throw new Refusal(403, '不能修改团队负责人', 'FORBIDDEN');
      if (role && (caller.member.role !== 'owner' || member.role === 'owner' || role === 'owner'))
        throw new Refusal(403, '只有团队负责人可以调整角色', 'FORBIDDEN');
      if (status === 'disabled' && member.userId === caller.user.id) throw new Refusal(400, '不能停用自己', 'INVALID_STATUS');
      const changes = { displayName: displayName?.trim() || undefined, role, status, dailyCreditQuota, dailyVideoCreditQuota };
      Object.assign(member, Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined)));
      if (status) member.disabledReason = undefined;
      kit.records.save();
      return { member: people.toMember(member) };
    },

    listRoles(call) {
      const { team } = people.caller(call);
      const count = (role: string) => people.members.filter(member => member.enterpriseId === team.id && member.role === role).length;
      const roles = [
        { id: 'owner', name: '团队创建人', memberCount: count('owner') },
        { id: 'admin', name: '团队管理员', memberCount: count('admin') },
        { id: 'member', name: '团队成员', memberCount: count('member') },
      ];
      return { roles, permissionKeys: [] };
    },

    listDepartments: call => ({ departments: departmentsOf(people.caller(call)).map(toDepartment) }),

    createDepartment(call) {
      const caller = people.manager(call);
      const fields = readDepartment(caller, { ...call.body, name: call.body?.name ?? '' });
      const id = `dept-${Date.now().toString(36)}-${people.departments.length}`;
      const department = {
        parentId: null,
        memberUserIds: [],
        managerUserIds: [],
        name: '',
        ...fields,
        id,
        teamId: caller.team.id,
        duty: '',
      };
      people.departments.push(department);
      kit.records.save();
      return { department: toDepartment(department) };
    },

    updateDepartment(call) {
      const caller = people.manager(call);
      const department = findDepartment(caller, call.params.id);
      Object.assign(department, readDepartment(caller, call.body ?? {}, department.id));
      kit.records.save();
      return { department: toDepartment(department) };
    },

    /** Accounts and employees stay; they only lose the department. */
    deleteDepartment(call) {
      const caller = people.manager(call);
      const department = findDepartment(caller, call.params.id);
      if (departmentsOf(caller).some(entry => entry.parentId === department.id))
        throw new Refusal(409, '请先删除或移走下级部门', 'HAS_CHILDREN');
      people.departments.splice(people.departments.indexOf(department), 1);
      for (const employee of people.employees) if (employee.departmentId === department.id) employee.departmentId = null;
      kit.records.save();
      return {};
    },

    createInvite(call) {
      const { team } = people.manager(call);
      const { role = 'member', expiresInDays = 7 } = call.body ?? {};
      return { invite: { code: people.addInvite(team.id, role, expiresInDays) } };
    },
    createInviteMiniProgramCode: async call => {
      people.manager(call);
      return { imageDataUrl: await toDataURL(`${kit.origin()}/operator#invite-${call.params.code}`, { margin: 1, width: 320 }) };
    },
    createMemberBindingCode(call) {
      const { userId } = findMember(people.manager(call), call.params.userId);
      return { bindingCode: { code: `bind-${userId}` } };
    },
    createMemberBindingMiniProgramCode: async call => {
      people.manager(call);
      return { imageDataUrl: await toDataURL(`${kit.origin()}/operator#${call.params.code}`, { margin: 1, width: 320 }) };
    },

    getProfile(call) {
      const { team, isManager } = people.caller(call);
      return { enterprise: profileOf(team), canEdit: isManager };
    },
    updateProfile(call) {
      const { team } = people.manager(call);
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
    listIndustryCategories: () => ({ categories: industries }),
  });

  serveCodeAccess(kit);
};
