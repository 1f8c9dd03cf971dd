/*
 * Settles part or all of a document's balance and says which account the money moved through. The
 * dialog starts from the `opened` source and gives `useBooking` a way to read it anew; the title,
 * the limit and the request all follow the record that the hook holds. `remainingToSettle`
 * supplies both the amount proposed at first and the most that may be entered.
 */
import { exceeds, isPositive } from '../../../../../common/decimal';
import { financeApi } from '../../../api';
import { Box, Typography, useBooking, useToday } from '../../../kit';
import { documentAmountText, remainingToSettle } from '../amounts';
import { FormCreatableSelect, FormInput, FormModal, FormSelect } from '../FormModal';
import { books, byId, creating, type FormValues, subjectChoices, useAllAccounts, useAllSubjects } from '../financeData';
import { useArchiveQuickCreate } from '../useArchiveQuickCreate';
import type { SettlementSource } from './documentKind';

/** Records one settlement; the server books the money that has moved. */
export function SettleDialog({ opened, read, onClose }: { opened: SettlementSource; read(): Promise<SettlementSource>; onClose(): void }) {
  const settle = useBooking(books, {
    opened,
    read,
    // The remaining balance is the figure that a settlement depends on. The form checks against
    // the same function, so the two have to stay in step.
    figures: source => remainingToSettle(source),
    // The document's type and id come from the record passed in, not from `opened`. Form values
    // are converted here: a subject or remark left out becomes an empty string, but a missing
    // account would become NaN, which is why that field is required.
    send: (values: FormValues, key, { sourceType, id }) =>
      financeApi.createSettlement(
        {
          sourceType,
          sourceId: id,
          settleAmount: Number(values.settleAmount),
          settleDate: String(values.settleDate),
          accountId: Number(values.accountId),
          subjectCode: String(values.subjectCode ?? ''),
          remark: String(values.remark ?? ''),
        },
        key,
      ),
    success: '核销成功，已同步生成资金流水',
    failure: '操作失败',
    report: 'caller',
  });
  // Use this record and not `opened` for anything shown below, so that the text and the limit
  // match what is sent.
  const source = settle.record;
  const accounts = useAllAccounts();
  const subjects = useAllSubjects();
  const { createAccount } = useArchiveQuickCreate();
  const today = useToday();
  const remaining = remainingToSettle(source);
  // Only `payable` gets the words for paying out; any other direction reads as money received. The
  // second word names the type of the resulting cash entry.
  const [payment, flow] = source.direction === 'payable' ? ['付款', '支出'] : ['收款', '收入'];

  // The full balance is proposed, or nothing if none is left. With 80 remaining, 80 is accepted
  // and 80.01 is refused. An empty amount becomes 0 and fails the first check.
  return (
    <FormModal
      open
      title={`${payment}核销`}
      initialValues={{ settleDate: today, settleAmount: remaining > 0 ? String(remaining) : '' }}
      problemsOf={({ settleAmount }) => [
        !isPositive(Number(settleAmount)) && ['', '核销金额必须大于0'],
        exceeds(Number(settleAmount), remaining) && ['', `核销金额超出剩余可核销余额 ${documentAmountText(remaining)}`],
      ]}
      onOk={settle}
      onCancel={onClose}
    >
      <Box sx={{ display: 'flex', flexWrap: 'wrap', columnGap: 2, rowGap: 0.5 }}>
        <b>{source.itemSummary}</b>
        <span>往来单位：{source.counterparty || '--'}</span>
        <Box component="b" sx={{ color: 'primary.main' }}>
          剩余可核销：¥{documentAmountText(remaining)}
        </Box>
      </Box>
      <FormCreatableSelect
        label={`${payment}账户`}
        name="accountId"
        required
        placeholder={`可选择${payment}账户，或直接输入新建`}
        options={accounts.map(byId)}
        onCreate={creating(createAccount, byId)}
      />
      <FormInput label="核销日期" name="settleDate" type="date" required />
      <FormInput label="核销金额" name="settleAmount" type="number" required />
      <FormSelect label={`转${flow}科目`} name="subjectCode" options={subjectChoices(subjects)} />
      <FormInput label="备注" name="remark" />
      <Typography variant="caption" color="textSecondary">
        提示：提交核销后，会自动生成一笔{flow}性质的资金流水。不选科目时默认记在往来科目下。
      </Typography>
    </FormModal>
  );
}
