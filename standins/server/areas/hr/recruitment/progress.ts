/*
 * Takes a candidate from invitation through interviews to an offer. Progress has no list of its
 * own: it hangs on the stored candidate, and a row for the board is put together from both. Each
 * step on a row goes through one gate that checks the caller, finds the row and compares its state
 * with the states the step accepts. The step then checks its input, changes the found object in
 * place and records an entry on the candidate's timeline.
 */
import { randomUUID } from 'node:crypto';
import {
  type HrCandidateStatus,
  type HrInterviewFields,
  type HrRecruitmentOfferRequest,
  type HrRecruitmentProgress,
  isMailAddress,
  offerAttachmentsProblem,
  recruitmentTable,
} from '../../../../../common/api/hr';
import { company, type Team } from '../../../company';
import { type Call, Refusal, type ServerKit } from '../../../kit';
import { matches, pageOf } from '../../../paging';
import { readStored } from '../../../storage';
import { changeProfile } from './candidates';
import { createOutbox } from './outbox';
import type { Progress, RecruitmentStore, StoredCandidate } from './store';

/**
 * Joins progress with the candidate's contact data. The candidate's own id goes out as
 * candidateId, while id remains that of the progress. A candidate whose job no longer exists gets
 * an empty job name.
 */
function toRow(store: RecruitmentStore, team: Team, candidate: StoredCandidate, progress: Progress): HrRecruitmentProgress {
  const { id: candidateId, candidateName, phone: candidatePhone, email: candidateEmail } = candidate;
  return { ...progress, candidateId, candidateName, candidatePhone, candidateEmail, jobName: store.jobOf(team, candidate)?.title ?? '' };
}

/** The requested row of the board, if its state allows the step. */
function stepOf(store: RecruitmentStore, call: Pick<Call, 'token' | 'params'>, ...allowed: HrCandidateStatus[]) {
  const caller = store.manager(call);
  // The search covers only the caller's team, so the id of another team's row ends in the same 404
  // as an unknown one.
  const candidate = store.candidates.all(caller.team).find(entry => entry.progress?.id === call.params.progressId);
  const progress = candidate?.progress;
  if (!progress) throw new Refusal(404, '招聘进展不存在', 'NOT_FOUND');
  // A row in the wrong state gives 409 and not 400: the request may be well formed, but the board
  // it was made from is out of date.
  if (!allowed.includes(progress.candidateStatus)) throw new Refusal(409, '候选人状态已变化，请刷新后重试', 'INVALID_STATUS');
  // Binds candidate and caller, so a step has to supply only the title and an optional
  // description.
  const record = (title: string, description?: string) => store.record(candidate, caller, title, description);
  return { team: caller.team, candidate, progress, record };
}

