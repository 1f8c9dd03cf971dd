/*
 * Carries a litigation record into its edit form and back. A stored record is completed with blank
 * defaults and flattened into form values, the field list and the check work on those values, and
 * the payload folds them into a whole record again. Parties, progress, attorney and payment texts
 * come from the record's `details`, while number, status and subject sit on the record itself.
 */
import { blankLitigation, type LegalLitigation, legalLitigationStatuses } from '../../../../common/api/legal';
import { type Choice, codeTable, type FieldDefinition, type Problems } from '../../kit';
import { textOf } from './legalFormats';
import { subjectField } from './legalSubjects';
import { wholeOf } from './saveRecord';

/**
 * Each status text is both code and label, so the stored value is what the user sees.
 */
export const litigationStatuses = codeTable(Object.fromEntries(legalLitigationStatuses.map(status => [status, [status]])));
export const litigationTabs = [
  { key: 'all', label: '全部' },
  ...litigationStatuses.options.map(({ value, label }) => ({ key: value, label })),
];

/** A case's display name: its number, or else its title. */
export const caseNameOf = ({ caseNumber, caseTitle }: Pick<LegalLitigation, 'caseNumber' | 'caseTitle'>) => caseNumber || caseTitle;

/**
 * For plaintiff 甲, defendant 乙 and number A1 this gives 甲与乙纠纷（A1）. Recognised cases build their
 * title here too, so both ways of entry agree.
 */
export const caseTitleOf = ({ plaintiff, defendant, caseNumber }: Record<'plaintiff' | 'defendant' | 'caseNumber', string>) =>
  `${plaintiff}与${defendant}纠纷（${caseNumber}）`;

export const wholeCase = (litigation: Partial<LegalLitigation>) => wholeOf(blankLitigation, litigation);

export function toLitigationForm(litigation: Partial<LegalLitigation>) {
  const { archiveSubjectId, caseNumber, status, details } = wholeCase(litigation);
  return {
    archiveSubjectId,
    caseNumber,
    plaintiff: textOf(details.plaintiff),
    defendant: textOf(details.defendant),
    status,
    latestProgress: textOf(details.latestProgress),
    collectionStatus: textOf(details.collectionStatus),
    attorney: textOf(details.attorney),
    attorneyFeeStatus: textOf(details.attorneyFeeStatus),
  };
}
type LitigationForm = ReturnType<typeof toLitigationForm>;

/**
 * Later spreads win: the completed record supplies the version and the fields the form lacks, the
 * owner replaces the stored one, and the typed values come last.
 */
export function toLitigationPayload(
  typed: LitigationForm,
  litigation: Partial<LegalLitigation>,
  owner: { ownerUserId: string; ownerName: string },
) {
  // Trimmed before use, because these three also go into the title, the counterparty and the
  // details.
  const form = {
    ...typed,
    caseNumber: typed.caseNumber.trim(),
    plaintiff: typed.plaintiff.trim(),
    defendant: typed.defendant.trim(),
  };
  // The form is laid over the stored details, so entries there that the form doesn't show survive
  // a save.
  return {
    ...wholeCase(litigation),
    ...owner,
    archiveSubjectId: form.archiveSubjectId,
    caseNumber: form.caseNumber,
    caseTitle: caseTitleOf(form),
    counterparty: form.defendant,
    status: form.status,
    description: form.latestProgress,
    details: { ...litigation.details, ...form },
  };
}

const parties = { section: '案件主体', sectionHint: '案件编号和当事人用于唯一识别案件' };
const progress = { section: '案件进展', sectionHint: '状态可在台账快捷变更，进展记录填写当前关键节点' };
const money = { section: '费用与执行', sectionHint: '记录回款与律师费支付，便于跟踪案件投入产出' };

export function litigationFields(subjects: Choice[], stored: LegalLitigation | undefined): FieldDefinition<LitigationForm>[] {
  const { options } = litigationStatuses;
  // A stored status outside the known list is added as an extra option, so that the select can
  // still show it.
  const foreign = stored?.status && !options.some(option => option.value === stored.status);
  const statuses = foreign ? [...options, { value: stored.status, label: stored.status }] : options;
  return [
    { ...subjectField(subjects, stored), ...parties },
    { key: 'caseNumber', label: '案件编号', required: true, ...parties },
    { key: 'plaintiff', label: '原告', required: true, ...parties },
    { key: 'defendant', label: '被告', required: true, ...parties },
    { key: 'status', label: '案件状态', type: 'select', options: statuses, ...progress },
    { key: 'attorney', label: '代理律师/律所', ...progress },
    { key: 'latestProgress', label: '最新进展', type: 'long', ...progress },
    { key: 'collectionStatus', label: '回款情况', type: 'long', wide: false, ...money },
    { key: 'attorneyFeeStatus', label: '律师费及支付情况', type: 'long', wide: false, ...money },
  ];
}

/**
 * One message serves all three fields, but it is attached to the first blank one: with a number
 * typed and a plaintiff of only spaces, `plaintiff` is marked.
 */
export const litigationProblems = ({ caseNumber, plaintiff, defendant }: LitigationForm): Problems<LitigationForm> => [
  (!caseNumber.trim() || !plaintiff.trim() || !defendant.trim()) && [
    !caseNumber.trim() ? 'caseNumber' : !plaintiff.trim() ? 'plaintiff' : 'defendant',
    '请完整填写案件编号、原告和被告',
  ],
];
