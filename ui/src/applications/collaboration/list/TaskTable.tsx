/*
 * Draws the task list as a table of foldable trees with a sticky header. The flat list of tasks is
 * grouped by parent, its roots are split into blocks that leave the page when far from view, and
 * each task is drawn recursively with its loaded children beneath it. Folding state and paging
 * live in the list object and flow down, while clicks flow back up through the row actions. The
 * components are split so that changes in shared maps stop short of the memoized line.
 */
import { memo, useMemo } from 'react';
import type { CollaborationTask } from '../../../api';
import {
  Box,
  brandColor,
  ChevronRightIcon,
  EmptyBlock,
  ExpandMoreIcon,
  fontSizes,
  LoadMoreSentinel,
  oneLine,
  RegionalLoading,
  Spinner,
  uiColors,
} from '../../../kit';
import { hashFnv1aBase36 } from '../../../shared/thread';
import { ChoiceToggle } from '../ChoiceToggle';
import { bareButton, caption, line, row } from '../look';
import { formatShortTaskTime, latestProgressSummary } from '../taskTexts';
import { PersonBadge, useTeam } from '../team';
import { emptyPaging, sentinelOf } from '../usePagedList';
import type { ChildPagings, TaskList } from '../useTaskList';
import { NearViewport } from './NearViewport';
import { DoneCheckbox, TaskMetaChips } from './TaskMetaChips';

export type StatusFilter = 'all' | 'active' | 'overdue';
const statusOptions = [
  { value: 'all', label: '全部' },
  { value: 'active', label: '进行中' },
  { value: 'overdue', label: '已延期' },
];

/** These functions must be stable, so that a row re-renders only when its own task changes. */
interface RowActions {
  onToggle(id: string): void;
  onLoadChildren(id: string): void;
  onOpen(task: CollaborationTask): void;
  onStatus(task: CollaborationTask, status: CollaborationTask['status']): void;
}

const indent = 24;
/**
 * Used as the minimum height of a row. The cell buttons take one pixel less, which leaves room for
 * the bottom border.
 */
const rowHeight = 62;
/**
 * Shared by the header and the rows, so their columns line up.
 */
const columns = {
  display: 'grid',
  gridTemplateColumns: '360px minmax(0, 1fr) 140px 84px',
  alignItems: 'center',
  columnGap: 2,
  px: 1.5,
  borderBottom: line,
};

// Styled once for all rows, which are plain elements: scrolling draws many of them at once.
const tableLook = {
  minWidth: 780,
  '& [data-task-row]': { ...columns, minHeight: rowHeight, '&:hover': { backgroundColor: uiColors.canvas } },
  '& [data-lead]': { ...row, gap: 0.5 },
  '& [data-task-row] button': { ...bareButton, minWidth: 0 },
  '& [data-task-row] [data-toggle]': {
    display: 'grid',
    placeItems: 'center',
    flex: '0 0 26px',
    height: 26,
    '&:disabled': { opacity: 0.25, cursor: 'default' },
  },
  '& [data-task-row] [data-opens]': {
    display: 'grid',
    gridTemplateColumns: 'minmax(0, 1fr)',
    alignContent: 'center',
    flex: 1,
    height: rowHeight - 1,
  },
  '& [data-title]': { ...oneLine, fontWeight: 600 },
  '& [data-title="done"]': { color: uiColors.subtle, textDecoration: 'line-through' },
  '& [data-progress]': { ...oneLine, fontSize: fontSizes.caption, color: uiColors.subtle },
  '& [data-progress="some"]': { color: uiColors.textStrong, fontWeight: 500 },
  '& [data-task-row] [data-details]': {
    ...row,
    gap: 0,
    justifySelf: 'end',
    whiteSpace: 'nowrap',
    color: brandColor.main,
    '& svg': { fontSize: 18 },
  },
};

/**
 * The rest properties are onOpen and onStatus, which pass through to the memoized rows unchanged;
 * an owner that creates them anew on each render defeats that memoization.
 */
