/*
 * Serves the candidates of a team from the arrival of a résumé to the screening decision. An
 * upload or an accepted mail enters through addCandidate, and the changes made here are noted in
 * the candidate's history through store.record, except when the same file is uploaded again.
 * Passing the screening creates the progress record, and from then on the profile can no longer be
 * edited through this table. Readers may list, preview and download; changes ask for a manager
 * first.
 */
import { randomUUID } from 'node:crypto';
import { type HrCandidateProfile, type HrRecruitmentCandidate, isMailAddress, recruitmentTable } from '../../../../../common/api/hr';
import type { Caller, Team } from '../../../company';
import { type Call, Refusal, type ServerKit } from '../../../kit';
import { matches, pageOf } from '../../../paging';
import { readStored } from '../../../storage';
import { originalFile, previewContent, previewManifest, readResume, readResumeByRules } from './resumeFiles';
import type { RecruitmentStore, StoredCandidate } from './store';

/**
 * The profile as read from the résumé, plus where the file lies and how it came in.
 */
type Arrival = HrCandidateProfile & Pick<StoredCandidate, 'deliveryMethod' | 'resumeFileName' | 'resumeFileUrl'>;

export function addCandidate(store: RecruitmentStore, caller: Caller, arrival: Arrival): StoredCandidate {
  // A résumé in which no name was found is still stored, marked as failed, so that it can be
  // parsed again later.
  const candidate = store.candidates.add(caller.team, {
    ...arrival,
    avatarUrl: '',
    note: '',
    resumeStatus: 'pending_screening',
    parseStatus: arrival.candidateName ? 'succeeded' : 'failed',
    submittedAt: new Date().toISOString(),
    events: [],
  });
  store.record(candidate, caller, '收到简历', arrival.resumeFileName);
  return candidate;
}

/**
 * Replaces the profile as a whole: an omitted email, phone or job is cleared, whereas an omitted
 * source keeps its old value.
 */
export function changeProfile(store: RecruitmentStore, caller: Caller, candidate: StoredCandidate, profile?: HrCandidateProfile): object {
  const candidateName = profile?.candidateName?.trim();
  const email = profile?.email?.trim() ?? '';
  if (!profile || !candidateName) throw new Refusal(400, '请输入候选人姓名', 'FIELD_REQUIRED');
  if (email && !isMailAddress(email)) throw new Refusal(400, '请输入正确的邮箱地址', 'INVALID_EMAIL');
  // Looking the job up within the caller's team ties the stored id to one of that team's own jobs.
  const jobId = profile.jobId ? store.jobs.find(caller.team, profile.jobId).id : null;
  // Comes after the checks and the job lookup, so a refused change leaves the candidate untouched.
  Object.assign(candidate, { candidateName, email, jobId, phone: profile.phone?.trim() ?? '', source: profile.source || candidate.source });
  store.record(candidate, caller, '更新候选人信息');
  return {};
}

function toRow(store: RecruitmentStore, team: Team, candidate: StoredCandidate): HrRecruitmentCandidate {
  // Takes out what a list row should not carry. The detail call adds the file name and the events
  // back, but not the file's address.
  const { progress, events: _events, resumeFileName: _name, resumeFileUrl: _url, ...shown } = candidate;
  const job = store.jobOf(team, candidate);
  // jobId follows the job that was found, so a candidate whose job cannot be found shows null and
  // an empty title. Interview rounds lose their conclusion, and resultStatus is sent as
  // interviewStatus.
  return {
    ...shown,
    jobId: job?.id ?? null,
    jobTitle: job?.title ?? '',
    interviews: (progress?.interviews ?? []).map(({ resultStatus, conclusion: _conclusion, ...round }) => ({
      ...round,
      interviewStatus: resultStatus,
    })),
  };
}

