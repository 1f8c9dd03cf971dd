/*
 * Shows a drawer with the form of one scheduled task and stores the result as a new task or as a
 * change to the given one. `toForm` turns the task into form values, `problemsOf` checks them, and
 * `toPayload` turns them into the request for both creating and updating. The `fields` table
 * describes the inputs, and its `shown` conditions follow the chosen schedule type. The outcome of
 * a save goes back to the form dialog, and a successful one also reaches the host through
 * `onSaved`.
 */
import { type ScheduledTask, type ScheduleType, scheduledTaskApi } from '../../api/tasks';
import {
  Avatar,
  BeijingDateTimePicker,
  Box,
  type Choice,
  currentBeijingValue,
  DateField,
  DefinedFields,
  type FieldDefinition,
  type FieldProps,
  FormDialog,
  findInList,
  fontSizes,
  NoticeAlert,
  panelRadius,
  readPage,
  SearchSelect,
  Spinner,
  TextField,
  textsOfFields,
  uiColors,
  useSave,
} from '../../kit';
import { useAssistantIdentity } from '../assistant/useAssistantIdentity';
import { problemsOf, type TaskForm, toForm, toPayload, weekdayNames } from './taskForm';

interface ScheduledTaskDialogProps {
  open?: boolean;
  onClose(): void;
  /** The task to edit; without one a new task is made. */
  task?: ScheduledTask;
  /** The chat session in which a new task will run. */
  targetSessionId?: string;
  /**
   * Called only after a successful save, with the task taken from the save's outcome.
   */
  onSaved?(task: ScheduledTask): void;
}

/** The drawer that creates or edits a scheduled task. */
export function ScheduledTaskDialog({ open = true, ...props }: ScheduledTaskDialogProps) {
  // While closed, the drawer isn't mounted at all, so its React state is dropped and the next
  // opening builds the form from `task` again.
  return open && <TaskDrawer {...props} />;
}

function TaskDrawer({ task, targetSessionId, onSaved, onClose }: ScheduledTaskDialogProps) {
  // `targetSessionId` goes only into the create request. An update sends just the form's own
  // fields, so editing a task doesn't touch its session.
  const save = useSave(
    'scheduled-tasks',
    (form: TaskForm, call) =>
      call.store(
        task && { task },
        key => scheduledTaskApi.create({ ...toPayload(form), sessionId: targetSessionId }, key),
        stored => scheduledTaskApi.update(stored.task.id, toPayload(form)),
      ),
    { success: task ? '已保存' : '定时任务已创建', failure: '保存失败' },
  );
  // The outcome is returned in either case because the dialog gets it from `onSubmit`; a failed
  // save skips `onSaved`.
  async function submit(form: TaskForm) {
    const outcome = await save.run(form);
    if (outcome.ok) onSaved?.(outcome.value.task);
    return outcome;
  }
  // `start` and `stored.read` both pass through `toForm`, so the values first shown and those read
  // again later have the same shape.
  return (
    <FormDialog
      as="drawer"
      width="small"
      title={task ? '编辑定时任务' : '新建定时任务'}
      subtitle={!task && targetSessionId ? '将以当前会话作为执行会话' : undefined}
      start={toForm(task)}
      stored={task && { ...textsOfFields(fields), read: () => readTask(task.id).then(toForm) }}
      problemsOf={problemsOf}
      onSubmit={submit}
      onClose={onClose}
    >
      {form => (
        <Box sx={{ display: 'grid', gap: 2.5 }}>
          <ExecutingAssistant />
          <DefinedFields form={form} fields={fields} columns={2} />
          {form.values.scheduleType === 'monthly' && (
            <NoticeAlert severity="info">
              <b>提示：</b>选择 29~31 日时，遇到较短的月份会自动顺延到当月最后一天。
            </NoticeAlert>
          )}
        </Box>
      )}
    </FormDialog>
  );
}

/**
 * Finds one task by its id by going through the task list in pages of 100.
 */
const readTask = (id: string) => findInList(id, async page => readPage(await scheduledTaskApi.list(page, 100), 'tasks'));

/**
 * The default name applies only when the hook gives no name, and while the identity is loading a
 * waiting text takes its place.
 */
