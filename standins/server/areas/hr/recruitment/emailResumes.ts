/*
 * Handles résumés that arrive by mail: the operator page delivers a mail, a background job makes
 * it visible, and a manager accepts, rejects or reparses it. Mails stay out of the lists and
 * counts until a sync has marked them as synced. Accepting hands the résumé to the candidates,
 * either as a new one or as a newer file for someone already known. A review decision is final,
 * though repeating the same one is allowed.
 */
import { randomInt, randomUUID } from 'node:crypto';
import { type HrReviewStatus, recruitmentTable } from '../../../../../common/api/hr';
import { type Caller, company, type Team } from '../../../company';
import { jobs as backgroundJobs } from '../../../jobs';
import { type Call, html, Refusal, type ServerKit } from '../../../kit';
import { matches, pageOf } from '../../../paging';
import { readStored } from '../../../storage';
import { addCandidate } from './candidates';
import { originalFile, previewContent, previewManifest, readResume } from './resumeFiles';
import { resumeMail } from './seed';
import type { RecruitmentStore, StoredMail } from './store';

type Addressed = Pick<Call, 'token' | 'params'>;

export function serveEmailResumes(kit: ServerKit, store: RecruitmentStore) {
  const { mails, mailboxes, reader, manager } = store;
  // An undefined mailboxId matches no mail that belongs to a mailbox; it does not mean all
  // mailboxes.
  const syncedMails = (team: Team, mailboxId?: string) => mails.all(team).filter(mail => mail.synced && mail.mailboxId === mailboxId);
  const countOf = (all: StoredMail[], status: HrReviewStatus) => all.filter(mail => mail.reviewStatus === status).length;
  // Needs no more than read access, as previews and downloads use it too; reparsing asks for a
  // manager beforehand through reviewed.
  const fileOf = (call: Addressed) => readStored(kit, mails.find(reader(call).team, call.params.id).fileUrl);

  /** Returns the mail if it is pending or already has the wanted state. */
  function reviewed(call: Addressed, wanted: HrReviewStatus) {
    const caller = manager(call);
    const mail = mails.find(caller.team, call.params.id);
    // Letting the wanted state through makes a repeated request harmless, while the opposite
    // decision gets 409. With "pending" as the wanted state, as in reparsing, a decided mail is
    // refused.
    if (mail.reviewStatus !== 'pending' && mail.reviewStatus !== wanted) throw new Refusal(409, '该邮箱简历已处理', 'INVALID_STATUS');
    return { caller, team: caller.team, mail };
  }

  // A sync fetches nothing: when the job succeeds, its effect is to set the synced flag on mails
  // that are already stored.
  backgroundJobs(kit).kind('hr-mailbox-sync', {
    title: '同步招聘邮箱',
    seconds: 1,
    failure: '邮箱连接失败',
    onChange({ id, status }) {
      if (status !== 'succeeded') return;
      // The job id is "<team id> <random id>", so the part before the space says whose mails to
      // mark. This needs team ids without spaces, and it covers the team's mailboxes together.
      for (const mail of mails.all({ id: id.split(' ')[0] })) mail.synced = true;
      // The flags were set directly on the records, so saving is up to this code.
      kit.records.save();
    },
  });

  kit.serve(recruitmentTable, {
    listHrRecruitmentEmailResumeMailboxes(call) {
      const { team } = reader(call);
      return {
        mailboxes: mailboxes
          .all(team)
          .map(({ id, name, emailAddress }) => ({ id, name, emailAddress, pendingCount: countOf(syncedMails(team, id), 'pending') })),
      };
    },
    listHrRecruitmentEmailResumes(call) {
      const { mailboxId, reviewStatus, keyword } = call.filters;
      // Kept apart from the filtered list because the counts below cover the whole mailbox,
      // whatever status or keyword is chosen.
      const all = syncedMails(reader(call).team, mailboxId);
      const found = all
        .filter(mail => mail.reviewStatus === reviewStatus)
        .filter(mail => matches(keyword, mail.candidateName, mail.candidatePhone, mail.candidateEmail, mail.appliedPosition));
      // The file's address is stripped from the rows; previews and downloads go by the mail's id
      // instead.
      const { items, total } = pageOf(found, call);
      return {
        items: items.map(({ fileUrl: _address, ...shown }) => shown),
        total,
        counts: { pending: countOf(all, 'pending'), rejected: countOf(all, 'rejected'), accepted: countOf(all, 'accepted') },
      };
    },
    syncHrRecruitmentEmailResumes(call) {
      const { team } = manager(call);
      if (mailboxes.all(team).length === 0) throw new Refusal(400, '请先在招聘设置中添加邮箱账号', 'NO_MAILBOX');
      // The random part gives each sync a job id of its own, so a team can sync again. The reply
      // does not wait for the job.
      backgroundJobs(kit).start('hr-mailbox-sync', `${team.id} ${randomUUID()}`);
      return {};
    },
    acceptHrRecruitmentEmailResume(call) {
      const { caller, team, mail } = reviewed(call, 'accepted');
      // A candidate needs a name, so a mail whose parsing found none has to be reparsed first.
      if (!mail.candidateName) throw new Refusal(400, '请先重新解析并识别候选人姓名', 'FIELD_REQUIRED');
      // A repeated acceptance skips this and answers with the stored duplicate flag, so no second
      // candidate arises. accept runs while the arguments are evaluated, hence before the status
      // changes: if it throws, the mail stays pending.
      if (mail.reviewStatus === 'pending')
        mails.change(team, mail.id, { reviewStatus: 'accepted', duplicate: accept(store, caller, mail) });
      return { duplicate: mail.duplicate ?? false };
    },
    rejectHrRecruitmentEmailResume(call) {
      const { team, mail } = reviewed(call, 'rejected');
      mails.change(team, mail.id, { reviewStatus: 'rejected' });
      return {};
    },
    async reparseHrRecruitmentEmailResume(call) {
      const { team, mail } = reviewed(call, 'pending');
      const { name, phone, email, years, skills, position } = await readResume(fileOf(call), call.signal);
      const read = { candidateName: name, candidatePhone: phone, candidateEmail: email, candidateYears: years, candidateSkills: skills };
      // A successful reading also clears the earlier parse error, and the name it finds is what
      // allows the mail to be accepted.
      mails.change(team, mail.id, { ...read, appliedPosition: position, parseStatus: 'succeeded', parseError: '' });
      return {};
    },
    getHrRecruitmentEmailResumePreviewManifest: call => previewManifest(fileOf(call)),
    getHrRecruitmentEmailResumePreviewBlob: call => previewContent(fileOf(call), call.query),
    downloadHrRecruitmentEmailResume: call => originalFile(fileOf(call)),
  });
}

