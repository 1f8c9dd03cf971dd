/*
 * Opens one task in a wide side drawer, with tabs for updates, sub-tasks and change log on one
 * side and the info cards on the other. The drawer shell holds a ref that the body sets while an
 * update or comment is being sent, and the close handler reads it. Menu and body are keyed by task
 * id, so moving to another task mounts them afresh with the first tab open. Edits, status changes
 * and loading of sub-tasks are passed up to the caller through callbacks.
 */
import { useEffect, useId, useRef, useState } from 'react';
import type { CollaborationGroup, CollaborationTask } from '../../../api';
import {
  Box,
  confirmLeaving,
  EditsPlace,
  IconButton,
  Menu,
  MenuItem,
  MoreIcon,
  SideDrawer,
  Tab,
  Tabs,
  Tooltip,
  Typography,
  uiColors,
} from '../../../kit';
import { DoneCheckbox } from '../list/TaskMetaChips';
import { card, line, row } from '../look';
import { useTeam } from '../team';
import { TaskProgressComposer } from '../updates/TaskProgressComposer';
import type { CollaborationPaging } from '../usePagedList';
import { SubtasksTab } from './SubtasksTab';
import { TaskChangeLogTab } from './TaskChangeLogTab';
import { TaskInfoCards } from './TaskInfoCards';
import { TaskUpdatesTab } from './TaskUpdatesTab';
import { useShareLink } from './useShareLink';
import { type OnProgress, useTaskUpdates } from './useTaskUpdates';

interface DetailProps {
  task: CollaborationTask;
  /** The loaded tasks, among which its parent and its sub-tasks are looked up. */
  tasks: CollaborationTask[];
  groups: CollaborationGroup[];
  /**
   * Shown in the tab label. It is separate from the loaded sub-tasks, so the number can appear
   * before any of them are fetched.
   */
  childCount: number;
  subtaskPaging: CollaborationPaging;
  onClose(): void;
  onOpenTask(task: CollaborationTask): void;
  onEdit(): void;
  onDelete(): void;
  onAddSubtask(): void;
  onLoadSubtasks(): void;
  onStatus(status: CollaborationTask['status']): void;
  onProgress: OnProgress;
}

export function TaskDetailDrawer(props: DetailProps) {
  const { task } = props;
  const done = task.status === 'done';
  /** Closing is blocked while an update is being sent: its text would be lost if the request failed. */
  const sending = useRef(false);
  // Names the area whose unsaved edits are checked. Opening another task goes through
  // `confirmLeaving` with this name, because the body is remounted then and typed text would go
  // with it.
  const place = useId();
  const title = (
    <Box sx={row}>
      <DoneCheckbox task={task} label={done ? '恢复任务' : '完成任务'} disabled={!task.permissions.canProgress} onStatus={props.onStatus} />
      <Typography variant="h2" noWrap title={task.title} sx={{ textDecoration: done ? 'line-through' : undefined }}>
        {task.title}
      </Typography>
    </Box>
  );
  return (
    <SideDrawer
      open
      width={1160}
      title={title}
      headerActions={<TaskMenu key={task.id} {...props} />}
      contentStyle={{ p: 2, backgroundColor: uiColors.canvas }}
      onClose={() => sending.current || props.onClose()}
    >
      <EditsPlace name={place}>
        <DetailBody key={task.id} {...props} onOpenTask={other => confirmLeaving(() => props.onOpenTask(other), place)} sending={sending} />
      </EditsPlace>
    </SideDrawer>
  );
}

/**
 * The anchor element doubles as the open flag: the menu exists only while an anchor is set.
 */
function TaskMenu({ task: { id, permissions }, onEdit, onDelete }: DetailProps) {
  const [anchor, setAnchor] = useState<HTMLElement>();
  const copyTaskShareLink = useShareLink(id);
  const close = () => setAnchor(undefined);
  // Wraps an action so the menu is closed before it runs. Copying the link is the exception: it
  // closes the menu once its promise settles, whether it succeeded or not.
  const closing = (action: () => void) => () => {
    close();
    action();
  };
  return (
    <>
      <Tooltip title="更多任务操作">
        <IconButton size="small" aria-haspopup="menu" onClick={event => setAnchor(event.currentTarget)}>
          <MoreIcon fontSize="small" />
        </IconButton>
      </Tooltip>
      {anchor && (
        <Menu id="task-detail-action-menu" open anchorEl={anchor} onClose={close}>
          {permissions.canEdit && <MenuItem onClick={closing(onEdit)}>编辑任务</MenuItem>}
          <MenuItem onClick={() => copyTaskShareLink().finally(close)}>复制任务链接</MenuItem>
          {permissions.canDelete && (
            <MenuItem onClick={closing(onDelete)} sx={{ '&&': { color: 'error.main' } }}>
              删除任务
            </MenuItem>
          )}
        </Menu>
      )}
    </>
  );
}

