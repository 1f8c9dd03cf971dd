/*
 * Shows one leave balance in a drawer with two tabs: the lots that make it up and the ledger of
 * its changes. Only the chosen tab is mounted, and each tab fetches its own data by employee
 * archive and leave type. The totals in the header come from the item passed in, not from these
 * requests. drawLot and drawEntry turn the loaded rows into cards, with the item's unitWord added
 * to the quantities.
 */
import { useState } from 'react';
import type { HrLeaveBalanceLedgerEntry, HrLeaveBalanceLot } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import { Box, EmptyState, LedgerBody, RecordBody, TabStrip, ToneChip, toBeijingValue, useLedger, useRecord } from '../../../kit';
import { ApprovalOverlay } from '../ApprovalOverlay';
import { BalanceIcon } from '../icons';
import { column, outlined, spreadRow } from '../look';
import { Caption } from '../texts';
import { formatLeaveDate, formatLeaveQuantity, type ShownLeaveBalance } from './leaveTexts';

const tabs = [
  { id: 'lots', label: '额度批次' },
  { id: 'ledger', label: '余额流水' },
];
const failureText = '加载余额明细失败';
const cards = { ...column, gap: 1 };
const card = { ...outlined, ...column, gap: 0.75, p: 1.5 };

export function LeaveBalanceDetailDrawer({ item, onClose }: { item: ShownLeaveBalance; onClose(): void }) {
  // Holds a tab id. Anything other than 'lots' shows the ledger, so a third tab would need its own
  // case below.
  const [tab, setTab] = useState('lots');
  return (
    <ApprovalOverlay
      as="drawer"
      width={760}
      title={`${item.employeeName || '员工'} · ${item.leaveTypeName || '假期余额'}`}
      description={`可用 ${formatLeaveQuantity(item.available, item.unitWord)} · 冻结 ${formatLeaveQuantity(item.frozen, item.unitWord)}`}
      icon={<BalanceIcon />}
      closeLabel="关闭假期余额详情"
      onClose={onClose}
    >
      <Box sx={{ ...column, mt: -1 }}>
        <TabStrip label="余额明细" tabs={tabs} value={tab} onChange={setTab} />
        {tab === 'lots' ? <Lots {...item} /> : <Ledger {...item} />}
      </Box>
    </ApprovalOverlay>
  );
}

/**
 * Loads the lots in one request without paging. The record key joins both ids, because the archive
 * id alone would be the same for an employee's other leave types.
 */
function Lots({ archiveId, leaveTypeId, unitWord }: ShownLeaveBalance) {
  const record = useRecord(
    'leave-lots',
    `${archiveId}/${leaveTypeId}`,
    () => enterpriseApi.listHrLeaveBalanceLots(archiveId, leaveTypeId),
    { failureText },
  );
  return (
    <RecordBody record={record}>
      {({ lots }) =>
        lots.length === 0 ? (
          <EmptyState title="暂无额度批次" description="该员工当前没有此假期的发放或调整记录" />
        ) : (
          <Box sx={cards}>{lots.map(lot => drawLot(lot, unitWord))}</Box>
        )
      }
    </RecordBody>
  );
}

/**
 * Called as a plain function, not rendered as a component, so the key on the returned Box is the
 * one React uses for the list.
 */
function drawLot(lot: HrLeaveBalanceLot, unitWord: string) {
  // The keys double as labels and their order is the display order: in three columns, granted,
  // adjusted and available fill the first row, and frozen, consumed and expired the second.
  const amounts = {
    '发放：': lot.granted,
    '调整：': lot.adjusted,
    '可用：': lot.available,
    '冻结：': lot.frozen,
    '使用：': lot.consumed,
    '过期：': lot.expired,
  };
  return (
    <Box key={lot.id} sx={card}>
      <Box sx={spreadRow}>
        <b>{`${lot.sourceType} · ${lot.sourceId}`}</b>
        <ToneChip label={lot.lotStatus} />
      </Box>
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(3, 1fr)', gap: 0.5 }}>
        {Object.entries(amounts).map(([label, quantity]) => (
          <span key={label}>{label + formatLeaveQuantity(quantity, unitWord)}</span>
        ))}
      </Box>
      <Caption>{`发放 ${formatLeaveDate(lot.grantedAt)} · 到期 ${formatLeaveDate(lot.expiresAt, '永久')} · 政策版本 ${lot.policyVersion}`}</Caption>
    </Box>
  );
}

/**
 * Unlike the lots, the ledger is read page by page. Both ids are handed to useLedger as its filter
 * values as well as being used in the request.
 */
function Ledger({ archiveId, leaveTypeId, unitWord }: ShownLeaveBalance) {
  const ledger = useLedger(
    'leave-ledger',
    ({ page, pageSize }) => enterpriseApi.listHrLeaveBalanceLedger(archiveId, leaveTypeId, page, pageSize),
    { archiveId, leaveTypeId },
    { failureText },
  );
  return (
    <LedgerBody ledger={ledger} pager="always" empty={{ title: '暂无余额流水', description: '所有发放、冻结、扣减和调整都会记录在这里' }}>
      {entries => <Box sx={cards}>{entries.map(entry => drawEntry(entry, unitWord))}</Box>}
    </LedgerBody>
  );
}

/**
 * Shows the signed change, the available balance before and after it, and the reason with its
 * time.
 */
function drawEntry(entry: HrLeaveBalanceLedgerEntry, unitWord: string) {
  // The quantity is converted just to find its sign; the original value is what gets formatted.
  // "2" is shown in green with a plus, "-1.5" in red without one, and zero counts as an addition.
  const adds = Number(entry.quantity) >= 0;
  return (
    <Box key={entry.id} sx={card}>
      <Box sx={{ ...spreadRow, fontWeight: 600 }}>
        {entry.entryType}
        <Box sx={{ color: adds ? 'success.main' : 'error.main' }}>{(adds ? '+' : '') + formatLeaveQuantity(entry.quantity, unitWord)}</Box>
      </Box>
      <span>{`可用余额 ${formatLeaveQuantity(entry.availableBefore, unitWord)} → ${formatLeaveQuantity(entry.availableAfter, unitWord)}`}</span>
      <Caption>{`${entry.reason || '无备注'} · ${toBeijingValue(entry.createdAt, 'datetime')}`}</Caption>
    </Box>
  );
}
