/*
 * Declares the departments and members of a mirrored organisation and the two operations that read
 * them. The member list defaults to page 1 with 30 rows, and it asks for descendants only when a
 * department is given: `departmentId` "d1" adds `includeDescendants` "1", while without a
 * department that flag stays undefined.
 */
import type { TeamRole } from '../auth';
import { operation, type PageQuery } from '../contract';

export interface DirectoryDepartment {
  id: string;
  /** May begin with a tag in 【】. */
  name: string;
  /**
   * Links departments into a tree; a top-level entry may have null or no value at all, so handle
   * both.
   */
  parentId?: string | null;
  memberCount?: number;
}

export interface DirectoryMember {
  userId: string;
  displayName: string;
  avatarUrl: string;
  isDepartmentManager: boolean;
  role: TeamRole;
  status: string;
  organizationName?: string;
  departmentName?: string;
  /** Only an explicit false counts as unbound. */
  wechatBound?: boolean;
  /**
   * Null is a state of its own and must not be read as a quota of 0.
   */
  dailyCreditQuota: number | null;
  dailyVideoCreditQuota: number | null;
}

export interface DirectoryQuery extends PageQuery {
  departmentId?: string;
  search?: string;
}

/** The organisation that a team mirrors from the sibling service Velin. */
export const directoryTable = {
  getVelinDirectory: operation('GET /api/enterprise/members/dudarez-directory')
    .takes<undefined>()
    .returns<{ enabled?: boolean; departments?: DirectoryDepartment[] }>(),
  listVelinDirectoryMembers: operation(
    'GET /api/enterprise/members/dudarez-directory/members',
    ({ departmentId, search, page = 1, pageSize = 30 }: DirectoryQuery = {}) => ({
      query: { departmentId, includeDescendants: departmentId ? '1' : undefined, search, page, pageSize },
    }),
  ).returns<{ members: DirectoryMember[]; pagination?: { hasMore?: boolean; total?: number } }>(),
};
