import { useState } from 'react';
import { type ScheduledRun, type ScheduledTask, scheduledTaskApi } from '../../api/tasks';
import {
  AddIcon,
  Box,
  Button,
  type Column,
  type Command,
  codeTable,
  DataTable,
  fontSizes,
  formatBeijingMinute,
  type Ledger,
  OverflowMenuButton,
  oneLine,
  PageContainer,
  PageHeader,
  readPage,
  ScheduleIcon,
  Tab,
  Tabs,
  ToneChip,
  uiColors,
  useLedger,
  useSave,
} from '../../kit';
import { ScheduledTaskDialog, scheduleText } from '../../shared/scheduledTask';
import { RunCards, TaskRunsDrawer } from './runs';
import { listOptions, PagedList, scheduledData, scheduledRunStatusStyles } from './scheduledLists';

interface PageProps {
  onOpenSession?(sessionId: string): void;
}

const runOptions = listOptions<ScheduledRun>(run => run.status);
const taskOptions = listOptions<ScheduledTask>(task => task.lastRunStatus);

export function ScheduledTasksPage({ onOpenSession }: PageProps) {
  const [tab, setTab] = useState<'runs' | 'tasks'>('runs');
  const [editing, setEditing] = useState<ScheduledTask | 'new'>();
  // Both lists are kept here, so that each keeps its page; only the shown one is polled.
  const runs = useLedger(
    scheduledData,
    ({ page, pageSize }) => scheduledTaskApi.listAllRuns(page, pageSize).then(answer => readPage(answer, 'runs')),
    {},
    { ...runOptions, enabled: tab === 'runs' },
  );
  const tasks = useLedger(
    scheduledData,
    ({ page, pageSize }) => scheduledTaskApi.list(page, pageSize).then(answer => readPage(answer, 'tasks')),
    {},
    { ...taskOptions, enabled: tab === 'tasks' },
  );
  const create = () => setEditing('new');
  function showFirstTasks() {
    setTab('tasks');
    tasks.goTo(1);
  }

  return (
    <PageContainer sx={{ overflow: 'hidden', pt: 2, pb: 0 }}>
      <PageHeader
        title="定时任务"
        description="到点自动在会话内触发 AI 执行"
        actions={
          <Button variant="contained" startIcon={<AddIcon />} onClick={create}>
            新建任务
          </Button>
        }
        tabs={
          <Tabs value={tab} onChange={(_, next) => setTab(next)}>
            <Tab value="runs" label="执行记录" />
            <Tab value="tasks" label="定时任务" />
          </Tabs>
        }
      />
      <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto', mx: -3, mt: 1.5, px: 3, pb: 3 }}>
        {tab === 'runs' ? (
          <PagedList ledger={runs} empty={{ text: '还没有执行记录', hint: '定时任务到点执行后，结果会显示在这里' }}>
            <RunCards runs={runs.rows} withTitles onOpenSession={onOpenSession} />
          </PagedList>
        ) : (
          <TaskList tasks={tasks} onCreate={create} onEdit={setEditing} onDeleted={showFirstTasks} onOpenSession={onOpenSession} />
        )}
      </Box>
      {editing && (
        <ScheduledTaskDialog
          task={editing === 'new' ? undefined : editing}
          onSaved={showFirstTasks}
          onClose={() => setEditing(undefined)}
        />
      )}
    </PageContainer>
  );
}

const taskStates = codeTable({ paused: ['已暂停', 'warning'], completed: ['已完成'], active: ['启用中'] }, '启用中');

const columns: Column<ScheduledTask>[] = [
  {
    title: '任务',
    cell: ({ title, description }) => (
      <Box sx={{ maxWidth: 340 }}>
        <Box sx={{ ...oneLine, fontWeight: 600 }}>{title}</Box>
        {description && <Box sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.muted }}>{description}</Box>}
      </Box>
    ),
  },
  { title: '调度', cell: scheduleText },
  { title: '下次执行', cell: task => formatBeijingMinute(task.status === 'active' ? task.nextRunAt : undefined) },
  {
    title: '最近结果',
    cell: task => (task.lastRunStatus ? <ToneChip table={scheduledRunStatusStyles} code={task.lastRunStatus} /> : '未执行'),
  },
  { title: '状态', cell: task => <ToneChip table={taskStates} code={task.status} /> },
];

interface TaskListProps extends PageProps {
  tasks: Ledger<ScheduledTask>;
  onCreate(): void;
  onEdit(task: ScheduledTask): void;
  onDeleted(): void;
}

function TaskList({ tasks, onCreate, onEdit, onDeleted, onOpenSession }: TaskListProps) {
  const [runsOf, setRunsOf] = useState<ScheduledTask>();
  const idOf = (task: ScheduledTask) => task.id;
  const runNow = useSave(scheduledData, (task: ScheduledTask, call) => scheduledTaskApi.runNow(task.id, call.requestKey), {
    success: '已开始执行，完成后会通知你',
    successTone: 'info',
    failure: '执行失败',
    idOf,
  });
  const toggle = useSave(
    scheduledData,
    (task: ScheduledTask) => scheduledTaskApi.update(task.id, { status: task.status === 'active' ? 'paused' : 'active' }),
    {
      success: (_answer, task) => (task.status === 'active' ? '已暂停' : '已恢复'),
      failure: '操作失败',
      idOf,
    },
  );
  const remove = useSave(scheduledData, (task: ScheduledTask) => scheduledTaskApi.remove(task.id).then(onDeleted), {
    success: '已删除',
    failure: '删除失败',
    idOf,
  });

  const commands = (task: ScheduledTask): Command[] => [
    { label: '立即执行', onClick: () => runNow.run(task) },
    { label: '编辑', onClick: () => onEdit(task) },
    { label: task.status === 'active' ? '暂停' : '恢复', disabled: task.status === 'completed', onClick: () => toggle.run(task) },
    { label: '执行记录', onClick: () => setRunsOf(task) },
    { label: '打开会话', hidden: !task.sessionId || !onOpenSession, onClick: () => onOpenSession?.(task.sessionId!) },
    {
      label: '删除',
      danger: true,
      ask: { title: '删除定时任务', message: `确定删除「${task.title}」吗？该任务的执行记录也会一并删除。`, confirmText: '删除' },
      onClick: () => remove.run(task),
    },
  ];
  const menu: Column<ScheduledTask> = {
    title: '操作',
    width: 72,
    cell: task => (
      <OverflowMenuButton
        label={task.title}
        actions={commands(task)}
        disabled={[runNow, toggle, remove].some(({ busyIds }) => busyIds.has(task.id))}
      />
    ),
  };
  const empty = {
    icon: <ScheduleIcon />,
    text: '还没有定时任务',
    hint: '点击右上角新建，或在与梧宝对话时让它帮你创建',
    actionText: '新建任务',
    onAction: onCreate,
  };

  return (
    <>
      <PagedList ledger={tasks} empty={empty}>
        <DataTable label="定时任务" rows={tasks.rows} columns={[...columns, menu]} empty={{ title: empty.text }} />
      </PagedList>
      {runsOf && <TaskRunsDrawer task={runsOf} onOpenSession={onOpenSession} onClose={() => setRunsOf(undefined)} />}
    </>
  );
}
