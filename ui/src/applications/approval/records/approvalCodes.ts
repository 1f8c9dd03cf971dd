/*
 * Maps the codes of approval records, actions, exceptions and export jobs to their Chinese labels,
 * so that views look texts up here instead of repeating them.
 */
import type { ApprovalActionType, ApprovalExceptionCode, ApprovalExportJob } from '../../../../../common/api/approval';
import { approvalStatusLabels as labels } from '../../../../../common/approval';
import { codeTable } from '../../../kit';

/**
 * The second entry is the chip's tone, which `withdrawn` leaves out. The table also supplies the
 * choices of the status filter.
 */
export const approvalInstanceStatuses = codeTable({
  pending: [labels.pending, 'info'],
  approved: [labels.approved, 'success'],
  rejected: [labels.rejected, 'danger'],
  withdrawn: [labels.withdrawn],
  exception: [labels.exception, 'warning'],
});

export const approvalActionLabels = codeTable<ApprovalActionType>({
  submit: ['提交申请'],
  approve: ['同意'],
  reject: ['驳回'],
  withdraw: ['撤回申请'],
  cc: ['抄送'],
  auto_approve: ['自动同意'],
  exception: ['流程异常'],
  reassign: ['管理员改派'],
  complete: ['审批完成'],
});

/**
 * The empty key gives a record without an exception code a general label.
 */
export const approvalExceptionLabels = codeTable<ApprovalExceptionCode | ''>({
  approver_missing: ['未指定审批人'],
  approver_resigned: ['审批人已离职'],
  supervisor_missing: ['未找到直属上级'],
  department_leader_missing: ['部门没有负责人'],
  role_empty: ['角色没有成员'],
  '': ['流程异常'],
});

export const approvalExportJobStatuses = codeTable<ApprovalExportJob['jobStatus']>({
  queued: ['排队中'],
  running: ['生成中'],
  succeeded: ['已完成'],
  failed: ['已失败'],
  cancelled: ['已取消'],
});
