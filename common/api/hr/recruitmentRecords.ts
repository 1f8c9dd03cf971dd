/**
 * Declares the records, request fields and label tables of HR recruitment, from a job posting
 * through résumé intake and interviews to an offer sent by mail. Ids join the records: a
 * candidate's `jobId` points at a job, and a progress row's `candidateId` at a candidate. The
 * `Fields` interfaces leave out the id, which the full records or a request path supply
 * separately. The two functions check the sizes of an offer's attachments and the shape of a mail
 * address; both are pure and touch no shared state.
 */
export type HrPostingStatus = 'recruiting' | 'off_shelf';

/**
 * Keys are typed as plain strings, so the compiler accepts a code that is not listed. Such a
 * lookup gives undefined at run time, and a null requirement has no entry either.
 */
export const hrExperienceLabels: Record<string, string> = {
  none: '不限',
  within_1: '1 年以内',
  one_to_three: '1-3 年',
  three_to_five: '3-5 年',
  five_to_ten: '5-10 年',
  over_ten: '10 年以上',
};

export const hrEducationLabels: Record<string, string> = {
  none: '不限',
  secondary: '中专 / 高中',
  associate: '大专',
  bachelor: '本科',
  master: '硕士',
  doctor: '博士',
};

export interface HrRecruitmentJobFields {
  title: string;
  postingStatus: HrPostingStatus;
  hiringDepartmentId?: string;
  recruiterArchiveId: string | null;
  /**
   * Held beside the archive id, not derived from it. Each of the two can be null on its own, so
   * neither can be inferred from the other.
   */
  recruiterNameSnapshot: string | null;
  headcount: number;
  workLocation: string | null;
  /** A Beijing date; without one the job is open-ended. */
  deadline: string | null;
  /** In thousands of yuan. */
  salaryMinK: number | null;
  /**
   * Nullable independently of the minimum, so a range can have only one end. The type does not
   * enforce that the minimum is the smaller number.
   */
  salaryMaxK: number | null;
  experienceRequirement: string | null;
  ageMin: number | null;
  ageMax: number | null;
  educationRequirement: string | null;
  jobDescription: string;
  specialRequirements: string | null;
}

export interface HrRecruitmentJob extends HrRecruitmentJobFields {
  id: string;
  hiringDepartmentName: string;
}

/** What the AI writes a job description from. */
export interface HrJobOutline {
  title: string;
  workLocation: string;
  /**
   * Not nullable, unlike the same field of a job, so a job without a salary range does not fit
   * this type as it stands.
   */
  salaryMinK: number;
  salaryMaxK: number;
  experienceRequirement: string;
  educationRequirement: string;
}

export type HrResumeStatus = 'pending_screening' | 'passed' | 'rejected';
export type HrParseStatus = 'succeeded' | 'failed';
export type HrInterviewResult = 'pending' | 'passed' | 'rejected';

export interface HrCandidateProfile {
  candidateName: string;
  email: string;
  phone: string;
  /**
   * Null when the candidate is not tied to a job. The full candidate record still has a
   * `jobTitle`, because that field is a required string.
   */
  jobId: string | null;
  source: string;
}

export interface HrRecruitmentCandidate extends HrCandidateProfile {
  id: string;
  avatarUrl: string;
  jobTitle: string;
  /**
   * Separate from `parseStatus`: the types allow a résumé whose parsing failed to be in any
   * screening state.
   */
  resumeStatus: HrResumeStatus;
  parseStatus: HrParseStatus;
  deliveryMethod: 'upload' | 'email_return';
  submittedAt: string;
  note: string;
  /**
   * The outcome is called `interviewStatus` here but `resultStatus` in `HrInterviewFields`, so
   * copying an entry from one shape to the other needs a rename.
   */
  interviews: (Pick<HrRecruitmentInterview, 'id' | 'stageName' | 'scheduledAt' | 'interviewerId' | 'interviewerName'> & {
    interviewStatus: HrInterviewResult;
  })[];
}

export interface HrCandidateEvent {
  id: string;
  title: string;
  occurredAt: string;
  actorName?: string;
  actorId?: string;
  description?: string;
}

/**
 * The résumé file name and the events exist only on this shape; code that holds a plain
 * `HrRecruitmentCandidate` cannot read them.
 */
export interface HrRecruitmentCandidateDetail extends HrRecruitmentCandidate {
  resumeFileName: string;
  events: HrCandidateEvent[];
}

