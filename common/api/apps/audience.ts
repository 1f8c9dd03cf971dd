/** Who may use an application of the team. A department includes its subdepartments. */
export interface ApplicationAudience {
  visibilityMode: 'all' | 'restricted';
  visibleDepartmentIds: string[];
  visibleUserIds: string[];
}

export interface AudienceDepartment {
  id: string;
  parentId?: string | null;
  name: string;
}

export interface AudienceMember {
  userId: string;
  displayName: string;
  avatarUrl: string;
  departmentIds?: string[];
  departmentNames: string[];
}

export interface ApplicationAudienceOptions {
  departments: AudienceDepartment[];
  members: AudienceMember[];
}

/** The members who can see an application, in the order of the options. */
export function membersWithAccess({ departments, members }: ApplicationAudienceOptions, audience: ApplicationAudience): AudienceMember[] {
  if (audience.visibilityMode !== 'restricted') return members;
  const included = new Set(audience.visibleDepartmentIds);
  // Iterating a Set also visits entries added meanwhile, each only once, so a cycle of parents can't loop forever.
  for (const id of included) for (const department of departments) if (department.parentId === id) included.add(department.id);
  return members.filter(
    ({ userId, departmentIds = [] }) => audience.visibleUserIds.includes(userId) || departmentIds.some(id => included.has(id)),
  );
}

/** An empty audience can't be saved. */
export const isEmptyAudience = ({ visibilityMode, visibleDepartmentIds, visibleUserIds }: ApplicationAudience): boolean =>
  visibilityMode === 'restricted' && visibleDepartmentIds.length === 0 && visibleUserIds.length === 0;
