/*
 * Declares the recruitment calls, from the job posting to the offer. Candidates come in as
 * uploaded files or as résumés received by mail, which are accepted or rejected in their own list.
 * Candidates are passed or rejected at screening, and a progress entry then carries the
 * invitation, the interviews, their outcome and the offer. Mailboxes and offer templates have
 * their own calls, and a mailbox can be tested from fields that are not saved yet. The record
 * shapes are imported; the small functions here lay arguments out as path, query and body.
 */
import { type ItemPage, operation, type PageQuery, trimmed } from '../contract';
import type {
  HrCandidateProfile,
  HrEmailResumeMailbox,
  HrInterviewFields,
  HrJobOutline,
  HrMailboxFields,
  HrMailboxTest,
  HrOfferTemplate,
  HrPostingStatus,
  HrRecruitmentCandidate,
  HrRecruitmentCandidateDetail,
  HrRecruitmentEmailResume,
  HrRecruitmentInterview,
  HrRecruitmentJob,
  HrRecruitmentJobFields,
  HrRecruitmentMailbox,
  HrRecruitmentOfferRequest,
  HrRecruitmentProgress,
  HrReviewStatus,
  HrUploadedResume,
  ResumePreviewManifest,
} from './recruitmentRecords';

/**
 * The filters of the progress list. None is required, and the parameter of the call defaults to an
 * empty object, so it can be made without an argument.
 */
interface ProgressQuery extends PageQuery {
  /**
   * The one filter that goes through `trimmed`; the status and the job id are sent as given.
   */
  keyword?: string;
  /**
   * A plain string, so the compiler does not catch a misspelt status here, whereas the call that
   * sets a status accepts just two literal values.
   */
  candidateStatus?: string;
  /**
   * Independent of `unassigned` in the type. If a caller sets both, both are sent, so code that
   * switches to unassigned candidates should clear the job itself.
   */
  jobId?: string;
  /**
   * Sent as the text `true` or left undefined. False and undefined therefore mean the same, no
   * filter: `{ unassigned: false, page: 1 }` asks for the first page of all candidates and not for
   * those who have a job.
   */
  unassigned?: boolean;
}

/** One page of a PDF résumé as a picture, or the whole Word document. */
export type PreviewTarget = { page: number } | 'document';

/**
 * Shared by the previews of candidates' résumés and of mail résumés, so both content routes get
 * the same query. For the id `7`, the target `{ page: 2 }` gives the query `page` 2 without a
 * `part`, while `document` gives `part` without a page. Comparing with the string first is what
 * lets the compiler accept `target.page` in the other branch. The page number is passed on as
 * given, with no range check and no shift between counting from zero and from one, so the caller
 * must use the numbering the server expects.
 */
const previewPart = (id: string, target: PreviewTarget) => ({
  path: { id },
  query: target === 'document' ? { part: 'document' } : { page: target.page },
});

/**
 * Each POST here states `keyed` or `unkeyed`, and a new one should make the same choice. Creating
 * records, inviting, accepting a mail résumé and sending an offer are keyed; screening, rejecting,
 * reparsing, syncing, testing a mailbox and generating a description are not. Where a function
 * builds the `path`, its property names match the placeholders of the route, such as `progressId`,
 * so rename both together. Updating an interview needs two ids, that of the progress entry and its
 * own. Accepting a mail résumé answers with `duplicate`, so look at that flag before reporting a
 * new candidate.
 */
