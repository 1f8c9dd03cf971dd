/*
 * Draws the small status parts of a task: a line of chips with its lateness, priority and
 * schedule, and the checkbox for completion. Neither part holds state; both derive what they show
 * from the task passed in.
 */
import { isTaskOverdue } from '../../../../../common/api/collaboration';
import type { CollaborationTask } from '../../../api';
import { Box, Checkbox, ClockIcon, oneLine, RadioIcon, ToneChip } from '../../../kit';
import { DoneIcon, RepeatIcon } from '../icons';
import { caption, row } from '../look';
import { scheduleText, taskPriorities } from '../taskTexts';

/**
 * The chips must not shrink, so in a narrow cell the schedule text is what gets cut.
 */
const look = {
  ...row,
  ...caption,
  gap: 0.75,
  mt: 0.25,
  '& [data-tone]': { flexShrink: 0, height: 18 },
  '& > svg': { fontSize: 14, mr: -0.25 },
};

export function TaskMetaChips({ task }: { task: CollaborationTask }) {
  return (
    <Box component="span" sx={look}>
      {isTaskOverdue(task) && <ToneChip label="延期" tone="danger" />}
      <ToneChip dot table={taskPriorities} code={task.priority} />
      {task.taskType === 'recurring' ? <RepeatIcon /> : <ClockIcon />}
      <span style={oneLine}>{scheduleText(task)}</span>
    </Box>
  );
}

/** The round box that says whether a task is done. */
export function DoneCheckbox(props: {
  task: CollaborationTask;
  label: string;
  disabled?: boolean;
  onStatus?(status: CollaborationTask['status']): void;
}) {
  return (
    <Checkbox
      size="small"
      color="success"
      icon={<RadioIcon />}
      checkedIcon={<DoneIcon />}
      checked={props.task.status === 'done'}
      disabled={props.disabled}
      onChange={(_, done) => props.onStatus?.(done ? 'done' : 'todo')}
      slotProps={{ input: { 'aria-label': props.label } }}
      sx={{ p: 0.5, '& svg': { fontSize: 20 } }}
    />
  );
}
