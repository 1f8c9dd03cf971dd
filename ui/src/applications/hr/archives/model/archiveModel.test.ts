/*
 * Checks the archive model without rendering a form: payloads are built in memory, passed through
 * the reducer and the payload, merge and step functions, and compared with the expected result.
 * Several tests chain calls as an upload does: add a certificate entry, merge the reading into it
 * by key, then fold it into an existing education. Generated keys are random, so expectations
 * strip them, match partially or read them from the result.
 */
import { describe, expect, test } from 'vitest';
import {
  cloneArchivePayload,
  type HrArchiveEducation,
  type HrEmployeeArchivePayload,
  validateArchivePayload,
} from '../../../../../../common/api/hr';
import { archiveFormReducer } from './archiveFormReducer';
import { addEducationCertificate, contentOf, openArchivePayload, replaceEducationCertificate } from './archivePayload';
import { draftStepToEditorStep, editorStepToDraftStep } from './editorSteps';
import { foldRepeatedEducation, mergeDocumentParseResult, mergeProfileParseResult } from './mergeReadings';

/**
 * Inputs and expected values both pass through the same clone function, so they can be compared as
 * whole payloads.
 */
const archive = (fields: Partial<HrEmployeeArchivePayload> = {}) => cloneArchivePayload({ schemaVersion: 2, ...fields });
const photo = (fileName: string) => ({ fileName, fileUrl: `https://files.example/${fileName}`, fileSizeBytes: 10 });
const zju = { schoolName: '浙江大学', majorName: '茶学', educationLevel: '本科' };
const fudan = { schoolName: '复旦大学', majorName: '管理学', educationLevel: '硕士' };

describe('a résumé', () => {
  // The columns are the title, the educations already in the archive, those read from the résumé,
  // and the expected contents in order.
  test.each<[string, HrArchiveEducation[], HrArchiveEducation[], HrArchiveEducation[]]>([
    ['that adds nothing is dropped', [zju], [{ schoolName: '浙江大学' }, { majorName: ' ' }], [zju]],
    ['does not put one school’s major on another', [{ schoolName: '浙江大学' }], [fudan], [{ schoolName: '浙江大学' }, fudan]],
    ['completes entries in whatever order', [{ schoolName: '浙江大学' }, { schoolName: '复旦大学' }], [fudan, zju], [zju, fudan]],
    ['prefers the matching entry to a blank one', [{ sequenceNo: '1' }, { schoolName: '浙江大学' }], [zju, fudan], [fudan, zju]],
    ['keeps two degrees of one school apart', [zju], [{ ...zju, educationLevel: '硕士' }], [zju, { ...zju, educationLevel: '硕士' }]],
    [
      'gives months where a diploma gives days',
      [{ ...zju, enrollmentDate: '2012-09-10', graduationDate: '2016-06-20' }],
      [{ ...zju, majorName: '茶学 专业', enrollmentDate: '2012-09-01', graduationDate: '2016-06', teachingMode: 'full_time' }],
      [{ ...zju, enrollmentDate: '2012-09-10', graduationDate: '2016-06-20', teachingMode: 'full_time' }],
    ],
    [
      'names a subject differently, and a second one of the same years',
      [{ ...zju, enrollmentDate: '2012-09-10', graduationDate: '2016-06-20' }],
      ['茶学（茶文化）', '会计学'].map(majorName => ({ ...zju, majorName, enrollmentDate: '2012-09', graduationDate: '2016-06' })),
      [
        { ...zju, enrollmentDate: '2012-09-10', graduationDate: '2016-06-20' },
        { ...zju, majorName: '会计学', enrollmentDate: '2012-09', graduationDate: '2016-06' },
      ],
    ],
    ['does not join two readings', [{}], [{ schoolName: '甲' }, { majorName: '乙' }], [{ schoolName: '甲' }, { majorName: '乙' }]],
  ])('%s', (_behaviour, educations, read, expected) => {
    const once = mergeProfileParseResult(archive({ educations }), { educations: read });
    // contentOf removes the random keys and the sequence numbers, which is why the row starting
    // with sequenceNo '1' expects an entry without it.
    expect(once.educations.map(contentOf)).toEqual(expected);
    // Reading the same résumé again must change nothing. The items now match entries that are
    // already filled, so none is appended a second time.
    expect(mergeProfileParseResult(once, { educations: read })).toEqual(once);
  });

  test('fills only empty fields', () => {
    // A mobile of one space counts as empty and is filled, whereas the name is kept although the
    // résumé differs.
    const merged = mergeProfileParseResult(archive({ base: { realName: '甲', mobile: ' ' } }), { base: { realName: '乙', mobile: '139' } });
    expect(merged.base).toEqual({ realName: '甲', mobile: '139' });
  });
});

