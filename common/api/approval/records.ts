/*
 * Describes submitted approval requests and the calls on them: the filtered history, requests held
 * up as exceptions, and exports. A history row and the detail call share one type,
 * ApprovalInstance, while exceptions come as a shorter row. An export starts from the same filters
 * as the history, without page fields, and returns a job; the calls to cancel it or fetch its file
 * take an id in the path. Creating an export and reassigning an exception are declared keyed,
 * cancelling is declared unkeyed.
 */
import { type ItemPage, operation, type PageQuery } from '../contract';
import type { ApprovalTemplateField } from './templates';

/**
 * Differs from the status of a task: `withdrawn` and `exception` exist only here, `cancelled` only
 * there.
 */
export type ApprovalInstanceStatus = 'pending' | 'approved' | 'rejected' | 'withdrawn' | 'exception';
export type ApprovalActionType =
  'submit' | 'approve' | 'reject' | 'withdraw' | 'cc' | 'auto_approve' | 'exception' | 'reassign' | 'complete';
export type ApprovalExceptionCode =
  'approver_missing' | 'approver_resigned' | 'supervisor_missing' | 'department_leader_missing' | 'role_empty';

export interface ApprovalAction {
  id: string;
  /** Empty for system actions. */
  actorName: string;
  actionType: ApprovalActionType;
  createdAt: string;
  commentText?: string;
}

export interface ApprovalTask {
  id: string;
  /**
   * May repeat within one request, because a node can have several approvers; `id` tells the tasks
   * apart.
   */
  nodeId: string;
  nodeTitle: string;
  assigneeArchiveId: string;
  assigneeName: string;
  taskStatus: 'pending' | 'approved' | 'rejected' | 'cancelled';
}

export interface ApprovalAttachment {
  id: string;
  fileName: string;
  /** Bytes. */
  fileSize: number;
  mimeType: string;
}

/** A submitted request, with the template and route as they were at submission. */
export interface ApprovalInstance {
  id: string;
  instanceNo: string;
  instanceStatus: ApprovalInstanceStatus;
  templateName: string;
  templateVersionNo: number;
  /**
   * Its fields explain `formValues`: a field's `key` names the value, its `label` and `type` say
   * how to show it. `form` may be absent, so reading the fields needs a fallback.
   */
  templateSnapshot: { form?: { fields: ApprovalTemplateField[] } };
  formValues: Record<string, unknown>;
  initiatorName: string;
  initiatorDepartmentName: string;
  submittedAt: string;
  completedAt: string;
  actions: ApprovalAction[];
  tasks: ApprovalTask[];
  routeSnapshot: { routeVersion?: number };
  attachments: ApprovalAttachment[];
}

export interface ApprovalException
  extends Pick<ApprovalInstance, 'id' | 'instanceNo' | 'templateName' | 'initiatorName' | 'initiatorDepartmentName' | 'submittedAt'> {
  /**
   * May be empty, so a lookup of texts by code needs a case for that.
   */
  exceptionCode: ApprovalExceptionCode | '';
  /**
   * Reassigning requires an `expectedVersion`; this is the version the row carries.
   */
  instanceVersion: number;
}

/** A filter is present only while it has a value. Days are Beijing days, both included. */
export interface ApprovalHistoryFilters {
  keyword?: string;
  status?: string;
  templateId?: string;
  departmentId?: string;
  /**
   * With the same day in both fields, the range is that one whole day, not an empty one.
   */
  submittedFrom?: string;
  submittedTo?: string;
}

export interface ApprovalFilterOptions {
  templates: { id: string; name: string }[];
  departments: { id: string; name: string }[];
}

export interface ApprovalExportRequest {
  filters: ApprovalHistoryFilters;
  /** Keys of base columns, and `form.<key>` for controls, in the order of the sheet. */
  fields: string[];
  locale: 'zh-CN';
}

export interface ApprovalExportJob {
  id: string;
  jobStatus: 'queued' | 'running' | 'succeeded' | 'failed' | 'cancelled';
  fileName: string;
  /** 0 until the rows are counted. */
  totalRows: number;
  /**
   * 50 of 200 rows is 25%, but dividing while `totalRows` is still 0 gives no usable share.
   */
  progressRows: number;
  requesterName: string;
  createdAt: string;
  errorSummary?: string;
}

/**
 * The attachment download picks `id` out of its argument, so a whole ApprovalAttachment can be
 * passed and only its id enters the path.
 */
export const approvalRecordsTable = {
  listApprovalHistory: operation('GET /api/enterprise/approval/history')
    .takes<ApprovalHistoryFilters & PageQuery>()
    .returns<ItemPage<ApprovalInstance>>(),
  listApprovalHistoryFilterOptions: operation('GET /api/enterprise/approval/history/filter-options')
    .takes<undefined>()
    .returns<ApprovalFilterOptions>(),
  getApprovalHistoryDetail: operation('GET /api/enterprise/approval/history/:instanceId')
    .takes<undefined>()
    .returns<{ instance: ApprovalInstance }>(),
  downloadApprovalAttachment: operation('GET /api/enterprise/approval/attachments/:id/file', ({ id }: { id: string }) => ({
    path: { id },
  })).returnsFile(),

  listApprovalExceptions: operation('GET /api/enterprise/approval/exceptions').takes<PageQuery>().returns<ItemPage<ApprovalException>>(),
  reassignApprovalException: operation('POST /api/enterprise/approval/exceptions/:id/reassign')
    .takes<{ replacementArchiveId: string; reason: string; expectedVersion: number }>()
    .keyed()
    .returns<object>(),

  listApprovalExports: operation('GET /api/enterprise/approval/exports').takes<undefined>().returns<{ jobs: ApprovalExportJob[] }>(),
  createApprovalExport: operation('POST /api/enterprise/approval/exports')
    .takes<ApprovalExportRequest>()
    .keyed()
    .returns<{ job: ApprovalExportJob }>(),
  cancelApprovalExport: operation('POST /api/enterprise/approval/exports/:id/cancel').takes<undefined>().unkeyed().returns<object>(),
  downloadApprovalExport: operation('GET /api/enterprise/approval/exports/:id/file').takes<undefined>().returnsFile(),
};
