/*
 * Checks how contracts, properties and cases travel between stored records, forms and payloads,
 * and how AI answers become drafts. Most round trips start from an incomplete record, turn it into
 * a form, change some values and compare the payload, which shows both the edits and the values
 * that must survive them. The owner is shared by these payloads.
 */
import { expect, test, vi } from 'vitest';
import type { LegalContract } from '../../../../common/api/legal';
import { contractProblems, counterpartyOf, isExpiring, toContractForm, toContractPayload, wholeContract } from './contractForm';
import { momentOf } from './legalFormats';
import { litigationProblems, toLitigationForm, toLitigationPayload } from './litigationForm';
import { classesOf, toPropertyForm, toPropertyPayload } from './propertyForm';
import { blankDraft, toDraft } from './recognition';

const owner = { ownerUserId: 'u1', ownerName: '林晓' };

test.each([
  ['杭州湖滨商业管理有限公司 ', '杭州湖滨商业管理有限公司'],
  ['乙方', ''],
  [' - ', ''],
  ['待补充', ''],
  ['无限极贸易有限公司', '无限极贸易有限公司'],
  [null, ''],
])('the counterparty “%s” is “%s”', (stored, name) => expect(counterpartyOf(stored)).toBe(name));

// The current time is fixed at 09:00 on 1 July 2026 in Beijing, which puts the limit at 09:00 on
// 31 July. Rows without a fourth value are taken as PERFORMING.
test.each([
  ['expired yesterday', '2026-06-30', true],
  ['ends on the 30th day', '2026-07-30', true],
  ['ends later', '2026-08-01', false],
  ['is a date-time', '2026-07-30T10:00:00+08:00', true],
  ['has no end', null, false],
  ['expired and is archived', '2026-06-30', false, 'ARCHIVED'],
  ['expired and was terminated', '2026-06-30', false, 'TERMINATED'],
])('a contract that %s', (_what, expiresAt, expected, status = 'PERFORMING') =>
  expect(isExpiring({ expiresAt, status }, Date.parse('2026-07-01T09:00:00+08:00'))).toBe(expected),
);

/**
 * The amount of 0 and the main file in the middle of the attachments are deliberate: zero must not
 * be taken for empty, and the replacement has to leave a and b in order.
 */
const stored: Partial<LegalContract> = {
  archiveSubjectId: 's1',
  contractName: '采购合同',
  counterparty: '供货方有限公司',
  status: 'SIGNING',
  currency: 'USD',
  signedAt: '2026-01-02',
  effectiveAt: '2026-01-03',
  archiveFileUrl: 'https://files/archive.pdf',
  archiveFileName: '归档.pdf',
  amount: 0,
  fileUrl: 'https://files/old.docx',
  fileName: 'old.docx',
  attachments: ['a', 'old', 'b'].map(name => ({ name: `${name}.docx`, url: `https://files/${name}.docx` })),
  version: 4,
};

test('an edited contract keeps what the form does not show, and a new main file replaces the old one', () => {
  // The new file has a size, as an upload may carry one, while the payload's attachment entry
  // takes only name and url.
  const form = { ...toContractForm(stored), file: { name: 'new.docx', url: 'https://files/new.docx', size: 3 } };
  const payload = toContractPayload(form, stored, owner);
  // The expected values come from the completed contract, so the comparison covers what the
  // payload takes over from wholeContract.
  const { signedAt, effectiveAt, currency, archiveFileUrl, archiveFileName, status, version } = wholeContract(stored);
  expect(payload).toMatchObject({ signedAt, effectiveAt, currency, archiveFileUrl, archiveFileName, status, version, ...owner, amount: 0 });
  expect(payload.attachments.map(file => file.name)).toEqual(['a.docx', 'b.docx', 'new.docx']);
  // Cleared fields must arrive as null, so that the stored amount does not come back through the
  // spread of the old contract.
  expect(toContractPayload({ ...form, amount: null, expiresAt: '' }, stored, owner)).toMatchObject({ amount: null, expiresAt: null });
});

test('a contract is validated in order', () => {
  // Checks that pass leave false in the list. flatMap drops those and keeps the messages, and the
  // first one is what gets compared.
  const told = (form: object) => contractProblems({ ...toContractForm({}), ...form }).flatMap(problem => (problem ? [problem[1]] : []))[0];
  expect(told({})).toBe('请填写合同名称');
  expect(told({ contractName: '采购', counterparty: '乙方' })).toBe('请填写真实的合同相对方名称');
  expect(told({ contractName: '采购', counterparty: '茶厂' })).toBe('请上传合同文件');
});

