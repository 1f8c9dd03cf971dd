import { operation } from '../contract';

export const approvalTable = {
  listApprovalTemplates: operation('GET /api/enterprise/approval/templates'),
  getApprovalTemplateDraft: operation('GET /api/enterprise/approval/templates/:id/draft'),
  saveApprovalTemplateDraft: operation('PUT /api/enterprise/approval/templates/:id/draft'),
  validateApprovalTemplate: operation('POST /api/enterprise/approval/templates/:id/validate'),
  publishApprovalTemplate: operation('POST /api/enterprise/approval/templates/:id/publish', (id: string, draftRevision: number) => ({
    path: { id },
    body: { draftRevision },
  })),
  setApprovalTemplateStatus: operation(
    'PATCH /api/enterprise/approval/templates/:id/status',
    (id: string, status: 'active' | 'inactive') => ({
      path: { id },
      body: { status },
    }),
  ),
  copyApprovalTemplate: operation('POST /api/enterprise/approval/templates/:id/copy'),
  deleteApprovalTemplate: operation('DELETE /api/enterprise/approval/templates/:id'),
  listApprovalBuiltins: operation('GET /api/enterprise/approval/builtins'),
  cloneApprovalBuiltin: operation('POST /api/enterprise/approval/builtins/:key/clone'),

  listApprovalHistory: operation('GET /api/enterprise/approval/history'),
  listApprovalHistoryFilterOptions: operation('GET /api/enterprise/approval/history/filter-options'),
  getApprovalHistoryDetail: operation('GET /api/enterprise/approval/history/:instanceId'),
  downloadApprovalAttachment: operation('GET /api/enterprise/approval/attachments/:id/file', ({ id }: { id: string }) => ({
    path: { id },
  })).returnsFile(),
  listApprovalExceptions: operation('GET /api/enterprise/approval/exceptions'),
  reassignApprovalException: operation('POST /api/enterprise/approval/exceptions/:id/reassign'),
  listApprovalExports: operation('GET /api/enterprise/approval/exports'),
  createApprovalExport: operation('POST /api/enterprise/approval/exports'),
  cancelApprovalExport: operation('POST /api/enterprise/approval/exports/:id/cancel'),
  downloadApprovalExport: operation('GET /api/enterprise/approval/exports/:id/file').takes<undefined>().returnsFile(),
};