export interface HrUploadedResume {
  jobId: string | null;
  source: string;
  resumeFileName: string;
  resumeFileUrl: string;
  resumeMimeType: string;
}

/**
 * Narrow on `kind` before reading `pageCount`, since the `word` variant has none.
 */
export type ResumePreviewManifest = { kind: 'pdf'; pageCount: number } | { kind: 'word' };

export type HrReviewStatus = 'pending' | 'rejected' | 'accepted';

export interface HrEmailResumeMailbox {
  id: string;
  name: string;
  emailAddress: string;
  pendingCount: number;
}

/** One résumé that was attached to a mail. */
export interface HrRecruitmentEmailResume {
  id: string;
  candidateName: string;
  candidatePhone: string;
  candidateEmail: string;
  candidateYears: string;
  candidateSkills: string;
  appliedPosition: string;
  subject: string;
  fromAddress: string;
  receivedAt: string;
  createdAt: string;
  attachmentName: string;
  selectedJobName: string;
  parseStatus: HrParseStatus;
  parseError: string;
  reviewStatus: HrReviewStatus;
}

/**
 * Covers invitation, interview and offer in one value, so it is not interchangeable with
 * `HrInterviewResult`, which belongs to a single interview.
 */
export type HrCandidateStatus =
  'pending_invitation' | 'invited_pending_interview' | 'interview_passed' | 'interview_rejected' | 'offer_sent';

export interface HrInterviewFields {
  /** Beijing time, YYYY-MM-DD HH:mm:00. */
  scheduledAt: string;
  /** An employee archive. */
  interviewerId: string;
  stageName: string;
  resultStatus: HrInterviewResult;
  conclusion?: string;
}

export interface HrRecruitmentInterview extends HrInterviewFields {
  id: string;
  interviewerName: string;
}

/** One row of the progress board. */
export interface HrRecruitmentProgress {
  id: string;
  candidateId: string;
  candidateName: string;
  candidatePhone: string;
  candidateEmail: string;
  jobName: string;
  candidateStatus: HrCandidateStatus;
  interviewScheduledAt: string;
  interviews: HrRecruitmentInterview[];
}

export interface HrOfferAttachment {
  fileName: string;
  fileUrl: string;
  mimeType: string;
  fileSize: number;
}

export interface HrRecruitmentOfferRequest {
  mailboxId: string;
  templateId: string;
  recipientEmail: string;
  subject: string;
  contentHtml: string;
  attachments: HrOfferAttachment[];
}

/** The validation message if these files cannot be attached to one offer. */
export function offerAttachmentsProblem(sizes: number[]): string | undefined {
  // The count is tested first, so six tiny files report the count and not the size. The 5 in the
  // message is literal text and has to change together with `maxOfferAttachments`.
  if (sizes.length > maxOfferAttachments) return '邮件附件最多上传 5 个';
  // The limit is 20 × 1024 × 1024 = 20971520, so sizes must be given in bytes. The comparison is
  // strict: a total of exactly 20971520 passes, one more byte does not. An empty list sums to 0
  // and passes.
  return sizes.reduce((sum, size) => sum + size, 0) > 20 * 1024 * 1024 ? '邮件附件总大小不能超过 20MB' : undefined;
}
/**
 * Declared below the function that reads it, which works because the function body runs only when
 * called, after this line has been evaluated.
 */
export const maxOfferAttachments = 5;

/** One plain address, without a display name or a second recipient. */
export const isMailAddress = (text: string): boolean => /^[^\s@<>,;"]+@[^\s@<>,;".]+(\.[^\s@<>,;".]+)+$/.test(text);

/** A mailbox as the server returns it, never with its authorisation code. */
export interface HrRecruitmentMailbox {
  id: string;
  name: string;
  emailAddress: string;
  description: string;
  smtpHost: string;
  smtpPort: number;
  imapHost: string;
  imapPort: number;
  encryptionType: 'none' | 'ssl' | 'tls';
}

export interface HrMailboxFields extends Omit<HrRecruitmentMailbox, 'id'> {
  /** The authorisation code. For an existing mailbox, blank keeps the stored code. */
  credential?: string;
}

/**
 * The two protocols report separately, so `smtp` can succeed while `imap` fails; check both before
 * treating a mailbox as working.
 */
export type HrMailboxTest = Record<'smtp' | 'imap', { status: 'success' | 'failed'; message: string }>;

export interface HrOfferTemplate {
  id: string;
  title: string;
  contentHtml: string;
}
