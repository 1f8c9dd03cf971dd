/*
 * Turns what the AI read from uploaded files into editable drafts and saves each as a contract,
 * property or litigation. All kinds share one flat draft type, filled by `toDraft` from an answer
 * or by `blankDraft` for manual entry. The table at the end tells, for each kind, which fields to
 * show, what is still missing and how to build the record. `lacks` is separate from `save`, which
 * doesn't check the required fields itself, so it has to be asked first.
 */
import type { LegalAttachment, LegalRecognitionItem, LegalRecognitionKind } from '../../../../common/api/legal';
import { type FieldDefinition, normalizeDecimal, type SaveCall } from '../../kit';
import { wholeContract } from './contractForm';
import { dateOf, textOf } from './legalFormats';
import { caseTitleOf, wholeCase } from './litigationForm';
import { propertyTypes, wholeProperty } from './propertyForm';
import { saveContract, saveLitigation, saveProperty } from './saveRecord';

/** What the AI reads of a record; each kind uses its own fields. */
const blankTexts = {
  contractName: '',
  contractNo: '',
  contractType: '',
  counterparty: '',
  expiresAt: '',
  propertyType: '',
  name: '',
  categories: '',
  applicationNo: '',
  registrationNo: '',
  legalStatus: '',
  registrationDate: '',
  agency: '',
  caseNumber: '',
  plaintiff: '',
  defendant: '',
  status: '',
  latestProgress: '',
  collectionStatus: '',
  attorney: '',
  attorneyFeeStatus: '',
  description: '',
};

/**
 * Deriving the type from the blank texts keeps them in step: a text field added there also appears
 * in the type and is read by `toDraft`.
 */
export type LegalDraft = typeof blankTexts & {
  /**
   * Null when no amount was given or the text could not be read as a number.
   */
  amount: number | null;
  /** Positions in the list of uploaded files. */
  attachmentIndexes: number[];
  /** `failed`: the server could not fill it; `manual`: it began empty. */
  recognitionStatus: string;
};

/**
 * The property type can be preset, so that an entry begun from one type's list starts with that
 * type.
 */
export const blankDraft = (attachmentIndexes: number[] = [], propertyType = ''): LegalDraft => ({
  ...blankTexts,
  propertyType,
  amount: null,
  attachmentIndexes,
  recognitionStatus: 'manual',
});

/** A recognised record as form values. Amounts and dates may arrive in any format. */
export function toDraft(item: LegalRecognitionItem, propertyType = ''): LegalDraft {
  // Going through the known keys, not those of the item, gives every text field a value and leaves
  // out whatever else the answer contains.
  const texts = Object.fromEntries(Object.keys(blankTexts).map(key => [key, textOf(item[key])])) as typeof blankTexts;
  // Currency signs, 元 and spaces are removed first: `¥ 1200.50 元` becomes `1200.50` before it is
  // normalised.
  const amount = normalizeDecimal(textOf(item.amount).replace(/[¥￥元\s]/g, ''));
  // A type that was read wins over the one passed in, which only fills a gap. The indexes are
  // converted in case they arrive as text.
  return {
    ...texts,
    propertyType: texts.propertyType || propertyType,
    expiresAt: dateOf(texts.expiresAt),
    registrationDate: dateOf(texts.registrationDate),
    amount: amount === undefined ? null : Number(amount),
    attachmentIndexes: (item.attachmentIndexes ?? []).map(Number),
    recognitionStatus: item.recognitionStatus ?? '',
  };
}

/**
 * `entityName` is stored only with properties; the other two kinds take it out before saving.
 */
interface Owner {
  archiveSubjectId: string;
  entityName: string;
  ownerUserId: string;
  ownerName: string;
}

interface RecognitionKind {
  /** The display name of its records. */
  word: string;
  /** The query name of the ledger to reload. */
  ledger: string;
  /**
   * The keys must be those of the draft, whatever the record calls them or wherever it keeps them;
   * `save` does the mapping.
   */
  fields: FieldDefinition<LegalDraft>[];
  nameOf(draft: LegalDraft): string;
  /** The first missing field and its message. */
  lacks(draft: LegalDraft): readonly [field: keyof typeof blankTexts, text: string] | undefined;
  /**
   * No stored record is handed to the save functions, as a draft describes a new one. `files` are
   * the attachments of this draft, already uploaded.
   */
  save(draft: LegalDraft, files: LegalAttachment[], owner: Owner, call: SaveCall): Promise<unknown>;
}

