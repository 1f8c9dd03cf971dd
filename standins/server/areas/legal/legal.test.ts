/*
 * Runs the legal endpoints against a development server opened for each test, mostly through the
 * typed client of a signed-in person. The tests cover the life of a contract, conflicts between
 * two people, access by menu, and the reading and review of a contract file. They lean on seeded
 * records, so changing the seeds can break them.
 */
import { expect, test } from 'vitest';
import type { ContractReviewStreamEvent } from '../../../../common/api/legal';
import { RequestKey } from '../../../../common/api/requestKey';
import { openServer } from '../../../../tests/support/server';

/**
 * Compares only the status and code of a rejected call, so the wording of a refusal may change
 * freely.
 */
const refusal = (status: number, code: string) => expect.objectContaining({ answer: expect.objectContaining({ status, code }) });

test('a contract is created, found, moved through its statuses and deleted', async () => {
  const server = await openServer();
  await fetch(`${server.origin}/operator`); // reads the records before anybody has signed in
  const { enterprise } = server.signedIn('林晓');
  const [{ id: archiveSubjectId, name }] = (await enterprise.listArchiveSubjects()).subjects;
  const fields = { archiveSubjectId, contractName: '新茶推广合同', counterparty: '杭州电视台', amount: 0 };
  // The subject is valid here, so `check` passes and the blank name is what gets refused.
  await expect(enterprise.createLegalContract({ ...fields, contractName: ' ' })).rejects.toEqual(refusal(400, 'FIELD_REQUIRED'));
  // A new contract has no stored subject to fall back on, so an unknown one is refused.
  await expect(enterprise.createLegalContract({ ...fields, archiveSubjectId: 'x' })).rejects.toEqual(refusal(400, 'SUBJECT_NOT_FOUND'));
  const key = new RequestKey('key-1');
  const made = await enterprise.createLegalContract(fields, key);
  // Repeating the request with the same key gives the first answer again. The total of 1 below
  // shows that no second contract was made.
  expect(await enterprise.createLegalContract(fields, key)).toEqual(made);

  // The keyword occurs in the counterparty and not in the contract's name, so this also covers the
  // search beyond names.
  const { data, pagination } = await enterprise.listLegalContracts({ archiveSubjectId, keyword: '电视台' });
  expect(pagination).toMatchObject({ total: 1, totalPages: 1 });
  // Neither the status nor the subject's name was sent: the first comes from the defaults, the
  // second is looked up for the response.
  expect(data[0]).toMatchObject({ ...fields, status: 'DRAFT', archiveSubjectName: name });
  // A draft cannot jump straight to the archive, but it can go to review, as the next step shows.
  await expect(enterprise.updateLegalContract(data[0].id, { status: 'ARCHIVED' })).rejects.toEqual(refusal(409, 'INVALID_STATUS'));
  expect(await enterprise.updateLegalContract(data[0].id, { status: 'REVIEWING' })).toMatchObject({ record: { status: 'REVIEWING' } });
  await enterprise.deleteLegalContract(data[0].id);
  await expect(enterprise.deleteLegalContract(data[0].id)).rejects.toEqual(refusal(404, 'NOT_FOUND'));
});

test('nobody overwrites what somebody else has changed meanwhile, and archived figures stay', async () => {
  const server = await openServer();
  const owner = server.signedIn('林晓').enterprise;
  const member = server.signedIn('高翔').enterprise;
  await owner.saveLegalComplianceMember({ userId: 'user-29', displayName: '', menuKeys: ['contracts'] });
  // `read` is kept as it was before the others' changes. Each update that spreads it also sends
  // its old version.
  const [read] = (await owner.listLegalContracts({ keyword: '明前龙井' })).data;
  await member.updateLegalContract(read.id, { ...read, amount: 870000 });
  // The member's update raised the version and was the last one, so the owner's copy is outdated
  // by somebody else's change.
  await expect(owner.updateLegalContract(read.id, { ...read, contractNo: 'A' })).rejects.toEqual(refusal(409, 'VERSION_CONFLICT'));
  // The response to the caller's own last change may have been lost, so that outdated version is accepted.
  expect((await member.updateLegalContract(read.id, { ...read, amount: 880000 })).record.amount).toBe(880000);

  // No version is sent from here on, so the version check does not apply and only the contract's
  // own rules can refuse.
  await owner.updateLegalContract(read.id, { status: 'ARCHIVED' });
  await expect(owner.updateLegalContract(read.id, { amount: 1 })).rejects.toEqual(refusal(409, 'CONTRACT_ARCHIVED'));
  // Sending the archived amount unchanged is allowed, and so is a new contract number.
  expect((await owner.updateLegalContract(read.id, { amount: 880000, contractNo: 'B' })).record.contractNo).toBe('B');
});

