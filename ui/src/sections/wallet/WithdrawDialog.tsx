/*
 * Lets the user choose a card and confirm the withdrawal of the whole balance. The chosen account
 * id goes from the form through `useSave` to the API, and the save runs under `walletData`, so the
 * page's figures and lists reload afterwards.
 */
import { type BankAccount, walletApi } from '../../api/wallet';
import { DefinedFields, FormDialog, formatYuanFromCents, Typography, useSave } from '../../kit';
import { cardName, walletData } from './bankAccountForm';

interface WithdrawDialogProps {
  /**
   * For display only: it is not sent, and the success message takes its amount from the response
   * instead.
   */
  amountCents: number;
  /** At least one. */
  accounts: BankAccount[];
  onClose(): void;
}

/** Asks before the whole balance is withdrawn. */
export function WithdrawDialog({ amountCents, accounts, onClose }: WithdrawDialogProps) {
  // The request key accompanies the account id so that a repeat after a lost response can be
  // matched to the first attempt.
  const withdraw = useSave(walletData, (bankAccountId: string, call) => walletApi.withdrawAll(bankAccountId, call.requestKey), {
    success: ({ withdrawal }) => `已申请提现 ${formatYuanFromCents(withdrawal.amountCents)}`,
    failure: '提现申请失败，请重试',
  });
  // Keeps the order of `accounts`, whose first card is preselected.
  const options = accounts.map(account => ({ value: account.id, label: cardName(account) }));
  return (
    <FormDialog
      width="small"
      title="全部提现"
      start={{ bankAccountId: accounts[0]?.id ?? '' }}
      submitText="确认提现"
      onSubmit={form => withdraw.run(form.bankAccountId)}
      onClose={onClose}
    >
      {form => (
        <>
          <Typography sx={{ mb: 2 }}>确定将可提现余额 {formatYuanFromCents(amountCents)} 全部提现到这张银行卡吗？</Typography>
          <DefinedFields
            form={form}
            columns={1}
            fields={[{ key: 'bankAccountId', label: '到账银行卡', required: true, type: 'select', options }]}
          />
        </>
      )}
    </FormDialog>
  );
}
