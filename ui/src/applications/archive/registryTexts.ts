/*
 * Turns registry data into readable text: labelled entries, industry names and hints about risks.
 * registryEntries sends fields with industry in their name to industryText and the others to
 * registryValueText; both call themselves for lists. registryRiskHints relies on isExpired, which
 * the licence table uses as well, so the two agree on what has expired.
 */
import type { BusinessRegistryData, EnterpriseLicense } from '../../../../common/api/archive';
import { currentBeijingValue, toBeijingValue } from '../../kit';

const fieldLabels = new Map(
  Object.entries({
    externalCompanyId: '第三方企业ID',
    organizationCode: '组织机构代码',
    taxNumber: '税号',
    englishName: '英文名称',
    staffNumRange: '人员规模',
    socialStaffNum: '社保人数',
    isMicroEnterprise: '是否小微企业',
    city: '城市',
    district: '区县',
    provinceCode: '省份编码',
    businessStartDate: '经营开始日期',
    businessEndDate: '经营结束日期',
    revokeDate: '吊销日期',
    revokeReason: '吊销原因',
    cancelDate: '注销日期',
    cancelReason: '注销原因',
    registeredCapitalCurrency: '注册资本币种',
    paidInCapitalCurrency: '实缴资本币种',
    industryClassification: '行业分类',
    providerUpdatedAt: '第三方更新时间',
    tags: '标签',
    websites: '网站',
    phoneNumbers: '电话',
    emails: '邮箱',
  }),
);

/** Label and text of every registry field that has a value, in the provider's order. */
export function registryEntries(externalProfile: Record<string, unknown>): [label: string, text: string][] {
  // 0 and false pass this filter and are shown, false as 否. A field without a label appears under
  // its raw name.
  return Object.entries(externalProfile)
    .filter(([, value]) => value !== null && value !== undefined && value !== '')
    .map(([name, value]) => [fieldLabels.get(name) ?? name, /industry/i.test(name) ? industryText(value) : registryValueText(value)]);
}

function registryValueText(value: unknown): string {
  if (typeof value === 'boolean') return value ? '是' : '否';
  if (Array.isArray(value)) return value.map(registryValueText).join('、');
  if (typeof value === 'object') return JSON.stringify(value);
  const text = String(value);
  // A date with a time is converted to Beijing time; a plain date such as 2025-03-04 has no T and
  // stays as it is. If the conversion yields nothing, the raw text is shown.
  return (/^\d{4}-\d\d-\d\dT/.test(text) && toBeijingValue(text, 'datetime')) || text;
}

/** Providers deliver an industry as a text, a list, a record of categories, or the JSON text of those. */
export function industryText(value: unknown): string {
  if (typeof value === 'string') {
    const text = value.trim();
    try {
      // The parsed value goes through industryText again, so JSON text and ready-made data end in
      // the same branches.
      return /^[[{]/.test(text) ? industryText(JSON.parse(text)) : text;
    } catch {
      return text; // only looked like JSON
    }
  }
  if (Array.isArray(value)) return joinDistinct(value.map(industryText));
  if (typeof value !== 'object' || value === null) return String(value ?? '');
  const { category, categoryBig, categoryMiddle, categorySmall } = value as Record<string, unknown>;
  // With 制造业 as category and categoryBig and 汽车零部件 as categorySmall, the absent middle level
  // becomes an empty text, and joinDistinct gives 制造业 / 汽车零部件.
  const levels = [category, categoryBig, categoryMiddle, categorySmall].map(level => (typeof level === 'string' ? level.trim() : ''));
  return joinDistinct(levels) || JSON.stringify(value);
}

const joinDistinct = (texts: string[]) => [...new Set(texts.filter(Boolean))].join(' / ');

/**
 * Comparing as text works because both dates are written year first with fixed widths. The end
 * date itself still counts as valid. Pass this to filter or map inside an arrow function, as
 * below: given directly, the index would land in today.
 */
export const isExpired = ({ isLongTerm, validUntil }: EnterpriseLicense, today = currentBeijingValue('date')) =>
  !isLongTerm && !!validUntil && validUntil < today;

export function registryRiskHints({ businessProfile, licenses }: Pick<BusinessRegistryData, 'businessProfile' | 'licenses'>): string[] {
  const status = businessProfile.registrationStatus?.trim();
  // Each condition yields either a hint or a falsy value, which the last filter drops. A missing
  // status gives no hint, and 存续（在营、开业、在册） matches the pattern, so it gives none either.
  return [
    status && !/存续|在业|正常|开业/.test(status) && `企业登记状态为“${status}”，请核实主体经营状态。`,
    !businessProfile.unifiedSocialCreditCode && '企业档案尚未填写统一社会信用代码，无法执行档案更新。',
    !businessProfile.legalRepresentative && '企业档案缺少法定代表人信息。',
    ...licenses.filter(license => isExpired(license)).map(({ name, validUntil }) => `证照“${name}”已于 ${validUntil} 到期。`),
  ].filter((hint): hint is string => !!hint);
}
