/*
 * Types the administration of a team: members, departments, invitations, the profile, the AI
 * archive, ambassador permissions and code access. `teamTable` ties the types to their paths, and
 * several updates take narrowed or partial types, so the compiler refuses fields that aren't meant
 * to be changed there. Getting a mini-program code takes two calls: create the invite or the
 * member's binding code first, then pass its `code` in the path of the second. Code access has two
 * views, one for the caller and one that lists the members.
 */
import type { AmbassadorRecord } from '../ambassador';
import type { TeamRole } from '../auth';
import { operation, type PageQuery, type Pagination } from '../contract';

/** An account in a team. Employees are records of their own. */
export interface TeamMember {
  id: string;
  /**
   * Member paths take this value as `:userId`, not the record's own `id`.
   */
  userId: string;
  enterpriseId: string;
  /** The nickname in this team. */
  displayName: string;
  avatarUrl: string;
  loginPhone: string;
  role: TeamRole;
  status: 'active' | 'disabled';
  /** `source_missing`: no longer in the WeCom directory. `pending_activation`: not enabled yet. */
  disabledReason?: string;
  departmentNames: string[];
  miniProgramBound: boolean;
  /** `wecom`: made by the directory sync. */
  source: string;
  /** Computing credits; null is unlimited. */
  dailyCreditQuota: number | null;
  /**
   * A limit apart from `dailyCreditQuota`. Test both for null and not for falsiness: 0 is a quota
   * of nothing, while null is no limit at all.
   */
  dailyVideoCreditQuota: number | null;
  consumedCredits: number;
}

/**
 * An absent field and a null one differ: `{ dailyCreditQuota: null }` asks for unlimited credits,
 * whereas `{}` says nothing about the quota.
 */
export type MemberPatch = Partial<Pick<TeamMember, 'status' | 'displayName' | 'role' | 'dailyCreditQuota' | 'dailyVideoCreditQuota'>>;

export interface Department {
  id: string;
  name: string;
  /**
   * Departments come as a flat list, so a tree has to be built from these ids; null means that
   * there is no parent.
   */
  parentId: string | null;
  /**
   * User ids only. Names have to be looked up among the members.
   */
  memberUserIds: string[];
  managerUserIds: string[];
}

export type DepartmentFields = Omit<Department, 'id'>;

/**
 * `updateProfile` accepts only the name, the logo, the industry categories and the public library
 * switch. The remaining fields can be read here but not changed.
 */
export interface TeamProfile {
  id: string;
  name: string;
  logoUrl: string;
  industryCategoryIds: string[];
  /** Defaults to true. */
  publicLibraryEnabled?: boolean;
  contactName?: string;
  contactPhone?: string;
  companySize?: string;
  status?: string;
  createdAt?: string;
}

export interface IndustryCategory {
  id: string;
  name: string;
  /**
   * Nested to any depth, unlike departments, so finding the name for one of a team's
   * `industryCategoryIds` takes a recursive walk.
   */
  children?: IndustryCategory[];
}

/**
 * The modes can't be compared as strings: alphabetically `full` comes before `standard`. Checking
 * a mode against a maximum needs an explicit ranking.
 */
export type CodeMode = 'disabled' | 'standard' | 'full';

export interface CodeAccess {
  effectiveMode: CodeMode;
  enterpriseMaxMode: CodeMode;
  publishingEnabled: boolean;
  saasSharingEnabled: boolean;
  templatePublishingEnabled: boolean;
  /**
   * Together with the mode, this is what `updateMemberCodeAccess` sends for a member; the other
   * switches aren't part of that request.
   */
  canPublish: boolean;
}

/** What one member has been granted, within what the platform allows them. */
export interface MemberCodeAccess extends CodeAccess {
  userId: string;
  enterpriseId: string;
  displayName: string;
  avatarUrl: string;
  role: TeamRole;
  /** `disabled`: not added. */
  enterpriseGrantedMode: CodeMode;
  platformMaxMode: CodeMode;
}

/**
 * The PATCH and PUT operations state nothing about repetition, which is demanded of a POST.
 * `updateMemberCodeAccess` answers with a partial record, so merge it into the one at hand;
 * replacing that would lose the fields that weren't sent.
 */
