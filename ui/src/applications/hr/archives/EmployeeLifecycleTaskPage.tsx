/*
 * Lists the employee to-dos as a filtered, paged table with commands on each row. The ledger holds
 * the filters and the total, and the wording of the page is derived from the chosen status on each
 * render. Ignoring a to-do is the only change made here. Opening or editing an archive and going
 * back are handed to the parent through callbacks, so the page keeps no state about archives.
 */
import type { HrEmployeeLifecycleTask } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  ChoiceFilter,
  type Column,
  type Command,
  codeTable,
  DataTable,
  MemberIcon,
  ModulePage,
  SearchField,
  ToneChip,
  Typography,
  uiColors,
  useLedger,
  useSave,
} from '../../../kit';
import type { ArchiveActions } from './ArchiveListPage';

/**
 * The keys are the codes found in taskType. One table serves the column, the filter options and
 * the question before ignoring, so a new type needs its label only here.
 */
const taskTypes = codeTable({ regularization_confirmation: ['转正确认'], internship_expiry: ['实习结束确认'] });
/**
 * The code pending is also written out in the starting filter, in showsPending and in commands.
 * Renaming it here alone would leave those comparisons behind.
 */
const taskStatuses = codeTable({
  pending: ['待处理'],
  completed: ['已完成'],
  ignored: ['已忽略'],
  invalidated: ['已失效'],
});

const columns: Column<HrEmployeeLifecycleTask>[] = [
  {
    title: '员工',
    // The fallback uses ||, so an empty employee number shows the same hint as a missing one.
    cell: task => (
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <MemberIcon fontSize="small" sx={{ color: uiColors.subtle }} />
        <div>
          <strong>{task.employeeName}</strong>
          <Typography component="div" variant="caption" color="textSecondary">
            {task.employeeNo || '未设置工号'}
          </Typography>
        </div>
      </Box>
    ),
  },
  { title: '待办类型', cell: task => taskTypes.label(task.taskType) },
  { title: '目标日期', dataIndex: 'targetDate' },
  { title: '岗位', cell: task => task.positionName || '未设置岗位' },
  { title: '状态', cell: task => <ToneChip table={taskStatuses} code={task.taskStatus} /> },
  { title: '处理说明', cell: task => task.handleReason || <Box sx={{ color: 'text.disabled' }}>—</Box> },
];

/** Probations and internships that have ended. Handling one means editing the employee's archive. */
export function EmployeeLifecycleTaskPage({ canManage, onOpenArchive, onEditArchive, onBack }: ArchiveActions & { onBack(): void }) {
  // Starts with the pending to-dos. An empty string means no restriction, which is why the options
  // for all types and all statuses below carry '' as their value.
  const ledger = useLedger(
    'hr-lifecycle-tasks',
    query => enterpriseApi.listHrEmployeeLifecycleTasks(query),
    { keyword: '', taskType: '', taskStatus: 'pending' },
    { failureText: '加载员工待办失败' },
  );
  // Uses the same key as the ledger above; keep the two equal, since they name the same data.
  const ignore = useSave('hr-lifecycle-tasks', (id: string) => enterpriseApi.ignoreHrEmployeeLifecycleTask(id), {
    success: '已忽略该员工待办',
    failure: '忽略员工待办失败',
  });
  const { filters, filter, search, total } = ledger;
  // False for the choice of all statuses too, although pending to-dos may then be in the table.
  // The description and the empty text speak of records in that case.
  const showsPending = filters.taskStatus === 'pending';

  function commands({ id, archiveId, employeeName, taskType, taskStatus }: HrEmployeeLifecycleTask): Command[] {
    // Decided for each row, because the choice of all statuses mixes pending and finished to-dos
    // in one table. Viewing the archive stays available either way.
    const hidden = !canManage || taskStatus !== 'pending';
    // For a regularization_confirmation of 彭丽 the question starts with 确定忽略“彭丽”的转正确认待办吗, so the
    // label from the table has to read well in the middle of a sentence.
    const message = `确定忽略“${employeeName}”的${taskTypes.label(taskType)}待办吗？忽略后可在历史状态中查看。`;
    return [
      { label: '查看档案', onClick: () => onOpenArchive(archiveId) },
      { label: '处理', hidden, onClick: () => onEditArchive(archiveId) },
      { label: '忽略', hidden, ask: { title: '确认忽略待办', message, confirmText: '确认忽略' }, onClick: () => ignore.run(id) },
    ];
  }

  return (
    <ModulePage
      data-employee-lifecycle-task-page=""
      title="员工待办"
      description={showsPending ? `共有 ${total} 条待处理事项，到期任务不会自动变更员工状态` : `共有 ${total} 条员工生命周期处理记录`}
      actions={
        <Button variant="outlined" onClick={onBack}>
          返回档案管理
        </Button>
      }
    >
      <DataTable
        label="员工待办"
        ledger={ledger}
        columns={columns}
        commands={commands}
        pagerLook={{ fixedSize: true }}
        toolbar={
          <>
            <SearchField
              placeholder="搜索员工姓名、工号或手机号"
              buttonText="搜索"
              value={filters.keyword}
              onSearch={keyword => search({ keyword })}
            />
            <ChoiceFilter
              label="待办类型"
              value={filters.taskType}
              options={[{ value: '', label: '全部类型' }, ...taskTypes.options]}
              onChange={taskType => filter({ taskType })}
            />
            <ChoiceFilter
              label="处理状态"
              value={filters.taskStatus}
              options={[{ value: '', label: '全部状态' }, ...taskStatuses.options]}
              onChange={taskStatus => filter({ taskStatus })}
            />
          </>
        }
        empty={
          showsPending
            ? { title: '暂无待处理员工事项', description: '员工试用期或实习协议到期后，系统会在这里生成确认待办。' }
            : { title: '暂无匹配的处理记录', description: '可以调整类型、状态或搜索条件后重新查看。' }
        }
      />
    </ModulePage>
  );
}