function ExecutingAssistant() {
  const { loading, name = '当前团队 AI 助手', avatarUrl } = useAssistantIdentity();
  return (
    <Box sx={{ p: 2, borderRadius: panelRadius, backgroundColor: uiColors.canvas }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <Avatar src={avatarUrl} alt="" />
        <Box sx={{ minWidth: 0 }}>
          <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>执行助手</Box>
          <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, fontWeight: 600 }}>
            {loading && <Spinner placement="inline" aria-hidden />}
            {loading ? '正在确认助手…' : name}
          </Box>
        </Box>
      </Box>
      <Box sx={{ mt: 1, fontSize: fontSizes.caption, color: uiColors.muted }}>
        这是由 AI 助手定时执行的任务。到达设定时间后，助手会自动接收下方的执行提示词并完成任务。
      </Box>
    </Box>
  );
}

/**
 * The values must be those of `ScheduleType`, because `oneOf` casts the selected string without
 * checking it.
 */
const scheduleTypes: Choice[] = [
  { value: 'once', label: '一次性（固定时间）' },
  { value: 'daily', label: '每天' },
  { value: 'weekly', label: '每周' },
  { value: 'monthly', label: '每月' },
];
/**
 * The index is the weekday's number, so 周日 gets '0' and 周一 gets '1', the same strings that
 * `toForm` makes from a stored task.
 */
const weekdays = weekdayNames.map((label, weekday) => ({ value: String(weekday), label }));
/**
 * Runs from '1' to '31': index 0 gives '1', as days of a month don't start at zero.
 */
const daysOfMonth = Array.from({ length: 31 }, (_, index) => ({ value: String(index + 1), label: `${index + 1} 日` }));

/**
 * Takes the options first and returns the control for a field. The select can't be cleared, which
 * matters for weekdays: an empty value would become 0 in `toPayload`, and that is Sunday.
 */
const oneOf =
  <Value extends string>(options: Choice[]) =>
  (field: FieldProps<Value>) => (
    <SearchSelect {...field} onChange={value => field.onChange(value as Value)} options={options} clearable={false} />
  );
/**
 * The form keeps times with seconds, such as '09:00:00', while the picker works in minutes, so
 * only '09:00' is displayed.
 */
const timeField = (field: FieldProps<string>) => (
  <BeijingDateTimePicker {...field} mode="time" timePrecision="minute" displayValue={field.value.slice(0, 5)} alwaysShrinkLabel />
);
/**
 * Makes a `shown` condition that holds for exactly one schedule type.
 */
const forType = (type: ScheduleType) => (form: TaskForm) => form.scheduleType === type;

/**
 * The table calls `oneOf` and `forType` while the module loads, so those constants must stand
 * above it; the drawer reads `fields` only when it renders. A hidden field may still hold a value,
 * which does no harm because `toPayload` picks the schedule's fields by type.
 */
const fields: FieldDefinition<TaskForm>[] = [
  { key: 'title', label: '任务标题', required: true, maxLength: 160, wide: true },
  { key: 'description', label: '任务描述（可选）', maxLength: 2000, wide: true },
  {
    key: 'prompt',
    label: '执行提示词',
    required: true,
    wide: true,
    placeholder: '到点后会作为一条消息发送给 AI，例如：总结昨天的销售数据并给出改进建议',
    // The field's `onChange` expects the text, but the text box reports an event. The adapter
    // therefore has to come after the spread, which would otherwise put the field's own handler
    // back.
    control: field => (
      <TextField
        {...field}
        onChange={event => field.onChange(event.target.value)}
        fullWidth
        multiline
        minRows={4}
        maxRows={14}
        slotProps={{ inputLabel: { shrink: true } }}
      />
    ),
  },
  { key: 'scheduleType', label: '调度方式', wide: true, control: oneOf<ScheduleType>(scheduleTypes) },
  {
    key: 'runDate',
    label: '执行日期',
    shown: forType('once'),
    // Computed whenever the control is drawn, not once at loading, so the earliest day moves on
    // past midnight. It limits only the day; `problemsOf` compares the exact time.
    control: field => <DateField {...field} minDate={currentBeijingValue('date')} />,
  },
  { key: 'runTime', label: '执行时间', shown: forType('once'), control: timeField },
  { key: 'weekday', label: '星期', shown: forType('weekly'), control: oneOf<string>(weekdays) },
  { key: 'dayOfMonth', label: '日期', shown: forType('monthly'), control: oneOf<string>(daysOfMonth) },
  { key: 'timeOfDay', label: '时间', shown: form => form.scheduleType !== 'once', control: timeField },
];
