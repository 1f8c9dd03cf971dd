/*
 * Lists the entries of the books with filters, voucher viewing and deletion. `FundJournalPage`
 * owns the ledger; `FilterArea` reads and changes its filters, and `load` turns the filters and
 * the page into a request. The bookkeeping options serve twice, as the choices of the filters and
 * as the names in the columns. A column can only ask for vouchers to be shown: the page holds the
 * chosen URLs and renders the dialog.
 */
import { Fragment, type ReactNode, useState } from 'react';
import {
  type BookkeepingOptions,
  bookkeepingApi,
  financeClient,
  type LedgerEntryRow,
  type LedgerQuery,
  toFinanceQuery,
} from '../../../api';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  type Choice,
  type Column,
  type Ledger,
  ModulePage,
  PersonnelPanel,
  Tag,
  uiColors,
  useLedger,
} from '../../../kit';
import { amountText } from '../amounts';
import { amountColor, amountSign, BOOKKEEPING_ENTRY_TYPES, getEntryTypeMeta } from '../bookkeeping';
import { FilterSelect } from '../FilterSelect';
import { FinanceTable } from '../FinanceTable';
import { books, byId, byName, companyChoices, subjectChoices, useBookkeepingOptions, useDeletion } from '../financeData';
import { bookingDayColumn } from './bookingDayColumn';
import { ENTRY_SOURCE_LABELS, ledgerRowKey, voucherUrlsOf } from './ledgerRows';
import { VoucherViewerDialog } from './VoucherViewerDialog';

/** The path for deleting an entry, by its source. */
const sourcePaths: Record<LedgerEntryRow['source'], string> = {
  journal: '/fund/fund-journal',
  accrual: '/accrual-records',
  advance: '/advance-payments',
};

/**
 * Serves as the starting state, the reset value and the type of the filters. A new filter must be
 * listed here with an empty string, or resetting would leave it set.
 */
const noFilters = { startDate: '', endDate: '', companyId: '', accountId: '', counterparty: '', subjectCode: '', entryType: '' };
type Filters = typeof noFilters;

/** A range with one end only is not sent. */
async function load({ page, pageSize, startDate, endDate, ...filters }: LedgerQuery) {
  // The two dates are taken out of `filters` so that a lone one cannot slip through with the rest.
  // With a start but an empty end, the condition yields an empty string, and spreading that adds
  // nothing.
  const query = toFinanceQuery({ page, pageSize, ...(startDate && endDate && { startDate, endDate }), ...filters });
  const { list, total } = await bookkeepingApi.listLedgerEntries(query);
  // `??` keeps a total of 0; the length of the list stands in only when the total is null or
  // undefined.
  return { items: list, total: total ?? list.length };
}

/**
 * Takes a date range from the page's query, but only as a whole. With either end missing or empty,
 * the result is an empty object and the blank defaults stay.
 */
function rangeIn(query?: URLSearchParams) {
  const [startDate, endDate] = [query?.get('startDate'), query?.get('endDate')];
  return startDate && endDate ? { startDate, endDate } : {};
}

/** Every entry of the books, whichever store it is in. */
export function FundJournalPage({ query }: { query?: URLSearchParams }) {
  // The range from the query is spread last so that it overrides the blank dates of `noFilters`.
  const ledger = useLedger(books, load, { ...noFilters, ...rangeIn(query) }, { failure: 'notice' });
  const options = useBookkeepingOptions();
  // Undefined means that the dialog is closed.
  const [vouchers, showVouchers] = useState<string[]>();
  // The source has to go with the id, because it selects the path: source `accrual` with id 12
  // deletes `/accrual-records/12`.
  const deletion = useDeletion(books, ({ source, id }: LedgerEntryRow) => financeClient.delete(`${sourcePaths[source]}/${id}`));
  // An empty table has two meanings. If any filter is set, the user is offered a reset; otherwise
  // there is nothing booked yet and the hint points to where entries are made.
  const empty = Object.values(ledger.filters).some(Boolean)
    ? {
        title: '没有找到匹配的流水',
        description: '筛选条件可能太窄了，重置后再看看。',
        actionLabel: '重置筛选',
        // Resets to `noFilters` and not to the starting filters, so a date range that came with
        // the query is cleared too.
        onAction: () => ledger.filter(noFilters),
      }
    : { title: '还没有任何流水', description: '在「记一笔」里上传凭证并确认后，流水会自动显示在这里。' };
  return (
    <ModulePage title="记账记录" description="收入支出、应收应付、预收预付的统一查询入口">
      <FilterArea ledger={ledger} options={options} />
      <FinanceTable
        label="记账记录"
        scroll={{ x: 1280 }}
        ledger={ledger}
        rowKey={ledgerRowKey}
        columns={columnsOf(options, showVouchers)}
        commands={row => [{ label: '删除', danger: true, ask: { title: '确认', message: '确认删除?' }, onClick: () => deletion.run(row) }]}
        empty={empty}
      />
      {vouchers && <VoucherViewerDialog urls={vouchers} onClose={() => showVouchers(undefined)} />}
    </ModulePage>
  );
}

