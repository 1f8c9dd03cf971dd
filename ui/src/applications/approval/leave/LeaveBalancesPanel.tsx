/*
 * Shows employees' leave balances as a filterable, paged table, with export, import, a detail view
 * and manual adjustment. The loader fetches a page of balances together with the leave types and
 * joins them, so that each row knows its unit word and the type filter and import dialog get their
 * list from the same request round. Filters live in the ledger and also drive the export. The
 * overlays are opened by local state, and those that change balances are offered only when
 * canManage is set.
 */
import { useRef, useState } from 'react';
import type { HrLeaveBalance, HrLeaveBalanceFilters } from '../../../../../common/api/approval';
import type { PageQuery } from '../../../../../common/api/contract';
import { enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  ChoiceFilter,
  type Column,
  currentBeijingValue,
  DataTable,
  DepartmentTreeSelect,
  FilterBar,
  PersonnelToolbar,
  SearchField,
  saveContentAsFile,
  useLedger,
  useSave,
} from '../../../kit';
import { row } from '../look';
import { Named } from '../texts';
import { LeaveBalanceAdjustmentDialog } from './LeaveBalanceAdjustmentDialog';
import { LeaveBalanceDetailDrawer } from './LeaveBalanceDetailDrawer';
import { LeaveBalanceImportDialog } from './LeaveBalanceImportDialog';
import { formatLeaveDate, formatLeaveQuantity, type ShownLeaveBalance, unitWordOf } from './leaveTexts';

/**
 * Whatever is not explicitly unlimited counts as limited, so a balance with an unexpected mode
 * still shows its figures.
 */
const isLimited = (balance: HrLeaveBalance) => balance.limitMode !== 'unlimited';

/**
 * Figures of unlimited types are replaced throughout by a text or a dash, since quantities and
 * expiry say nothing when no balance is checked.
 */
const columns: Column<ShownLeaveBalance>[] = [
  { title: '员工', cell: balance => <Named name={balance.employeeName} caption={balance.employeeNo} /> },
  { title: '部门', cell: balance => balance.departmentName || '未分配部门' },
  { title: '假期类型', cell: balance => <Named name={balance.leaveTypeName} caption={balance.leaveTypeCode} /> },
  {
    title: '可用',
    align: 'right',
    cell: balance => (
      <Box sx={{ fontWeight: 600, color: 'success.main' }}>
        {isLimited(balance) ? formatLeaveQuantity(balance.available, balance.unitWord) : '不限额'}
      </Box>
    ),
  },
  { title: '冻结', align: 'right', cell: balance => (isLimited(balance) ? formatLeaveQuantity(balance.frozen, balance.unitWord) : '—') },
  {
    title: '已使用',
    align: 'right',
    cell: balance => (isLimited(balance) ? formatLeaveQuantity(balance.consumed, balance.unitWord) : '—'),
  },
  { title: '最近到期', cell: balance => (isLimited(balance) ? formatLeaveDate(balance.nextExpiresAt) : '—') },
];

/**
 * One employee has a balance per leave type, so neither id is unique alone: archive a1 with types
 * t1 and t2 gives a1/t1 and a1/t2. The ledger and the table must use the same key.
 */
const idOf = ({ archiveId, leaveTypeId }: ShownLeaveBalance) => `${archiveId}/${leaveTypeId}`;
/**
 * Empty strings mean no restriction; the type filter's option for all types carries the same empty
 * value.
 */
const noFilters = { keyword: '', departmentId: '', leaveTypeId: '' };

async function loadBalances(query: HrLeaveBalanceFilters & PageQuery) {
  // The two requests do not depend on each other and run side by side. If either fails, the whole
  // load fails, so rows never appear without their types.
  const [page, { leaveTypes }] = await Promise.all([enterpriseApi.listHrLeaveBalances(query), enterpriseApi.listHrLeaveTypes(true)]);
  // Built from the full list, before deleted types are dropped below, so a balance of a deleted
  // type still gets its unit.
  const unitWords = new Map(leaveTypes.map(type => [type.id, unitWordOf(type)]));
  // An unknown type id gives an empty unit word, and the quantity is then formatted without a
  // unit.
  const items = page.items.map((balance): ShownLeaveBalance => ({ ...balance, unitWord: unitWords.get(balance.leaveTypeId) ?? '' }));
  // The types travel as extra data next to the page. Deleted ones are left out here because this
  // list feeds the filter and the import dialog.
  return { items, total: page.total, extra: leaveTypes.filter(type => type.typeStatus !== 'deleted') };
}

