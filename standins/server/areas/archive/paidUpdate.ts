/*
 * Prices an update of a subject's registry data, then charges for it and fills in the data. The
 * quote and the paid call both pick their scopes through readScopes and share one price table, but
 * the quote counts several pages per list while the paid call bills one page per scope. The paid
 * call checks the edit right, the credit code and the confirmed limit before it charges, and only
 * then lets the provider functions change the subject and its registry in place.
 */
import { randomUUID } from 'node:crypto';
import { type ArchiveSubjectProfile, type BusinessDataScope, businessDataScopes, registryTable } from '../../../../common/api/archive';
import { company } from '../../company';
import { credits } from '../../credits';
import { Refusal, type ServerKit } from '../../kit';
import { type Registry, registryOf } from './registry';
import { editableSubject } from './subjects';

/**
 * Keyed by a scope's priceKey, not by its key. A priceKey missing here would turn the sums into
 * NaN.
 */
const creditsPerCall: Record<string, number> = { baseInfo: 30, shareholders: 20, personnel: 15, investments: 20, branches: 15 };
/** How many pages of a list scope a quote allows for. */
const quotedPages = 3;

export function servePaidUpdate(kit: ServerKit): void {
  kit.serve(registryTable, {
    quoteBusinessDataQuery(call) {
      company(kit).manager(call);
      // A base scope priced 30 with one list priced 20 is quoted at 30 + 20 × 3 = 90, while the
      // paid call charges 30 + 20 = 50, so a limit taken from the quote covers the same scopes.
      const limits = readScopes(call.body?.scopes).map(
        ({ key, priceKey }) => creditsPerCall[priceKey] * (key === 'base' ? 1 : quotedPages),
      );
      return { creditsPerCall, suggestedCreditLimit: sum(limits) };
    },
    paidQueryBusinessData(call) {
      const { caller, team, subject } = editableSubject(kit, call, call.body?.subjectId);
      const scopes = readScopes(call.body.scopes);
      if (!subject.unifiedSocialCreditCode) throw new Refusal(400, '企业档案尚未填写统一社会信用代码，无法执行档案更新', 'CODE_REQUIRED');
      // Every list of this provider fits one page.
      const creditCost = sum(scopes.map(({ priceKey }) => creditsPerCall[priceKey]));
      // The negated form also refuses a missing or non-numeric limit, because such a comparison is
      // false.
      if (!(creditCost <= call.body.creditLimit))
        throw new Refusal(409, '本次更新会超出已确认的算力上限，请重新计算', 'CREDIT_LIMIT_EXCEEDED');
      // Charging comes before the provider runs, so a charge that throws leaves the subject and
      // registry unchanged.
      credits(kit).charge(caller, creditCost, { applicationName: '企业档案', usageItem: `档案更新：${subject.name}` });
      for (const { key } of scopes) provider[key](subject, registryOf(kit, team, subject));
      kit.records.save();
      return { callCount: scopes.length, creditCost };
    },
  });
}

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);

function readScopes(keys: string[] = []) {
  // Filtering the known scopes, not the sent keys, drops unknown keys and counts a key sent twice
  // only once.
  const scopes = businessDataScopes.filter(scope => keys.includes(scope.key));
  if (scopes.length === 0) throw new Refusal(400, '请至少选择一项更新内容', 'SCOPES_REQUIRED');
  return scopes;
}

const representativeOf = (subject: ArchiveSubjectProfile) => subject.legalRepresentative || '张明';

/** Stands in for the registry data provider: it invents missing data and keeps what users have entered. */
const provider: Record<BusinessDataScope, (subject: ArchiveSubjectProfile, registry: Registry) => void> = {
  base(subject, registry) {
    subject.legalRepresentative = representativeOf(subject);
    subject.registrationStatus ||= '存续';
    subject.companyType ||= '有限责任公司';
    subject.establishDate ||= '2018-03-12';
    subject.registeredCapital ||= '500';
    subject.industry ||= '批发和零售业';
    const code = subject.unifiedSocialCreditCode;
    // Fields above the spread are defaults that stored values override; those below it are
    // rewritten on each update. The organization code is characters 9 to 16, a hyphen and
    // character 17 of the credit code: 91330106MA2QL0001X gives MA2QL000-1.
    registry.externalProfile = {
      staffNumRange: '少于 50 人',
      isMicroEnterprise: true,
      industryClassification: { category: subject.industry },
      ...registry.externalProfile,
      taxNumber: code,
      organizationCode: `${code.slice(8, 16)}-${code[16]}`,
      businessStartDate: subject.establishDate,
      registeredCapitalCurrency: '人民币',
      providerUpdatedAt: new Date().toISOString(),
    };
  },
  shareholders(subject, { shareholders }) {
    if (shareholders.length > 0) return;
    // Registered capital is text: '500' becomes 500, while empty, non-numeric or zero text becomes
    // null.
    const capital = { ownershipRatio: 100, subscribedCapital: Number(subject.registeredCapital) || null, paidCapital: null };
    shareholders.push({ id: randomUUID(), shareholderName: representativeOf(subject), shareholderType: '自然人', ...capital, remark: '' });
  },
  personnel(subject, { personnel }) {
    if (personnel.length === 0)
      personnel.push({ id: randomUUID(), name: representativeOf(subject), position: '执行董事', isCurrent: true, remark: '' });
  },
  investments({ name, shortName }, { investments }) {
    if (investments.length === 0) investments.push({ name: `${shortName || name.slice(0, 4)}电子商务有限公司`, ownershipRatio: 51 });
  },
  branches({ name }, { branches }) {
    if (branches.length === 0) branches.push(`${name}第一分公司`);
  },
};