export function TaskTable({
  list,
  statusFilter,
  empty,
  onStatusFilterChange,
  ...actions
}: Pick<RowActions, 'onOpen' | 'onStatus'> & {
  list: TaskList;
  statusFilter: StatusFilter;
  empty: { text: string; hint: string };
  onStatusFilterChange(value: StatusFilter): void;
}) {
  const { items, paging, expanded, childPaging } = list;
  // A list being replaced shows the loading area instead of outdated rows. The sentinel appears
  // once a first page has loaded or failed, so a failure can be acted on, and the empty text waits
  // until no further page could bring a task.
  return (
    <Box sx={tableLook}>
      <TaskTableHeader statusFilter={statusFilter} onStatusFilterChange={onStatusFilterChange} />
      {list.replacing ? (
        <RegionalLoading minHeight={280} />
      ) : (
        <>
          <TaskRows
            tasks={items}
            expanded={expanded}
            childPaging={childPaging}
            onToggle={list.toggle}
            onLoadChildren={list.loadChildren}
            {...actions}
          />
          {(paging.loaded || paging.failed) && <LoadMoreSentinel {...sentinelOf(paging)} label="继续加载任务" onLoad={list.loadMore} />}
          {items.length === 0 && paging.loaded && !paging.hasMore && <EmptyBlock {...empty} height={300} />}
        </>
      )}
    </Box>
  );
}

function TaskTableHeader({
  statusFilter,
  onStatusFilterChange,
}: {
  statusFilter: StatusFilter;
  onStatusFilterChange(value: StatusFilter): void;
}) {
  // Sticks to the top of the scrolling area, and needs its own background and z-index so that rows
  // pass underneath.
  return (
    <Box
      sx={{ ...columns, ...caption, position: 'sticky', top: 0, zIndex: 2, height: 44, fontWeight: 600, backgroundColor: uiColors.canvas }}
    >
      <Box sx={{ ...row, gap: 2, pl: '62px' }}>
        任务
        <ChoiceToggle compact label="任务状态筛选" options={statusOptions} value={statusFilter} onChange={onStatusFilterChange} />
      </Box>
      <span>最新进展</span>
      <span>负责人</span>
      <Box sx={{ textAlign: 'right' }}>操作</Box>
    </Box>
  );
}

interface TreeProps extends RowActions {
  /**
   * Ids of the unfolded tasks.
   */
  expanded: ReadonlySet<string>;
  /**
   * Paging of the loaded children, by the id of their parent.
   */
  childPaging: ChildPagings;
}

/**
 * Root rows are drawn in blocks, and only the blocks near the visible part are in the page. Whether a row begins a block depends on its id
 * alone: rows that come and go elsewhere leave the visible ones in the page, and the browser keeps them in their place.
 */
const averageBlockSize = 20;
/**
 * The hash is read as a base 36 number, and one in twenty values is divisible by 20: 'k' is 20 and
 * begins a block, 'l' is 21 and does not. Blocks therefore vary in length.
 */
const beginsBlock = ({ id }: CollaborationTask) => Number.parseInt(hashFnv1aBase36(id), 36) % averageBlockSize === 0;

/** A task whose parent is not in the list is shown as a root. */
const TaskRows = memo(function TaskRows({ tasks, ...tree }: TreeProps & { tasks: CollaborationTask[] }) {
  const { blocks, childrenByParent } = useMemo(() => {
    // Each task gets an empty child array before any is filled, so a child may come before its
    // parent in the list.
    const childrenByParent = new Map(tasks.map(task => [task.id, [] as CollaborationTask[]]));
    const roots: CollaborationTask[] = [];
    // The lookup fails for a task without a parent as well as for one whose parent is absent, and
    // both then land in roots.
    for (const task of tasks) (childrenByParent.get(task.parentTaskId ?? '') ?? roots).push(task);
    // Collects the roots that come before the first block start. It stays empty if the very first
    // root begins a block.
    const blocks = new Map([['first', [] as CollaborationTask[]]]);
    let block = blocks.get('first')!;
    for (const task of roots) {
      // Reassigning block sends the following roots to the new array: for roots A, B, C and D
      // where C begins a block, the map holds first with A and B, then C with C and D.
      if (beginsBlock(task)) blocks.set(task.id, (block = []));
      block.push(task);
    }
    return { blocks, childrenByParent };
  }, [tasks]);
  // A Map iterates in insertion order, so the roots keep their order. Using the id of the
  // beginning row as key lets React keep a block mounted when others are added or removed.
  return [...blocks].map(([key, block]) => (
    <NearViewport key={key}>
      {block.map(task => (
        <TaskRow key={task.id} {...tree} task={task} level={0} childrenByParent={childrenByParent} />
      ))}
    </NearViewport>
  ));
});

