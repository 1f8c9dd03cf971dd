import { operation } from '../contract';

export interface WecomDepartment {
  id: string;
  connectionId: string;
  wecomDepartmentId: number;
  /** Within the same connection; 0 or absent at the top. */
  parentWecomDepartmentId?: number;
  name: string;
  sortOrder: number;
}

export interface WecomMember {
  connectionId: string;
  systemUserId: string;
  departmentIds: number[];
  enabled: boolean;
  status: string;
}

/** What has been synchronised from the team's WeCom connections. */
export interface WecomDirectory {
  departments: WecomDepartment[];
  members: WecomMember[];
}

export const wecomTable = {
  directory: operation('GET /api/enterprise/wecom/directory').takes<undefined>().returns<WecomDirectory>(),
};