test('members see what was granted to them', async () => {
  const server = await openServer();
  const owner = server.signedIn('林晓').enterprise;
  const member = server.signedIn('潘晓彤').enterprise;
  expect((await member.getLegalComplianceAccess()).access).toEqual({ allowed: false, manageable: false, menuKeys: [] });
  // `unknown` is not one of the area's menus, and the access read back below no longer contains
  // it.
  await owner.saveLegalComplianceMember({ userId: 'user-26', displayName: '', menuKeys: ['contracts', 'unknown'] });
  expect((await member.getLegalComplianceAccess()).access).toEqual({ allowed: true, manageable: false, menuKeys: ['contracts'] });
  expect((await member.listLegalContracts()).data).not.toHaveLength(0);
  // The grant covers contracts alone; litigations and the list of members stay closed.
  await expect(member.listLegalLitigations()).rejects.toEqual(refusal(403, 'FORBIDDEN'));
  await expect(member.listLegalComplianceMembers()).rejects.toEqual(refusal(403, 'FORBIDDEN'));
});

test('a contract file is read into a draft, its parties are found, and the review reports its gaps', async () => {
  const server = await openServer();
  const { enterprise } = server.signedIn('林晓');
  const [{ fileUrl, fileName }] = (await enterprise.listLegalContracts({ keyword: '明前龙井' })).data;

  const { items } = await enterprise.recognizeLegalComplianceFiles({ kind: 'contract', attachments: [{ url: fileUrl, name: fileName }] });
  // The recognised amount is a text, not a number. `attachmentIndexes` points into the attachments
  // sent, here the only one.
  expect(items).toEqual([
    {
      contractName: '明前龙井年度采购合同',
      contractNo: 'QL-HT-2026-001',
      contractType: '采购',
      counterparty: '杭州梅家坞茶叶专业合作社',
      amount: '860000',
      expiresAt: '2027-05-31',
      description: '',
      attachmentIndexes: [0],
      recognitionStatus: 'recognized',
    },
  ]);
  expect((await enterprise.identifyLegalContractParties({ fileUrl, fileName })).parties.map(party => party.label)).toEqual([
    '甲方',
    '乙方',
  ]);

  // The stream is fetched directly, not through the typed client, so the test needs a token for
  // the header.
  const { token } = server.people.signIn('user-1', 'team-qinglan');
  const stream = await fetch(`${server.origin}/api/enterprise/legal-compliance/contract-reviews/conversation/stream`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify({ fileUrl, fileName, partyRole: '中立审核', instruction: '全面审查', messages: [] }),
  });
  // Events are separated by a blank line, and `slice(6)` cuts the `data: ` prefix before the JSON.
  // Without `trim`, the blank line after the last event would leave an empty block that cannot be
  // parsed.
  const events = (await stream.text())
    .trim()
    .split('\n\n')
    .map(block => JSON.parse(block.slice(6)) as ContractReviewStreamEvent);
  // Sets ignore order and repetition: each of the four kinds must occur at least once, and no
  // other may.
  expect(new Set(events.map(event => event.type))).toEqual(new Set(['stage', 'thinking', 'reasoning', 'done']));
  const last = events.at(-1);
  // If the last event is not `done`, the value is no text and the match fails. `[^#]*` cannot run
  // past another heading, so the finding must stand under the high risks, directly before the
  // medium ones.
  expect(last?.type === 'done' && last.text).toMatch(/## 高风险\n- \*\*验收标准\*\*[^#]*\n\n## 中风险/);
});
