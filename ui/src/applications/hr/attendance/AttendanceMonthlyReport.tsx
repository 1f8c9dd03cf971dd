/*
 * Shows a month's attendance per employee or per department and offers export, recalculation,
 * settlement and unlocking. The chosen month is held at the top and passed down to the department
 * table and to MonthActions. The employee ledger is loaded in both views, since its rows decide
 * whether MonthActions offers to settle or to unlock. The usual course is to recalculate from the
 * daily records, then settle; a settled month must be unlocked, with a reason, before it can be
 * recalculated here.
 */
import { useState } from 'react';
import type { HrAttendanceMonthlyDepartmentSummary, HrAttendanceMonthlyRecord } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  BeijingDateTimePicker,
  Button,
  type Column,
  confirm,
  currentBeijingValue,
  DownloadIcon,
  isHrFeatureEnabled,
  NoticeAlert,
  saveContentAsFile,
  ToneChip,
  useLedger,
  useSave,
} from '../../../kit';
import { NameCell } from '../NameCell';
import { workDuration } from './attendanceTexts';
import { AttendanceDataSurface, AttendanceFilterBar, ReasonDialog } from './pieces';

/**
 * Both ledgers and the three actions that change the month, recalculate, settle and unlock, use
 * this one name, so it has to stay the same in all of them.
 */
const name = 'hr-attendance-month';
const failureText = '考勤月报加载失败';
const views = { employee: '员工明细', department: '部门汇总' } as const;
type View = keyof typeof views;

/**
 * Ordinary and serious lateness are added up: 2 late, 1 seriously late and 0 early leaves read "3
 * / 0". Missing cards are likewise the sum of both ends of the day, so 1 and 2 give 3.
 */
const employeeColumns: Column<HrAttendanceMonthlyRecord>[] = [
  { title: '员工', cell: row => <NameCell name={row.employeeName} notes={[row.employeeNo]} /> },
  { title: '部门', key: 'department', cell: row => row.departmentName || '未分配' },
  { title: '应出勤', cell: row => `${row.expectedWorkDays} 天` },
  { title: '实出勤', cell: row => `${row.actualAttendanceDays} 天` },
  { title: '迟到 / 早退', cell: row => `${row.lateCount + row.seriousLateCount} / ${row.earlyLeaveCount}` },
  { title: '缺卡', cell: row => row.missingCheckInCount + row.missingCheckOutCount },
  { title: '缺勤', cell: row => `${row.absentDays} 天` },
  { title: '有效工时', cell: row => workDuration(row.actualWorkMinutes) },
  {
    title: '状态',
    cell: row => (row.summaryStatus === 'settled' ? <ToneChip label="已结算" /> : <ToneChip label="待核对" />),
  },
];

/**
 * Lateness and missing cards come here as finished totals of the department row, so nothing is
 * added up as in the employee columns.
 */
const departmentColumns: Column<HrAttendanceMonthlyDepartmentSummary>[] = [
  { title: '部门', cell: row => <b>{row.departmentName}</b> },
  { title: '员工数', dataIndex: 'employeeCount' },
  { title: '应出勤', cell: row => `${row.expectedWorkDays} 天` },
  { title: '实出勤', cell: row => `${row.actualAttendanceDays} 天` },
  { title: '迟到', dataIndex: 'lateCount' },
  { title: '早退', dataIndex: 'earlyLeaveCount' },
  { title: '缺卡', dataIndex: 'missingCardCount' },
  { title: '缺勤', cell: row => `${row.absentDays} 天` },
];

export function AttendanceMonthlyReport({ canManage }: { canManage: boolean }) {
  // Never becomes empty: when the picker is cleared, the month already chosen is kept, so the
  // queries and actions below have one to work with.
  const [month, setMonth] = useState(() => currentBeijingValue('month'));
  const [view, setView] = useState<View>('employee');
  const departments = isHrFeatureEnabled('department');
  // Loaded in the department view too, because these rows show whether the month is settled.
  const ledger = useLedger(name, query => enterpriseApi.listHrAttendanceMonthly(query), { month }, { failureText });
  // Going back to page 1 keeps the employee table from reopening on a later page after a visit to
  // the department view.
  const choose = (next: View) => {
    setView(next);
    ledger.goTo(1);
  };

  return (
    <div data-attendance-monthly="">
      <AttendanceFilterBar
        actions={<MonthActions month={month} rows={ledger.error || ledger.loading ? [] : ledger.rows} canManage={canManage} />}
      >
        <BeijingDateTimePicker mode="month" label="月份" value={month} onChange={next => setMonth(next || month)} />
        {departments &&
          (Object.keys(views) as View[]).map(key => (
            <Button key={key} variant={key === view ? 'contained' : 'outlined'} aria-pressed={key === view} onClick={() => choose(key)}>
              {views[key]}
            </Button>
          ))}
      </AttendanceFilterBar>
      {ledger.rows.some(row => row.pendingCorrectionCount > 0) && (
        <NoticeAlert severity="warning" colorMode="semantic" sx={{ mb: 2 }}>
          本月仍有待处理补卡，完成处理后才能结算。
        </NoticeAlert>
      )}
      {departments && view === 'department' ? (
        <DepartmentSummaries month={month} />
      ) : (
        <AttendanceDataSurface
          ledger={ledger}
          columns={employeeColumns.filter(column => departments || column.key !== 'department')}
          minWidth={departments ? 1060 : 930}
          pager="pages"
          empty={{ title: '暂无月报', description: '请点击“重新汇总”，生成当前月份的员工考勤月报。' }}
        />
      )}
    </div>
  );
}

