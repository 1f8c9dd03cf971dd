/*
 * Defines how entries and settlements are stored, and the two rules that sort entry types:
 * `sourceOf` names the store of an entry and `isIncoming` its direction.
 */
import type { BookkeepingEntryType, LedgerEntryRow } from '../../../../common/api/finance';

export type Source = LedgerEntryRow['source'];

/** A stored entry. Amounts are whole fen, so that sums stay exact. */
export interface Entry {
  id: number;
  entryType: BookkeepingEntryType;
  fen: number;
  /**
   * Runs from 0 to `fen`; a settlement raises it and its reversal lowers it.
   */
  settledFen: number;
  entryDate: string;
  createdAt: string;
  companyId: number | null;
  accountId: number | null;
  subjectCode: string;
  counterpartyName: string;
  paymentTypeName: string;
  summary: string;
  dueDate: string;
  entrySource: string;
  voucherUrls: string[];
  remark: string;
  /** The number that the user has given an advance. */
  businessNo?: string;
  /** The settlement that booked it. */
  settlementId?: number;
}

/**
 * Joins a document to the cash entry in `journalId`. It keeps its own `fen`, so that a reversal
 * knows how much to take back.
 */
export interface Settlement {
  id: number;
  sourceType: 'accrual' | 'advance';
  sourceId: number;
  journalId: number;
  fen: number;
  settleDate: string;
  accountId: number;
  remark: string;
}

/**
 * Defaults for a new entry. The omitted fields have none, so the type checker demands them.
 */
export const blankEntry: Omit<Entry, 'id' | 'entryType' | 'fen' | 'entryDate'> = {
  settledFen: 0,
  createdAt: '',
  companyId: null,
  accountId: null,
  subjectCode: '',
  counterpartyName: '',
  paymentTypeName: '',
  summary: '',
  dueDate: '',
  entrySource: 'quick_entry',
  voucherUrls: [],
  remark: '',
};

export const isIncoming = (type: BookkeepingEntryType) => ['income', 'receivable', 'advance_receipt'].includes(type);
/**
 * Cash goes to the journal; both advance types reach the last branch.
 */
export const sourceOf = (type: BookkeepingEntryType): Source =>
  type === 'income' || type === 'expense' ? 'journal' : type === 'receivable' || type === 'payable' ? 'accrual' : 'advance';
