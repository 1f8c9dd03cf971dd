/*
 * Completes member records that may lack fields, and finds, orders and describes members for
 * display. Normalizing comes before filtering, because the filter compares the status as it stands
 * and so passes over a record without one.
 */
import type { TeamMember } from '../../api';

export type { TeamMember };
/** A member as the server sends it: only the account id is guaranteed. */
export type RawTeamMember = Pick<TeamMember, 'userId'> & Partial<TeamMember>;

/** Fills in defaults for a member's missing fields. */
export function normalizeTeamMember(member: RawTeamMember): TeamMember & { profile: object; createdAt: string; updatedAt: string } {
  const given = member as RawTeamMember & { profile?: object; createdAt?: string; updatedAt?: string };
  // The spread comes first so that the defaults below can replace what is missing. `||` also
  // replaces an empty string, while `??` keeps a quota of 0 apart from null.
  return {
    ...(member as TeamMember),
    id: member.id || member.userId,
    enterpriseId: member.enterpriseId ?? '',
    profile: given.profile ?? {},
    role: member.role || 'member',
    dailyCreditQuota: member.dailyCreditQuota ?? null,
    status: member.status || 'active',
    source: member.source || 'manual',
    miniProgramBound: !!member.miniProgramBound,
    consumedCredits: Number(member.consumedCredits) || 0,
    createdAt: given.createdAt ?? '',
    updatedAt: given.updatedAt ?? '',
  };
}

/** Trimmed strings, without empty ones or duplicates. */
export const uniqueIds = (values: readonly unknown[]): string[] => [
  ...new Set(values.map(value => String(value ?? '').trim()).filter(Boolean)),
];

export function pickMembersInOrder<Member extends { userId: string }>(members: readonly Member[], ids: readonly unknown[]): Member[] {
  // Later entries of a map overwrite earlier ones, so the reversal makes the first of two members
  // with the same user id win.
  const byId = new Map(members.toReversed().map(member => [member.userId, member]));
  // An id without a member gives an empty array, which `flatMap` drops.
  return uniqueIds(ids).flatMap(id => byId.get(id) ?? []);
}

export function filterActiveMembers<Member extends RawTeamMember>(members: readonly Member[], query: string): Member[] {
  const wanted = query.trim().toLowerCase();
  return members.filter(member => {
    const texts = [member.displayName, member.loginPhone, member.userId, ...(member.departmentNames ?? [])];
    return member.status === 'active' && (!wanted || texts.some(text => text?.toLowerCase().includes(wanted)));
  });
}

export function memberSecondaryText(member: RawTeamMember, mode: 'account' | 'department'): string {
  // An empty department list joins to an empty string, so it gets the same text as a missing one.
  const second = mode === 'department' ? member.departmentNames?.join('、') || '未设置部门' : member.userId;
  // Filtering first avoids a stray separator when there is no phone number.
  return [member.loginPhone, second].filter(Boolean).join(' · ');
}

/**
 * Any other role, or none, gets the general label.
 */
export const teamRoleLabel = (member: { role?: string }): string =>
  ({ owner: '团队负责人', admin: '管理员' })[member.role as string] ?? '团队成员';
