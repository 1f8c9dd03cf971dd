/*
 * Shows who changed which fields of a task and when, as a timeline of entries with old and new
 * values. The log is fetched through a keyed record, and the tab then goes through error, loading
 * and empty states before drawing the timeline. The loaded tasks and groups, together with the
 * team's people, are handed down so that values can be formatted with them.
 */
import { type CollaborationGroup, type CollaborationTask, collaborationApi, type TaskChangeLog } from '../../../api';
import { Box, Button, EmptyState, failingWith, RegionalLoading, uiColors, useRecord } from '../../../kit';
import { caption, card, column } from '../look';
import { PersonBadge, useTeam } from '../team';
import { changeTypes, formatChangeLogValue, taskFieldLabels } from './changeLogTexts';
import { Timeline, TimelineEntry } from './Timeline';

/**
 * Lookup data for formatting logged values; it plays no part in the request itself.
 */
interface Names {
  tasks: CollaborationTask[];
  groups: CollaborationGroup[];
}

export function TaskChangeLogTab({ task, onBack, ...names }: Names & { task: CollaborationTask; onBack(): void }) {
  // The whole record is the query key, so that any change of the task reloads its log.
  const { value, error } = useRecord('collaboration-change-log', JSON.stringify(task), () =>
    collaborationApi.changeLogs(task.id).catch(failingWith('加载变更记录失败')),
  );
  // Checked before the missing value, since a failed first load has no value either and would
  // otherwise show the spinner for good.
  if (error)
    return (
      <Box sx={{ ...column, justifyItems: 'center', py: 6 }}>
        <Box role="alert" sx={{ color: 'error.main' }}>
          {error}
        </Box>
        <Button variant="outlined" onClick={onBack}>
          返回任务动态
        </Button>
      </Box>
    );
  if (!value) return <RegionalLoading />;
  // A log that loaded but holds no entries is a normal result, kept apart from the loading state
  // above.
  if (value.changeLogs.length === 0)
    return <EmptyState title="暂无变更记录" description="后续对名称、人员、时间和类型的修改会记录在这里。" />;
  return (
    <Timeline>
      {value.changeLogs.map(entry => (
        <TaskChangeLogEntry key={entry.id} entry={entry} {...names} />
      ))}
    </Timeline>
  );
}

/**
 * From `sm` up, each change is one line of four cells: field, old value, arrow, new value. The old
 * value takes at most 40% so that the new one keeps room. Below `sm` no columns are set, the cells
 * stack and the arrow is hidden.
 */
const changeLine = {
  display: 'grid',
  columnGap: 1,
  fontSize: 13,
  overflowWrap: 'anywhere',
  gridTemplateColumns: { sm: '80px fit-content(40%) auto minmax(0, 1fr)' },
};

/**
 * One entry can hold several changed fields. They are keyed by field name, so a field must occur
 * only once within an entry.
 */
function TaskChangeLogEntry({ entry, tasks, groups }: Names & { entry: TaskChangeLog }) {
  const { people } = useTeam();
  const head = (
    <>
      <PersonBadge bold userId={entry.operatorUserId} fallback="团队管理员" initial="管" />
      <Box sx={caption}>{changeTypes.label(entry.changeType)}</Box>
    </>
  );
  // The old value is struck through unless it is null: a field that was set for the first time had
  // nothing to replace. Both sides go through the same formatter.
  return (
    <TimelineEntry head={head} time={entry.createdAt}>
      <Box sx={{ ...card, ...column, gap: 0.75, p: 1.5, backgroundColor: uiColors.canvas }}>
        {entry.changes.map(change => (
          <Box key={change.field} sx={changeLine}>
            <Box sx={{ color: uiColors.muted }}>{taskFieldLabels.label(change.field)}</Box>
            <Box sx={{ color: uiColors.subtle, textDecoration: change.oldValue === null ? undefined : 'line-through' }}>
              {formatChangeLogValue(change, change.oldValue, people, groups, tasks)}
            </Box>
            <Box sx={{ display: { xs: 'none', sm: 'block' } }}>→</Box>
            <b>{formatChangeLogValue(change, change.newValue, people, groups, tasks)}</b>
          </Box>
        ))}
      </Box>
    </TimelineEntry>
  );
}
