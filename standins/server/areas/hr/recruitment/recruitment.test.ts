/*
 * Runs the recruitment routes against a started server through signed-in clients. The tests follow
 * permissions, the steps of a candidate, offers, fetched mail, previews and mailbox credentials.
 * They lean on the seeded records and name some by id, so a change to the seed order or ids can
 * break them. Where the API does not show an effect, they look at the server's records, its
 * operator page or its files.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { RequestKey } from '../../../../../common/api/requestKey';
import { openServer } from '../../../../../tests/support/server';
import { makePdf } from '../../../makePdf';
import { storeFile } from '../../../storage';
import type { SentMail } from './outbox';

/**
 * Matches a rejection by its HTTP status alone and leaves the message free to change.
 */
const refusal = (status: number) => expect.objectContaining({ answer: expect.objectContaining({ status }) });
const hostile = '<img src=x onerror=alert(1)>';
/**
 * The body begins with a quote and a closing iframe tag. Put unescaped into the operator page, it
 * would end the srcdoc attribute and place the image tag in the page itself.
 */
const offer = {
  mailboxId: 'mailbox-hr',
  templateId: 'template-offer',
  recipientEmail: 'a@example.com',
  subject: hostile,
  contentHtml: `"></iframe>${hostile}`,
  attachments: [],
};

/**
 * Each call opens a server, so a test's changes start from the seed and not from another test's
 * leftovers.
 */
async function open() {
  const server = await openServer();
  const api = server.signedIn('林晓').enterprise;
  async function upload(resumeFileName: string, content: Buffer) {
    // Puts the file straight into the server's storage, then creates the candidate from the
    // resulting URL. The MIME type is left empty, so the file name is what tells the formats
    // apart.
    const resume = { resumeFileName, resumeFileUrl: storeFile(server.kit, resumeFileName, content).url, resumeMimeType: '' };
    return (await api.createHrRecruitmentCandidate({ ...resume, jobId: null, source: 'social' })).candidate;
  }
  return { server, api, upload };
}

test('the menu lets a member read, and only a manager change', async () => {
  const { server, api } = await open();
  const clerk = server.signedIn('袁梦').enterprise;
  // A function and not a list of promises, because the same five reads must be sent twice: before
  // the menu is granted and after.
  const reads = () => [
    clerk.listHrRecruitmentJobs(),
    clerk.listHrRecruitmentCandidates(),
    clerk.downloadHrRecruitmentResume('candidate-1'),
    clerk.listHrRecruitmentProgress(),
    clerk.listHrRecruitmentMailboxes(),
  ];
  const allRefused = (calls: Promise<unknown>[]) => Promise.all(calls.map(call => expect(call).rejects.toEqual(refusal(403))));
  await allRefused(reads());
  await api.saveHrApplicationMember({ userId: 'user-28', displayName: '', menuKeys: ['recruitment'] });
  await Promise.all(reads());
  // The recruitment menu opened the reads above, yet these changes stay refused.
  await allRefused([
    clerk.deleteHrRecruitmentJob('job-shop'),
    clerk.passHrRecruitmentCandidateScreening('candidate-1'),
    clerk.syncHrRecruitmentEmailResumes(),
    clerk.sendHrRecruitmentOffer('progress-5', offer),
    clerk.deleteHrRecruitmentMailbox('mailbox-hr'),
  ]);
});

test('a candidate moves only along the allowed steps, and a repeated step does no harm', async () => {
  const { api } = await open();
  // Passing the screening creates the progress row that the next line looks up through the job.
  await api.passHrRecruitmentCandidateScreening('candidate-2');
  const [{ id }] = (await api.listHrRecruitmentProgress({ jobId: 'job-research' })).items;
  await expect(api.rejectHrRecruitmentCandidateScreening('candidate-2')).rejects.toEqual(refusal(409));
  // The row is still pending_invitation, and a result is accepted only after an invitation.
  await expect(api.updateHrRecruitmentProgressStatus(id, 'interview_passed')).rejects.toEqual(refusal(409));
  await api.inviteHrRecruitmentProgressCandidate(id, '2030-01-02 09:30:00');
  // A repeated pass must succeed even though the candidate has moved on to the invitation.
  await api.passHrRecruitmentCandidateScreening('candidate-2');
  await expect(api.sendHrRecruitmentOffer(id, offer)).rejects.toEqual(refusal(409));
  await api.updateHrRecruitmentProgressStatus(id, 'interview_rejected');
  await api.updateHrRecruitmentProgressStatus(id, 'interview_rejected');
  const round = { scheduledAt: '2030-01-02 09:30:00', interviewerId: 'employee-1', stageName: '1面', resultStatus: 'pending' } as const;
  // Once rejected, the row takes no more interview rounds.
  await expect(api.createHrRecruitmentProgressInterview(id, round)).rejects.toEqual(refusal(409));
  const { events } = (await api.getHrRecruitmentCandidate('candidate-2')).candidate;
  // The exact list, newest first, shows that the second pass and the second rejection left no
  // entries of their own.
  expect(events.map(event => event.title)).toEqual(['面试淘汰', '邀约面试', '简历筛选通过', '收到简历']);

  // Deleting the job keeps the candidate and its progress, which then appear among the unassigned
  // rows without a job name.
  await api.deleteHrRecruitmentJob('job-research');
  expect((await api.listHrRecruitmentProgress({ unassigned: true })).items).toMatchObject([{ id, jobName: '' }]);
});

