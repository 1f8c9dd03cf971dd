/*
 * Builds the table columns for either kind of document from its `DocumentKind`, so the kind
 * supplies the field names and titles that differ. Two small factories make the text and amount
 * columns. Companies and accounts are looked up in the given options, because their columns show
 * names while the document holds ids.
 */
import type { BookkeepingOptions } from '../../../api';
import { type Column, Tag } from '../../../kit';
import { documentAmountText } from '../amounts';
import type { AnyDocument, DocumentKind } from './documentKind';

/** Below this width the tables of documents scroll sideways. */
export const DOCUMENT_TABLE_WIDTH = 1730;

export function buildDocumentColumns<Document extends AnyDocument>(
  kind: DocumentKind<Document>,
  { companies, accounts }: BookkeepingOptions,
) {
  // Any falsy value, including 0 and an empty string, becomes `--`, so numbers that may be 0
  // belong in `amount` instead.
  const text = (title: string, of: (document: Document) => unknown): Column<Document> => ({
    title,
    cell: document => String(of(document) || '--'),
  });
  const amount = (title: string, of: (document: Document) => number): Column<Document> => ({
    title,
    align: 'right',
    cell: document => documentAmountText(of(document)),
  });
  // The order matters: `toSettlementSource` also reads the second entry as the outgoing direction.
  const [incoming, outgoing] = kind.directions;
  const direction: Column<Document> = {
    title: '方向',
    // Only the outgoing value is tested, so any other direction is shown with the incoming label.
    cell: document =>
      document.direction === outgoing.value ? <Tag color="orange">{outgoing.label}</Tag> : <Tag color="green">{incoming.label}</Tag>,
  };
  // The ids go through `Number` because `find` compares strictly and an id held as text would
  // never match. An unknown id ends as `--`. The direction column is left out when the mode fixes
  // the direction, since each row would repeat it. `balanceOf` is handed over as a bare function,
  // so it must not use `this`.
  return [
    text('期间', document => document.period),
    text('摘要', document => document[kind.itemField]),
    text('公司主体', document => companies.find(({ id }) => id === Number(document.companyId))?.name),
    text('银行账户', document => accounts.find(({ id }) => id === Number(document.accountId))?.name),
    text('会计科目', ({ subjectCode, subjectName }) => subjectName && `${subjectCode ?? ''} ${subjectName}`),
    ...(kind.direction ? [] : [direction]),
    text('往来企业', document => document[kind.partnerField]),
    text('到期日期', document => document.dueDate),
    amount(kind.amountTitle, document => document.amount),
    amount(kind.settledTitle, document => document.settledAmount),
    { ...amount(kind.balanceTitle, kind.balanceOf), keptInSight: true },
  ];
}
