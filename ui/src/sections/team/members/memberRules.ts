/*
 * Rules and texts about team members: who may change whom, which members match a search, and how
 * departments, status and quota are worded. They are pure functions of their arguments, so they
 * can be called during rendering.
 */
import type { Department, TeamMember, TeamRole } from '../../../api';
import { stripDepartmentTag } from '../../../shared/directory/directoryTexts';

/** The fields that the member actions need; rows of both views have them. */
export type ActionMember = Pick<
  TeamMember,
  'userId' | 'displayName' | 'role' | 'dailyCreditQuota' | 'dailyVideoCreditQuota' | 'disabledReason'
> & { status: string };

export const memberRoleLabels: Record<TeamRole, string> = { owner: '团队负责人', admin: '团队管理员', member: '团队成员' };

/**
 * Looks at the reason only, not at `status`; a caller that also needs the account to be disabled
 * has to check that itself.
 */
export const hasResigned = ({ disabledReason }: Pick<TeamMember, 'disabledReason'>): boolean => disabledReason === 'source_missing';

/** Role, quota and status are changed for others only, and never for the owner. */
export const canManageMemberPermissions = ({ userId, role }: ActionMember, currentUserId: string): boolean =>
  role !== 'owner' && userId !== currentUserId;

/** The owner may rename every member; an administrator every member except the owner. */
export const canEditMemberNickname = ({ role }: ActionMember, currentUserRole?: TeamRole): boolean =>
  currentUserRole === 'owner' || (currentUserRole === 'admin' && role !== 'owner');

export function departmentNamesOf({ userId, departmentNames }: TeamMember, departments: Department[]): string {
  // Names sent with the member take precedence. The member lists are searched only when those
  // names are missing or empty.
  const names = departmentNames?.length
    ? departmentNames
    : departments.filter(({ memberUserIds }) => memberUserIds.includes(userId)).map(({ name }) => name);
  return names.map(stripDepartmentTag).join('、');
}

export function listedMembers(members: TeamMember[], typed: string, visibleUserIds?: ReadonlySet<string>): TeamMember[] {
  const query = typed.trim().toLowerCase();
  // No set means no restriction, while an empty set lists nobody. A blank search matches every
  // name; “ Li ” is trimmed and lowered to “li” and finds “Lina”. Phone numbers are matched by any
  // part of them.
  return members.filter(
    ({ userId, displayName = '', loginPhone }) =>
      (visibleUserIds?.has(userId) ?? true) && (displayName.toLowerCase().includes(query) || loginPhone?.includes(query)),
  );
}

export function statusText({ status, disabledReason }: TeamMember): string {
  // The reasons are checked before the status, since they say more than “已禁用” would.
  if (disabledReason === 'source_missing') return '已离职';
  if (disabledReason === 'pending_activation') return '待启用';
  return status === 'active' ? '启用' : '已禁用';
}

/**
 * A quota of 0 is a real limit and reads “额度 0”. Only null and undefined mean unlimited, so a
 * plain truthiness check would be wrong here.
 */
export const quotaText = ({ dailyCreditQuota }: ActionMember): string =>
  dailyCreditQuota === null || dailyCreditQuota === undefined ? '不限额' : `额度 ${dailyCreditQuota}`;
