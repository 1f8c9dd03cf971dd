import { operation, type PageQuery, trimmed } from '../contract';

interface ProgressQuery extends PageQuery {
  keyword?: string;
  candidateStatus?: string;
  jobId?: string;
  unassigned?: boolean;
}

/** One page of a PDF résumé as a picture, or the whole Word document. */
export type PreviewTarget = { page: number } | 'document';

const previewPart = (id: string, target: PreviewTarget) => ({
  path: { id },
  query: target === 'document' ? { part: 'document' } : { page: target.page },
});

export const recruitmentTable = {
  listHrRecruitmentJobs: operation('GET /api/enterprise/hr/recruitment/jobs'),
  getHrRecruitmentJob: operation('GET /api/enterprise/hr/recruitment/jobs/:id'),
  createHrRecruitmentJob: operation('POST /api/enterprise/hr/recruitment/jobs'),
  updateHrRecruitmentJob: operation('PUT /api/enterprise/hr/recruitment/jobs/:id'),
  deleteHrRecruitmentJob: operation('DELETE /api/enterprise/hr/recruitment/jobs/:id'),
  setHrRecruitmentJobPostingStatus: operation(
    'PATCH /api/enterprise/hr/recruitment/jobs/:id/posting-status',
    (id: string, postingStatus: 'recruiting' | 'off_shelf') => ({ path: { id }, body: { postingStatus } }),
  ),
  generateHrRecruitmentJobDescription: operation('POST /api/enterprise/hr/recruitment/job-description'),

  listHrRecruitmentCandidates: operation('GET /api/enterprise/hr/recruitment/candidates'),
  getHrRecruitmentCandidate: operation('GET /api/enterprise/hr/recruitment/candidates/:id'),
  createHrRecruitmentCandidate: operation('POST /api/enterprise/hr/recruitment/candidates'),
  updateHrRecruitmentCandidateProfile: operation('PATCH /api/enterprise/hr/recruitment/candidates/:id/profile'),
  reparseHrRecruitmentCandidate: operation('POST /api/enterprise/hr/recruitment/candidates/:id/reparse'),
  passHrRecruitmentCandidateScreening: operation('POST /api/enterprise/hr/recruitment/candidates/:id/pass'),
  rejectHrRecruitmentCandidateScreening: operation('POST /api/enterprise/hr/recruitment/candidates/:id/reject'),
  getHrRecruitmentResumePreviewManifest: operation('GET /api/enterprise/hr/recruitment/candidates/:id/resume/preview'),
  getHrRecruitmentResumePreviewBlob: operation(
    'GET /api/enterprise/hr/recruitment/candidates/:id/resume/preview/content',
    previewPart,
  ).returnsFile(),
  downloadHrRecruitmentResume: operation('GET /api/enterprise/hr/recruitment/candidates/:id/resume').takes<undefined>().returnsFile(),

  listHrRecruitmentEmailResumeMailboxes: operation('GET /api/enterprise/hr/recruitment/email-resume-mailboxes'),
  listHrRecruitmentEmailResumes: operation('GET /api/enterprise/hr/recruitment/email-resumes'),
  syncHrRecruitmentEmailResumes: operation('POST /api/enterprise/hr/recruitment/email-resumes/sync'),
  acceptHrRecruitmentEmailResume: operation('POST /api/enterprise/hr/recruitment/email-resumes/:id/accept'),
  rejectHrRecruitmentEmailResume: operation('POST /api/enterprise/hr/recruitment/email-resumes/:id/reject'),
  reparseHrRecruitmentEmailResume: operation('POST /api/enterprise/hr/recruitment/email-resumes/:id/reparse'),
  getHrRecruitmentEmailResumePreviewManifest: operation('GET /api/enterprise/hr/recruitment/email-resumes/:id/preview'),
  getHrRecruitmentEmailResumePreviewBlob: operation(
    'GET /api/enterprise/hr/recruitment/email-resumes/:id/preview/content',
    previewPart,
  ).returnsFile(),
  downloadHrRecruitmentEmailResume: operation('GET /api/enterprise/hr/recruitment/email-resumes/:id/file').takes<undefined>().returnsFile(),

  listHrRecruitmentProgress: operation(
    'GET /api/enterprise/hr/recruitment/progress',
    ({ keyword, candidateStatus, jobId, unassigned, page, pageSize }: ProgressQuery = {}) => ({
      query: { keyword: trimmed(keyword), candidateStatus, jobId, unassigned: unassigned ? 'true' : undefined, page, pageSize },
    }),
  ),
  inviteHrRecruitmentProgressCandidate: operation(
    'POST /api/enterprise/hr/recruitment/progress/:progressId/invite',
    (progressId: string, scheduledAt: string) => ({ path: { progressId }, body: { scheduledAt } }),
  ),
  createHrRecruitmentProgressInterview: operation('POST /api/enterprise/hr/recruitment/progress/:progressId/interviews'),
  updateHrRecruitmentProgressInterview: operation('PUT /api/enterprise/hr/recruitment/progress/:progressId/interviews/:interviewId'),
  updateHrRecruitmentProgressStatus: operation(
    'PATCH /api/enterprise/hr/recruitment/progress/:progressId/status',
    (progressId: string, status: string) => ({ path: { progressId }, body: { status } }),
  ),
  updateHrRecruitmentProgressCandidateProfile: operation('PATCH /api/enterprise/hr/recruitment/progress/candidates/:candidateId/profile'),
  sendHrRecruitmentOffer: operation('POST /api/enterprise/hr/recruitment/progress/:progressId/offer'),

  listHrRecruitmentMailboxes: operation('GET /api/enterprise/hr/recruitment/mailboxes'),
  createHrRecruitmentMailbox: operation('POST /api/enterprise/hr/recruitment/mailboxes'),
  updateHrRecruitmentMailbox: operation('PUT /api/enterprise/hr/recruitment/mailboxes/:id'),
  deleteHrRecruitmentMailbox: operation('DELETE /api/enterprise/hr/recruitment/mailboxes/:id'),
  testHrRecruitmentMailboxDraft: operation('POST /api/enterprise/hr/recruitment/mailboxes/test'),
  listHrOfferTemplates: operation('GET /api/enterprise/hr/recruitment/offer-templates'),
  createHrOfferTemplate: operation('POST /api/enterprise/hr/recruitment/offer-templates'),
  updateHrOfferTemplate: operation('PUT /api/enterprise/hr/recruitment/offer-templates/:id'),
  deleteHrOfferTemplate: operation('DELETE /api/enterprise/hr/recruitment/offer-templates/:id'),
};
