/*
 * Edits a task in a dialog, from an empty draft, a sub-task draft or a stored task.
 * `TaskEditorDialog` turns the task into form values, gives the form dialog the means to reread
 * and describe the stored version, and converts the values back on submit. `TaskFields` draws the
 * inputs and opens one picker at a time; which one is held in the outer component, since the
 * dialog hides itself meanwhile. Changing the task type swaps the schedule inputs but keeps their
 * values in the form, and `toTaskFields` later sends only those that fit the type.
 */
import { useState } from 'react';
import { type CollaborationGroup, collaborationApi } from '../../../api';
import {
  Box,
  DefinedFields,
  type FieldDefinition,
  FieldGroup,
  FormDialog,
  type FormStore,
  NoticeAlert,
  PickerFieldButton,
  TimePicker,
} from '../../../kit';
import { ChoiceToggle } from '../ChoiceToggle';
import { formatChangeLogValue, taskFieldLabels } from '../detail/changeLogTexts';
import { TaskGroupPickerDialog, TaskGroupSelectField } from '../groups/TaskGroupPicker';
import { caption, card, column } from '../look';
import { recurrenceFrequencies, taskPriorities, taskTypes, taskVisibilities } from '../taskTexts';
import { summaryOf, TeamPicker, useTeam } from '../team';
import { type OnTaskSaved, useSaveTask } from '../useSaveTask';
import { isStored, type TaskDraft, type TaskForm, toTaskFields, toTaskForm } from './taskForm';

/**
 * The keys are names of form fields that hold lists of ids, so a role can index the form values
 * and be written back under the same key.
 */
const roles = {
  assigneeIds: { label: '负责人', placeholder: '选择负责人', title: '选择负责人' },
  collaboratorUserIds: { label: '协作人', placeholder: '选择协作人', title: '选择协作人' },
  viewerUserIds: {
    label: '补充可见人',
    placeholder: '选择需要只读查看任务的成员',
    helperText: '负责人和协作人已自动可见，无需重复选择。',
    title: '选择可见人',
  },
};
type Picking = keyof typeof roles | 'groupIds';

const textFields: FieldDefinition<TaskForm>[] = [
  { key: 'title', label: '任务标题', required: true, maxLength: 300 },
  { key: 'description', label: '任务说明', type: 'long' },
];
const priorityField: FieldDefinition<TaskForm> = {
  key: 'priority',
  label: '优先级',
  type: 'select',
  required: true,
  options: taskPriorities.options.map(({ value, label }) => ({ value, label: `${label}优先级` })),
};
/**
 * `TimePicker` isn't one of the field types used here, so it is plugged in as a custom control.
 * The key is a parameter because `dueTime` serves twice: as the deadline of a fixed task and as
 * the execution time of a recurring one.
 */
const timeField = (key: 'startTime' | 'dueTime', label: string): FieldDefinition<TaskForm> => ({
  key,
  label,
  control: ({ value, onChange }: { value: string; onChange(time: string): void }) => (
    <TimePicker fullWidth label={label} value={value} onChange={onChange} />
  ),
});
/**
 * Typed as a record over the task types, so a new type won't compile until its fields are listed.
 * `long_term` has none and shows a notice instead.
 */
const scheduleFields: Record<TaskForm['taskType'], FieldDefinition<TaskForm>[]> = {
  fixed_time: [
    { key: 'startDate', label: '开始日期', type: 'date' },
    timeField('startTime', '开始时间'),
    { key: 'dueDate', label: '截止日期', type: 'date' },
    timeField('dueTime', '截止时间'),
  ],
  recurring: [
    { key: 'frequency', label: '循环频率', type: 'select', required: true, options: recurrenceFrequencies.options },
    timeField('dueTime', '执行时间'),
    { key: 'untilDate', label: '结束日期（可选）', type: 'date' },
  ],
  long_term: [],
};
const allScheduleFields = Object.values(scheduleFields).flat();
/**
 * Columns apply from the `md` width up; below it the items stack. `minmax(0, 1fr)` lets a column
 * shrink below the width of its content.
 */
const sideBySide = { display: 'grid', gap: 2, gridAutoFlow: { md: 'column' }, gridAutoColumns: 'minmax(0, 1fr)' };