test('one key sends one offer, another key sends it again, and the outbox shows it as text', async () => {
  const { server, api } = await open();
  const outbox = server.kit.records.list<SentMail>('hr-outbox');
  const key = new RequestKey('one');
  // Two requests at once with one key. The one-element array below also checks the length, so a
  // second mail would fail the test.
  await Promise.all([api.sendHrRecruitmentOffer('progress-5', offer, key), api.sendHrRecruitmentOffer('progress-5', offer, key)]);
  expect(outbox).toMatchObject([{ from: 'jobs@qinglan.example', to: 'a@example.com' }]);
  // A new key makes this a new request, and the state offer_sent allows a repeat.
  await api.sendHrRecruitmentOffer('progress-5', offer, new RequestKey('two'));
  // Two addresses joined by a comma do not count as one address. The outbox stays at two mails.
  await expect(api.sendHrRecruitmentOffer('progress-5', { ...offer, recipientEmail: 'a@b.cn,c@d.cn' })).rejects.toEqual(refusal(400));
  expect(outbox).toHaveLength(2);
  const operatorPage = await (await fetch(`${server.origin}/operator`)).text();
  // Both checks are needed: the first proves that the mail is on the page at all, the second that
  // its markup was escaped.
  expect(operatorPage).toContain('&lt;img src=x');
  expect(operatorPage).not.toContain(hostile);
});

test('a sync fetches the waiting mail; accepting a known person updates the candidate', async () => {
  const { api, upload } = await open();
  const pending = () => api.listHrRecruitmentEmailResumes({ mailboxId: 'mailbox-hr', reviewStatus: 'pending' });
  // Two of the three seeded mails are already marked as synced; the third appears only after a
  // sync.
  expect((await pending()).total).toBe(2);
  await api.syncHrRecruitmentEmailResumes();
  // Polls because the third mail may become visible only after the sync call has returned.
  await expect.poll(async () => (await pending()).total).toBe(3);
  const [first, second] = (await pending()).items;
  // Gives an existing candidate the phone number of the first mail, so that accepting the mail
  // meets a known person.
  const known = await upload('旧简历.pdf', makePdf(['姓名：柳青青', `电话：${first.candidatePhone}`]));
  expect(await api.acceptHrRecruitmentEmailResume(first.id)).toEqual({ duplicate: true });
  // The known candidate now carries the mail's attachment as its résumé.
  expect((await api.getHrRecruitmentCandidate(known.id)).candidate.resumeFileName).toBe(first.attachmentName);
  // Accepting twice gives the same answer, and the search below finds one candidate, not two.
  for (const _repeat of [1, 2]) expect(await api.acceptHrRecruitmentEmailResume(second.id)).toEqual({ duplicate: false });
  expect((await api.listHrRecruitmentCandidates({ keyword: second.candidateName })).total).toBe(1);
  // The counts cover all three review states even though the list is filtered to pending.
  expect((await pending()).counts).toEqual({ pending: 1, rejected: 0, accepted: 2 });
});

test('a PDF is previewed page by page as inert text; a damaged one can still be downloaded', async () => {
  const { api, upload } = await open();
  // 40 lines and the markup make 41. At 36 lines a page, the markup falls on page 2. The
  // upper-case extension must still count as PDF.
  const { id } = await upload('长简历.PDF', makePdf([...Array(40).fill('经历'), hostile]));
  expect(await api.getHrRecruitmentResumePreviewManifest(id)).toEqual({ kind: 'pdf', pageCount: 2 });
  expect(await (await api.getHrRecruitmentResumePreviewBlob(id, { page: 2 })).text()).toContain('&lt;img src=x');
  // The content lacks a PDF header. The upload still creates a candidate, with an empty name and a
  // failed parse, and only the preview is refused.
  const damaged = await upload('损坏.pdf', Buffer.from('broken'));
  expect(damaged).toMatchObject({ candidateName: '', parseStatus: 'failed' });
  await expect(api.getHrRecruitmentResumePreviewManifest(damaged.id)).rejects.toEqual(refusal(422));
  expect(await (await api.downloadHrRecruitmentResume(damaged.id)).text()).toBe('broken');
});

test('an authorisation code is needed once, and is neither returned nor stored', async () => {
  const { server, api } = await open();
  const [{ id: _id, ...fields }] = (await api.listHrRecruitmentMailboxes()).mailboxes;
  // The listed fields hold no credential, so they are not enough to create a mailbox.
  await expect(api.createHrRecruitmentMailbox(fields)).rejects.toEqual(refusal(400));
  const made = await api.createHrRecruitmentMailbox({ ...fields, credential: 'secret-code' }, new RequestKey('key'));
  const { id } = made.mailbox;
  // On an update an empty credential is accepted; it is required only at creation.
  await api.updateHrRecruitmentMailbox(id, { ...fields, credential: '' });
  const changed = await api.updateHrRecruitmentMailbox(id, { ...fields, credential: 'secret-code' });
  // Port 0 makes the IMAP half fail while SMTP succeeds, so the two results are reported
  // separately.
  const tested = await api.testHrRecruitmentMailboxDraft({ ...fields, id, imapPort: 0 });
  expect(tested).toMatchObject({ smtp: { status: 'success' }, imap: { status: 'failed' } });
  // Writes the records to disk first; otherwise the files read below might lack the latest
  // changes.
  server.kit.records.flush();
  const files = readdirSync(dirname(server.kit.records.folder('files')), { recursive: true, withFileTypes: true });
  const stored = files.flatMap(file => (file.isFile() ? readFileSync(join(file.parentPath, file.name), 'utf8') : [])).join('');
  // Finding the mailbox id proves that the scan reached the stored records. Without it, the
  // missing code below would prove nothing.
  expect(stored).toContain(id);
  expect(JSON.stringify([made, changed, await api.listHrRecruitmentMailboxes(), stored])).not.toContain('secret-code');
});