test('trademark classes are parsed from any notation, and custom ones are kept', () => {
  // The bare number 30 and the full name 第30类 咖啡茶糖 mean the same class and give one entry, while a
  // name without a class number is kept as written.
  expect(classesOf('30，第35类、自定义类别，第30类 咖啡茶糖')).toEqual(['第30类 咖啡茶糖', '第35类 广告销售', '自定义类别']);
});

test('the goods of older trademarks move into the details', () => {
  // usageGoods stands beside details here. It has to end up inside them without pushing out
  // source, and the missing legal status is filled with 有效.
  const old = { name: '青岚', usageGoods: '茶', details: { source: '代理' } };
  expect(toPropertyPayload(toPropertyForm(old), old, { ...owner, entityName: '甲' })).toMatchObject({
    legalStatus: '有效',
    details: { source: '代理', usageGoods: '茶' },
  });
});

test('a case is named after its parties and keeps what the form does not show', () => {
  // The stored "-" must open as an empty field, while the judge, the court and the amount are
  // absent from the edits below and have to come through unchanged.
  const before = { courtName: '西湖区人民法院', amount: 9, details: { plaintiff: '-', judge: '王法官' } };
  const start = toLitigationForm(before);
  expect(start.plaintiff).toBe('');
  // With a blank plaintiff the first problem points at caseNumber, although its message covers all
  // three required values.
  expect(litigationProblems(start)[0]).toEqual(['caseNumber', '请完整填写案件编号、原告和被告']);
  const form = { ...start, caseNumber: '(2024)京0105民初1号', plaintiff: '甲公司', defendant: '乙公司', latestProgress: '已立案' };
  // The title is composed from both parties and the case number, the defendant also becomes the
  // counterparty, and the latest progress fills the description.
  expect(toLitigationPayload(form, before, owner)).toMatchObject({
    caseTitle: '甲公司与乙公司纠纷（(2024)京0105民初1号）',
    counterparty: '乙公司',
    description: '已立案',
    courtName: '西湖区人民法院',
    amount: 9,
    status: '处理中',
    details: { judge: '王法官', plaintiff: '甲公司', defendant: '乙公司' },
  });
});

test('what the AI reads becomes values of the form', () => {
  // The amount arrives as text with a currency sign and a thousands separator, and the index as a
  // string. The cast to never lets this loosely typed item through.
  const item = { contractName: '合同', amount: '¥128,000', expiresAt: '2027-03-31', attachmentIndexes: ['1'], recognitionStatus: 'failed' };
  expect(toDraft(item as never)).toMatchObject({ amount: 128_000, expiresAt: '2027-03-31', attachmentIndexes: [1], counterparty: '' });
  // An empty amount is unknown and becomes null, whereas the text '0' in the next case is a real
  // amount and must stay 0.
  expect(toDraft({ amount: '', attachmentIndexes: [], recognitionStatus: '' }).amount).toBeNull();
  expect(toDraft({ amount: '0', attachmentIndexes: [], recognitionStatus: '' }).amount).toBe(0);
  // A draft made without the AI is marked manual, which tells it apart from one whose recognition
  // failed.
  expect(blankDraft([2], 'PATENT')).toMatchObject({ propertyType: 'PATENT', attachmentIndexes: [2], recognitionStatus: 'manual' });
});

test('follow-ups carry Beijing times on a computer abroad', () => {
  // The real method is kept before the spy replaces it; calling it through the prototype inside
  // the mock would call the mock again.
  const write = Date.prototype.toLocaleString;
  const abroad = vi.spyOn(Date.prototype, 'toLocaleString').mockImplementation(function (this: Date, locale, options) {
    // New York is only the default zone here. The options are spread after it, so a zone named by
    // the caller wins, and the test would fail if momentOf stopped naming one.
    return write.call(this, locale, { timeZone: 'America/New_York', ...options });
  });
  // 18:30 UTC is eight hours earlier than Beijing, so the expected text is 02:30 on the following
  // day.
  expect(momentOf('2026-01-01T18:30:00Z')).toBe('2026/1/2 02:30:00');
  // The spy sits on the shared Date prototype, so it has to be removed before other code formats
  // dates.
  abroad.mockRestore();
});
