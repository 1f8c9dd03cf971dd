/*
 * Shows one month's entries with totals and exports them as a sheet. `ReportPage` holds the month
 * and the page size and loads the whole month as one record; `Month` pages through its rows in
 * memory. Since all rows are at hand, the export covers the full month and not just the visible
 * page. The cells of the table take the settlement status from `settleStatusOf`, so the chip and
 * the amount of a row agree.
 */
import { useState } from 'react';
import { type BookkeepingEntryType, bookkeepingApi, type LedgerEntryRow, type MonthlyLedgerReport } from '../../../api';
import {
  alpha,
  BeijingDateTimePicker,
  Box,
  Button,
  type Column,
  currentBeijingValue,
  DataTable,
  EmptyBlock,
  exportSheet,
  fontSizes,
  ModulePage,
  oneLine,
  PagerBar,
  RecordBody,
  StatCard,
  ToneChip,
  uiColors,
  useRecord,
  useSave,
} from '../../../kit';
import { amountText } from '../amounts';
import { amountColor, amountSign, getEntryTypeMeta, hasDueDate } from '../bookkeeping';
import { books } from '../financeData';
import { bookingDayColumn } from './bookingDayColumn';
import { ENTRY_SOURCE_LABELS, ledgerRowKey, settledInto, toLedgerSheet } from './ledgerRows';

/**
 * The order of the fields is the order of the cards. The `Record` type makes a new total fail type
 * checking until it is given an entry type here.
 */
const totalTypes: Record<keyof MonthlyLedgerReport['totals'], BookkeepingEntryType> = {
  income: 'income',
  expense: 'expense',
  receivable: 'receivable',
  payable: 'payable',
  advanceReceipt: 'advance_receipt',
  advancePayment: 'advance_payment',
};

const tinted = (color: string) => ({ color, background: alpha(color, 0.12) });
/**
 * Has no entry for `none`, so callers must rule that status out before the lookup.
 */
const settleChips = { partial: { label: '部分核销', tone: tinted('#B54708') }, settled: { label: '已核销', tone: tinted('#0B5CAD') } };
const quiet = { display: 'block', fontSize: fontSizes.caption, fontWeight: 400, color: uiColors.subtle };

/** Income and expense are never settled, whatever their row says. */
const settleStatusOf = (row: LedgerEntryRow) => (hasDueDate(row.entryType) ? row.settleStatus : 'none');
/**
 * Unlike the dashboard's figures, this keeps the amount's own sign after the currency symbol.
 */
const signed = (type: string, amount: number) => `${amountSign(type)}¥${amountText(amount)}`;

function TypeCell({ row }: { row: LedgerEntryRow }) {
  const status = settleStatusOf(row);
  return (
    <Box component="b" sx={{ color: amountColor(row.entryType), whiteSpace: 'nowrap' }}>
      {row.entryTypeLabel} {status !== 'none' && <ToneChip {...settleChips[status]} />}
    </Box>
  );
}

/**
 * A settled amount is struck through, with the text from `settledInto` below it. A partly settled
 * one stays plain and shows what is still open: 100 with an open amount of 40 has 40 in the second
 * line.
 */
function AmountCell({ row }: { row: LedgerEntryRow }) {
  const status = settleStatusOf(row);
  return (
    <>
      <Box
        component="b"
        sx={{ color: amountColor(row.entryType), ...(status === 'settled' && { textDecoration: 'line-through', opacity: 0.5 }) }}
      >
        {signed(row.entryType, row.amount)}
      </Box>
      {status !== 'none' && <Box sx={quiet}>{status === 'settled' ? settledInto(row) : `未核销 ¥${amountText(row.openAmount)}`}</Box>}
    </>
  );
}

const columns: Column<LedgerEntryRow>[] = [
  bookingDayColumn,
  { title: '类型', cell: row => <TypeCell row={row} /> },
  { title: '金额', align: 'right', cell: row => <AmountCell row={row} /> },
  { title: '公司主体', cell: row => row.companyName || '—' },
  { title: '银行账户', cell: row => row.accountName || '—' },
  { title: '往来企业', cell: row => row.counterpartyName || '—' },
  { title: '会计科目', cell: row => row.subjectName || '—' },
  {
    title: '摘要',
    // The serial number is cut to one line, so its full text is repeated in the title.
    cell: ({ summary, serialNo }) => (
      <>
        {summary || '—'}
        {serialNo && (
          <Box title={serialNo} sx={{ ...quiet, ...oneLine, maxWidth: 200, fontFamily: 'monospace' }}>
            {serialNo}
          </Box>
        )}
      </>
    ),
  },
  { title: '来源', cell: row => ENTRY_SOURCE_LABELS.label(row.entrySource) },
  { title: '附件', cell: row => row.voucherCount || '—' },
];

