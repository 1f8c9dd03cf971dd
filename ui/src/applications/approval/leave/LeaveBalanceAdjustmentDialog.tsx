/*
 * Lets HR staff add to or deduct from one employee's leave balance. The form fields are local
 * strings, while useBooking holds the balance record, reads it through readBalance and sends the
 * adjustment. Submitting checks the input first and closes the dialog only when the booking
 * succeeds, so a failed attempt keeps what was typed.
 */
import { useState } from 'react';
import type { HrLeaveBalanceAdjustment } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import { BeijingDateTimePicker, Box, DialogButtons, findInList, NoticeAlert, toast, useBooking } from '../../../kit';
import { ApprovalOverlay } from '../ApprovalOverlay';
import { TextInput } from '../fields';
import { AdjustIcon } from '../icons';
import { column, row } from '../look';
import { Caption } from '../texts';
import { formatLeaveQuantity, type ShownLeaveBalance } from './leaveTexts';

/**
 * Looks the balance up again through the paged list, with the employee number as keyword. unitWord
 * is taken from the opened item and put back on the row that was found.
 */
async function readBalance({ archiveId, leaveTypeId, employeeNo, unitWord }: ShownLeaveBalance): Promise<ShownLeaveBalance> {
  const load = async (page: number, keyword?: string) => {
    const { items, total } = await enterpriseApi.listHrLeaveBalances({ keyword, leaveTypeId, page, pageSize: 100 });
    // findInList is given an archive id to look for, so that id is copied to `id`. The request is
    // limited to one leave type, which keeps the employee's other leave types out of the result.
    return { items: items.map(balance => ({ ...balance, id: balance.archiveId })), total };
  };
  return { ...(await findInList(archiveId, load, employeeNo)), unitWord };
}

export function LeaveBalanceAdjustmentDialog({ item: opened, onClose }: { item: ShownLeaveBalance; onClose(): void }) {
  const [quantity, setQuantity] = useState('');
  const [expiresAt, setExpiresAt] = useState('');
  const [reason, setReason] = useState('');
  const adjust = useBooking('leave-balances', {
    opened,
    read: readBalance,
    figures: ({ available }) => available,
    // The key supplied by useBooking must be passed on with the request; the idempotence promised
    // in the dialog's caption depends on a request id from the client.
    send: (adjustment: HrLeaveBalanceAdjustment, key) => enterpriseApi.adjustHrLeaveBalance(adjustment, key),
    success: '假期余额已调整',
    failure: '调整假期余额失败',
  });
  // Text and submission both use the booking's record instead of `opened`, so they follow the
  // balance that useBooking holds.
  const item = adjust.record;

  async function submit() {
    // Number('') is 0, so an empty field is stopped here along with "0" and "0.00". Negative
    // amounts pass, as they are deductions.
    if (Number(quantity) === 0) return toast.warning('调整额度不能为 0');
    if (!reason.trim()) return toast.warning('请填写调整原因');
    const { archiveId, leaveTypeId } = item;
    // An empty date is sent as null, meaning no expiry date was given. The quantity stays the
    // string that was typed.
    if ((await adjust.run({ archiveId, leaveTypeId, quantity, expiresAt: expiresAt || null, reason: reason.trim() })).ok) onClose();
  }

  return (
    <ApprovalOverlay
      title="人工调整假期余额"
      description="调整会写入不可变更的余额流水与审计日志"
      icon={<AdjustIcon />}
      closeLabel="关闭余额调整"
      width={560}
      busy={adjust.busy}
      unsaved={!!(quantity || expiresAt || reason)}
      onClose={onClose}
      footer={
        <DialogButtons busy={adjust.busy} onConfirm={submit}>
          {adjust.busy ? '保存中…' : '确认调整'}
        </DialogButtons>
      }
    >
      <Box sx={{ ...column, gap: 2.5 }}>
        <NoticeAlert severity="info">
          {`${item.employeeName || '员工'} · ${item.leaveTypeName || '假期'}，当前可用 ${formatLeaveQuantity(item.available, item.unitWord)}。 正数增加额度，负数按最早到期批次优先扣减。`}
        </NoticeAlert>
        <Box sx={row}>
          <TextInput label="调整额度" required autoFocus decimal value={quantity} onChange={setQuantity} />
          <Box sx={{ flexShrink: 0 }}>{item.unitWord}</Box>
        </Box>
        <BeijingDateTimePicker
          mode="date"
          label="到期日期（增加额度时可选）"
          alwaysShrinkLabel
          fullWidth
          value={expiresAt}
          onChange={setExpiresAt}
        />
        <TextInput
          label="调整原因"
          required
          minRows={3}
          helperText="原因将写入不可变更的余额流水与审计日志"
          value={reason}
          onChange={setReason}
        />
        <Caption>人工调整不会覆盖历史批次；同一请求通过客户端请求 ID 保证幂等。</Caption>
      </Box>
    </ApprovalOverlay>
  );
}
