/*
 * Lists the performance cycles with their scope, counts and progress, and hosts the dialog that
 * adds one. The ledger reads the list under the same cache name that the dialog's save uses, and
 * its rows also tell the dialog which months are taken. The button that opens the dialog lies
 * outside this panel and reaches it through the ref.
 */
import { type Ref, useImperativeHandle, useState } from 'react';
import type { HrPerformanceCycle } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  type Column,
  DataTable,
  formatBeijingMinute,
  isHrFeatureEnabled,
  LinearProgress,
  readPage,
  ToneChip,
  useLedger,
} from '../../../kit';
import { NameCell } from '../NameCell';
import { AddCycleDialog, performanceCycles } from './AddCycleDialog';

/**
 * Two departments and three employees give “2 个部门 + 3 名指定员工”. Parts that don't apply are false and
 * are filtered out; if none is left, a dash is shown.
 */
function scopeText({ departmentIds, archiveIds }: HrPerformanceCycle) {
  const departments = isHrFeatureEnabled('department') && departmentIds.length > 0 && `${departmentIds.length} 个部门`;
  return [departments, archiveIds.length > 0 && `${archiveIds.length} 名指定员工`].filter(Boolean).join(' + ') || '—';
}

/**
 * Any status other than completed is shown as in progress.
 */
const statusOf = ({ status }: HrPerformanceCycle) =>
  status === 'completed' ? <ToneChip label="已完成" /> : <ToneChip label="进行中" tone="warning" />;

const columns: Column<HrPerformanceCycle>[] = [
  { title: '考核月份', cell: cycle => <NameCell name={cycle.cycleMonth} notes={[statusOf(cycle)]} /> },
  { title: '考核范围', cell: scopeText },
  { title: '参与人数', dataIndex: 'participantCount' },
  { title: '待填写', dataIndex: 'pendingCount' },
  { title: '待主管处理', dataIndex: 'submittedCount' },
  { title: '已驳回', dataIndex: 'rejectedCount' },
  { title: '已完成', dataIndex: 'approvedCount' },
  {
    title: '完成进度',
    width: 160,
    // With no participants the `&&` yields 0 and avoids 0 / 0, which would be NaN; 3 of 4 gives
    // 75.
    cell: ({ approvedCount, participantCount }) => (
      <>
        {approvedCount} / {participantCount}
        <LinearProgress
          aria-label="完成进度"
          variant="determinate"
          value={participantCount && (approvedCount / participantCount) * 100}
          sx={{ height: 6, borderRadius: 3 }}
        />
      </>
    ),
  },
  { title: '创建时间', cell: cycle => formatBeijingMinute(cycle.createdAt) },
];

export function PerformanceCyclesPanel({ ref }: { ref?: Ref<{ beginCreate(): void }> }) {
  // The page size is unlimited because the months of these rows are the dialog's list of taken
  // months; a partial list would offer a month that already has a cycle.
  const ledger = useLedger(
    performanceCycles,
    async () => readPage(await enterpriseApi.listHrPerformanceCycles(), 'cycles'),
    {},
    { failureText: '考核周期加载失败', pageSize: Infinity },
  );
  // The dialog is mounted only while this is true, so each opening starts with an empty choice and
  // a newly proposed month.
  const [adding, setAdding] = useState(false);
  useImperativeHandle(ref, () => ({ beginCreate: () => setAdding(true) }));
  const description = `配置考核等级后，按月份选择${isHrFeatureEnabled('department') ? '部门或人员' : '人员'}创建周期。`;
  return (
    <div data-performance-cycles="">
      <DataTable
        data-performance-cycle-table=""
        ledger={ledger}
        dense
        columns={columns}
        scroll={{ x: 1180 }}
        pager="pages"
        whileLoading="replace"
        hideHeaderWhenEmpty
        empty={{ title: '还没有考核周期', description, 'data-performance-cycle-empty-state': '' }}
      />
      {adding && (
        <AddCycleDialog
          takenMonths={ledger.read ? ledger.rows.map(cycle => cycle.cycleMonth) : undefined}
          onClose={() => setAdding(false)}
        />
      )}
    </div>
  );
}
