import type { DocumentQuery, FinanceDocument, FinanceEnvelope, RequestKey, SettlementBody } from '../../../api';
import type { Choice } from '../../../kit';
import type { FormValues } from '../financeData';

/** The data that the dialogs need about a document. */
export interface SettlementSource {
  sourceType: SettlementBody['sourceType'];
  id: number;
  /** `receivable`: money comes in. */
  direction: 'receivable' | 'payable';
  amount: number;
  settledAmount: number;
  counterparty: string;
  itemSummary: string;
}

export type AnyDocument = FinanceDocument & { direction: string };

/** Everything that differs between the two kinds of documents and their modes. */
export interface DocumentKind<Document extends AnyDocument> {
  sourceType: SettlementSource['sourceType'];
  /** The direction that the mode is fixed to; empty for both. */
  direction: string;
  /** The incoming direction, then the outgoing one. */
  directions: [Choice, Choice];
  noun: string;
  title: string;
  description: string;
  searchPlaceholder: string;
  emptyHint: string;
  /** The word for "settled" in the empty state. */
  settledWord: string;
  /** Prefix of the id in the name of a document without a summary. */
  fallbackName: string;
  amountTitle: string;
  settledTitle: string;
  balanceTitle: string;
  /** The fields that hold the summary and the partner's name. */
  itemField: keyof Document & string;
  partnerField: keyof Document & string;
  balanceOf(document: Document): number;
  form: {
    startDirection?: string;
    directionPlaceholder?: string;
    dueDateRequired?: boolean;
    hasBusinessNo?: boolean;
    /** Subjects that are meant for the other direction are not offered. */
    subjectsByDirection?: boolean;
  };
  list(query: DocumentQuery): Promise<FinanceEnvelope<Document[]>>;
  create(values: FormValues, key: RequestKey): Promise<FinanceEnvelope<Document>>;
  remove(id: number): Promise<unknown>;
}

export function toSettlementSource<Document extends AnyDocument>(kind: DocumentKind<Document>, document: Document): SettlementSource {
  return {
    sourceType: kind.sourceType,
    id: document.id,
    direction: document.direction === kind.directions[1].value ? 'payable' : 'receivable',
    amount: Number(document.amount) || 0,
    settledAmount: Number(document.settledAmount) || 0,
    counterparty: String(document[kind.partnerField] || ''),
    itemSummary: String(document[kind.itemField] || `${kind.fallbackName}#${document.id}`),
  };
}
