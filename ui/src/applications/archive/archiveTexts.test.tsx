/*
 * Checks the texts built from profile and registry data: industry names, the profile summary and
 * the risk hints. The cases call the plain functions directly, without rendering.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { archiveSummaryText, toProfileForm } from './profileForm';
import { industryText, registryRiskHints } from './registryTexts';

test.each([
  ['{"category":"制造业","categoryBig":"制造业","categorySmall":"汽车零部件"}', '制造业 / 汽车零部件'],
  [['零售', ' 零售 ', null], '零售'],
  ['{不是 JSON', '{不是 JSON'],
  [{ code: 7 }, '{"code":7}'],
])('the industry %j reads %s', (value, text) => {
  expect(industryText(value)).toBe(text);
});

test.each([
  [{ name: '青岚', establishDate: '2016-05-01' }, '青岚，成立于2016年。'],
  [{ industry: '制茶', registeredCapital: '100' }, '该企业，所属行业为制茶，注册资本100万。'],
  [{ businessScope: '茶叶销售' }, '经营范围：茶叶销售'],
  [{}, '企业简介待完善，可在企业信息中补充。'],
])('the summary of %j is %s', (profile, text) => {
  expect(archiveSummaryText(toProfileForm(profile))).toBe(text);
});

test('a licence has expired from midnight in Beijing, unless it is long-term', () => {
  // 16:30 UTC is 00:30 on 5 March in Beijing. A licence valid until the 4th has therefore expired,
  // while one valid until the 5th still holds.
  vi.setSystemTime('2025-03-04T16:30:00Z');
  onTestFinished(() => void vi.useRealTimers());
  const license = (name: string, validUntil: string, isLongTerm = false) => ({
    id: name,
    name,
    validUntil,
    isLongTerm,
    imageUrl: '',
    imageFileName: '',
  });
  const licenses = [license('昨天', '2025-03-04'), license('今天', '2025-03-05'), license('长期', '2020-01-01', true)];
  const businessProfile = { registrationStatus: '存续（在营、开业、在册）', unifiedSocialCreditCode: '91', legalRepresentative: '林晓' };
  expect(registryRiskHints({ businessProfile, licenses })).toEqual(['证照“昨天”已于 2025-03-04 到期。']);
  // The three hints are the status 注销, the missing credit code and the missing legal
  // representative.
  expect(registryRiskHints({ businessProfile: { registrationStatus: '注销' }, licenses: [] })).toHaveLength(3);
});
