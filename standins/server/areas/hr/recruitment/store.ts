import { randomUUID } from 'node:crypto';
import type {
  HrCandidateEvent,
  HrOfferTemplate,
  HrRecruitmentCandidateDetail,
  HrRecruitmentEmailResume,
  HrRecruitmentJobFields,
  HrRecruitmentMailbox,
  HrRecruitmentProgress,
} from '../../../../../common/api/hr';
import type { Caller } from '../../../company';
import type { Call, ServerKit } from '../../../kit';
import { teamRecords } from '../../../teamRecords';
import { hrAccess } from '../access';
import { seedCandidates, seedJobs, seedMailboxes, seedMails, seedTemplates } from './seed';

export type StoredJob = HrRecruitmentJobFields & { id: string };
export type Progress = Pick<HrRecruitmentProgress, 'id' | 'candidateStatus' | 'interviewScheduledAt' | 'interviews'>;

export interface StoredCandidate extends Omit<HrRecruitmentCandidateDetail, 'jobTitle' | 'interviews'> {
  resumeFileUrl: string;
  /** Set once the résumé has passed screening. */
  progress?: Progress;
}

export interface StoredMail extends HrRecruitmentEmailResume {
  mailboxId: string;
  fileUrl: string;
  /** False until the next sync fetches the mail from its mailbox. */
  synced: boolean;
  /** Accepting it updated a known candidate. */
  duplicate?: boolean;
}

/** The records of recruitment. Its menu lets a member read them; only managers change them. */
export function recruitmentStore(kit: ServerKit) {
  const access = hrAccess(kit);
  const jobs = teamRecords<StoredJob>(kit, 'hr-jobs', '岗位', { seed: seedJobs });
  return {
    reader: (call: Pick<Call, 'token'>) => access.enter(call, 'recruitment'),
    manager: access.manage,
    jobs,
    candidates: teamRecords<StoredCandidate>(kit, 'hr-candidates', '候选人', { seed: () => seedCandidates(kit) }),
    mails: teamRecords<StoredMail>(kit, 'hr-email-resumes', '邮箱简历', { seed: () => seedMails(kit) }),
    mailboxes: teamRecords<HrRecruitmentMailbox>(kit, 'hr-mailboxes', '邮箱配置', { seed: seedMailboxes }),
    templates: teamRecords<HrOfferTemplate>(kit, 'hr-offer-templates', 'Offer 模板', { seed: seedTemplates }),

    /** A candidate whose job was deleted has none. */
    jobOf: (team: { id: string }, { jobId }: StoredCandidate) => jobs.all(team).find(job => job.id === jobId),

    /** Adds a line to the candidate's timeline, and saves what was changed on the candidate. */
    record(candidate: StoredCandidate, { user, member }: Caller, title: string, description?: string) {
      const event: HrCandidateEvent = { id: randomUUID(), title, description, occurredAt: new Date().toISOString() };
      candidate.events.unshift({ ...event, actorName: member.displayName, actorId: user.id });
      kit.records.save();
    },
  };
}
export type RecruitmentStore = ReturnType<typeof recruitmentStore>;