test('a document overwrites, except with blanks and where the user typed while it was read', () => {
  const atStart = archive({ base: { realName: '旧', ethnicity: '汉族', gender: 'male' }, document: { isLongTermValid: true } });
  // Between the start of the reading and its result, the user changed the name and typed a mobile
  // number.
  const now = { ...atStart, base: { ...atStart.base, realName: '刚输入', mobile: '139' } };
  const reading = { base: { realName: '识别', ethnicity: ' ', gender: 'female' }, document: { isLongTermValid: false } };
  // The name differs from atStart and stays as typed, the blank ethnicity is discarded, and gender
  // is overwritten because it was untouched. The value false counts as filled, so it replaces
  // true.
  expect(mergeDocumentParseResult(now, 'identity_front', reading, '', atStart)).toMatchObject({
    base: { realName: '刚输入', mobile: '139', ethnicity: '汉族', gender: 'female' },
    document: { isLongTermValid: false },
  });
  // The back of the card only updates the document group, so the base values in this reading are
  // ignored.
  expect(mergeDocumentParseResult(now, 'identity_back', reading).base).toEqual(now.base);
});

test('diplomas of one education give one entry, with each different photo', () => {
  const diplomas = [
    ['毕业证', zju],
    ['毕业证', zju],
    ['学位证', zju],
    ['硕士', fudan],
  ] as const;
  const result = diplomas.reduce((start, [name, education]) => {
    // The entry has to exist before the merge, because the reading is written to the education
    // found by this key.
    const { payload, educationKey } = addEducationCertificate(start, photo(name));
    return foldRepeatedEducation(mergeDocumentParseResult(payload, 'graduation_certificate', { education }, educationKey), educationKey);
  }, archive());
  // The repeated diplomas are folded away before the next one is added, so the master's degree is
  // added to a list of one and gets number 2.
  expect(result.educations).toMatchObject([zju, { ...fudan, sequenceNo: '2' }]);
  const [first, second] = result.educations.map(entry => entry.clientKey);
  // The second 毕业证 has the same name and size as the first and is not filed again. The 学位证 has
  // another name, so it joins the first education.
  expect(result.attachments.map(file => [file.fileName, file.ownerId])).toEqual([
    ['毕业证', first],
    ['学位证', first],
    ['硕士', second],
  ]);
});

test('a diploma that follows a résumé gives its entry the exact dates', () => {
  // A reading without days yields the first of the month, so these dates count as month precision
  // and may be replaced by exact ones in the same month.
  const months = { enrollmentDate: '2012-09-01', graduationDate: '2016-06-01' };
  const days = { enrollmentDate: '2012-09-10', graduationDate: '2016-06-20' };
  const { payload, educationKey } = addEducationCertificate(archive({ educations: [{ id: 'a', ...zju, ...months }] }), photo('毕业证'));
  const read = mergeDocumentParseResult(payload, 'graduation_certificate', { education: { ...zju, ...days } }, educationKey);
  // The résumé's entry survives with its id and takes over the days, while the entry added for the
  // diploma disappears.
  expect(foldRepeatedEducation(read, educationKey).educations).toMatchObject([{ id: 'a', ...zju, ...days }]);
});

test('deleting a certificate removes its education only when nothing was filled in', () => {
  const { payload, educationKey } = addEducationCertificate(archive(), photo('a'));
  // The new entry holds just a key and a sequence number, which do not count as content, so entry
  // and certificate both go.
  expect(replaceEducationCertificate(payload, educationKey)).toEqual(archive());
  // One typed field is enough to keep the education; then only the attachment is removed.
  const typed = archiveFormReducer(payload, { type: 'list-field', list: 'educations', index: 0, key: 'majorName', value: '茶学' });
  expect(replaceEducationCertificate(typed, educationKey)).toEqual({ ...typed, attachments: [] });
});

