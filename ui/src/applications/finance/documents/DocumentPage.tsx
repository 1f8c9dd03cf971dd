/*
 * Lists one kind of document under a tab for open and a tab for settled ones, and opens the
 * dialogs that add, settle or show the history of a document. `kind` supplies whatever differs
 * between accruals and advances, so the page itself never asks which it has. The ledger holds the
 * filters and rows, while one dialog state decides which dialog is open and for which row. Before
 * a dialog sees a row, `toSettlementSource` turns it into the common form that settling and
 * history share.
 */
import { useState } from 'react';
import { readFinanceList } from '../../../api';
import {
  Button,
  ChoiceFilter,
  type Command,
  findInList,
  ModulePage,
  PersonnelTabs,
  SearchField,
  Tab,
  useLedger,
  useSave,
} from '../../../kit';
import { FinanceTable } from '../FinanceTable';
import { books, useBookkeepingOptions } from '../financeData';
import { buildDocumentColumns, DOCUMENT_TABLE_WIDTH } from './documentColumns';
import { type AnyDocument, type DocumentKind, toSettlementSource } from './documentKind';
import { NewDocumentDialog } from './NewDocumentDialog';
import { SettleDialog } from './SettleDialog';
import { SettlementHistoryDialog } from './SettlementHistoryDialog';

/**
 * Settling and history need a document and a new one has none, so the union makes it impossible to
 * open those two without a row.
 */
type Dialog<Document> = { name: 'new' } | { name: 'settle' | 'history'; document: Document };

/** Documents that are closed by settlements: the open ones, the settled ones, and a new one. */
export function DocumentPage<Document extends AnyDocument>({ kind }: { kind: DocumentKind<Document> }) {
  // Used both for the first load and for clearing the filters. The settle status is left out on
  // purpose of clearing: the user stays on the same tab.
  const unfiltered = { search: '', direction: kind.direction };
  const ledger = useLedger(
    books,
    ({ page, pageSize, ...filters }) => kind.list({ page, pageSize, ...filters }).then(readFinanceList),
    { ...unfiltered, settleStatus: 'pending' },
    { failure: 'notice' },
  );
  const options = useBookkeepingOptions();
  const [dialog, setDialog] = useState<Dialog<Document>>();
  const deletion = useSave(books, (id: number) => kind.remove(id), { success: '删除成功', failure: '删除失败', report: 'caller' });
  const { search, direction, settleStatus } = ledger.filters;
  const addLabel = `新增${kind.noun}`;
  const add = () => setDialog({ name: 'new' });
  const close = () => setDialog(undefined);
  // Goes through the ledger at each render instead of using the row that the dialog state kept
  // from the click.
  const sourceOf = (document: Document) => toSettlementSource(kind, ledger.current(document));
  // Reads the document from the server again for the settle dialog. No settle status is sent, so
  // the document can still be found after it has moved to the other tab. Its summary serves as the
  // search text to narrow the list, and the id picks the right one among documents with equal
  // summaries.
  async function readSource(document: Document) {
    const load = (page: number, search?: string) =>
      kind.list({ page, pageSize: 100, direction: kind.direction, search }).then(readFinanceList);
    return toSettlementSource(kind, await findInList(document.id, load, String(document[kind.itemField] || '')));
  }

  // Settling needs a balance above 0, and deleting needs that nothing has been settled. With 30 of
  // 100 settled and 70 left, a document can be settled further but no longer deleted. A missing
  // settled amount doesn't hide deletion, since NaN > 0 is false.
  function commands(document: Document): Command[] {
    return [
      { label: '核销', hidden: kind.balanceOf(document) <= 0, onClick: () => setDialog({ name: 'settle', document }) },
      { label: '核销记录', onClick: () => setDialog({ name: 'history', document }) },
      {
        label: '删除',
        hidden: Number(document.settledAmount) > 0,
        danger: true,
        ask: { title: '确认', message: '确认删除?' },
        onClick: () => deletion.run(document.id),
      },
    ];
  }

  // The direction is compared with the page's own and not with an empty one: the receivables page
  // always has a direction, which isn't a filter the user set. The tab doesn't count as a filter
  // either, it only changes the title.
  const empty =
    search || direction !== kind.direction
      ? {
          title: '没有找到匹配的单据',
          description: '换个关键词，或者把方向筛选改回「全部」再试试。',
          actionLabel: '清空筛选',
          onAction: () => ledger.filter(unfiltered),
        }
      : {
          title: `还没有${settleStatus === 'settled' ? kind.settledWord : '待处理'}的${kind.noun}单据`,
          description: kind.emptyHint,
          actionLabel: addLabel,
          onAction: add,
        };
  // The dialogs are mounted only while they are open, so each opening starts with fresh form
  // state.
  return (
    <ModulePage
      title={kind.title}
      description={kind.description}
      tabs={
        <PersonnelTabs aria-label="处理状态" value={settleStatus} onChange={(_, settleStatus) => ledger.filter({ settleStatus })}>
          <Tab value="pending" label="待处理" />
          <Tab value="settled" label="已处理" />
        </PersonnelTabs>
      }
    >
      <FinanceTable<Document>
        hideHeaderWhenEmpty
        label={kind.title}
        scroll={{ x: DOCUMENT_TABLE_WIDTH }}
        ledger={ledger}
        columns={buildDocumentColumns(kind, options)}
        commands={commands}
        empty={empty}
        toolbar={
          <>
            <SearchField
              apply="typing"
              value={search}
              onSearch={search => ledger.filter({ search })}
              placeholder={kind.searchPlaceholder}
            />
            {!kind.direction && (
              <ChoiceFilter
                labelled
                label="方向"
                value={direction}
                options={[{ value: '', label: '全部' }, ...kind.directions]}
                onChange={direction => ledger.filter({ direction })}
              />
            )}
            <Button variant="contained" onClick={add} sx={{ ml: 'auto' }}>
              {addLabel}
            </Button>
          </>
        }
      />
      {dialog?.name === 'new' && <NewDocumentDialog kind={kind} title={addLabel} options={options} onClose={close} />}
      {dialog?.name === 'settle' && (
        <SettleDialog opened={sourceOf(dialog.document)} read={() => readSource(dialog.document)} onClose={close} />
      )}
      {dialog?.name === 'history' && <SettlementHistoryDialog source={sourceOf(dialog.document)} onClose={close} />}
    </ModulePage>
  );
}
