/*
 * Turns an enterprise profile into a form of plain strings, groups the form's fields into sections
 * and sums the form up in a short text. The keys of archiveProfileLabels decide which fields are
 * carried over, for stored and for recognised profiles alike. Because toProfileForm leaves no
 * field undefined, archiveSummaryText can slice and trim without checks.
 */
import { type ArchiveProfileFields, archiveProfileLabels } from '../../../../common/api/archive';

type ProfileKey = keyof ArchiveProfileFields;
const profileKeys = Object.keys(archiveProfileLabels) as ProfileKey[];

export const profileSections: { title: string; keys: ProfileKey[] }[] = [
  { title: '基本信息', keys: ['name', 'shortName', 'unifiedSocialCreditCode', 'legalRepresentative', 'companyType', 'industry'] },
  {
    title: '登记信息',
    keys: [
      'registrationStatus',
      'establishDate',
      'registeredCapital',
      'paidInCapital',
      'registrationAuthority',
      'registeredAddress',
      'businessScope',
    ],
  },
  { title: '联系方式', keys: ['contactPhone', 'contactEmail', 'website'] },
];

/**
 * Keys without a label are dropped, so two forms differ only where a form field differs.
 */
export const toProfileForm = (profile: Partial<ArchiveProfileFields>) =>
  Object.fromEntries(profileKeys.map(key => [key, String(profile[key] ?? '')])) as ArchiveProfileFields;

/** The recognised fields that exist in the profile form. */
export const knownProfileFields = (fields: Record<string, string>): Partial<ArchiveProfileFields> =>
  Object.fromEntries(profileKeys.filter(key => key in fields).map(key => [key, fields[key]]));

export function archiveSummaryText(form: ArchiveProfileFields): string {
  const [year, industry, capital, scope] = [
    form.establishDate.slice(0, 4),
    form.industry.trim(),
    form.registeredCapital.trim(),
    form.businessScope.trim(),
  ];
  const parts = [year && `成立于${year}年`, industry && `所属行业为${industry}`, capital && `注册资本${capital}万`].filter(Boolean);
  // The name alone doesn't count as a part: with no year, industry or capital, the text falls back
  // to the business scope.
  if (parts.length > 0) return `${form.name || '该企业'}，${parts.join('，')}。`;
  return scope ? `经营范围：${scope}` : '企业简介待完善，可在企业信息中补充。';
}