/** The entries that were booked in one month of Beijing's calendar, with their totals. */
export function ReportPage({ onNavigate }: { onNavigate(path: string): void }) {
  // The initial value is a function, so the current month is worked out once and not on each
  // render.
  const [month, setMonth] = useState(() => currentBeijingValue('month'));
  // Kept here and not in `Month`, which is remounted for each month and would forget the chosen
  // size.
  const [pageSize, setPageSize] = useState(20);
  // The month is the record's key, so choosing another month loads another report.
  const report = useRecord(books, month, month => bookkeepingApi.getMonthlyLedger(month));
  const rows = report.value?.rows ?? [];
  // The export changes no data, so the list of names to refresh is empty. The returned row count
  // becomes the `count` of the success message.
  const exporting = useSave(
    [],
    async () => {
      const { cells, widths } = toLedgerSheet(rows);
      await exportSheet(`记账流水明细-${month}.xlsx`, month, cells, widths);
      return rows.length;
    },
    { success: count => `已导出 ${count} 条`, failure: '导出失败' },
  );
  // Entries may be booked ahead, so the picker's limit is the later of the current month and the
  // latest available one. Until a report is loaded, the selected month takes the place of the
  // available ones. The sort compares text, which relies on months being written year first with
  // padded digits.
  const latestMonth = [currentBeijingValue('month'), ...(report.value?.availableMonths ?? [month])].sort().at(-1);
  return (
    <ModulePage
      title="月度收支"
      description="全公司的记账流水明细，含各档案字段，可按月切换并导出。"
      actions={
        <>
          <BeijingDateTimePicker
            mode="month"
            placeholder="选择月份"
            ariaLabel="月份"
            max={latestMonth}
            value={month}
            onChange={next => next && setMonth(next)}
            style={{ width: 150 }}
          />
          <Button variant="contained" disabled={rows.length === 0 || exporting.busy} onClick={() => exporting.run(undefined)}>
            导出
          </Button>
        </>
      }
    >
      <RecordBody record={report} minHeight={280}>
        {value => (
          <Month
            key={month}
            month={month}
            report={value}
            pageSize={pageSize}
            onPageSize={setPageSize}
            onBook={() => onNavigate('/quickentry')}
          />
        )}
      </RecordBody>
    </ModulePage>
  );
}

/**
 * The page size belongs to the parent; `Month` only asks for it to be changed.
 */
interface MonthProps {
  month: string;
  report: MonthlyLedgerReport;
  pageSize: number;
  onPageSize(size: number): void;
  onBook(): void;
}

function Month({ month, report: { rows, totals }, pageSize, onPageSize, onBook }: MonthProps) {
  // Starts at 1 for every month, because the parent gives `Month` the month as its key. Pages
  // count from 1: page 2 with 20 rows each takes rows 20 to 39 of the array.
  const [page, setPage] = useState(1);
  return (
    <>
      <Box
        sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, mb: 2, '&& > *': { flexBasis: { xs: '30%', xl: 0 }, minWidth: 'max-content' } }}
      >
        {totals &&
          Object.entries(totalTypes).map(([field, type]) => (
            <StatCard
              key={field}
              color={amountColor(type)}
              value={signed(type, totals[field as keyof typeof totals])}
              label={
                <>
                  {getEntryTypeMeta(type).label}
                  {hasDueDate(type) && <span style={quiet}>未核销</span>}
                </>
              }
            />
          ))}
      </Box>
      {rows.length > 0 ? (
        <DataTable
          dense
          label="月度收支"
          rows={rows.slice((page - 1) * pageSize, page * pageSize)}
          rowKey={ledgerRowKey}
          columns={columns}
          empty={{ title: month }}
        />
      ) : (
        <EmptyBlock
          text={`${month} 还没有任何记账流水`}
          hint="月度收支按记账日期统计。换一个月份看看，或者先去「记一笔」把这个月的账补上。"
          actionText="去记一笔"
          onAction={onBook}
        />
      )}
      <PagerBar
        page={page}
        pageSize={pageSize}
        total={rows.length}
        onChange={setPage}
        pageSizeOptions={[10, 20, 50, 100]}
        onPageSizeChange={size => {
          // The page must go back to 1 with a new size. With 45 rows, page 5 of 10 holds the last
          // five, but page 5 of 50 would start at row 200 and be empty.
          onPageSize(size);
          setPage(1);
        }}
      />
    </>
  );
}