export const recruitmentTable = {
  listHrRecruitmentJobs: operation('GET /api/enterprise/hr/recruitment/jobs')
    .takes<{ postingStatus?: HrPostingStatus; query?: string }>()
    .returns<{ jobs: HrRecruitmentJob[] }>(),
  getHrRecruitmentJob: operation('GET /api/enterprise/hr/recruitment/jobs/:id').takes<undefined>().returns<{ job: HrRecruitmentJob }>(),
  createHrRecruitmentJob: operation('POST /api/enterprise/hr/recruitment/jobs')
    .takes<HrRecruitmentJobFields>()
    .keyed()
    .returns<{ job: HrRecruitmentJob }>(),
  updateHrRecruitmentJob: operation('PUT /api/enterprise/hr/recruitment/jobs/:id')
    .takes<HrRecruitmentJobFields>()
    .returns<{ job: HrRecruitmentJob }>(),
  deleteHrRecruitmentJob: operation('DELETE /api/enterprise/hr/recruitment/jobs/:id').takes<undefined>().returns<object>(),
  setHrRecruitmentJobPostingStatus: operation(
    'PATCH /api/enterprise/hr/recruitment/jobs/:id/posting-status',
    (id: string, postingStatus: HrPostingStatus) => ({ path: { id }, body: { postingStatus } }),
  ).returns<object>(),
  generateHrRecruitmentJobDescription: operation('POST /api/enterprise/hr/recruitment/job-description')
    .takes<HrJobOutline>()
    .unkeyed()
    .returns<{ jobDescription: string }>(),

  listHrRecruitmentCandidates: operation('GET /api/enterprise/hr/recruitment/candidates')
    .takes<PageQuery & { keyword?: string; resumeStatus?: string; jobId?: string }>()
    .returns<ItemPage<HrRecruitmentCandidate>>(),
  getHrRecruitmentCandidate: operation('GET /api/enterprise/hr/recruitment/candidates/:id')
    .takes<undefined>()
    .returns<{ candidate: HrRecruitmentCandidateDetail }>(),
  /** Each uploaded file creates one candidate; sending it again sets that candidate's job and source. */
  createHrRecruitmentCandidate: operation('POST /api/enterprise/hr/recruitment/candidates')
    .takes<HrUploadedResume>()
    .keyed()
    .returns<{ candidate: HrRecruitmentCandidate }>(),
  updateHrRecruitmentCandidateProfile: operation('PATCH /api/enterprise/hr/recruitment/candidates/:id/profile')
    .takes<HrCandidateProfile>()
    .returns<object>(),
  reparseHrRecruitmentCandidate: operation('POST /api/enterprise/hr/recruitment/candidates/:id/reparse')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  passHrRecruitmentCandidateScreening: operation('POST /api/enterprise/hr/recruitment/candidates/:id/pass')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  rejectHrRecruitmentCandidateScreening: operation('POST /api/enterprise/hr/recruitment/candidates/:id/reject')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  getHrRecruitmentResumePreviewManifest: operation('GET /api/enterprise/hr/recruitment/candidates/:id/resume/preview')
    .takes<undefined>()
    .returns<ResumePreviewManifest>(),
  getHrRecruitmentResumePreviewBlob: operation(
    'GET /api/enterprise/hr/recruitment/candidates/:id/resume/preview/content',
    previewPart,
  ).returnsFile(),
  downloadHrRecruitmentResume: operation('GET /api/enterprise/hr/recruitment/candidates/:id/resume').takes<undefined>().returnsFile(),

  listHrRecruitmentEmailResumeMailboxes: operation('GET /api/enterprise/hr/recruitment/email-resume-mailboxes')
    .takes<undefined>()
    .returns<{ mailboxes: HrEmailResumeMailbox[] }>(),
  listHrRecruitmentEmailResumes: operation('GET /api/enterprise/hr/recruitment/email-resumes')
    .takes<PageQuery & { mailboxId: string; reviewStatus: HrReviewStatus; keyword?: string }>()
    .returns<ItemPage<HrRecruitmentEmailResume> & { counts: Record<HrReviewStatus, number> }>(),
  syncHrRecruitmentEmailResumes: operation('POST /api/enterprise/hr/recruitment/email-resumes/sync')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  acceptHrRecruitmentEmailResume: operation('POST /api/enterprise/hr/recruitment/email-resumes/:id/accept')
    .takes<undefined>()
    .keyed()
    .returns<{ duplicate: boolean }>(),
  rejectHrRecruitmentEmailResume: operation('POST /api/enterprise/hr/recruitment/email-resumes/:id/reject')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  reparseHrRecruitmentEmailResume: operation('POST /api/enterprise/hr/recruitment/email-resumes/:id/reparse')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  getHrRecruitmentEmailResumePreviewManifest: operation('GET /api/enterprise/hr/recruitment/email-resumes/:id/preview')
    .takes<undefined>()
    .returns<ResumePreviewManifest>(),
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
  ).returns<ItemPage<HrRecruitmentProgress>>(),
  inviteHrRecruitmentProgressCandidate: operation(
    'POST /api/enterprise/hr/recruitment/progress/:progressId/invite',
    (progressId: string, scheduledAt: string) => ({ path: { progressId }, body: { scheduledAt } }),
  )
    .keyed()
    .returns<object>(),
  createHrRecruitmentProgressInterview: operation('POST /api/enterprise/hr/recruitment/progress/:progressId/interviews')
    .takes<HrInterviewFields>()
    .keyed()
    .returns<{ interview: HrRecruitmentInterview }>(),
  updateHrRecruitmentProgressInterview: operation('PUT /api/enterprise/hr/recruitment/progress/:progressId/interviews/:interviewId')
    .takes<HrInterviewFields>()
    .returns<{ interview: HrRecruitmentInterview }>(),
  updateHrRecruitmentProgressStatus: operation(
    'PATCH /api/enterprise/hr/recruitment/progress/:progressId/status',
    (progressId: string, status: 'interview_passed' | 'interview_rejected') => ({ path: { progressId }, body: { status } }),
  ).returns<object>(),
  updateHrRecruitmentProgressCandidateProfile: operation('PATCH /api/enterprise/hr/recruitment/progress/candidates/:candidateId/profile')
    .takes<HrCandidateProfile>()
    .returns<object>(),
  sendHrRecruitmentOffer: operation('POST /api/enterprise/hr/recruitment/progress/:progressId/offer')
    .takes<HrRecruitmentOfferRequest>()
    .keyed()
    .returns<{ progress: HrRecruitmentProgress }>(),

  listHrRecruitmentMailboxes: operation('GET /api/enterprise/hr/recruitment/mailboxes')
    .takes<undefined>()
    .returns<{ mailboxes: HrRecruitmentMailbox[] }>(),
  createHrRecruitmentMailbox: operation('POST /api/enterprise/hr/recruitment/mailboxes')
    .takes<HrMailboxFields>()
    .keyed()
    .returns<{ mailbox: HrRecruitmentMailbox }>(),
  updateHrRecruitmentMailbox: operation('PUT /api/enterprise/hr/recruitment/mailboxes/:id')
    .takes<HrMailboxFields>()
    .returns<{ mailbox: HrRecruitmentMailbox }>(),
  deleteHrRecruitmentMailbox: operation('DELETE /api/enterprise/hr/recruitment/mailboxes/:id').takes<undefined>().returns<object>(),
  testHrRecruitmentMailboxDraft: operation('POST /api/enterprise/hr/recruitment/mailboxes/test')
    .takes<HrMailboxFields & { id?: string }>()
    .unkeyed()
    .returns<HrMailboxTest>(),
  listHrOfferTemplates: operation('GET /api/enterprise/hr/recruitment/offer-templates')
    .takes<undefined>()
    .returns<{ templates: HrOfferTemplate[] }>(),
  createHrOfferTemplate: operation('POST /api/enterprise/hr/recruitment/offer-templates')
    .takes<Omit<HrOfferTemplate, 'id'>>()
    .keyed()
    .returns<{ template: HrOfferTemplate }>(),
  updateHrOfferTemplate: operation('PUT /api/enterprise/hr/recruitment/offer-templates/:id')
    .takes<Omit<HrOfferTemplate, 'id'>>()
    .returns<{ template: HrOfferTemplate }>(),
  deleteHrOfferTemplate: operation('DELETE /api/enterprise/hr/recruitment/offer-templates/:id').takes<undefined>().returns<object>(),
};