test('removing an entry removes only its own attachments', () => {
  const start = archive({
    workExperiences: [{ id: 'a' }, { id: 'b' }],
    contracts: [{}],
    attachments: ['a', 'b'].map(ownerId => ({ ...photo(ownerId), ownerType: 'work', ownerId, category: 'work_evidence' })),
  });
  // The attachments are matched by owner key, not by position, so the file of 'b' stays although
  // 'b' moves to index 0.
  expect(archiveFormReducer(start, { type: 'list-remove', list: 'workExperiences', index: 0 }).attachments).toEqual([start.attachments[1]]);
  // Contracts own no attachments in this model, so removing one leaves the list of files equal.
  expect(archiveFormReducer(start, { type: 'list-remove', list: 'contracts', index: 0 }).attachments).toEqual(start.attachments);
});

test('resignation needs a date, and its fields depend on the status', () => {
  const setStatus = (state: HrEmployeeArchivePayload, value: string) =>
    archiveFormReducer(state, { type: 'field', group: 'employment', key: 'employmentStatus', value });
  const employment = { employeeNo: '1', hireDate: '2024-01-01', resignationDate: '2025-01-01' };
  const resigned = setStatus(archive({ base: { realName: '甲' }, employment }), 'resigned');
  expect(validateArchivePayload(resigned)).toEqual({});
  // Passing through 'active' discards the date, so returning to 'resigned' fails validation until
  // a new one is entered.
  expect(validateArchivePayload(setStatus(setStatus(resigned, 'active'), 'resigned'))).toEqual({
    resignationDate: '离职员工必须填写离职日期',
  });
});

test('accounts are linked once, and only a bound one is primary', () => {
  const [unbound, first, second] = [{ userId: 'u' }, { userId: 'a', miniProgramBound: true }, { userId: 'b', miniProgramBound: true }];
  // The blank id and the repeated 'a' are dropped. Account 'b' stays primary because it is bound,
  // even though 'a' comes first.
  const opened = openArchivePayload({ linkedAccounts: [unbound, first, { userId: ' ' }, first, second], primaryLinkedAccountUserId: 'b' });
  expect(opened).toMatchObject({ linkedAccounts: [unbound, first, second], primaryLinkedAccountUserId: 'b' });
  // toBe checks for the same object: choosing an unbound account is a no-op, not a copy.
  expect(archiveFormReducer(opened, { type: 'linked-account-primary', userId: 'u' })).toBe(opened);
  const withOnly = (...members: { userId: string }[]) => archiveFormReducer(opened, { type: 'linked-accounts-replace', members });
  // Without 'b' the primary moves to the first bound account, which is 'a'.
  expect(withOnly(unbound, first).primaryLinkedAccountUserId).toBe('a');
  // With no bound account left there is no primary at all, and validation reports the field.
  expect(validateArchivePayload(withOnly(unbound))).toHaveProperty('primaryLinkedAccountUserId');
});

test('a draft opens at the step it was saved on, also one of the older editor', () => {
  // Takes the version first, so that one schema version can be applied to a list of steps.
  const stepOf = (schemaVersion?: number) => (currentStep: number) =>
    draftStepToEditorStep({ currentStep, formPayload: { schemaVersion } });
  // Saving and reopening returns to the same step for all five editor steps.
  expect([0, 1, 2, 3, 4].map(editorStepToDraftStep).map(stepOf(2))).toEqual([0, 1, 2, 3, 4]);
  // Stored steps 1 and 4 open at 0 and 1. The values 0, 8 and 2.5 have no place in the table and
  // fall back to the first step.
  expect([1, 4, 0, 8, 2.5].map(stepOf(2))).toEqual([0, 1, 0, 0, 0]);
  // A draft without a version counts as version 1, where the step is only shifted by one and
  // capped: 4 gives 3, while 6 and 7 both give 4.
  expect([1, 4, 6, 7].map(stepOf())).toEqual([0, 3, 4, 4]);
});
