import { expect, test } from 'vitest';
import type { DeveloperSaasApplication } from '../../../../common/api/developer';
import { currentMonthRange, rangeToQuery } from './dateRange';
import { introductionPageUrl, listingStateOf, toListingForm } from './listingRules';
import { idNumberProblem, isComplete, toVerificationForm } from './verificationForm';

const version = { id: 'v2', sourceReleaseId: 'r2', displayVersion: 'v2' };
const shared = (fields: object) =>
  ({
    sharingStatus: 'ready',
    description: '自己的',
    latestVersion: version,
    latestPublishedRelease: version,
    ...fields,
  }) as unknown as DeveloperSaasApplication;
const newer = { latestPublishedRelease: { sourceReleaseId: 'r3' } };
const listed = (id: string, status = 'listed') => ({ marketplaceListingStatus: status, marketplaceListingVersionId: id });
const submitted = (status: string) => ({ marketplaceSubmissionStatus: status, marketplaceSubmissionVersionId: 'v2' });

test.each([
  [{}, '尚未提交公开上架', true],
  [{ ...submitted('pending'), ...newer }, '公开上架审核中', false],
  [submitted('rejected'), '公开上架未通过', false],
  [{ ...submitted('rejected'), ...newer }, '公开上架未通过', true],
  [listed('v2'), '已上架', false],
  [{ ...listed('v2'), ...newer }, '已上架', true],
  [{ ...listed('v1'), ...submitted('pending') }, '应用广场已上架 · 新版审核中', false],
  [{ ...listed('v1'), ...submitted('rejected') }, '', false],
  [listed('v2', 'suspended'), '应用广场已下架', false],
  [listed('v1', 'delisted'), '应用广场已下架', true],
])('%j reads "%s", may be submitted: %s', (fields, text, maySubmit) =>
  expect(listingStateOf(shared(fields))).toMatchObject({ text, maySubmit }),
);

test('the listing form keeps an emptied description and replaces a category that is no longer offered', () => {
  const application = shared({ marketplaceCategoryKey: 'games', marketplaceListingApplication: { description: '' } });
  expect(toListingForm(application, [{ key: 'retail', name: '零售', status: 'enabled' }])).toMatchObject({
    categoryKey: 'retail',
    description: '',
  });
});

test.each([
  ['https://shop.example/app/?a=1#b', 'https://shop.example/app/introduction.html'],
  ['http://shop.example/', ''],
  ['https://me:secret@shop.example/', ''],
  ['https://shop.PREVIEW.example/', ''],
  ['', ''],
])('the introduction page of "%s" is "%s"', (address, page) => expect(introductionPageUrl(address)).toBe(page));

test('the month is the one in Beijing, to the end of its last day', () => {
  const range = currentMonthRange(Date.parse('2024-01-31T17:00:00Z'));
  expect(range).toEqual({ start: '2024-02-01', end: '2024-02-29' });
  expect(rangeToQuery(range)).toEqual({ startAt: '2024-01-31T16:00:00.000Z', endBefore: '2024-02-29T16:00:00.000Z' });
  expect(rangeToQuery({ ...range, end: '' })).toEqual({});
});

test('a resubmission keeps the documents and asks for the number again', () => {
  const form = toVerificationForm({ verificationType: 'personal', realName: '林晓', idCardFrontUrl: 'a', idCardBackUrl: 'b' });
  expect([isComplete(form), isComplete({ ...form, idNumber: '1' })]).toEqual([false, true]);
  expect(idNumberProblem({ ...form, idNumber: '123456' })).toBeUndefined();
  expect(idNumberProblem({ ...form, verificationType: 'enterprise', legalPersonIdNumber: ' 12345 ' })).toBe(
    '法人身份证号需填写 6–32 位，请检查后重新提交',
  );
});