const note: FieldDefinition<LegalDraft> = { key: 'description', label: '备注说明', type: 'long' };

/**
 * Typed as a full record over the kinds, so a new kind doesn't compile until it has an entry here.
 */
export const recognitionKinds: Record<LegalRecognitionKind, RecognitionKind> = {
  contract: {
    word: '合同',
    ledger: 'legal-contracts',
    fields: [
      { key: 'contractName', label: '合同名称', required: true },
      { key: 'contractNo', label: '合同编号' },
      { key: 'contractType', label: '合同类型' },
      { key: 'counterparty', label: '合同相对方' },
      { key: 'amount', label: '合同金额', type: 'number', min: 0, maxDecimals: 2 },
      { key: 'expiresAt', label: '有效期至', type: 'date' },
      note,
    ],
    nameOf: draft => draft.contractName,
    lacks: draft => (draft.contractName.trim() ? undefined : ['contractName', '合同缺少合同名称']),
    // Starts as a draft contract. The first attachment also fills the contract's own file fields,
    // which stay empty when there is none.
    save: (draft, attachments, { entityName: _, ...owner }, call) =>
      saveContract(
        {
          ...wholeContract({ ...draft, status: 'DRAFT', attachments }),
          ...owner,
          fileUrl: attachments[0]?.url ?? '',
          fileName: attachments[0]?.name ?? '',
        },
        call,
      ),
  },
  'intellectual-property': {
    word: '产权',
    ledger: 'legal-properties',
    fields: [
      { key: 'propertyType', label: '产权类型', type: 'select', options: propertyTypes.options },
      { key: 'name', label: '产权名称', required: true },
      { key: 'categories', label: '类别' },
      { key: 'legalStatus', label: '法律状态' },
      { key: 'applicationNo', label: '申请号' },
      { key: 'registrationNo', label: '登记号' },
      { key: 'registrationDate', label: '登记日期', type: 'date' },
      { key: 'expiresAt', label: '到期日期', type: 'date' },
      { key: 'agency', label: '代理机构' },
      note,
    ],
    nameOf: draft => draft.name,
    lacks: draft => (draft.name.trim() ? undefined : ['name', '产权缺少名称']),
    // The draft also carries the texts of the other kinds, but `wholeProperty` keeps only names
    // that a blank property has. `status` is set after the draft's spread, so the draft's own
    // status text cannot replace ACTIVE.
    save: (draft, attachments, owner, call) =>
      saveProperty({ ...wholeProperty({ ...draft, status: 'ACTIVE', attachments }), ...owner }, call),
  },
  litigation: {
    word: '诉讼',
    ledger: 'legal-litigations',
    fields: [
      { key: 'caseNumber', label: '案件编号', required: true },
      { key: 'status', label: '案件状态' },
      { key: 'plaintiff', label: '原告', required: true },
      { key: 'defendant', label: '被告', required: true },
      { key: 'attorney', label: '代理律师/律所' },
      { key: 'collectionStatus', label: '回款情况' },
      { key: 'latestProgress', label: '最新进展', type: 'long' },
      { key: 'attorneyFeeStatus', label: '律师费及支付情况', wide: true },
      note,
    ],
    nameOf: draft => draft.caseNumber,
    lacks(draft) {
      // The order of the keys decides which field is reported: with both parties blank, it is the
      // plaintiff.
      const missing = (['caseNumber', 'plaintiff', 'defendant'] as const).find(key => !draft[key].trim());
      return missing && [missing, '案件请补全案件编号、原告和被告'];
    },
    // Built field by field, because the parties and progress texts belong in `details`. An empty
    // status falls back to that of a blank litigation, as `wholeCase` ignores empty texts.
    save(draft, attachments, { entityName: _, ...owner }, call) {
      const { latestProgress, collectionStatus, attorney, attorneyFeeStatus } = draft;
      const [caseNumber, plaintiff, defendant] = [draft.caseNumber.trim(), draft.plaintiff.trim(), draft.defendant.trim()];
      // The description falls back to the latest progress when none was read. The trimmed names
      // are used for the title, the counterparty and the details alike.
      return saveLitigation(
        {
          ...wholeCase({ status: draft.status, description: draft.description || latestProgress, attachments }),
          ...owner,
          caseNumber,
          caseTitle: caseTitleOf({ caseNumber, plaintiff, defendant }),
          counterparty: defendant,
          details: { plaintiff, defendant, latestProgress, collectionStatus, attorney, attorneyFeeStatus },
        },
        call,
      );
    },
  },
};