/** Creates a candidate from the mail, or gives its résumé to the candidate with the same phone or address; returns whether one existed. */
function accept(store: RecruitmentStore, caller: Caller, mail: StoredMail): boolean {
  const { candidateName, candidatePhone: phone, candidateEmail: email } = mail;
  const resume = { resumeFileName: mail.attachmentName, resumeFileUrl: mail.fileUrl };
  // The leading checks for phone and email matter: without them two blank values would count as
  // the same person. Phones must be identical, addresses may differ in case, and the first match
  // wins.
  const known = store.candidates
    .all(caller.team)
    .find(other => (phone && other.phone === phone) || (email && other.email.toLowerCase() === email.toLowerCase()));
  // A known candidate gets the new file and nothing else; name, job and screening status stay as
  // they were. The event is recorded here because addCandidate, which writes its own, is not
  // called.
  if (known) store.record(Object.assign(known, resume), caller, '通过邮箱更新简历', mail.attachmentName);
  else
    addCandidate(store, caller, {
      ...resume,
      candidateName,
      phone,
      email,
      jobId: null,
      source: 'job_board',
      deliveryMethod: 'email_return',
    });
  return !!known;
}

/** No screen receives mails, so the operator page puts them into a mailbox. */
export function offerMailDelivery(kit: ServerKit, { mails, mailboxes }: RecruitmentStore) {
  // A function rather than a fixed list, so that mailboxes added or removed later are seen on the
  // next call.
  const everyMailbox = () => company(kit).teams.flatMap(team => mailboxes.all(team).map(mailbox => ({ team, mailbox })));
  kit.operator.section(
    '招聘收件箱',
    () => html`<form method="post" action="/operator/recruitment/mail">
<select name="mailboxId" aria-label="邮箱">${everyMailbox().map(({ mailbox }) => html`<option value="${mailbox.id}">${mailbox.emailAddress}</option>`)}</select>
<input name="name" placeholder="候选人姓名" required><input name="position" placeholder="应聘岗位" required>
<select name="format" aria-label="格式"><option value="pdf">PDF</option><option value="docx">Word</option></select><button>投递一封简历邮件</button></form>`,
  );
  kit.operator.action('recruitment/mail', ({ mailboxId, name = '', position = '', format }) => {
    // The search yields the owning team along with the mailbox, as the form sends no more than the
    // mailbox id. It also catches a mailbox that was removed after the page was opened.
    const found = everyMailbox().find(({ mailbox }) => mailbox.id === mailboxId);
    if (!found) return '请先在招聘设置中添加邮箱账号';
    // randomInt excludes its upper limit, so the value lies between 100 and 9999.
    mails.add(found.team, resumeMail(kit, mailboxId, name, position, randomInt(100, 10_000), format));
    return '邮件已投递，在“邮箱简历”中同步邮箱即可看到';
  });
}
