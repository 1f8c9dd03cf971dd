/*
 * Turns stored contracts into form values and back, and defines the fields, checks, statuses and
 * tabs that go with them. toContractForm fills gaps through wholeContract and presents the main
 * file as one value. toContractPayload starts again from the stored contract and lays the form and
 * the owner over it, so what the form does not show survives an edit. counterpartyOf empties
 * placeholder names on loading, checking and saving alike.
 */
import type { ReactNode } from 'react';
import { blankContract, type LegalAttachment, type LegalContract, legalContractStatuses } from '../../../../common/api/legal';
import { type Choice, codeTable, type FieldDefinition, type FieldProps, fromBeijingValue, type Problems, type Tone } from '../../kit';
import { dateOf } from './legalFormats';
import { subjectField } from './legalSubjects';
import { wholeOf } from './saveRecord';

/**
 * A status without an entry here passes an undefined tone to codeTable.
 */
const tones: Record<string, Tone> = {
  PERFORMING: 'success',
  TERMINATED: 'danger',
};
const labels = Object.entries(legalContractStatuses).map(([code, { label }]) => [code, [label, tones[code]]] as const);
export const contractStatuses = codeTable(Object.fromEntries(labels));

/** The statuses that a contract may take next. */
export const nextStatuses = (status: string) =>
  (legalContractStatuses[status]?.next ?? []).map(value => ({ value, label: contractStatuses.label(value) }));

/**
 * The two fixed keys share one set with the status codes, so no status may be called all or
 * expiring.
 */
export const contractTabs = [
  { key: 'all', label: '全部' },
  { key: 'expiring', label: '30 天内到期' },
  ...contractStatuses.options.map(({ value, label }) => ({ key: value, label })),
];

const expiryNoticeMs = 30 * 86_400_000;

/** Contracts in force or in preparation that end within thirty days or have ended already. */
export function isExpiring({ expiresAt, status }: Pick<LegalContract, 'expiresAt' | 'status'>, now = Date.now()): boolean {
  if (!expiresAt || status === 'ARCHIVED' || status === 'TERMINATED') return false;
  // If fromBeijingValue gives nothing, Date parses the text itself. An unreadable date becomes
  // NaN, and the comparison below is then false.
  const end = (fromBeijingValue(expiresAt) ?? new Date(expiresAt)).getTime();
  // A contract that has already ended gives a negative difference and so counts too; one that ends
  // exactly thirty days from now does not.
  return end - now < expiryNoticeMs;
}

/**
 * The pattern is anchored at both ends, so only a text that is a placeholder as a whole matches:
 * 乙方 and N/A do, but 无限极贸易有限公司, which merely begins with 无, does not.
 */
const placeholderName = /^([-—/\\]+|[甲乙丙丁]方|(合同)?(相对方|对方)|无|暂无|未知|待定|待补充|未填写|n\/?a|null|undefined)$/i;

/** The counterparty's name, or an empty string for a placeholder left by a form or by recognition. */
export function counterpartyOf(stored: string | null | undefined): string {
  const name = stored?.trim() ?? '';
  return placeholderName.test(name) ? '' : name;
}

export const wholeContract = (contract: Partial<LegalContract>) => ({
  ...wholeOf(blankContract, contract),
  counterparty: counterpartyOf(contract.counterparty),
});

interface ContractForm {
  archiveSubjectId: string;
  contractName: string;
  contractNo: string;
  contractType: string;
  counterparty: string;
  amount: number | null;
  expiresAt: string;
  file: LegalAttachment | null;
  description: string;
}

/**
 * Takes a partial contract, so {} gives the values of an empty form. The file is null unless there
 * is a fileUrl, whatever fileName says.
 */
export function toContractForm(contract: Partial<LegalContract>): ContractForm {
  const { archiveSubjectId, contractName, contractNo, contractType, counterparty, amount, fileUrl, fileName, description } =
    wholeContract(contract);
  return {
    archiveSubjectId,
    contractName,
    contractNo,
    contractType,
    counterparty,
    amount,
    expiresAt: dateOf(contract.expiresAt),
    file: fileUrl ? { name: fileName, url: fileUrl } : null,
    description,
  };
}

export function toContractPayload(
  { file, ...form }: ContractForm,
  contract: Partial<LegalContract>,
  owner: { ownerUserId: string; ownerName: string },
) {
  // The former main file is recognised by its URL and taken out, and the current one is added at
  // the end: a, old, b with old replaced by new becomes a, b, new.
  const others = (contract.attachments ?? []).filter(({ url }) => url !== contract.fileUrl);
  // Later entries win: stored values, then the form, then the owner, then the cleaned values. An
  // emptied date is sent as null rather than as an empty text.
  return {
    ...wholeContract(contract),
    ...form,
    ...owner,
    contractName: form.contractName.trim(),
    counterparty: counterpartyOf(form.counterparty),
    expiresAt: form.expiresAt || null,
    fileUrl: file?.url ?? '',
    fileName: file?.name ?? '',
    attachments: file ? [...others, { name: file.name, url: file.url }] : others,
  };
}

const parties = { section: '合同主体与识别信息', sectionHint: '用于合同检索、归属和台账识别' };
const terms = { section: '交易与履约信息', sectionHint: '金额、交易对手和期限是风险提醒的基础' };
const papers = { section: '合同文件与说明', sectionHint: '请上传正式版本，便于后续查看与 AI 审查' };

/** `subjects` are the enterprises that may own a contract. */
export const contractFields = (
  subjects: Choice[],
  stored: LegalContract | undefined,
  file: (field: FieldProps<LegalAttachment | null>) => ReactNode,
): FieldDefinition<ContractForm>[] => [
  { ...subjectField(subjects, stored), ...parties },
  { key: 'contractName', label: '合同名称', required: true, ...parties },
  { key: 'contractNo', label: '合同编号', ...parties },
  { key: 'contractType', label: '合同类型', ...parties },
  { key: 'counterparty', label: '合同相对方名称', required: true, ...terms },
  { key: 'amount', label: '合同金额', type: 'number', min: 0, maxDecimals: 2, ...terms },
  { key: 'expiresAt', label: '有效期至', type: 'date', ...terms },
  { key: 'file', label: '合同文件', wide: true, control: file, ...papers },
  { key: 'description', label: '情况说明', type: 'long', ...papers },
];

/**
 * A check that passes leaves false in the list. The order counts where only the first problem is
 * shown: name, counterparty, file. A counterparty such as 乙方 is treated as missing.
 */
export const contractProblems = (form: ContractForm): Problems<ContractForm> => [
  !form.contractName.trim() && ['contractName', '请填写合同名称'],
  !counterpartyOf(form.counterparty) && ['counterparty', '请填写真实的合同相对方名称'],
  !form.file && ['file', '请上传合同文件'],
];
