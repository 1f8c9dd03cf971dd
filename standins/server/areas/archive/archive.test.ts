/*
 * Checks the archive's paid company queries, its licence downloads and its watermarks. The first
 * two tests open a server each and act through the clients of signed-in members, so roles and
 * stored state take part. The last one calls the stamping functions directly and inspects the
 * bytes they return.
 */
import { createCanvas, loadImage, PDFDocument } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import { archiveFiles } from '../../../../common/api/archive';
import { RequestKey } from '../../../../common/api/requestKey';
import { openServer } from '../../../../tests/support/server';
import { credits } from '../../credits';
import { readObjects } from '../../pdfText';
import { stampImage, stampPdf } from './watermark';

/**
 * The subject that stands for the team itself, for which an administrator's paid query is refused
 * below.
 */
const own = 'subject-team-qinglan';

test('an update is paid once, within its quote, by somebody who may edit the subject', async () => {
  const server = await openServer();
  const [owner, admin, member] = ['林晓', '周远', '陈思雨'].map(name => server.signedIn(name).enterprise);
  // A function, because the balance has to be read anew after each step.
  const balance = () => credits(server.kit).balance(server.people.teams[0]);
  const before = balance();
  const { subject } = await admin.createArchiveSubject({ name: '安吉白茶合作社' });
  const { suggestedCreditLimit } = await admin.quoteBusinessDataQuery(['base', 'shareholders'], subject.id);
  // Each call carries the same key text, so a second successful call counts as a repeat of the
  // first.
  const pay = (api: typeof owner, limit: number, id = subject.id) =>
    api.paidQueryBusinessData(['base', 'shareholders'], limit, id, new RequestKey('key'));
  await expect(pay(admin, suggestedCreditLimit)).rejects.toThrow('尚未填写统一社会信用代码');
  await admin.updateArchiveSubjectProfile(subject.id, { unifiedSocialCreditCode: '93330523ma2ab0003z' });
  // One below the price of 50, so the limit alone causes the refusal.
  await expect(pay(admin, 49)).rejects.toThrow('算力上限');
  await expect(pay(member, suggestedCreditLimit)).rejects.toThrow('只有团队负责人和管理员');
  await expect(pay(admin, suggestedCreditLimit, own)).rejects.toThrow('只有团队负责人可以');
  // None of the four refusals above may have cost anything.
  expect(balance()).toBe(before);

  // Both attempts report the full result, but the balance falls by 50 once and not by 100.
  for (let attempt = 0; attempt < 2; attempt++) expect(await pay(admin, suggestedCreditLimit)).toEqual({ callCount: 2, creditCost: 50 });
  expect(balance()).toBe(before - 50);
  // An ordinary member may read what was bought. The code was entered with small letters and comes
  // back in capitals.
  expect(await member.getBusinessData(subject.id)).toMatchObject({
    externalProfile: { taxNumber: '93330523MA2AB0003Z' },
    shareholders: [{ ownershipRatio: 100 }],
  });
  // Another name doesn't help: the code alone identifies the duplicate.
  await expect(owner.createArchiveSubject({ name: '同一家', unifiedSocialCreditCode: '93330523MA2AB0003Z' })).rejects.toThrow('已在档案中');
});

test('a licence is exported as a watermarked copy for a stated reason', async () => {
  const person = (await openServer()).signedIn('陈思雨');
  // The request is spread after the usual reason, so that a case can override it.
  const issue = (request: object) =>
    person.enterprise.createEnterpriseLicenseDownload('license-1', { reason: '平台入驻', ...request }, own);
  // A reason made of blanks counts as none.
  await expect(issue({ expiresInDays: 7, reason: ' ' })).rejects.toThrow('请填写使用原因');
  await expect(issue({ expiresOn: '2020-01-01' })).rejects.toThrow('请选择有效日期');
  const { downloadId, fileName } = await issue({ expiresInDays: 3 });
  // Decoding the download shows that it is a real picture, not just a successful answer.
  const copy = await loadImage(await (await person.client(archiveFiles).licenseFile(downloadId)).arrayBuffer());
  expect([fileName, copy.width]).toEqual(['营业执照-水印.png', 840]);
});

test('the watermark is drawn into a picture and put on every page of a PDF', async () => {
  // A new canvas is fully transparent with all bytes zero, so any other byte found later comes
  // from the watermark.
  const blank = createCanvas(300, 200);
  const paper = blank.getContext('2d');
  paper.drawImage(await loadImage(await stampImage(blank.toBuffer('image/png'), '仅用于投标 2025')), 0, 0);
  expect(paper.getImageData(0, 0, 300, 200).data.some(Boolean)).toBe(true);

  const document = new PDFDocument();
  for (let page = 0; page < 2; page++) {
    document.beginPage(595, 842).fillRect(10, 10, 50, 50);
    document.endPage();
  }
  // Latin-1 maps each byte to one character, so positions in this string equal the byte offsets
  // that the PDF states.
  const stamped = stampPdf(document.close(), '投标').toString('latin1');
  // The word boundary keeps out the /Pages node, which is the parent of the pages.
  const pages = [...readObjects(stamped).values()].filter(({ head }) => /\/Type\s*\/Page\b/.test(head));
  expect(pages.map(({ head }) => head.includes('/Annots'))).toEqual([true, true]);
  // Reads the last cross-reference table, where each entry follows a line with its object number
  // and a count of 1. For '12 1' followed by 0000004096, the text at 4096 must begin with '12 0
  // obj'; a wrong offset would make the object unreadable.
  for (const [, id, offset] of stamped.slice(stamped.lastIndexOf('\nxref')).matchAll(/(\d+) 1\n(\d{10})/g))
    expect(stamped.startsWith(`${id} 0 obj`, Number(offset))).toBe(true);
  expect(() => stampPdf(Buffer.from('no document'), '投标')).toThrow('无法为该证照文件添加水印');
});
