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

/** A WeCom organisation that the team has bound. Its secret is never sent back. */
export interface WecomConnection {
  id: string;
  /** A display name, used only inside this system. */
  organizationName: string;
  corpId: string;
  agentId?: string;
  /** `error` when the last sync failed. */
  status: string;
  lastSyncAt?: string;
  lastSyncError?: string;
}

export interface WecomConnectionRequest extends Pick<WecomConnection, 'corpId' | 'organizationName' | 'agentId'> {
  /** Absent for a new connection. */
  id?: string;
  /** When absent, the stored secret is kept. */
  corpSecret?: string;
}

export interface WecomSyncResult {
  /** Number of connections. */
  succeeded: number;
  failed: number;
  departments: number;
  members: number;
}

export const wecomTable = {
  getConnection: operation('GET /api/enterprise/wecom/connection')
    .takes<undefined>()
    .returns<{ connections?: WecomConnection[]; connection?: WecomConnection }>(),
  saveConnection: operation('POST /api/enterprise/wecom/connection')
    .takes<WecomConnectionRequest>()
    .keyed()
    .returns<{ connection: WecomConnection }>(),
  /** Departments and members that were already synced are kept. */
  deleteConnection: operation('DELETE /api/enterprise/wecom/connection/:id').takes<undefined>().returns<object>(),
  /** Without an id, every connection of the team. */
  sync: operation('POST /api/enterprise/wecom/sync', (connectionId?: string) => ({ body: { connectionId } }))
    .unkeyed()
    .returns<{
      result: WecomSyncResult;
    }>(),
  directory: operation('GET /api/enterprise/wecom/directory').takes<undefined>().returns<WecomDirectory>(),
};
