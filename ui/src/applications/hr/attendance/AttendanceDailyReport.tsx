/*
 * Shows one row per daily attendance record, with a filter form above and a detail drawer beside
 * it. Edits in the form go to draft only; submitting hands the draft to ledger.search, and the
 * table is drawn from the ledger. Choosing a row's command stores that record in shown, which
 * mounts the drawer. Table and drawer judge a day through the same DayStatus, so they agree on its
 * chips.
 */
import { useState } from 'react';
import type { HrAttendanceDailyRecord } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  ChoiceFilter,
  type Column,
  currentBeijingValue,
  DetailGrid,
  InputAdornment,
  isHrFeatureEnabled,
  SearchIcon,
  TextField,
  ToneChip,
  useLedger,
} from '../../../kit';
import { NameCell } from '../NameCell';
import { attendanceExceptions, clockTime, workDuration } from './attendanceTexts';
import { AttendanceDataSurface, AttendanceDrawer, AttendanceDrawerSection, AttendanceFilterBar, NumberedSteps } from './pieces';

/**
 * The base status is shown only for a day without exceptions: rest gives a neutral 休息 chip, normal
 * a green 正常 one. Otherwise it gives way to one chip per exception code, so two codes give two
 * chips. The code is also the React key and must not repeat within a day.
 */
function DayStatus({ day: { exceptionCodes, baseStatus } }: { day: HrAttendanceDailyRecord }) {
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.5 }}>
      {exceptionCodes.length === 0 && (
        <ToneChip label={baseStatus === 'rest' ? '休息' : '正常'} tone={baseStatus === 'normal' ? 'success' : 'neutral'} />
      )}
      {exceptionCodes.map(code => (
        <ToneChip key={code} table={attendanceExceptions} code={code} />
      ))}
    </Box>
  );
}

/**
 * The key 'department' is what the report filters on to drop that column when the department
 * feature is off, so both places must keep the same word.
 */
const columns: Column<HrAttendanceDailyRecord>[] = [
  { title: '日期', dataIndex: 'attendanceDate' },
  { title: '员工', cell: day => <NameCell name={day.employeeName || '-'} notes={[day.employeeNo]} /> },
  { title: '部门', key: 'department', cell: day => day.departmentName || '未分配' },
  { title: '上班 / 下班', cell: day => `${clockTime(day.effectiveCheckInAt)} / ${clockTime(day.effectiveCheckOutAt)}` },
  { title: '有效工时', cell: day => workDuration(day.actualWorkMinutes) },
  { title: '状态', cell: day => <DayStatus day={day} /> },
];

/** This month so far. */
const startFilter = () => ({
  startDate: `${currentBeijingValue('month')}-01`,
  endDate: currentBeijingValue('date'),
  keyword: '',
  exceptionCode: '',
});

export function AttendanceDailyReport() {
  // Computed on the first render only and then shared by the draft and the ledger, so the form and
  // the first query start with equal filters. On 18 March 2025 the range is 2025-03-01 to
  // 2025-03-18.
  const [start] = useState(startFilter);
  // Unsubmitted form values. The two date pickers limit each other through this draft: the start
  // can't be picked after the drafted end, nor the end before the drafted start.
  const [draft, setDraft] = useState(start);
  const [shown, show] = useState<HrAttendanceDailyRecord>();
  const ledger = useLedger('hr-attendance', query => enterpriseApi.listHrAttendanceDaily(query), start, {
    failureText: '考勤日报加载失败',
  });
  // Merges one changed field into the draft and leaves the others as they are; no query is sent
  // from here.
  const edit = (change: Partial<typeof draft>) => setDraft({ ...draft, ...change });
  const departments = isHrFeatureEnabled('department');
  // Read from the ledger's filters and not from the draft, so the empty text speaks of the search
  // that was run, not of words still being typed. The date range doesn't count as narrowing.
  const narrowed = ledger.filters.keyword || ledger.filters.exceptionCode;
  const searchMark = (
    <InputAdornment position="start">
      <SearchIcon fontSize="small" />
    </InputAdornment>
  );

  return (
    <div data-attendance-daily="">
      <AttendanceFilterBar onSubmit={() => ledger.search(draft)}>
        <BeijingDateTimePicker
          mode="date"
          label="开始日期"
          max={draft.endDate}
          value={draft.startDate}
          onChange={startDate => edit({ startDate })}
        />
        <BeijingDateTimePicker
          mode="date"
          label="结束日期"
          min={draft.startDate}
          value={draft.endDate}
          onChange={endDate => edit({ endDate })}
        />
        <TextField
          placeholder="搜索姓名或工号"
          value={draft.keyword}
          onChange={event => edit({ keyword: event.target.value })}
          slotProps={{ input: { startAdornment: searchMark }, htmlInput: { 'aria-label': '搜索姓名或工号' } }}
        />
        <ChoiceFilter
          labelled
          label="异常类型"
          value={draft.exceptionCode}
          options={[{ value: '', label: '全部状态' }, ...attendanceExceptions.options]}
          onChange={exceptionCode => edit({ exceptionCode })}
        />
        <Button type="submit" variant="contained" startIcon={<SearchIcon />} disabled={ledger.loading}>
          搜索
        </Button>
      </AttendanceFilterBar>
      <AttendanceDataSurface
        ledger={ledger}
        columns={columns.filter(column => departments || column.key !== 'department')}
        commands={day => [{ label: '查看详情', onClick: () => show(day) }]}
        minWidth={departments ? 920 : 790}
        pager="pages"
        empty={{
          title: '暂无考勤日报',
          description: narrowed ? '当前筛选条件下没有考勤记录，请调整搜索条件后重试。' : '当前日期范围内还没有员工考勤记录。',
        }}
      />
      {shown && <AttendanceDailyDetailDrawer result={shown} onClose={() => show(undefined)} />}
    </div>
  );
}

/**
 * Draws everything from the record the table already holds and sends no request of its own. The
 * parent mounts it only while a record is chosen, so result is never undefined here.
 */
function AttendanceDailyDetailDrawer({ result, onClose }: { result: HrAttendanceDailyRecord; onClose(): void }) {
  return (
    <AttendanceDrawer width={560} title="日报详情" description={`${result.employeeName} · ${result.attendanceDate}`} onClose={onClose}>
      <AttendanceDrawerSection title="考勤状态" description="当前日报最终判定结果">
        <DayStatus day={result} />
      </AttendanceDrawerSection>
      <AttendanceDrawerSection title="打卡与工时" description="有效卡点和规则预期时间">
        <DetailGrid
          emptyMark="—"
          values={[
            ['有效上班卡', clockTime(result.effectiveCheckInAt)],
            ['有效下班卡', clockTime(result.effectiveCheckOutAt)],
            ['应上班', clockTime(result.expectedCheckInAt)],
            ['应下班', clockTime(result.expectedCheckOutAt)],
            ['有效工时', workDuration(result.actualWorkMinutes)],
            ['打卡规则', result.ruleName],
          ]}
        />
      </AttendanceDrawerSection>
      <AttendanceDrawerSection title="判定过程" description="按执行顺序展示本次计算依据">
        <NumberedSteps steps={result.calculationTrace} />
      </AttendanceDrawerSection>
    </AttendanceDrawer>
  );
}
