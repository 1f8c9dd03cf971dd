/*
 * Renders the sub-tasks of one task as clickable cards, each with status, latest progress and
 * assignee. The rows and the paging state both come from the parent, and this component keeps no
 * state of its own. A sentinel after the last card asks the parent for the next page.
 */
import type { CollaborationTask } from '../../../api';
import {
  AddIcon,
  Box,
  Button,
  ClickableCard,
  EmptyState,
  LoadMoreSentinel,
  oneLine,
  panelRadius,
  RegionalLoading,
  uiColors,
} from '../../../kit';
import { DoneCheckbox, TaskMetaChips } from '../list/TaskMetaChips';
import { caption, column, row } from '../look';
import { latestProgressSummary } from '../taskTexts';
import { PersonBadge } from '../team';
import { type CollaborationPaging, sentinelOf } from '../usePagedList';

export function SubtasksTab({
  subtasks,
  paging,
  canAdd,
  onOpen,
  onAdd,
  onLoadMore,
}: {
  subtasks: CollaborationTask[];
  paging: CollaborationPaging;
  canAdd: boolean;
  onOpen(task: CollaborationTask): void;
  onAdd(): void;
  onLoadMore(): void;
}) {
  // The full spinner is for the first page only. Once there are rows, they stay on screen while
  // further pages load.
  if (subtasks.length === 0 && paging.loading) return <RegionalLoading />;
  // Built once and placed in one of two spots below, so the button has the same permission check
  // in both.
  const add = (
    <Button variant="outlined" startIcon={<AddIcon />} disabled={!canAdd} onClick={onAdd} sx={{ justifySelf: 'end' }}>
      添加子任务
    </Button>
  );
  // With rows, the button stands above them; without rows, it moves into the empty state. After a
  // failed load with no rows the empty state is withheld, because nothing is known about whether
  // sub-tasks exist, and the sentinel is what remains.
  return (
    <Box sx={{ ...column, gap: 1 }}>
      {subtasks.length > 0 ? add : !paging.failed && <EmptyState title="暂无子任务" action={add} />}
      {subtasks.map(task => (
        <ClickableCard key={task.id} onClick={() => onOpen(task)} sx={{ ...row, p: 1.25, borderRadius: panelRadius }}>
          <DoneCheckbox task={task} label={task.status === 'done' ? '已完成' : '未完成'} disabled />
          <Box sx={{ flex: 1, minWidth: 0 }}>
            <Box sx={{ ...oneLine, fontWeight: 600 }}>{task.title}</Box>
            <TaskMetaChips task={task} />
            <Box sx={{ ...caption, ...oneLine, mt: 0.25, ...(!task.latestProgress && { color: uiColors.subtle }) }}>
              {task.latestProgress ? `最新进展：${latestProgressSummary(task)}` : '暂无任务进展'}
            </Box>
          </Box>
          <PersonBadge userId={task.assigneeUserId} fallback="未分配" />
        </ClickableCard>
      ))}
      <LoadMoreSentinel {...sentinelOf(paging)} label="继续加载子任务" onLoad={onLoadMore} />
    </Box>
  );
}