function TaskRow(
  props: TreeProps & { task: CollaborationTask; level: number; childrenByParent: ReadonlyMap<string, CollaborationTask[]> },
) {
  // The three shared collections are taken out here, since they may change for reasons unrelated
  // to this task. What remains in own can be compared cheaply by the memoized line.
  const { expanded, childPaging, childrenByParent, ...own } = props;
  const { task, level } = own;
  const children = childrenByParent.get(task.id) ?? [];
  const paging = childPaging.get(task.id) ?? emptyPaging;
  const unfolded = expanded.has(task.id);
  // Loaded children always allow unfolding. Without any, task.hasChildren decides until the first
  // page has arrived, and from then on whether more pages exist: a task marked as having children
  // whose page came back empty and final can no longer be unfolded.
  const canUnfold = children.length > 0 || (paging.loaded ? paging.hasMore : task.hasChildren === true);
  // Child rows receive all props again with their own task and a deeper level. The sentinel
  // follows the last child and loads the next page of this parent, indented like the children: 24
  // pixels below a root, 48 one level further down.
  return (
    <>
      <TaskLine {...own} unfolded={unfolded} canUnfold={canUnfold} childrenLoaded={paging.loaded} childrenLoading={paging.loading} />
      {unfolded && (
        <>
          {children.map(child => (
            <TaskRow key={child.id} {...props} task={child} level={level + 1} />
          ))}
          <div style={{ paddingLeft: (level + 1) * indent }}>
            <LoadMoreSentinel {...sentinelOf(paging)} label="继续加载子任务" onLoad={() => props.onLoadChildren(task.id)} />
          </div>
        </>
      )}
    </>
  );
}

/**
 * Paging arrives as two booleans rather than as an object, so a new paging object with the same
 * flags does not redraw the line.
 */
type LineProps = RowActions & {
  task: CollaborationTask;
  level: number;
  unfolded: boolean;
  canUnfold: boolean;
  childrenLoaded: boolean;
  childrenLoading: boolean;
};

const TaskLine = memo(function TaskLine({ task, level, unfolded, canUnfold, childrenLoaded, childrenLoading, ...actions }: LineProps) {
  const { id, title, status, latestProgress } = task;
  // Falls back to a neutral word when there is no progress or its author is not among the known
  // people.
  const author = useTeam().people.get(latestProgress?.userId ?? '')?.displayName ?? '成员';
  const open = () => actions.onOpen(task);
  function toggle() {
    actions.onToggle(id);
    // Children are requested on unfolding, and not again once a page has loaded. Folding requests
    // nothing.
    if (!unfolded && !childrenLoaded) actions.onLoadChildren(id);
  }
  const Chevron = unfolded ? ExpandMoreIcon : ChevronRightIcon;
  // Keyboard users open the task with 查看详情; the cells open it only for the pointer.
  const cell = { type: 'button', tabIndex: -1, 'data-opens': '', onClick: open } as const;
  // The spinner replaces the chevron during the first load of children; later pages leave the
  // chevron in place. The checkbox is disabled for users who may not report progress on the task.
  return (
    <div data-task-row="">
      <div data-lead="" style={{ paddingLeft: level * indent }}>
        <button
          type="button"
          data-toggle=""
          aria-label={`子任务：${title}`}
          aria-expanded={unfolded}
          disabled={!canUnfold}
          onClick={toggle}
        >
          {childrenLoading && !childrenLoaded ? <Spinner placement="inline" /> : <Chevron fontSize="small" />}
        </button>
        <DoneCheckbox
          task={task}
          label={`${status === 'done' ? '恢复任务' : '完成任务'}：${title}`}
          disabled={!task.permissions.canProgress}
          onStatus={next => actions.onStatus(task, next)}
        />
        <button {...cell}>
          <span data-title={status} title={title}>
            {title}
          </span>
          <TaskMetaChips task={task} />
        </button>
      </div>
      <button {...cell}>
        <span data-progress={latestProgress ? 'some' : 'none'} title={latestProgress && formatShortTaskTime(latestProgress.createdAt)}>
          {latestProgress ? `${author}：${latestProgressSummary(task)}` : '暂无任务进展'}
        </span>
      </button>
      <button {...cell}>
        <PersonBadge userId={task.assigneeUserId} fallback="未分配" />
      </button>
      <button type="button" data-details="" aria-label={`查看详情，查看任务“${title}”详情`} onClick={open}>
        查看详情
        <ChevronRightIcon />
      </button>
    </div>
  );
});
