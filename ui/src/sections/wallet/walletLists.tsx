/*
 * Shows the wallet's three tables under a common heading with one action button. Entries and
 * withdrawals each load through their own ledger, whereas the bank cards are passed in from the
 * page's overview. All of them depend on the cache name `walletData`: the page's refresh uses it,
 * and deleting a card saves under it, which reloads the overview and so the rows.
 */
import type { ReactNode } from 'react';
import { type BankAccount, type WalletEntry, type WalletWithdrawal, walletApi } from '../../api/wallet';
import {
  Box,
  Button,
  type Column,
  codeTable,
  DataTable,
  formatBeijingMinute,
  formatYuanFromCents,
  PageHeader,
  ToneChip,
  toBeijingValue,
  useLedger,
  useSave,
} from '../../kit';
import { BankAccountLogo } from './BankLogo';
import { accountTypes, cardName, walletData } from './bankAccountForm';

/**
 * The keys of these three tables are the codes found in the API's rows; a new code needs its label
 * here.
 */
const entryTypes = codeTable({ commission: ['推广佣金'], withdrawal: ['提现'] });
const entryStates = codeTable({ pending: ['待结算'], settled: ['已入账'] });
const withdrawalStates = codeTable({ processing: ['处理中'], paid: ['已到账'] });

/**
 * Puts the sign before the currency symbol: -268000 gives '-¥2,680.00'. The formatter gets the
 * absolute value so that it adds no second minus. Zero is shown with a plus.
 */
const signedYuan = (cents: number) => `${cents < 0 ? '-' : '+'}${formatYuanFromCents(Math.abs(cents))}`;

const entryColumns: Column<WalletEntry>[] = [
  { title: '说明', dataIndex: 'title' },
  { title: '类型', cell: entry => entryTypes.label(entry.type) },
  { title: '金额', align: 'right', cell: entry => signedYuan(entry.amountCents) },
  { title: '发生时间', cell: entry => formatBeijingMinute(entry.createdAt, '') },
  { title: '结算日期', cell: entry => toBeijingValue(entry.settlesAt, 'date') },
  {
    title: '状态',
    // A withdrawal shows 已扣除 whatever its status is, because the entry states describe the
    // settling of income. Its progress is shown in the withdrawals table instead.
    cell: entry => (entry.type === 'withdrawal' ? <ToneChip label="已扣除" /> : <ToneChip table={entryStates} code={entry.status} />),
  },
];

/**
 * `cardName` can serve as a cell directly, since a withdrawal row carries the bank name and last
 * four digits itself. The card's name therefore does not have to be looked up among the saved
 * accounts.
 */
const withdrawalColumns: Column<WalletWithdrawal>[] = [
  { title: '到账银行卡', cell: cardName },
  { title: '开户名', dataIndex: 'accountHolder' },
  { title: '金额', align: 'right', cell: withdrawal => formatYuanFromCents(withdrawal.amountCents) },
  { title: '申请时间', cell: withdrawal => formatBeijingMinute(withdrawal.createdAt, '') },
  { title: '到账时间', cell: withdrawal => formatBeijingMinute(withdrawal.paidAt, '') },
  { title: '状态', cell: withdrawal => <ToneChip table={withdrawalStates} code={withdrawal.status} /> },
];

/**
 * The type column looks its label up in the list that also defines the form's account types. A
 * type missing there leaves the cell empty instead of failing.
 */
const accountColumns: Column<BankAccount>[] = [
  {
    title: '银行卡',
    cell: account => (
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.25 }}>
        <BankAccountLogo account={account} />
        {cardName(account)}
      </Box>
    ),
  },
  { title: '类型', cell: account => accountTypes.find(type => type.value === account.accountType)?.label },
  { title: '开户名', dataIndex: 'accountHolder' },
  { title: '开户支行', dataIndex: 'bankBranch' },
];

/**
 * Mounted only while its view is selected. `onRefresh` comes from the page and covers all wallet
 * data, so the figures above are refreshed together with this table.
 */
export function EntryList({ onRefresh }: { onRefresh(): void }) {
  const ledger = useLedger(walletData, query => walletApi.getWalletEntries(query), {}, { failureText: '收支明细加载失败' });
  return (
    <TitledList title="收支明细" action="刷新" onAction={onRefresh}>
      <DataTable
        label="收支明细"
        ledger={ledger}
        columns={entryColumns}
        empty={() => ({ title: '暂无收支记录', description: '推广佣金和提现会记录在这里。' })}
      />
    </TitledList>
  );
}

/**
 * Works like `EntryList` but reads the withdrawals, so a new withdrawal appears here once the save
 * has reloaded the wallet data.
 */
export function WithdrawalList({ onRefresh }: { onRefresh(): void }) {
  const ledger = useLedger(walletData, query => walletApi.getWalletWithdrawals(query), {}, { failureText: '提现记录加载失败' });
  return (
    <TitledList title="提现记录" action="刷新" onAction={onRefresh}>
      <DataTable label="提现记录" ledger={ledger} columns={withdrawalColumns} empty={() => ({ title: '暂无提现记录' })} />
    </TitledList>
  );
}

/**
 * Takes `rows` instead of a ledger, as the overview already holds the accounts. An empty list
 * shows the hint to add a card.
 */
export function BankAccountList({ accounts, onAdd }: { accounts: BankAccount[]; onAdd(): void }) {
  // Runs only from the delete command, whose `ask` text names the card so that the user can check
  // which one is going.
  const remove = useSave(walletData, (id: string) => walletApi.deleteBankAccount(id), { success: '银行卡已删除', failure: '删除失败' });
  return (
    <TitledList title="银行卡" action="添加银行卡" onAction={onAdd}>
      <DataTable
        label="银行卡"
        rows={accounts}
        columns={accountColumns}
        commands={account => [
          { label: '删除', danger: true, ask: `确定删除“${cardName(account)}”吗？`, onClick: () => remove.run(account.id) },
        ]}
        empty={{ title: '还没有银行卡', description: '添加银行卡后，即可把余额提现到卡上。' }}
      />
    </TitledList>
  );
}

/**
 * Gives the three lists the same heading and button; what the button does is left to the caller.
 */
function TitledList({ title, action, onAction, children }: { title: string; action: string; onAction(): void; children: ReactNode }) {
  return (
    <div>
      <PageHeader
        level="section"
        title={title}
        actions={
          <Button variant="outlined" onClick={onAction}>
            {action}
          </Button>
        }
      />
      {children}
    </div>
  );
}