/**
 * Names are looked up in the options first. For accounts and subjects, the name stored in the row
 * is the fallback, so a record that is absent from the options still shows a name.
 */
function columnsOf(
  { companies, accounts, subjects }: BookkeepingOptions,
  showVouchers: (urls: string[]) => void,
): Column<LedgerEntryRow>[] {
  return [
    bookingDayColumn,
    {
      title: '记账类型',
      // The colour follows the tone of the type, so entry types that share the income tone share
      // the red tag.
      cell: row => <Tag color={getEntryTypeMeta(row.entryType).tone === 'income' ? 'red' : 'green'}>{row.entryTypeLabel || '--'}</Tag>,
    },
    {
      title: '金额',
      align: 'right',
      // An amount of 0 leaves the cell blank. The `!!` is needed because React renders the number
      // 0 but not `false`.
      cell: ({ amount, entryType }) => (
        <b style={{ color: amountColor(entryType) }}>{!!amount && amountSign(entryType) + amountText(amount)}</b>
      ),
    },
    { title: '公司主体', cell: row => companies.find(({ id }) => id === row.companyId)?.name || '--' },
    { title: '银行账户', cell: row => accounts.find(({ id }) => id === row.accountId)?.name || row.accountName || '--' },
    { title: '往来企业', cell: row => row.counterpartyName || '--' },
    { title: '会计科目', cell: row => subjects.find(({ code }) => code === row.subjectCode)?.name || row.subjectName || '--' },
    { title: '摘要', dataIndex: 'summary' },
    { title: '到期日期', cell: row => row.dueDate || '--' },
    { title: '来源', cell: row => ENTRY_SOURCE_LABELS.label(row.entrySource) || '--' },
    {
      title: '凭证',
      // The URLs are parsed here once, and the same array gives the count and goes to the dialog,
      // so the two agree.
      cell(row) {
        const urls = voucherUrlsOf(row.voucherUrls);
        if (urls.length === 0) return <span style={{ color: uiColors.subtle }}>--</span>;
        return (
          <Button variant="text" onClick={() => showVouchers(urls)} sx={{ minWidth: 0, p: 0, fontSize: 'inherit' }}>
            {urls.length} 张
          </Button>
        );
      },
    },
  ];
}

const entryTypeChoices = BOOKKEEPING_ENTRY_TYPES.map(({ key, label }) => ({ value: key, label }));

function FilterArea({ ledger: { filters, filter }, options }: { ledger: Ledger<LedgerEntryRow, Filters>; options: BookkeepingOptions }) {
  // Returns a caption with its control. `key` names the filter to read and to change, and each
  // change passes on that one filter only, leaving the others as they are.
  const select = (caption: string, key: keyof Filters, choices: Choice[]): [string, ReactNode] => [
    caption,
    <FilterSelect key={key} all={`全部${caption}`} value={filters[key]} options={choices} onChange={value => filter({ [key]: value })} />,
  ];
  // The choices must carry the values that the filters send: ids as text for companies and
  // accounts, names for partners and codes for subjects.
  const fields: [string, ReactNode][] = [
    [
      '日期范围',
      <BeijingDateTimePicker
        key="range"
        mode="date-range"
        placeholder="选择日期范围"
        ariaLabel="日期范围"
        value={{ start: filters.startDate, end: filters.endDate }}
        onChange={({ start, end }) => filter({ startDate: start, endDate: end })}
      />,
    ],
    select('记账类型', 'entryType', entryTypeChoices),
    select('公司主体', 'companyId', companyChoices(options.companies)),
    select('银行账户', 'accountId', options.accounts.map(byId)),
    select('往来企业', 'counterparty', options.partners.map(byName)),
    select('会计科目', 'subjectCode', subjectChoices(options.subjects)),
  ];
  // One caption track and one field track. Large screens get three such pairs, so the six fields
  // fill two rows, and the first pair is wider because the date range sits there. Small screens
  // get one pair per row.
  const pair = 'auto minmax(0, 1fr)';
  return (
    <PersonnelPanel
      compact
      style={{
        display: 'grid',
        gridTemplateColumns: { xs: pair, lg: `auto minmax(250px, 1fr) ${pair} ${pair}` },
        alignItems: 'center',
        gap: 1,
        mb: 2,
      }}
    >
      {fields.map(([caption, field]) => (
        <Fragment key={caption}>
          <Box sx={{ pl: 1, color: uiColors.muted }}>{caption}</Box>
          {field}
        </Fragment>
      ))}
      <Button variant="outlined" onClick={() => filter(noFilters)} sx={{ gridColumn: '1 / -1', justifySelf: 'end' }}>
        重置
      </Button>
    </PersonnelPanel>
  );
}
