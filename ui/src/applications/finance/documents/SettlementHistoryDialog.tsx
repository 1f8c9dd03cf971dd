/*
 * Shows a table of one document's settlements and lets the user reverse each of them. The source
 * type picks the API call that feeds the ledger, and the ledger and the reversal are both
 * registered under `books`. A successful reversal therefore refreshes this list together with the
 * other data kept under that name.
 */
import { financeApi, readFinanceList, type SettlementRow } from '../../../api';
import { Button, type Column, DataTable, OverlayFrame, useLedger, useSave } from '../../../kit';
import { documentAmountText } from '../amounts';
import { books } from '../financeData';
import type { SettlementSource } from './documentKind';

const columns: Column<SettlementRow>[] = [
  { title: '核销日期', cell: row => row.settleDate || '--' },
  { title: '方向', cell: row => (row.direction === 'payable' ? '付款核销' : '收款核销') },
  { title: '账户', cell: row => row.accountName || '--' },
  { title: '核销金额', align: 'right', cell: row => documentAmountText(row.settleAmount) },
  { title: '往来单位', cell: row => row.counterparty || '--' },
  { title: '备注', cell: row => row.remark || '--' },
];

/**
 * One text serves every row, because the command passes only the row's id to the reversal.
 */
const question = { title: '确认', message: '确认冲销该笔核销？将回滚单据已核销金额并删除对应资金流水' };

/** The settlements of one document, each of which can be reversed. */
export function SettlementHistoryDialog({ source, onClose }: { source: SettlementSource; onClose(): void }) {
  // The chosen function is called detached from `financeApi`, so it must not depend on `this`.
  const list = source.sourceType === 'accrual' ? financeApi.listAccrualSettlements : financeApi.listAdvanceSettlements;
  // The loader takes no page or filter arguments: it requests everything by the document's id, and
  // paging happens over that result.
  const ledger = useLedger(books, () => list(source.id).then(readFinanceList), {}, { local: () => true, pageSize: 50, failure: 'notice' });
  const reversal = useSave(books, (id: number) => financeApi.deleteSettlement(id), {
    success: '冲销成功',
    failure: '冲销失败',
    report: 'caller',
  });
  return (
    <OverlayFrame
      width="large"
      title={`核销记录 — ${source.itemSummary}`}
      closeLabel="关闭核销记录"
      onClose={onClose}
      footer={close => (
        <Button variant="outlined" onClick={close}>
          关闭
        </Button>
      )}
    >
      <DataTable
        label="核销记录"
        ledger={ledger}
        pager="pages"
        columns={columns}
        commands={row => [{ label: '冲销', danger: true, ask: question, onClick: () => reversal.run(row.id) }]}
        loadingText="加载中…"
        empty={{ title: '暂无核销记录' }}
      />
    </OverlayFrame>
  );
}