export function serveCandidates(kit: ServerKit, store: RecruitmentStore) {
  const { candidates, reader, manager } = store;
  type Addressed = Pick<Call, 'token' | 'params'>;
  // Finds the candidate within the reader's team before it opens the file, so an id alone does not
  // lead to another team's résumé.
  const resumeOf = (call: Addressed) => readStored(kit, candidates.find(reader(call).team, call.params.id).resumeFileUrl);

  /** A repeated decision changes nothing; the opposite one is refused. */
  function screen(call: Addressed, resumeStatus: 'passed' | 'rejected') {
    const caller = manager(call);
    const candidate = candidates.find(caller.team, call.params.id);
    // Has to precede the status check, which would answer a repeated click with 409. Returning
    // here also keeps a second pass from replacing the progress and its interviews.
    if (candidate.resumeStatus === resumeStatus) return {};
    if (candidate.resumeStatus !== 'pending_screening') throw new Refusal(409, '该简历已完成筛选', 'INVALID_STATUS');
    candidate.resumeStatus = resumeStatus;
    if (resumeStatus === 'passed')
      candidate.progress = { id: randomUUID(), candidateStatus: 'pending_invitation', interviewScheduledAt: '', interviews: [] };
    store.record(candidate, caller, resumeStatus === 'passed' ? '简历筛选通过' : '简历已淘汰');
    return {};
  }

  kit.serve(recruitmentTable, {
    listHrRecruitmentCandidates(call) {
      const { team } = reader(call);
      const { keyword, resumeStatus, jobId } = call.filters;
      // Rows are built before filtering because the job title, which the keyword also searches,
      // exists only on the row.
      const found = candidates
        .all(team)
        .map(candidate => toRow(store, team, candidate))
        .filter(row => (!resumeStatus || row.resumeStatus === resumeStatus) && (!jobId || row.jobId === jobId))
        .filter(row => matches(keyword, row.candidateName, row.email, row.phone, row.jobTitle));
      const { items, total } = pageOf(found, call);
      return { items, total };
    },
    getHrRecruitmentCandidate(call) {
      const { team } = reader(call);
      const candidate = candidates.find(team, call.params.id);
      return { candidate: { ...toRow(store, team, candidate), resumeFileName: candidate.resumeFileName, events: candidate.events } };
    },
    createHrRecruitmentCandidate(call) {
      const caller = manager(call);
      const { jobId, source = 'other', resumeFileName, resumeFileUrl = '' } = call.body ?? {};
      const file = readStored(kit, resumeFileUrl);
      // Checks the name of the stored file, not the resumeFileName that the request supplies.
      if (!/\.(pdf|docx?)$/i.test(file.name)) throw new Refusal(400, '仅支持 PDF、DOC 或 DOCX 简历', 'INVALID_TYPE');
      // The upload is read by rules alone; readResume, which takes the call's signal, comes into
      // play when the résumé is parsed again.
      const { name, email, phone } = readResumeByRules(file);
      const profile = { candidateName: name, email, phone, source, jobId: jobId ? store.jobs.find(caller.team, jobId).id : null };
      const resume = { resumeFileName: resumeFileName || file.name, resumeFileUrl };
      // Uploading the same stored file again creates no second candidate. Just the job and the
      // source change, and the profile read earlier stays.
      const known = candidates.all(caller.team).find(other => other.resumeFileUrl === resumeFileUrl);
      const candidate = known
        ? candidates.change(caller.team, known.id, { jobId: profile.jobId, source })
        : addCandidate(store, caller, { ...profile, ...resume, deliveryMethod: 'upload' });
      return { candidate: toRow(store, caller.team, candidate) };
    },
    updateHrRecruitmentCandidateProfile(call) {
      const caller = manager(call);
      const candidate = candidates.find(caller.team, call.params.id);
      // The progress record exists once the screening was passed, so its presence marks the end of
      // editing here.
      if (candidate.progress) throw new Refusal(409, '候选人已进入招聘进展，请在那里编辑', 'INVALID_STATUS');
      return changeProfile(store, caller, candidate, call.body);
    },
    async reparseHrRecruitmentCandidate(call) {
      const caller = manager(call);
      const { name, email, phone } = await readResume(resumeOf(call), call.signal);
      // An empty email or phone becomes undefined instead of being handed over as an empty string.
      const read = { candidateName: name, email: email || undefined, phone: phone || undefined };
      store.record(candidates.change(caller.team, call.params.id, { ...read, parseStatus: 'succeeded' }), caller, '重新解析简历');
      return {};
    },
    passHrRecruitmentCandidateScreening: call => screen(call, 'passed'),
    rejectHrRecruitmentCandidateScreening: call => screen(call, 'rejected'),
    getHrRecruitmentResumePreviewManifest: call => previewManifest(resumeOf(call)),
    getHrRecruitmentResumePreviewBlob: call => previewContent(resumeOf(call), call.query),
    downloadHrRecruitmentResume: call => originalFile(resumeOf(call)),
  });
}
