/*
 * Shows the total balance, the open amounts and a balance per account, all from a single report.
 * `DashboardPage` loads the report and chooses between content, loading and failure, while
 * `Balances` only lays out the value it receives. The record is kept under `books`, so booking or
 * deleting an entry refreshes it. Signs and colours come from the entry type through `figure`,
 * which the cards and the table share.
 */
import type { ReactNode } from 'react';
import { type AccountBalanceReport, bookkeepingApi } from '../../../api';
import {
  Box,
  type Column,
  DataTable,
  fontSizes,
  LoadFailure,
  ModulePage,
  PersonnelPanel,
  RegionalLoading,
  StatCard,
  Typography,
  useMediaQuery,
  useRecord,
} from '../../../kit';
import { amountText } from '../amounts';
import { amountColor, amountSign, getEntryTypeMeta } from '../bookkeeping';
import { books } from '../financeData';

type Account = AccountBalanceReport['accounts'][number];

/**
 * Pairs a field of the report with the entry type that gives its label, colour and sign. `as
 * const` keeps the literal names, without which `report[field]` would not type-check.
 */
const openAmounts = [
  ['receivable', 'receivable'],
  ['payable', 'payable'],
  ['advanceReceipt', 'advance_receipt'],
  ['advancePayment', 'advance_payment'],
] as const;

/**
 * Drops the amount's own sign, so that a negative balance does not get a second one next to the
 * sign of its type.
 */
const moneyText = (amount: number) => `¥${amountText(Math.abs(amount))}`;
const figure = (type: string, amount: number) => <span style={{ color: amountColor(type) }}>{amountSign(type) + moneyText(amount)}</span>;
/**
 * A balance of -50 is drawn as an expense of ¥50, with that type's sign and colour. Zero and above
 * take the income colour but no sign.
 */
const balance = (amount: number) => (
  <b>{amount < 0 ? figure('expense', amount) : <span style={{ color: amountColor('income') }}>{moneyText(amount)}</span>}</b>
);

const Caption = ({ children }: { children: ReactNode }) => (
  <Typography component="p" variant="caption" color="textSecondary">
    {children}
  </Typography>
);

const nameColumn: Column<Account> = {
  title: '账户',
  align: 'left',
  // Missing parts are filtered out before joining, so no separator is left dangling. An account
  // number ending in 1234 shows only those four digits; one of four characters or fewer is shown
  // whole.
  cell: ({ accountName, bankName, accountNo, currency }) => (
    <>
      {accountName}
      <Caption>{[bankName, accountNo && `尾号 ${accountNo.slice(-4)}`, currency].filter(Boolean).join(' · ') || '—'}</Caption>
    </>
  ),
};
/**
 * Kept apart from the other columns because narrow screens leave these two out.
 */
const flowColumns: Column<Account>[] = [
  { title: '累计收入', align: 'right', cell: account => figure('income', account.income) },
  { title: '累计支出', align: 'right', cell: account => figure('expense', account.expense) },
];
const balanceColumn: Column<Account> = {
  title: '余额',
  align: 'right',
  // The last date and its separator appear together or not at all, so an account without
  // transactions shows just its count.
  cell: account => (
    <>
      {balance(account.balance)}
      <Caption>
        {account.txCount} 笔{account.lastTxDate && ` · 最近 ${account.lastTxDate}`}
      </Caption>
    </>
  ),
};

/** The account balances, and beside them the open receivables, payables and advances. */
export function DashboardPage({ onNavigate }: { onNavigate(path: string): void }) {
  // The states below are tested separately: a value already loaded stays visible during a reload,
  // and the failure block appears only when there is neither a value nor a request running.
  const { value, loading, reload } = useRecord(books, 'account-balance', () => bookkeepingApi.getAccountBalanceReport());
  return (
    <ModulePage title="账户余额" description="账户总余额只算已实际收付的资金，不含应收应付、预收预付，挂账部分单独列出。">
      {value && <Balances report={value} onAddAccount={() => onNavigate('/account')} />}
      {loading && <RegionalLoading minHeight={280} />}
      {!value && !loading && (
        <LoadFailure title="暂时拿不到账户数据" description="可能是网络波动或服务暂时不可用，重新加载一下试试。" onReload={reload} />
      )}
    </ModulePage>
  );
}

function Balances({ report, onAddAccount }: { report: AccountBalanceReport; onAddAccount(): void }) {
  // `noSsr` makes the first render use the real screen width; otherwise a wide screen would start
  // without the flow columns and then gain them.
  const wide = useMediaQuery(theme => theme.breakpoints.up('md'), { noSsr: true });
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2 }}>
      <PersonnelPanel>
        <Caption>账户总余额</Caption>
        <Box sx={{ fontSize: fontSizes.metric * 1.4 }}>{balance(report.totalBalance)}</Box>
        <Caption>共 {report.accounts.length} 个账户 · 只统计已实际收付的资金流水，不含应收应付、预收预付</Caption>
      </PersonnelPanel>
      <div>
        <Caption>未结挂账（钱还没真正收付，不计入上方账户总余额）</Caption>
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, mt: 1 }}>
          {openAmounts.map(([field, type]) => {
            const { label, hint } = getEntryTypeMeta(type);
            return <StatCard key={field} label={label} hint={hint} color={amountColor(type)} value={figure(type, report[field])} />;
          })}
        </Box>
      </div>
      <DataTable
        label="各账户余额"
        rows={report.accounts}
        rowKey="accountId"
        columns={[nameColumn, ...(wide ? flowColumns : []), balanceColumn]}
        empty={{
          title: '还没有银行账户',
          description: '账户余额根据每个银行账户的流水统计，先把常用账户建上这里就会有数据。',
          actionLabel: '去添加银行账户',
          onAction: onAddAccount,
        }}
      />
    </Box>
  );
}