/** The full form of a new task, a new sub-task or a stored task. */
export function TaskEditorDialog(props: {
  task: TaskDraft;
  initialGroupIds: string[];
  groups: CollaborationGroup[];
  onSaved: OnTaskSaved;
  onClose(): void;
}) {
  const { task } = props;
  const [picking, setPicking] = useState<Picking>();
  const { people } = useTeam();
  const save = useSaveTask(props.onSaved);
  // Undefined for a draft without an id. That one test settles the title, whether there is a
  // stored version to reread, and whether saving updates or creates.
  const target = isStored(task) ? task : undefined;
  // Fixed once when the dialog opens. Missing dates are filled in from it both at the start and on
  // a reread; with a fresh clock the two would differ in fields nobody touched.
  const [now] = useState(Date.now);
  const stored = target && {
    single: ['assigneeIds'],
    // Fetches the task anew and maps it just as `start` does, so both sides have the same shape
    // and can be compared field by field.
    read: async () => toTaskForm((await collaborationApi.get(target.id)).task, [], now),
    // Schedule inputs exist only in the form and have their labels here; the rest use the change
    // log's labels, where the assignee goes by `assigneeUserId`.
    labelOf: ([name]: string[]) =>
      allScheduleFields.find(({ key }) => key === name)?.label ?? taskFieldLabels.label(name === 'assigneeIds' ? 'assigneeUserId' : name),
    // The form keeps the assignee as a list, so it is formatted like `collaboratorUserIds`; the
    // `assigneeUserId` case would take the whole list for one id. `frequency` is a form field the
    // change log texts don't know.
    textOf(value: unknown, [name]: string[]) {
      if (name === 'frequency') return recurrenceFrequencies.label(String(value));
      return formatChangeLogValue({ field: name === 'assigneeIds' ? 'collaboratorUserIds' : name }, value, people, props.groups, []);
    },
  };
  return (
    <FormDialog
      title={target ? '编辑任务' : task.parentTaskId ? '新建子任务' : '新建任务'}
      width={760}
      hidden={picking !== undefined}
      start={toTaskForm(task, props.initialGroupIds, now)}
      stored={stored}
      ready={form => form.title.trim() !== ''}
      submitText="保存任务"
      onSubmit={form => save.run({ fields: toTaskFields(form), target })}
      onClose={props.onClose}
    >
      {form => <TaskFields form={form} groups={props.groups} picking={picking} onPicking={setPicking} />}
    </FormDialog>
  );
}

function TaskFields({
  form,
  groups,
  picking,
  onPicking,
}: {
  form: FormStore<TaskForm>;
  groups: CollaborationGroup[];
  picking?: Picking;
  onPicking(picking?: Picking): void;
}) {
  const { people } = useTeam();
  const { values } = form;
  function roleButton(role: keyof typeof roles) {
    // `title` belongs to the picker, so it is split off before the other texts are spread onto the
    // button.
    const { title: _title, ...texts } = roles[role];
    return (
      <PickerFieldButton
        {...texts}
        summary={summaryOf(values[role], id => people.get(id)?.displayName, '人')}
        onClick={() => onPicking(role)}
      />
    );
  }
  // Ties a picker to one form field: `picker('groupIds')` shows `values.groupIds` and on confirm
  // replaces that list, leaving the other fields alone. Only `onClose` ends the picking and brings
  // the dialog back.
  const picker = (key: Picking) => ({
    selectedIds: values[key],
    onConfirm: (ids: string[]) => form.set({ [key]: ids }),
    onClose: () => onPicking(undefined),
  });

  return (
    <Box sx={column}>
      <DefinedFields form={form} fields={textFields} />
      <Box sx={sideBySide}>
        {roleButton('assigneeIds')}
        {roleButton('collaboratorUserIds')}
      </Box>
      <Box sx={{ ...card, ...column, gap: 1, p: 1.5 }}>
        <FieldGroup title="任务可见范围">
          <ChoiceToggle
            label="任务可见范围"
            options={taskVisibilities.options}
            value={values.visibilityMode}
            onChange={visibilityMode => form.set({ visibilityMode })}
          />
        </FieldGroup>
        <Box sx={caption}>{visibilityHelp(values)}</Box>
        {values.visibilityMode === 'participants' && roleButton('viewerUserIds')}
      </Box>
      <Box sx={{ ...sideBySide, alignItems: 'end' }}>
        <TaskGroupSelectField groups={groups} selectedIds={values.groupIds} onClick={() => onPicking('groupIds')} />
        <DefinedFields form={form} fields={[priorityField]} />
      </Box>
      <FieldGroup title="任务类型">
        <ChoiceToggle label="任务类型" options={taskTypes.options} value={values.taskType} onChange={taskType => form.set({ taskType })} />
      </FieldGroup>
      <Box sx={sideBySide}>
        {scheduleFields[values.taskType].map(field => (
          <DefinedFields key={field.key} form={form} fields={[field]} />
        ))}
        {values.taskType === 'long_term' && <NoticeAlert severity="info">长期任务不强制截止日期，适合持续推进的目标。</NoticeAlert>}
      </Box>
      {picking === 'groupIds' && <TaskGroupPickerDialog groups={groups} {...picker(picking)} />}
      {picking && picking !== 'groupIds' && (
        <TeamPicker mode="member" title={roles[picking].title} multiple={picking !== 'assigneeIds'} {...picker(picking)} />
      )}
    </Box>
  );
}

/**
 * Groups are tested first because they widen who can see the task: with one group chosen, the text
 * is the same for both visibility modes.
 */
function visibilityHelp({ groupIds, visibilityMode }: TaskForm): string {
  if (groupIds.length > 0) return '任务加入分组后，分组可见人均可查看；任务创建人、负责人、协作人和可见人仍可访问。';
  return visibilityMode === 'enterprise'
    ? '团队成员均可查看；只有创建人、负责人和协作人能推进。'
    : '仅创建人、负责人、协作人和可见人可以查看；可见人只读并可评论。';
}
