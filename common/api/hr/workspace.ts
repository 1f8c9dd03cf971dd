import { type ApplicationAccess, type ApplicationMember, operation } from '../contract';

/** The menus that can be granted to a member. */
export const hrMenuKeys = ['archive-entry', 'records', 'recruitment', 'attendance', 'performance', 'payroll', 'costs'] as const;
export type HrMenuKey = (typeof hrMenuKeys)[number];

interface LeaderOptions {
  departmentLeaderReplacementConfirmed: boolean;
}

/** Members and employee archives of the HR application. */
export const hrTable = {
  getHrMemberAccess: operation('GET /api/enterprise/hr/access').takes<undefined>().returns<{ access: ApplicationAccess }>(),
  listHrApplicationMembers: operation('GET /api/enterprise/hr/members').takes<undefined>().returns<{ members: ApplicationMember[] }>(),
  saveHrApplicationMember: operation('PUT /api/enterprise/hr/members').takes<Omit<ApplicationMember, 'id'>>().returns<object>(),
  removeHrApplicationMember: operation('DELETE /api/enterprise/hr/members/:id').takes<undefined>().returns<object>(),

  listHrEmployeeArchives: operation('GET /api/enterprise/hr/archives'),
  getHrEmployeeArchive: operation('GET /api/enterprise/hr/archives/:id'),
  getHrEmployeeArchiveOverview: operation('GET /api/enterprise/hr/archives/overview'),
  createHrEmployeeArchive: operation('POST /api/enterprise/hr/archives', (payload: object, options?: LeaderOptions) => ({
    body: { ...payload, ...options },
  })),
  updateHrEmployeeArchive: operation('PUT /api/enterprise/hr/archives/:id', (id: string, payload: object, options?: LeaderOptions) => ({
    path: { id },
    body: { ...payload, ...options },
  })),
  deleteHrEmployeeArchive: operation('DELETE /api/enterprise/hr/archives/:id'),

  listHrEmployeeArchiveDrafts: operation('GET /api/enterprise/hr/archive-drafts'),
  getHrEmployeeArchiveDraft: operation('GET /api/enterprise/hr/archive-drafts/:id'),
  createHrEmployeeArchiveDraft: operation('POST /api/enterprise/hr/archive-drafts'),
  updateHrEmployeeArchiveDraft: operation('PUT /api/enterprise/hr/archive-drafts/:id'),
  submitHrEmployeeArchiveDraft: operation(
    'POST /api/enterprise/hr/archive-drafts/:id/submit',
    (id: string, payload: object, options?: LeaderOptions) => ({ path: { id }, body: { ...payload, ...options } }),
  ),
  deleteHrEmployeeArchiveDraft: operation('DELETE /api/enterprise/hr/archive-drafts/:id'),

  parseHrEmployeeArchiveDocument: operation('POST /api/enterprise/hr/archive-reading/document'),
  parseHrEmployeeArchiveText: operation('POST /api/enterprise/hr/archive-reading/text'),
  parseHrEmployeeArchiveResumes: operation('POST /api/enterprise/hr/archive-reading/resumes'),
  parseHrEmployeeArchiveContracts: operation('POST /api/enterprise/hr/archive-reading/contracts'),

  listHrEmployeeTags: operation('GET /api/enterprise/hr/tags'),
  createHrEmployeeTag: operation('POST /api/enterprise/hr/tags'),
  updateHrEmployeeTag: operation('PUT /api/enterprise/hr/tags/:id'),
  deleteHrEmployeeTag: operation('DELETE /api/enterprise/hr/tags/:id'),

  listHrEmployeeLifecycleTasks: operation('GET /api/enterprise/hr/lifecycle-tasks'),
  ignoreHrEmployeeLifecycleTask: operation('POST /api/enterprise/hr/lifecycle-tasks/:id/ignore'),
  getHrEmployeeLifecyclePendingCount: operation('GET /api/enterprise/hr/lifecycle-tasks/pending-count'),
};
