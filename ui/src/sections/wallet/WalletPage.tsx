/*
 * Shows the wallet: three figures with a withdraw button on top, and below them the entries, the
 * withdrawals or the bank cards. One combined record feeds the figures, the card list and the
 * withdraw dialog, while the other two lists load their own rows. Everything is cached under
 * `walletData`, so a save in a dialog or list also brings the figures up to date. The page itself
 * keeps just the selected view and the open dialog.
 */
import { useState } from 'react';
import { walletApi, walletTotalCents } from '../../api/wallet';
import {
  Box,
  Button,
  CenterSectionNav,
  fontSizes,
  formatYuanFromCents,
  ListIcon,
  ReceiptIcon,
  RecordBody,
  Typography,
  toast,
  useRecord,
  useRefresh,
} from '../../kit';
import { CenterLayout } from '../../shared/center/CenterLayout';
import { BankAccountDialog } from './BankAccountDialog';
import { walletData } from './bankAccountForm';
import { BankCardIcon } from './icons';
import { WithdrawDialog } from './WithdrawDialog';
import { summaryCard, WalletPageHeader, WalletPageSkeleton } from './walletLayout';
import { BankAccountList, EntryList, WithdrawalList } from './walletLists';

/**
 * Each `value` is compared literally in `WalletPage`; an entry added here also needs a branch
 * there, or selecting it shows nothing below the figures.
 */
const views = [
  { value: 'entries', label: '收支明细', icon: ListIcon },
  { value: 'withdrawals', label: '提现记录', icon: ReceiptIcon },
  { value: 'accounts', label: '银行卡', icon: BankCardIcon },
];

async function readOverview() {
  // The requests run in parallel, and `Promise.all` rejects if one of them fails, so the figures,
  // access and cards arrive together or not at all.
  const [{ access }, { wallet }, { summary }, { accounts }] = await Promise.all([
    walletApi.getAccess(),
    walletApi.getWallet(),
    walletApi.getWalletSummary(),
    walletApi.getWalletBankAccounts(),
  ]);
  return { access, wallet, summary, accounts };
}
type Overview = Awaited<ReturnType<typeof readOverview>>;

export function WalletPage() {
  const overview = useRecord(walletData, 'overview', readOverview);
  const refresh = useRefresh(walletData);
  const [view, setView] = useState('entries');
  // Undefined means that no dialog is open. One state for both dialogs keeps them from being open
  // together.
  const [dialog, setDialog] = useState<'withdraw' | 'addCard'>();
  const close = () => setDialog(undefined);

  // Keeps the promise that `WithdrawDialog` gets at least one account. With no card it explains
  // why, switches to the card view and opens the card form, so the new card is visible behind it
  // once saved.
  function startWithdrawal({ accounts }: Overview) {
    if (accounts.length) return setDialog('withdraw');
    toast.info('请先添加提现银行卡');
    setView('accounts');
    setDialog('addCard');
  }

  // The skeleton brings its own layout and header, so it replaces the whole page and not just the
  // panel.
  if (overview.loading) return <WalletPageSkeleton />;
  return (
    <CenterLayout header={<WalletPageHeader />} nav={<CenterSectionNav label="钱包分类" items={views} value={view} onChange={setView} />}>
      <RecordBody record={overview} failureTitle="钱包加载失败">
        {value => (
          <>
            <WalletSummaryCard {...value} onWithdraw={() => startWithdrawal(value)} />
            {view === 'entries' && <EntryList onRefresh={refresh} />}
            {view === 'withdrawals' && <WithdrawalList onRefresh={refresh} />}
            {view === 'accounts' && <BankAccountList accounts={value.accounts} onAdd={() => setDialog('addCard')} />}
            {dialog === 'addCard' && <BankAccountDialog onClose={close} />}
            {dialog === 'withdraw' && (
              <WithdrawDialog amountCents={value.wallet.withdrawableCents} accounts={value.accounts} onClose={close} />
            )}
          </>
        )}
      </RecordBody>
    </CenterLayout>
  );
}

/**
 * The button needs both the access right and an amount above zero. Written as `!(x > 0)`, the test
 * also disables it for an amount that is not a number.
 */
function WalletSummaryCard({ access, wallet, summary, onWithdraw }: Overview & { onWithdraw(): void }) {
  const withdrawn = access.canWithdraw ? `累计提现 ${formatYuanFromCents(summary.totalWithdrawnCents)}` : '暂未开通提现';
  return (
    <Box sx={summaryCard}>
      <Figure label="账户余额" cents={walletTotalCents(wallet)} note={`累计收入 ${formatYuanFromCents(summary.totalIncomeCents)}`} />
      <Figure label="可提现" cents={wallet.withdrawableCents} note={withdrawn} />
      <Figure label="待结算" cents={wallet.pendingCents} note="结算后即可提现" />
      <Button variant="contained" disabled={!access.canWithdraw || !(wallet.withdrawableCents > 0)} onClick={onWithdraw}>
        全部提现
      </Button>
    </Box>
  );
}

/**
 * The labelled group ties the amount and its note to the label for screen readers. Tabular digits
 * keep the same width when the amount changes.
 */
function Figure({ label, cents, note }: { label: string; cents: number; note: string }) {
  return (
    <Box role="group" aria-label={label}>
      <Typography color="textSecondary">{label}</Typography>
      <Typography sx={{ fontSize: fontSizes.metric, fontWeight: 600, fontVariantNumeric: 'tabular-nums' }}>
        {formatYuanFromCents(cents)}
      </Typography>
      <Typography variant="caption" color="textSecondary">
        {note}
      </Typography>
    </Box>
  );
}