export function serveProgress(kit: ServerKit, store: RecruitmentStore) {
  const send = createOutbox(kit);
  kit.serve(recruitmentTable, {
    listHrRecruitmentProgress(call) {
      const { team } = store.reader(call);
      const { keyword, candidateStatus, jobId, unassigned } = call.filters;
      // With unassigned set, jobId is ignored and the rows kept are those whose job cannot be
      // found, including jobs deleted since. Candidates without progress drop out in the flatMap,
      // before the status and keyword filters read the row.
      const found = store.candidates
        .all(team)
        .filter(candidate => (unassigned ? !store.jobOf(team, candidate) : !jobId || candidate.jobId === jobId))
        .flatMap(candidate => (candidate.progress ? [toRow(store, team, candidate, candidate.progress)] : []))
        .filter(row => !candidateStatus || row.candidateStatus === candidateStatus)
        .filter(row => matches(keyword, row.candidateName, row.candidatePhone, row.candidateEmail));
      const { items, total } = pageOf(found, call);
      return { items, total };
    },
    inviteHrRecruitmentProgressCandidate(call) {
      // An invitation whose response was lost may be sent again.
      const { progress, record } = stepOf(store, call, 'pending_invitation', 'invited_pending_interview');
      const time = checkedTime(call.body?.scheduledAt);
      // The same time again changes nothing and adds no second timeline entry. A different time
      // moves the appointment and is recorded as another invitation.
      if (progress.interviewScheduledAt === time) return {};
      Object.assign(progress, { candidateStatus: 'invited_pending_interview', interviewScheduledAt: time });
      // Cuts off the seconds: 2030-01-02 09:30:00 is recorded as 2030-01-02 09:30.
      record('邀约面试', `面试时间：${time.slice(0, 16)}`);
      return {};
    },
    createHrRecruitmentProgressInterview(call) {
      const { team, progress, record } = stepOf(store, call, 'invited_pending_interview');
      // The check throws before the push, so a refused round leaves the list as it was.
      const interview = { id: randomUUID(), ...checkedRound(kit, team, call.body) };
      progress.interviews.push(interview);
      record('添加面试', interview.stageName);
      return { interview };
    },
    updateHrRecruitmentProgressInterview(call) {
      const { team, progress, record } = stepOf(store, call, 'invited_pending_interview');
      const interview = progress.interviews.find(round => round.id === call.params.interviewId);
      if (!interview) throw new Refusal(404, '面试轮次不存在', 'NOT_FOUND');
      // The checked fields carry no id, so the round keeps its own and stays reachable under it.
      Object.assign(interview, checkedRound(kit, team, call.body));
      record('更新面试', interview.stageName);
      return { interview };
    },
    updateHrRecruitmentProgressStatus(call) {
      const status = call.body?.status;
      // The requested status also counts as an allowed current state, which lets a repeated
      // request through to the early return below. A row already at interview_passed accepts
      // interview_passed again, but a switch to interview_rejected gives 409. The value itself is
      // checked only afterwards.
      const { progress, record } = stepOf(store, call, 'invited_pending_interview', status);
      if (status !== 'interview_passed' && status !== 'interview_rejected') throw new Refusal(400, '候选人状态无效', 'INVALID_STATUS');
      if (progress.candidateStatus === status) return {};
      progress.candidateStatus = status;
      record(status === 'interview_passed' ? '面试通过' : '面试淘汰');
      return {};
    },
    updateHrRecruitmentProgressCandidateProfile(call) {
      const caller = store.manager(call);
      // Finds the candidate by its own id and not through the gate, so this edit does not depend
      // on the state of the progress.
      return changeProfile(store, caller, store.candidates.find(caller.team, call.params.candidateId), call.body);
    },
    sendHrRecruitmentOffer(call) {
      // offer_sent is accepted too, so an offer can be sent again.
      const { team, candidate, progress, record } = stepOf(store, call, 'interview_passed', 'offer_sent');
      // The sender is the address of the team's stored mailbox; the body only names which mailbox.
      const from = store.mailboxes.find(team, call.body?.mailboxId).emailAddress;
      const mail = checkedOffer(kit, call.body);
      // Mailbox, address, text and attachments have been checked by now. Sending earlier could put
      // a mail in the outbox for a request that is then refused.
      send({ from, ...mail });
      progress.candidateStatus = 'offer_sent';
      record('发送 Offer', `收件邮箱：${mail.to}`);
      return { progress: toRow(store, team, candidate, progress) };
    },
  });
}

/**
 * Expects date and time separated by a space, with the seconds at 00. A missing time becomes an
 * empty string and is refused with the same message.
 */
function checkedTime(time = ''): string {
  if (!/^\d{4}-\d\d-\d\d \d\d:\d\d:00$/.test(time)) throw new Refusal(400, '请选择面试时间', 'FIELD_REQUIRED');
  return time;
}

/**
 * Builds a fresh object from the known fields only, so anything else in the body is left behind.
 * The interviewer must be an employee of the same team, and the name is taken from that employee
 * and stored with the round.
 */
function checkedRound(kit: ServerKit, team: Team, round?: HrInterviewFields) {
  const interviewer = company(kit).employees.find(({ id, teamId }) => id === round?.interviewerId && teamId === team.id);
  if (!round || !interviewer) throw new Refusal(400, '请选择面试官', 'FIELD_REQUIRED');
  const { stageName = '', resultStatus, conclusion = '' } = round;
  if (!stageName.trim()) throw new Refusal(400, '请输入面试标题', 'FIELD_REQUIRED');
  // Lengths are counted in UTF-16 units: a title of 80 passes, one of 81 is refused.
  if (stageName.length > 80 || conclusion.length > 5000) throw new Refusal(400, '面试标题或评价过长', 'FIELD_TOO_LONG');
  if (!['pending', 'passed', 'rejected'].includes(resultStatus)) throw new Refusal(400, '面试结论无效', 'INVALID_STATUS');
  const scheduledAt = checkedTime(round.scheduledAt);
  return { stageName, resultStatus, conclusion, scheduledAt, interviewerId: interviewer.id, interviewerName: interviewer.realName };
}

function checkedOffer(
  kit: ServerKit,
  { recipientEmail = '', subject = '', contentHtml = '', attachments = [] }: HrRecruitmentOfferRequest,
) {
  if (!isMailAddress(recipientEmail)) throw new Refusal(400, '请输入正确的邮箱地址', 'INVALID_EMAIL');
  if (!subject.trim() || !contentHtml.trim()) throw new Refusal(400, '请填写邮件主题和正文', 'FIELD_REQUIRED');
  // Sizes come from the stored files and not from the request, so a client cannot understate them.
  const problem = offerAttachmentsProblem(attachments.map(file => readStored(kit, file.fileUrl).size));
  if (problem) throw new Refusal(400, problem, 'INVALID_ATTACHMENTS');
  // A line break in a subject would start another mail header.
  return {
    to: recipientEmail,
    subject: subject.replace(/[\r\n]+/g, ' '),
    contentHtml,
    attachmentNames: attachments.map(file => file.fileName),
  };
}