/**
 * Fetches the summaries of the whole month in one call, ignoring the ledger's query, which is why
 * the page size is unlimited. A row without a departmentId gets the key 'unassigned'.
 */
function DepartmentSummaries({ month }: { month: string }) {
  const ledger = useLedger(
    name,
    () => enterpriseApi.listHrAttendanceMonthlyDepartments({ month }),
    { month },
    { failureText, pageSize: Infinity },
  );
  return (
    <AttendanceDataSurface
      ledger={ledger}
      columns={departmentColumns}
      rowKey={row => row.departmentId || 'unassigned'}
      minWidth={900}
      pager="pages"
      empty={{ title: '暂无部门汇总', description: '请先重新汇总当前月份的员工考勤数据。' }}
    />
  );
}

const recalculation = { title: '重新汇总月报', message: '系统将只读取日报重新汇总月报，不会修改原始打卡流水。', confirmText: '确认汇总' };
/**
 * Adds a warning when the month is not over yet. The comparison is one of text and relies on
 * zero-padded year-month values: in 2025-03 the warning appears for 2025-03 and 2025-04, but not
 * for 2025-02.
 */
const settlementOf = (month: string) => ({
  title: '结算本月考勤',
  message: `结算后，本月日报、补卡和月报会锁定。如需修改，必须填写原因后解锁。${month >= currentBeijingValue('month') ? '本月还没有结束，现在结算会缺少剩余日期的考勤。' : ''}`,
  confirmText: '确认结算',
});

/**
 * Gets an empty rows array while the ledger is loading or has failed, so that the choice between
 * settling and unlocking isn't made from rows of an earlier load.
 */
function MonthActions({ month, rows, canManage }: { month: string; rows: HrAttendanceMonthlyRecord[]; canManage: boolean }) {
  const [unlocking, setUnlocking] = useState(false);
  // Changes no report data, so it names no ledger, unlike the three actions below. The month
  // arrives as an argument and goes into both the request and the file name.
  const download = useSave(
    [],
    async (of: string) => saveContentAsFile(await enterpriseApi.exportHrAttendanceMonth({ month: of }), `考勤月报-${of}.xlsx`),
    { success: '月报已导出', failure: '月报导出失败' },
  );
  const recalculate = useSave(name, (of: string) => enterpriseApi.recalculateHrAttendanceMonth({ month: of }), {
    success: '月报已按日报重新汇总',
    failure: '月报操作失败',
  });
  const settle = useSave(name, (of: string) => enterpriseApi.settleHrAttendanceMonth({ month: of }), {
    success: '月报已结算，日报和补卡已锁定',
    failure: '月报操作失败',
  });
  // Takes the month from the props, because the dialog hands its submit function the reason as the
  // argument.
  const unlock = useSave(name, (reason: string) => enterpriseApi.unlockHrAttendanceMonth({ month, reason }), {
    success: '月报已解锁，可以重新计算和处理补卡',
    failure: '月报解锁失败',
  });
  // One flag for all four actions: while one runs, the buttons of the others are disabled too.
  const busy = [download, recalculate, settle, unlock].some(action => action.busy);
  // The length check matters because every() is true for an empty array. Without it, a month with
  // no rows would count as settled and offer unlocking. With it, such a month shows a disabled
  // settle button, while recalculation stays available to create the first rows.
  const settled = rows.length > 0 && rows.every(row => row.summaryStatus === 'settled');

  return (
    <>
      <Button variant="outlined" startIcon={<DownloadIcon />} disabled={busy} onClick={() => download.run(month)}>
        导出
      </Button>
      {canManage && (
        <Button variant="outlined" disabled={busy || settled} onClick={() => confirm(recalculation, () => recalculate.run(month))}>
          重新汇总
        </Button>
      )}
      {canManage && settled && (
        <Button variant="outlined" color="warning" disabled={busy} onClick={() => setUnlocking(true)}>
          解锁
        </Button>
      )}
      {canManage && !settled && (
        <Button
          variant="contained"
          disabled={busy || rows.length === 0}
          onClick={() => confirm(settlementOf(month), () => settle.run(month))}
        >
          结算
        </Button>
      )}
      {unlocking && (
        <ReasonDialog
          data-attendance-monthly-unlock-dialog-paper=""
          title="解锁本月考勤"
          label="解锁原因"
          submitText="确认解锁"
          submitColor="warning"
          onSubmit={unlock.run}
          onClose={() => setUnlocking(false)}
        />
      )}
    </>
  );
}