export const teamTable = {
  listMembers: operation('GET /api/enterprise/members')
    .takes<PageQuery & { search?: string }>()
    .returns<{ members: TeamMember[]; pagination?: Pagination }>(),
  updateMember: operation('PATCH /api/enterprise/members/:userId').takes<MemberPatch>().returns<{ member: TeamMember }>(),
  listRoles: operation('GET /api/enterprise/roles')
    .takes<undefined>()
    .returns<{ roles: { id: string; name: string; memberCount: number }[]; permissionKeys: string[] }>(),
  listDepartments: operation('GET /api/enterprise/departments').takes<undefined>().returns<{ departments: Department[] }>(),
  createDepartment: operation('POST /api/enterprise/departments').takes<DepartmentFields>().keyed().returns<{ department: Department }>(),
  updateDepartment: operation('PATCH /api/enterprise/departments/:id')
    .takes<Partial<DepartmentFields>>()
    .returns<{ department: Department }>(),
  deleteDepartment: operation('DELETE /api/enterprise/departments/:id').takes<undefined>().returns<object>(),
  createInvite: operation('POST /api/enterprise/invites')
    .takes<{ role: TeamRole; expiresInDays: number }>()
    .keyed()
    .returns<{ invite: { code: string } }>(),
  createInviteMiniProgramCode: operation('POST /api/enterprise/invites/:code/mini-program-code')
    .takes<undefined>()
    .unkeyed()
    .returns<{ imageDataUrl: string }>(),
  createMemberBindingCode: operation('POST /api/enterprise/members/:userId/binding-codes')
    .takes<{ expiresInDays: number }>()
    .keyed()
    .returns<{ bindingCode: { code: string } }>(),
  createMemberBindingMiniProgramCode: operation('POST /api/enterprise/binding-codes/:code/mini-program-code')
    .takes<undefined>()
    .unkeyed()
    .returns<{ imageDataUrl: string }>(),
  getProfile: operation('GET /api/enterprise/profile').takes<undefined>().returns<{ enterprise: TeamProfile; canEdit: boolean }>(),
  updateProfile: operation('PATCH /api/enterprise/profile')
    .takes<Partial<Pick<TeamProfile, 'name' | 'logoUrl' | 'industryCategoryIds' | 'publicLibraryEnabled'>>>()
    .returns<{ enterprise: TeamProfile }>(),
  listIndustryCategories: operation('GET /api/enterprise/industry-categories')
    .takes<undefined>()
    .returns<{ categories: IndustryCategory[] }>(),
  getAiKnowledgeArchive: operation('GET /api/enterprise/ai-knowledge-archive')
    .takes<undefined>()
    .returns<{ enabled: boolean; eligibility: { eligible: boolean; reason?: string } }>(),
  updateAiKnowledgeArchive: operation('PUT /api/enterprise/ai-knowledge-archive', (enabled: boolean) => ({ body: { enabled } })).returns<{
    enabled: boolean;
  }>(),
  getAmbassadorMe: operation('GET /api/enterprise/ambassador/me').takes<undefined>().returns<{ ambassador?: AmbassadorRecord }>(),
  getMemberAmbassadorPermissionStatus: operation('GET /api/enterprise/ambassador/member-permissions')
    .takes<undefined>()
    .returns<{ enabled: boolean }>(),
  updateMemberAmbassadorPermissions: operation('PUT /api/enterprise/ambassador/member-permissions', (enabled: boolean) => ({
    body: { enabled },
  })).returns<{ enabled: boolean; createdCount?: number; enabledCount?: number; disabledUpdatedCount?: number }>(),
  getCodeAccess: operation('GET /api/enterprise/code-access').takes<undefined>().returns<{ access: CodeAccess }>(),
  listMemberCodeAccess: operation('GET /api/enterprise/code-access/members').takes<undefined>().returns<{ members: MemberCodeAccess[] }>(),
  updateMemberCodeAccess: operation(
    'PUT /api/enterprise/code-access/members/:userId',
    (userId: string, mode: CodeMode, canPublish: boolean) => ({ path: { userId }, body: { mode, canPublish } }),
  ).returns<{ access: Partial<MemberCodeAccess> }>(),
};