/**
 * From `md` up, the info cards get a fixed 344px column and the single row fills the drawer, so
 * each side scrolls by itself. The zero minimums let the tracks shrink below their content;
 * without them long text or lists would push the grid wider or taller. Below `md` everything
 * stacks in one column.
 */
const canvas = {
  display: 'grid',
  gap: 2,
  height: { md: '100%' },
  gridTemplateColumns: { xs: 'minmax(0, 1fr)', md: 'minmax(0, 1fr) 344px' },
  gridTemplateRows: { md: 'minmax(0, 1fr)' },
};

/**
 * Keeps the updates state above the tabs, since the timeline, the composer and the count in the
 * tab label all use it.
 */
function DetailBody({ sending, ...props }: DetailProps & { sending: { current: boolean } }) {
  const { task, tasks, groups, subtaskPaging } = props;
  const { canProgress, canViewHistory } = task.permissions;
  const [tab, setTab] = useState<'progress' | 'subtasks' | 'history'>('progress');
  const updates = useTaskUpdates(task, useTeam().currentUserId, props.onProgress);
  const isSending = updates.post.busy || updates.comment.busy;
  // Mirrors the busy state into the drawer's ref. A ref is enough because it is read only at the
  // moment of closing, and writing it causes no rerender.
  useEffect(() => {
    sending.current = isSending;
    // Clears the flag when the body unmounts, for instance on moving to another task during a
    // send; otherwise the drawer could no longer be closed.
    return () => {
      sending.current = false;
    };
  }, [sending, isSending]);

  // Sub-tasks are fetched on demand: the first visit to their tab starts the load, and later
  // visits reuse the rows once `loaded` is set. Further pages come from the tab's own sentinel.
  function openTab(next: typeof tab) {
    setTab(next);
    if (next === 'subtasks' && !subtaskPaging.loaded) props.onLoadSubtasks();
  }

  // The timeline and the composer stay mounted behind the other tabs, so that typed text is kept.
  return (
    <Box data-task-detail-canvas="" sx={canvas}>
      <Box data-task-detail-main="" sx={{ display: 'flex', flexDirection: 'column', gap: 1.5, minHeight: 0 }}>
        <Box data-task-detail-panel="" sx={{ ...card, display: 'flex', flexDirection: 'column', flex: 1, minHeight: 0 }}>
          <Tabs
            variant="fullWidth"
            aria-label="任务详情"
            value={tab}
            onChange={(_, next) => openTab(next)}
            sx={{ flexShrink: 0, borderBottom: line }}
          >
            <Tab value="progress" label={updates.items.length > 0 ? `任务动态 ${updates.items.length}` : '任务动态'} />
            <Tab value="subtasks" label={`子任务 ${props.childCount}`} />
            {canViewHistory && <Tab value="history" label="变更记录" />}
          </Tabs>
          <Box sx={{ flex: 1, minHeight: 0, p: 2, overflowY: 'auto' }}>
            <div hidden={tab !== 'progress'}>
              <TaskUpdatesTab updates={updates} permissions={task.permissions} />
            </div>
            {tab === 'subtasks' && (
              <SubtasksTab
                subtasks={tasks.filter(other => other.parentTaskId === task.id)}
                paging={subtaskPaging}
                canAdd={canProgress}
                onOpen={props.onOpenTask}
                onAdd={props.onAddSubtask}
                onLoadMore={props.onLoadSubtasks}
              />
            )}
            {tab === 'history' && canViewHistory && (
              <TaskChangeLogTab task={task} tasks={tasks} groups={groups} onBack={() => setTab('progress')} />
            )}
          </Box>
        </Box>
        <div data-task-detail-composer="" data-composer="" hidden={tab !== 'progress'}>
          <TaskProgressComposer disabled={!canProgress} sending={updates.post.busy} onSubmit={updates.post.run} />
        </div>
      </Box>
      <TaskInfoCards task={task} parent={tasks.find(other => other.id === task.parentTaskId)} groups={groups} />
    </Box>
  );
}
