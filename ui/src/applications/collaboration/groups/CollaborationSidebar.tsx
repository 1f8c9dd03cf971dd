/*
 * Lists the task views beside the task list: the user's own tasks, all tasks and the groups.
 * `CollaborationSidebar` gets the chosen view and the counts from outside and reports clicks
 * through `onView`; `CollaborationNavItem` draws an entry. It keeps two things itself, the group
 * being edited and the one being dragged. Creating, editing and reordering go through `groups`,
 * which also feeds the list shown here.
 */
import { type DragEvent, type HTMLAttributes, type ReactNode, useState } from 'react';
import type { CollaborationGroup, TaskCounts } from '../../../api';
import {
  AddIcon,
  Box,
  brandColor,
  Divider,
  EditIcon,
  FolderIcon,
  fontSizes,
  IconButton,
  ListIcon,
  LoadMoreSentinel,
  MemberIcon,
  onDragAbove,
  oneLine,
  panelRadius,
  Tooltip,
  uiColors,
  workspaceTokens,
} from '../../../kit';
import { bareButton, caption, line, row } from '../look';
import { sentinelOf } from '../usePagedList';
import { TaskGroupDialog } from './TaskGroupDialog';
import type { TaskGroups } from './useTaskGroups';

export function CollaborationSidebar({
  view,
  counts,
  groups,
  onView,
}: {
  view: string;
  counts: TaskCounts;
  groups: TaskGroups;
  onView(view: string): void;
}) {
  // A group means editing it, 'new' an empty dialog, undefined no dialog.
  const [editing, setEditing] = useState<CollaborationGroup | 'new'>();
  const [draggingGroupId, setDraggingGroupId] = useState<string>();
  // Fixed views and groups share one string, so a group is selected when `view` equals its id.
  const entry = (id: string) => ({ selected: view === id, onClick: () => onView(id) });
  // Makes a group entry both something to drag and a place to drop; `id` is the dragged group in
  // `onDragStart` and the target in `onDrop`.
  const dragging = (id: string) => ({
    draggable: true,
    onDragStart({ dataTransfer }: DragEvent) {
      dataTransfer.effectAllowed = 'move';
      // The id also travels with the drag itself, and `onDrop` reads it from there if the state
      // holds none.
      dataTransfer.setData('text/plain', id);
      setDraggingGroupId(id);
    },
    ...onDragAbove(event => {
      // Browsers allow a drop only where the default handling of a drag above the element is
      // cancelled.
      event.preventDefault();
      event.dataTransfer.dropEffect = 'move';
    }),
    onDrop(event: DragEvent) {
      // Stops the browser from handling the dropped text itself, which in some browsers means
      // opening it.
      event.preventDefault();
      void groups.moveGroup(draggingGroupId ?? event.dataTransfer.getData('text/plain'), id);
      setDraggingGroupId(undefined);
    },
    // Also runs when the drag is cancelled or ends outside the list, so the entry doesn't stay
    // faded.
    onDragEnd: () => setDraggingGroupId(undefined),
  });
  const editButton = (group: CollaborationGroup) => (
    <Tooltip title="编辑分组与权限">
      <IconButton size="small" aria-label={`编辑${group.name}`} onClick={() => setEditing(group)} sx={{ width: 24, height: 24 }}>
        <EditIcon sx={{ fontSize: 15 }} />
      </IconButton>
    </Tooltip>
  );

  return (
    <Box component="nav" aria-label="任务视图" sx={{ flex: '0 0 216px', minWidth: 0, p: 1, overflowY: 'auto', borderRight: line }}>
      <CollaborationNavItem {...entry('mine')} icon={<MemberIcon />} label="我的任务" count={counts.mine} />
      <CollaborationNavItem {...entry('all')} icon={<ListIcon />} label="全部任务" count={counts.all} />
      <Divider sx={{ my: 1 }} />
      <Box sx={{ ...row, ...caption, justifyContent: 'space-between', pl: 1, pr: 0.5, fontWeight: 600 }}>
        任务分组
        <IconButton size="small" aria-label="新建分组" onClick={() => setEditing('new')}>
          <AddIcon fontSize="small" />
        </IconButton>
      </Box>
      {groups.items.map(group => (
        <CollaborationNavItem
          key={group.id}
          {...entry(group.id)}
          icon={<FolderIcon />}
          label={group.name}
          count={counts.groups[group.id] ?? 0}
          action={group.canManage && editButton(group)}
          drag={dragging(group.id)}
          dragged={draggingGroupId === group.id}
        />
      ))}
      {groups.paging.loaded && groups.items.length === 0 && <Box sx={{ ...caption, p: 1 }}>创建分组，把任务归类管理</Box>}
      <LoadMoreSentinel {...sentinelOf(groups.paging)} label="继续加载分组" onLoad={groups.loadMore} />
      {editing && <TaskGroupDialog group={editing === 'new' ? undefined : editing} groups={groups} onClose={() => setEditing(undefined)} />}
    </Box>
  );
}

function CollaborationNavItem({
  icon,
  label,
  count,
  selected,
  action,
  drag,
  dragged,
  onClick,
}: {
  icon: ReactNode;
  label: string;
  /**
   * Shown in full up to 99; 100 and above read "99+", which keeps the badge narrow.
   */
  count: number;
  selected: boolean;
  /**
   * May also be `false`, as for a group the user can't manage; React then renders nothing.
   */
  action?: ReactNode;
  /**
   * Handlers for the whole row, not just the button. Their presence also switches the cursor from
   * pointer to grab; the two fixed views pass none.
   */
  drag?: HTMLAttributes<HTMLElement>;
  dragged?: boolean;
  onClick(): void;
}) {
  // `position: relative` makes the row the frame that the button's `::after` fills; without it the
  // click area would spread to some outer element. Only an unselected entry gets a hover colour,
  // so the selected one keeps its own.
  const look = {
    ...row,
    position: 'relative',
    gap: 0.5,
    minHeight: 36,
    mb: 0.25,
    px: 1,
    borderRadius: panelRadius,
    opacity: dragged ? 0.5 : 1,
    cursor: drag ? 'grab' : 'pointer',
    ...(drag && { '&:active': { cursor: 'grabbing' } }),
    ...(selected
      ? { color: brandColor.main, fontWeight: 600, backgroundColor: workspaceTokens.navActiveBg }
      : { '&:hover': { backgroundColor: uiColors.canvas } }),
  };
  // The button covers the whole entry, and the action is stacked above it.
  const button = {
    ...bareButton,
    ...row,
    flex: 1,
    cursor: 'inherit',
    '& svg': { fontSize: 18 },
    '&::after': { content: '""', position: 'absolute', inset: 0 },
  };
  const badge = selected
    ? { color: uiColors.surface, backgroundColor: brandColor.main }
    : { color: uiColors.muted, backgroundColor: uiColors.border };
  // `selected || undefined` leaves `aria-current` out altogether on the other entries instead of
  // writing "false".
  return (
    <Box {...drag} sx={look}>
      <Box component="button" type="button" data-workspace-view="" aria-current={selected || undefined} onClick={onClick} sx={button}>
        {icon}
        <span style={oneLine}>{label}</span>
      </Box>
      {action}
      <Box
        sx={{
          ...badge,
          flexShrink: 0,
          minWidth: 20,
          px: 0.5,
          borderRadius: '10px',
          fontSize: fontSizes.caption,
          lineHeight: '20px',
          textAlign: 'center',
        }}
      >
        {count > 99 ? '99+' : count}
      </Box>
    </Box>
  );
}