/**
 * Takes the filters without any paging, so the export is not tied to the page on screen. The date
 * in the file name is the current one in Beijing time.
 */
async function exportBalances(filters: HrLeaveBalanceFilters) {
  await saveContentAsFile(await enterpriseApi.exportHrLeaveBalances(filters), `假期余额-${currentBeijingValue('date')}.xlsx`);
}

export function LeaveBalancesPanel({ canManage }: { canManage: boolean }) {
  const ledger = useLedger('leave-balances', loadBalances, noFilters, { failureText: '加载假期余额失败', idOf });
  const exporting = useSave([], exportBalances, { failure: '导出余额失败' });
  const [shown, setShown] = useState<ShownLeaveBalance>();
  // Holds the row as it was when clicked. It goes through ledger.current before reaching the
  // adjustment dialog, whereas the detail drawer gets the clicked row itself.
  const [adjusting, setAdjusting] = useState<ShownLeaveBalance>();
  const [importing, setImporting] = useState(false);
  // Lets the separate query button start the search field's own search, so text that was typed but
  // not yet submitted is not lost.
  const searchField = useRef<{ search(): void }>(null);
  const { filters } = ledger;
  // Extra data is undefined until the first load has finished; the filter then offers just its
  // option for all types.
  const types = (ledger.extra ?? []).map(({ id, typeName }) => ({ value: id, label: typeName }));

  return (
    <>
      <FilterBar>
        <PersonnelToolbar style={{ flex: 1, rowGap: 2 }}>
          <SearchField
            ref={searchField}
            value={filters.keyword}
            onSearch={keyword => ledger.search({ keyword })}
            placeholder="搜索姓名或工号"
            width={170}
          />
          <DepartmentTreeSelect
            allowAll
            allLabel="全部部门"
            label="部门"
            value={filters.departmentId}
            onChange={departmentId => ledger.filter({ departmentId })}
            sx={{ '&&&': { width: 136 } }}
          />
          <ChoiceFilter
            labelled
            label="假期类型"
            width={136}
            value={filters.leaveTypeId}
            options={[{ value: '', label: '全部假期类型' }, ...types]}
            onChange={leaveTypeId => ledger.filter({ leaveTypeId })}
          />
          <Button variant="outlined" color="inherit" onClick={() => searchField.current?.search()}>
            查询
          </Button>
          <Box sx={{ ...row, ml: { md: 'auto' } }}>
            <Button variant="outlined" color="inherit" disabled={exporting.busy} onClick={() => exporting.run(filters)}>
              导出余额
            </Button>
            {canManage && (
              <Button variant="contained" onClick={() => setImporting(true)}>
                导入余额
              </Button>
            )}
          </Box>
        </PersonnelToolbar>
      </FilterBar>
      <DataTable
        label="假期余额"
        ledger={ledger}
        columns={columns}
        rowKey={idOf}
        dense
        pager="always"
        commands={balance => [
          { label: '查看明细', onClick: () => setShown(balance) },
          { label: '人工调整', hidden: !canManage || !isLimited(balance), onClick: () => setAdjusting(balance) },
        ]}
        empty={{ title: '暂无假期余额', description: '请先添加有效员工与假期类型，或调整当前筛选条件' }}
      />
      {shown && <LeaveBalanceDetailDrawer item={shown} onClose={() => setShown(undefined)} />}
      {adjusting && <LeaveBalanceAdjustmentDialog item={ledger.current(adjusting)} onClose={() => setAdjusting(undefined)} />}
      {importing && <LeaveBalanceImportDialog types={ledger.extra ?? []} onClose={() => setImporting(false)} />}
    </>
  );
}
